// Printing the images of a list, each on its own page. The code is in this folder as a view draws the
// annotations.
#include "io/printing/print_sheet.h"
#include "io/pxmio.h"
#include "platform/desktop/printer.h"

namespace pixolan {

// Calls `print` with a component for one image, at its full resolution.
static void WithImage(TPixolanMIO& list, int idx, const std::function<void(TPixolanIO&)>& print) {
    TPXBitmap* bitmap = list.HasImageList() ? list.AccessImageBitmap(idx, true) : nullptr;
    if (!bitmap)
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    const TControlScope giveBack = list.AtEnd([&] { list.ReleaseImageBitmap(idx, false); });
    TPixolanIO io(*bitmap);
    io.AssignParams(*list.Params(idx));
    io.OnPrintPage = list.Firing(list.OnPrintPage);
    io.PrintIndex = idx;
    io.PrintingMaintainAR = list.PrintingMaintainAR;
    io.PrintingFilterOnSubsampling = list.PrintingFilterOnSubsampling;
    print(io);
}

static std::vector<int> ImagesMeantBy(TPixolanMIO& list, int imageIndex) {
    const TPXAttachedMView* view = list.AttachedMView();
    if (imageIndex != AllImages && (imageIndex != SelectedImages || !view))
        return {imageIndex == SelectedImages ? 0 : imageIndex};
    if (imageIndex == SelectedImages && view->SingleVisibleFrame() >= 0)
        return {view->SingleVisibleFrame()};
    std::vector<int> indexes = list.ImagesToWrite(imageIndex == SelectedImages);
    std::ranges::sort(indexes);
    return indexes;
}

bool TPixolanMIO::PrintImage(int imageIndex, TCanvas* canvas, const TPXPrintLayout& layout,
                             bool printAnnotations, const TPXPrintHeading& heading, bool autoOrient,
                             const std::function<bool(int percent)>& goesOn) {
    const std::vector<int> indexes = ImagesMeantBy(*this, imageIndex);
    SetAborting(indexes.empty());
    if (indexes.empty())
        return false;
    TPXPrintSheet::On(canvas ? *canvas : Printer().Canvas()).RequireRoomFor(layout);
    std::optional<TPrintJob> job;
    TPrinter* const ofCanvas = canvas ? TPrinter::OfCanvas(*canvas) : nullptr;
    bool isWanted = true;
    for (size_t k = 0; k < indexes.size() && isWanted; ++k) {
        const auto ofAll = [&](int percent) {
            return isWanted = !goesOn || goesOn(int((k * 100 + size_t(percent)) / indexes.size()));
        };
        // A page is begun only for an image that is there.
        WithImage(*this, indexes[k], [&](TPixolanIO& io) {
            if (k > 0)
                (ofCanvas ? *ofCanvas : Printer()).NewPage();
            else if (!canvas)
                job.emplace(Printer());
            io.PrintImage(canvas, layout, {.Annotations = printAnnotations}, heading, autoOrient, ofAll);
        });
    }
    if (job && isWanted)
        job->Finish();
    return isWanted;
}

void TPixolanMIO::PrintImagePos(int imageIndex, TCanvas* canvas, const TPXPrintRectangle& place,
                                double gammaCorrection, bool printAnnotations) {
    WithImage(*this, imageIndex, [&](TPixolanIO& io) {
        io.PrintImagePos(canvas, place, gammaCorrection, {.Annotations = printAnnotations});
    });
}

int TPixolanMIO::PreviewPrintImage(int imageIndex, TBitmap& destination, TSize maximum, TPrinter* printer,
                                   const TPXPrintLayout& layout, bool printAnnotations, int previewPage) {
    int pages = 0;
    WithImage(*this, imageIndex, [&](TPixolanIO& io) {
        pages = io.PreviewPrintImage(destination, maximum, printer, layout, {.Annotations = printAnnotations},
                                     {}, previewPage);
    });
    return pages;
}

}
