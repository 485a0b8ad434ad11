// Prints or previews a single bitmap.
#include <algorithm>

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "io/printing/page_layout.h"
#include "io/printing/picture_drawing.h"
#include "io/printing/print_sheet.h"
#include "platform/desktop/printer.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

constexpr double HeadingLineSpacing = 1.15;

// A picture and its heading, laid out on a sheet.
class TPicturePages {
public:
    // The heading is prepared first because that sets the font of the canvas, which the height
    // below is measured in. `sheet` and `layout` are kept by reference and must outlive this
    // object, as must the bitmap.
    TPicturePages(TPixolanIO& io, const TPXBitmap& bitmap, QSizeF inches, const TPXPrintSheet& sheet,
                  const TPXPrintLayout& layout, TPXPrintHeading heading)
        : fIO(io), fBitmap(bitmap), fSheet(sheet), fSettings(layout) {
        heading.Text.remove("###");
        fHeading = sheet.PrepareHeading(heading, layout.Margins, pxshEnd, io.Firing(io.OnPrintPage), &io,
                                        {.Index = io.PrintIndex});
        const double headingHeight = sheet.Canvas.TextHeight(fHeading) / sheet.DpiY * HeadingLineSpacing;
        WriteDebugLog("TPixolanIO.PrintImageEx: setting page sizes");
        // An empty size leaves `fLayout` unset, which Count() reports as 0 pages.
        if (!inches.isEmpty())
            fLayout = LayOutPicture(inches, sheet.Width, sheet.Height, headingHeight, layout,
                                    io.PrintingMaintainAR);
    }

    int Count() const { return fLayout ? fLayout->PageCount() : 0; }

    // `page` counts from 0, and callers must check Count() first, as a layout is needed. The
    // heading is drawn in the font that the constructor left on the canvas.
    void Draw(int page) const {
        if (page == 0)
            fSheet.DrawHeading(fHeading, fSettings.Margins);
        TCanvas& canvas = fSheet.Canvas;
        if (Count() == 1) {
            fIO.PrintImagePosEx(fBitmap, canvas, fSheet.DpiX, fSheet.DpiY, fLayout->Picture,
                                fSettings.GammaCorrection, false);
            return;
        }
        // Each page shows a part of the whole poster. Tiles that consist of whole source pixels would leave
        // gaps.
        const auto restore = qScopeGuard([&, state = canvas.SaveState()] { canvas.RestoreState(state); });
        // The clip is undone after each page, because clips intersect and this one would otherwise
        // still limit the next drawing.
        canvas.IntersectClip(fSheet.ToPixels(fLayout->Area));
        fIO.PrintImagePosEx(fBitmap, canvas, fSheet.DpiX, fSheet.DpiY, fLayout->PictureOnPage(page),
                            fSettings.GammaCorrection, false);
    }

private:
    TPixolanIO& fIO;
    const TPXBitmap& fBitmap;
    const TPXUse fUse = Occupy(&fBitmap); // protects the bitmap from the handler that changes the heading
    const TPXPrintSheet& fSheet;
    const TPXPrintLayout& fSettings;
    QString fHeading;
    std::optional<TPXPicturePlacement> fLayout;
};

// A picture without a resolution gets one pixel per dot of the device.
QSizeF InchesOf(TSize pixels, const TIOParams& params, double deviceDpiX, double deviceDpiY) {
    // A resolution of 1 or less counts as unknown. At 600 dots per inch, 3000 x 2400 pixels then
    // become 5 x 4 inches.
    if (params.DpiX() > 1 && params.DpiY() > 1)
        return params.InchesOf(pixels);
    return {pixels.Width / deviceDpiX, pixels.Height / deviceDpiY};
}

}

// The pointer has no owner, so it never deletes the bitmap.
TPXPrintPicture::TPXPrintPicture(const TPXBitmap& bitmap)
    : Bitmap(std::shared_ptr<void>(), &bitmap), Size{bitmap.Width(), bitmap.Height()} {}

// Returns the number of pages in the layout, even if only one of them was drawn, or 0 when
// `goesOn` stopped the printing.
int TPixolanIO::PrintImageEx(const TPXPrintPicture& picture, TCanvas* canvas, const TPXPrintPage& page,
                             const TPXPrintLayout& layout, const TPXPrintHeading& heading, bool printing,
                             int previewPage, bool autoOrient,
                             const std::function<bool(int percent)>& goesOn) {
    WriteDebugLog("TPixolanIO.PrintImageEx: begin");
    const TPXBitmap& bitmap = *picture.Bitmap;
    if (bitmap.IsEmpty())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    const TPXPrintSheet sheet = TPXPrintSheet::On(canvas ? *canvas : Printer().Canvas(), page);
    QSizeF inches = InchesOf(picture.Size, Params(), sheet.DpiX, sheet.DpiY);
    std::optional<TPXBitmap> turned;
    // Turns the picture only if the page has the width of the device. A picture of 6 x 4 inches on
    // a sheet of 8.5 x 11 is wide while the sheet is not, so it becomes 4 x 6.
    if (autoOrient && page.Width == -1 &&
        (inches.width() > inches.height()) != (sheet.Width > sheet.Height)) {
        turned.emplace(bitmap).Rotate(90, pxrFast, clWhite);
        inches.transpose();
    }
    const TPicturePages pages(*this, turned ? *turned : bitmap, inches, sheet, layout, heading);
    if (pages.Count() == 0)
        throw NoRoomForImage();

    // The job begins after the check for room, so that a layout without pages raises its exception
    // before anything reaches the printer. With a canvas from the caller, no job is begun or
    // finished here.
    std::optional<TPrintJob> job;
    if (!canvas)
        job.emplace(Printer());
    // A layout of one page shows that page for any number. Otherwise a number past the end draws
    // nothing, and a negative one stands for the first page.
    if (previewPage >= 0 || !printing) {
        const int only = pages.Count() == 1 ? 0 : std::max(previewPage, 0);
        if (only < pages.Count())
            pages.Draw(only);
    } else {
        // The canvas may belong to another printer than Printer(), and new pages must then be
        // started on that one.
        TPrinter* printer = TPrinter::OfCanvas(sheet.Canvas);
        for (int i = 0; i < pages.Count(); ++i) {
            if (i > 0)
                (printer ? *printer : Printer()).NewPage();
            pages.Draw(i);
            // With 3 pages the handler is told 33, 66 and 100. Stopping returns before Finish() is
            // called.
            if (goesOn && !goesOn((i + 1) * 100 / pages.Count()))
                return 0;
        }
    }
    if (job)
        job->Finish();
    WriteDebugLog("TPixolanIO.PrintImageEx: end");
    return pages.Count();
}

void TPixolanIO::PrintImagePosEx(const TPXBitmap& bitmap, TCanvas& canvas, double dpiX, double dpiY,
                                 const TPXPrintRectangle& place, double gammaCorrection, bool maintainAR) {
    WriteDebugLog("TPixolanIO.PrintImagePosEx: begin");
    TRect box = TPXPrintSheet{canvas, dpiX, dpiY, 0, 0}.ToPixels(place);
    if (place.Width > 0 && place.Height > 0) { // also a very long picture must appear
        box.Right = std::max(box.Right, box.Left + 1);
        box.Bottom = std::max(box.Bottom, box.Top + 1);
    }
    // TPicturePages passes False for `maintainAR`, since its layout has already been given
    // PrintingMaintainAR.
    if (maintainAR && !box.IsEmpty())
        box = CalcFitRectInBox(Params().ShapeOf({bitmap.Width(), bitmap.Height()}), box,
                               {.CenterH = true, .CenterV = true});
    DrawPicture(canvas, dpiY, box, *InSRGB(bitmap), PrintingFilterOnSubsampling, gammaCorrection);
    WriteDebugLog("TPixolanIO.PrintImagePosEx: end");
}

int TPixolanIO::PreviewPrintImageEx(const TPXPrintPicture& picture, TBitmap& destination, TSize maximum,
                                    TPrinter* printer, const TPXPrintLayout& layout,
                                    const TPXPrintHeading& heading, int previewPage) {
    const TPrinter& device = printer ? *printer : Printer();
    const std::optional<TPXPrintSheet> sheet = TPXPrintSheet::Preview(destination, maximum, device);
    if (!sheet)
        return 0;
    // The printer's own resolution is used, not the reduced one of the sheet. A picture without a
    // resolution thus gets the same inches as on paper: 3000 pixels at 600 dpi are 5 inches, but
    // would be 50 on a preview with 60.
    const double dpi = device.Resolution();
    const TPicturePages pages(*this, *picture.Bitmap, InchesOf(picture.Size, Params(), dpi, dpi), *sheet,
                              layout, heading);
    // Unlike in PrintImageEx, a number past the end shows the last page. Without pages the upper
    // limit would be -1, below the lower one, which std::clamp doesn't allow.
    if (pages.Count() > 0)
        pages.Draw(std::clamp(previewPage, 0, pages.Count() - 1));
    sheet->OutlineMargins(layout.Margins);
    return pages.Count();
}

QString TPixolanIO::PrintLogFile() {
    return DebugLogFile();
}

void TPixolanIO::SetPrintLogFile(const QString& fileName) {
    SetDebugLogFile(fileName);
}

}
