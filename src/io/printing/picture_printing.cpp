// Prints or previews a single bitmap.
#include "bitmap/color_profile/color_matching.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "io/printing/page_layout.h"
#include "io/printing/print_sheet.h"
#include "platform/desktop/printer.h"

namespace pixolan {

namespace {

constexpr double HeadingLineSpacing = 1.15;

// A picture and its heading, laid out on a sheet.
class TPicturePages {
public:
    TPicturePages(TPixolanIO& io, const TPXBitmap& bitmap, QSizeF inches, const TPXPrintSheet& sheet,
                  const TPXPrintLayout& layout, TPXPrintHeading heading)
        : fIO(io), fBitmap(bitmap), fSheet(sheet), fSettings(layout) {
        heading.Text.remove("###");
        fHeading = sheet.PrepareHeading(heading, layout.Margins, pxshEnd, io.Firing(io.OnPrintPage), &io,
                                        {.Index = io.PrintIndex});
        const double headingHeight = sheet.Canvas.TextHeight(fHeading) / sheet.DpiY * HeadingLineSpacing;
        WriteDebugLog("TPixolanIO.PrintImageEx: setting page sizes");
        if (!inches.isEmpty())
            fLayout = LayOutPicture(inches, sheet.Width, sheet.Height, headingHeight, layout,
                                    io.PrintingMaintainAR);
    }

    int Count() const { return fLayout ? fLayout->PageCount() : 0; }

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
QSizeF InchesOf(const TPXBitmap& bitmap, const TIOParams& params, double deviceDpiX, double deviceDpiY) {
    if (params.DpiX() > 1 && params.DpiY() > 1)
        return params.InchesOf({bitmap.Width(), bitmap.Height()});
    return {bitmap.Width() / deviceDpiX, bitmap.Height() / deviceDpiY};
}

}

int TPixolanIO::PrintImageEx(const TPXBitmap& bitmap, TCanvas* canvas, const TPXPrintPage& page,
                             const TPXPrintLayout& layout, const TPXPrintHeading& heading, bool printing,
                             int previewPage, bool autoOrient) {
    WriteDebugLog("TPixolanIO.PrintImageEx: begin");
    if (bitmap.IsEmpty())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    const TPXPrintSheet sheet = TPXPrintSheet::On(canvas ? *canvas : Printer().Canvas(), page);
    QSizeF inches = InchesOf(bitmap, Params(), sheet.DpiX, sheet.DpiY);
    std::optional<TPXBitmap> turned;
    if (autoOrient && page.Width == -1 &&
        (inches.width() > inches.height()) != (sheet.Width > sheet.Height)) {
        turned.emplace(bitmap).Rotate(90, pxrFast, clWhite);
        inches.transpose();
    }
    const TPicturePages pages(*this, turned ? *turned : bitmap, inches, sheet, layout, heading);
    if (pages.Count() == 0)
        throw NoRoomForImage();

    std::optional<TPrintJob> job;
    if (!canvas)
        job.emplace(Printer());
    if (previewPage >= 0 || !printing) {
        const int only = pages.Count() == 1 ? 0 : std::max(previewPage, 0);
        if (only < pages.Count())
            pages.Draw(only);
    } else {
        TPrinter* printer = TPrinter::OfCanvas(sheet.Canvas);
        for (int i = 0; i < pages.Count(); ++i) {
            if (i > 0)
                (printer ? *printer : Printer()).NewPage();
            pages.Draw(i);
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
    if (maintainAR && !box.IsEmpty())
        box = CalcFitRectInBox(Params().ShapeOf({bitmap.Width(), bitmap.Height()}), box,
                               {.CenterH = true, .CenterV = true});
    // Grey pixels would blur the letters of a fax, and an icon that fills a page should show its pixels.
    const int64_t mostDotsOfPixel = bitmap.PixelFormat() == px1g ? 1 : 64;
    const bool showsPixels = box.Width() >= bitmap.Width() * mostDotsOfPixel;
    const TResampleFilter filter = showsPixels ? rfNone : PrintingFilterOnSubsampling;
    WriteDebugLog(filter != rfNone
                      ? "TPixolanIO.PrintImagePosEx: calling RenderToCanvas with subsampling filter"
                      : "TPixolanIO.PrintImagePosEx: calling RenderToCanvas without subsampling filter");
    InSRGB(bitmap)->RenderToCanvas(canvas, box, filter, gammaCorrection, clWhite);
    WriteDebugLog("TPixolanIO.PrintImagePosEx: end");
}

int TPixolanIO::PreviewPrintImageEx(const TPXBitmap& bitmap, TBitmap& destination, TSize maximum,
                                    TPrinter* printer, const TPXPrintLayout& layout,
                                    const TPXPrintHeading& heading, int previewPage) {
    const TPrinter& device = printer ? *printer : Printer();
    const std::optional<TPXPrintSheet> sheet = TPXPrintSheet::Preview(destination, maximum, device);
    if (!sheet)
        return 0;
    const double dpi = device.Resolution();
    const TPicturePages pages(*this, bitmap, InchesOf(bitmap, Params(), dpi, dpi), *sheet, layout, heading);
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
