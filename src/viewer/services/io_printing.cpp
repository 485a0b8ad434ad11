// Printing the picture of the IO component. The code is in this folder as a view draws layers and
// annotations.
#include <algorithm>
#include <cmath>

#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "io/printing/print_sheet.h"
#include "platform/desktop/printer.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

void DrawAnnotations(const TIOParams& params, TPXBitmap& picture) {
    if (TPXPixelFormats{px1g, px8p, px8g, px16g}.Has(picture.PixelFormat()))
        picture.SetPixelFormat(px24RGB);
    if (params.ImagingAnnot().ObjectsCount() > 0)
        params.ImagingAnnot().DrawToBitmap(picture);
    else if (!params.PixolanAnnot().IsEmpty())
        params.PixolanAnnot().DrawToBitmap(picture);
}

// Returns with how many pixels, for each of the picture, layers are drawn. Letters on a small picture are
// then sharp on a sheet of A4 with 600 dots per inch, and on a poster of four such sheets with 300. If there
// are hundreds of large layers, they get fewer pixels, as drawing them takes long.
double DetailForPrint(TPixolanView& view) {
    constexpr double mostPixels = 35e6, fewLayers = 8;
    const TPXRectangle all = view.LayersRect(false, false);
    double drawn = 0;
    for (int i = 0; i < view.LayersCount(); ++i)
        drawn += double(view.GetLayer(i).Width()) * view.GetLayer(i).Height();
    const double area = std::max(double(all.width) * all.height, drawn / fewLayers);
    return std::max(std::floor(std::sqrt(mostPixels / area)), 1.0);
}

// Returns null when the merge was called off.
std::unique_ptr<TPXImageLayer> MergedForPrint(TPixolanIO& io, TPixolanView& view, double detail) {
    // An earlier save that has failed must still be repeated, whatever happens here.
    const TControlScope kept = io.AtEnd([&io, awaits = io.AwaitsSave.load()] { io.AwaitsSave = awaits; });
    std::unique_ptr<TPXImageLayer> merged;
    const bool isDone = io.RunOperation([&] {
        TProgressRec progress = io.ProgressOnView();
        merged = view.MergedStack(
            clWhite, [&](int percent) { return NotifyProgress(progress, percent); }, detail);
        NotifyProgress(progress, 100);
    });
    return isDone ? std::move(merged) : nullptr;
}

}

std::optional<TPXPrintPicture> TPixolanIO::PreparePrintBitmap(TPXPrintContent content) {
    WaitThreads(false);
    if (!PrepareBitmap(false, {}, false))
        return std::nullopt;
    auto* view = dynamic_cast<TPixolanView*>(AttachedPixolan());
    if (view)
        view->InteractionList().MakeWay();
    const bool withLayers =
        content.Layers && view && (view->LayersCount() > 1 || !LooksLikeItsBitmap(view->GetLayer(0)));
    if (!withLayers && !content.Annotations)
        return *PXBitmap();

    auto copy = std::make_shared<TPXBitmap>();
    TSize size{PXBitmap()->Width(), PXBitmap()->Height()};
    if (withLayers) {
        // A single picture has no letters, and annotations are drawn with its own pixels.
        const bool isSharper = view->LayersCount() > 1 && !content.Annotations && !content.KeepsPixels;
        const auto merged = MergedForPrint(*this, *view, isSharper ? DetailForPrint(*view) : 1);
        if (!merged)
            return std::nullopt;
        copy->AssignEx(*merged->Bitmap(), false);
        size = {merged->Width(), merged->Height()};
    } else {
        copy->Assign(*PXBitmap());
    }
    if (content.Annotations)
        DrawAnnotations(Params(), *copy);
    return TPXPrintPicture(copy, size);
}

int TPixolanIO::PrintImage(TCanvas* canvas, const TPXPrintLayout& layout, TPXPrintContent content,
                           const TPXPrintHeading& heading, bool autoOrient,
                           const std::function<bool(int percent)>& goesOn) {
    WriteDebugLog("TPixolanIO.PrintImage: begin");
    const auto picture = PreparePrintBitmap(content);
    if (!picture)
        return 0;
    const int pages = PrintImageEx(*picture, canvas, {}, layout, heading, true, -1, autoOrient, goesOn);
    WriteDebugLog("TPixolanIO.PrintImage: end");
    return pages;
}

int TPixolanIO::PrintImage(double margins, TPXVerticalPos verticalPos, TPXHorizontalPos horizontalPos,
                           const TPXPrintHeading& heading, bool autoOrient) {
    return PrintImage(nullptr, {{margins, margins, margins, margins}, verticalPos, horizontalPos}, {},
                      heading, autoOrient);
}

void TPixolanIO::PrintImagePos(TCanvas* canvas, const TPXPrintRectangle& place, double gammaCorrection,
                               TPXPrintContent content) {
    const auto picture = PreparePrintBitmap(content);
    if (!picture)
        return;
    std::optional<TPrintJob> job;
    if (!canvas)
        job.emplace(Printer());
    const TPXPrintSheet sheet = TPXPrintSheet::On(canvas ? *canvas : Printer().Canvas());
    PrintImagePosEx(*picture->Bitmap, sheet.Canvas, sheet.DpiX, sheet.DpiY, place, gammaCorrection,
                    PrintingMaintainAR);
    if (job)
        job->Finish();
}

int TPixolanIO::PreviewPrintImage(TBitmap& destination, TSize maximum, TPrinter* printer,
                                  const TPXPrintLayout& layout, TPXPrintContent content,
                                  const TPXPrintHeading& heading, int previewPage) {
    const auto picture = PreparePrintBitmap(content);
    return picture
               ? PreviewPrintImageEx(*picture, destination, maximum, printer, layout, heading, previewPage)
               : 0;
}

}
