/*
 * Turns one page of a PDF stream into the layers of a view. `OfferPagesAsLayers` installs the
 * reader, so it has to run before an import of layers can accept pages. The engine delivers the
 * page in parts, a plug-in as a single picture, and both go through the same `add`. Either way
 * `params` ends up with the resolution that is returned along with the layers.
 */
#include "pdf/page_layers.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "layers/model/shortened_text.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "pdf/pxxPdfiumCore.h"
#include "viewer/layers/page_layers.h"

namespace pixolan {

static TPageLayers ReadPageLayers(TStream& stream, int page, TProgressRec progress) {
    TPageLayers read;
    TIOParams params;
    params.SetImageIndex(page);
    const auto add = [&](TPdfDocument::TPart part) {
        TPXLayer& layer =
            *read.Layers.emplace_back(std::make_unique<TPXImageLayer>(nullptr, std::move(part.Picture)));
        layer.SetBounds(part.Place.X, part.Place.Y, 0, 0);
        layer.SetName(Shortened(part.Text, 50));
    };
    const bool isRead = RunCodec(progress, [&] {
        // A plug-in knows pictures only.
        if (PXGlobalSettings().ActivePDFEngine(true) != pxenDLL) {
            TPdfDocument::TPart whole{.Picture = std::make_unique<TPXBitmap>()};
            if (whole.Picture->Read(stream, ioPDF, &params))
                add(std::move(whole));
            return;
        }
        TPdfDocument document;
        document.SetGoesOn([&] { return NotifyProgress(progress, 0); });
        document.LoadFromStream(stream);
        // With no bitmap this fills `params`, whose width and height `RenderParts` needs next.
        RenderPdfPageToBitmap(nullptr, document, page, {}, clWhite, params);
        const bool annotations = PXGlobalSettings().PdfViewerDefaults().Options.Has(pxpoAnnotations);
        for (TPdfDocument::TPart& part : document.RenderParts(
                 page, {.Size = {params.Width, params.Height}, .Options = {.Annotations = annotations}}))
            add(std::move(part));
    });
    // Layers added before a failure are dropped, so a page is never returned in part.
    if (!isRead)
        return {};
    read.DpiX = params.DpiX();
    read.DpiY = params.DpiY();
    return read;
}

void OfferPagesAsLayers() {
    PageLayersReader() = ReadPageLayers;
}

}
