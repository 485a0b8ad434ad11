/*
 * Reads a page of a PDF stream as layers and offers that reader to the import of layers. With the
 * engine, the page is rendered in parts, and each becomes a layer at its place. With a plug-in,
 * the whole page is one layer. The result also carries `Describe`, which fills in parameters later
 * and therefore keeps alive what it needs.
 */
#include "pdf/parts/page_layers.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "layers/model/shortened_text.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/files/streams.h"
#include "viewer/layers/page_layers.h"

namespace pixolan {

static TPageLayers ReadPageLayers(TStream& stream, int page, TProgressRec progress) {
    TPageLayers read;
    const auto add = [&](TPdfDocument::TPart part) {
        TPXLayer& layer =
            *read.Layers.emplace_back(std::make_unique<TPXImageLayer>(nullptr, std::move(part.Picture)));
        layer.SetBounds(part.Place.X, part.Place.Y, 0, 0);
        layer.SetName(Shortened(part.Text, 50));
    };
    const bool isRead = RunCodec(progress, [&] {
        // A plug-in can only read pages as pictures.
        if (PXGlobalSettings().ActivePDFEngine(true) != pxenDLL) {
            // Shared, because `Describe` reads the resolution from it after this function has
            // returned.
            const auto params = std::make_shared<TIOParams>();
            params->SetImageIndex(page);
            TPdfDocument::TPart whole{.Picture = std::make_unique<TPXBitmap>()};
            if (whole.Picture->Read(stream, ioPDF, params.get()))
                add(std::move(whole));
            read.Describe = [=](TIOParams& shown) { shown.UpdateDpi(params->DpiX(), params->DpiY()); };
            return;
        }
        const auto document = std::make_shared<TPdfDocument>();
        // The callback refers to the local `progress`, so it must not outlive this function.
        document->SetGoesOn([&] { return NotifyProgress(progress, 0); });
        // The name helps the user to recognise the file when asked for its password.
        const auto* file = dynamic_cast<const TFileStream*>(&stream);
        document->LoadFromStream(stream, {}, file ? file->FileName() : QString());
        const TSize size = CalcPdfPageRaster(document->PageSize(page), {}).Size;
        const bool annotations = PXGlobalSettings().PdfViewerDefaults().Options.Has(pxpoAnnotations);
        for (TPdfDocument::TPart& part : document->RenderParts(page, size, annotations))
            add(std::move(part));
        // `Describe` keeps the document, whose callback would otherwise refer to a progress record
        // that is gone.
        document->SetGoesOn({});
        read.Describe = [=](TIOParams& params) {
            RenderPdfPageToBitmap(nullptr, *document, page, {}, clWhite, params);
        };
    });
    // After a failure, neither the layers read so far nor `Describe` are handed out.
    return isRead ? std::move(read) : TPageLayers();
}

void OfferPagesAsLayers() {
    PageLayersReader() = ReadPageLayers;
}

}
