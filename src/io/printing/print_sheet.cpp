/*
 * Converts between inches on paper and dots of a canvas, for a real page as well as a reduced
 * preview. On() or Preview() creates the sheet, and the other methods work with its resolution and
 * its size in inches, so the same layout suits both. Headings take two steps: PrepareHeading
 * leaves its font on the canvas, and DrawHeading relies on it still being there.
 */
#include "io/printing/print_sheet.h"

#include <algorithm>

#include "io/printing/page_layout.h"
#include "platform/desktop/printer.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

TPXPrintSheet TPXPrintSheet::On(TCanvas& canvas, const TPXPrintPage& page) {
    const TPrinter* printer = TPrinter::OfCanvas(canvas);
    const int ownDpi = printer ? printer->Resolution() : 96;
    const double dpiX = page.DpiX == -1 ? ownDpi : page.DpiX;
    const double dpiY = page.DpiY == -1 ? ownDpi : page.DpiY;
    const TSize size = canvas.SurfaceSize();
    return {canvas, dpiX, dpiY, page.Width == -1 ? size.Width / dpiX : page.Width,
            page.Height == -1 ? size.Height / dpiY : page.Height};
}

std::optional<TPXPrintSheet> TPXPrintSheet::Preview(TBitmap& destination, TSize maximum,
                                                    const TPrinter& printer) {
    // A page of 5100 x 6600 dots at 600 dpi with a maximum of 515 x 665 gets the scale 0.1. The
    // bitmap has 510 x 660 pixels at 60 dpi, and the sheet still measures 8.5 x 11 inches.
    const double width = printer.PageWidth(), height = printer.PageHeight(), dpi = printer.Resolution();
    const double scale = std::min((maximum.Width - 5) / width, (maximum.Height - 5) / height);
    const TSize size{TruncCoordinate(width * scale), TruncCoordinate(height * scale)};
    if (size.Width < 1 || size.Height < 1)
        return std::nullopt;
    // Drops the old pixels first, so that changing the format has nothing to convert.
    destination.SetSize(0, 0);
    destination.SetPixelFormat(pf24bit);
    destination.SetSize(size.Width, size.Height);
    if (dpi * scale < 1)
        return std::nullopt;
    // The resolution isn't rounded, or the page would have more inches than the printer's.
    return TPXPrintSheet{destination.Canvas(), dpi * scale, dpi * scale, width / dpi, height / dpi};
}

EPXException NoRoomForImage() {
    return EPXException("The margins and the size leave no room for the image");
}

void TPXPrintSheet::RequireRoomFor(const TPXPrintLayout& layout) const {
    // Tries a square of one inch without a heading; only whether there is a layout matters.
    if (!LayOutPicture({1, 1}, Width, Height, 0, layout, true))
        throw NoRoomForImage();
}

TRect TPXPrintSheet::ToPixels(const TPXPrintRectangle& rect) const {
    constexpr double Farthest = 1 << 29; // so that position and size can be added without overflow
    auto pixels = [&](double inches, double dpi) {
        return TruncCoordinate(std::clamp(inches * dpi, -Farthest, Farthest));
    };
    // Position and size are converted separately. At 300 dpi, X = 0.5 and Width = 2.25 give 150
    // and 675, so the right edge is at 825.
    return Bounds(pixels(rect.X, DpiX), pixels(rect.Y, DpiY), pixels(rect.Width, DpiX),
                  pixels(rect.Height, DpiY));
}

void TPXPrintSheet::OutlineMargins(const TPXPrintMargins& margins) const {
    const TSize size = Canvas.SurfaceSize();
    const TRect frame{TruncCoordinate(DpiX * margins.Left), TruncCoordinate(DpiY * margins.Top),
                      TruncCoordinate(size.Width - DpiX * margins.Right),
                      TruncCoordinate(size.Height - DpiY * margins.Bottom)};
    if (frame.IsEmpty())
        return;
    // Without a clear brush the rectangle would be filled and cover the page. The pen is reset
    // because earlier drawing may have changed it.
    Canvas.Brush().SetStyle(bsClear);
    Canvas.Pen() = {};
    Canvas.Pen().SetColor(clSilver);
    Canvas.Pen().SetStyle(psDot);
    Canvas.Rectangle(frame);
}

QString TPXPrintSheet::PrepareHeading(const TPXPrintHeading& heading, const TPXPrintMargins& margins,
                                      TPXShortenSide side, const TPXPrintPageEvent& onPrintPage, void* sender,
                                      TPXPrintPageInfo info) const {
    QString text = heading.Text;
    // The font is also needed when only the handler provides a text: the canvas's own font is a few dots
    // high.
    if (!text.isEmpty() || onPrintPage) {
        TFont& font = Canvas.Font();
        font.SetStyle({fsBold});
        // The height is a percentage of the page: 5 percent of 11 inches at 300 dpi are 165 dots.
        // It is at least 1, even on a tiny preview.
        font.SetHeight(std::max(RoundCoordinate(DpiY * Height * heading.Height / 100), 1));
        font.SetColor(heading.Color);
    }
    if (onPrintPage) {
        info.DpiX = TruncCoordinate(DpiX);
        info.DpiY = TruncCoordinate(DpiY);
        info.PrintWidth = Width;
        info.PrintHeight = Height;
        onPrintPage(sender, info, text, Canvas.Font());
    }
    // Shortened only now, because the handler may have changed both the text and the font that it
    // is measured in.
    return ShortenTextToWidth(text, side, Canvas,
                              RoundCoordinate(DpiX * (Width - margins.Left - margins.Right)));
}

void TPXPrintSheet::DrawHeading(const QString& text, const TPXPrintMargins& margins) const {
    if (text.isEmpty())
        return;
    // The space left beside the text, in inches. With a width of 8.5, margins of 1 and a text of
    // 600 dots at 300 dpi, 4.5 are free, and the text starts at (1 + 2.25) * 300 = 975.
    const double free = Width - margins.Left - margins.Right - Canvas.TextWidth(text) / DpiX;
    Canvas.Brush().SetStyle(bsClear);
    Canvas.TextOut(TruncCoordinate((margins.Left + free / 2) * DpiX), TruncCoordinate(DpiY * margins.Top),
                   text);
}

}
