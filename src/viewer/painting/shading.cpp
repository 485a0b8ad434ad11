/*
 * Darkens the surroundings of a picture and draws hint boxes. The two shadows multiply the bytes
 * of a 24-bit bitmap directly, so drawing one again over the same pixels makes it darker. The
 * other functions paint through a canvas; a hint box is first measured and then drawn with the
 * same text and font.
 */
#include "viewer/painting/shading.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "processing/filters/blur.h"

namespace pixolan {

namespace {

// Pixels outside the bitmap are skipped, so callers may pass places beyond its edges.
void Darken(TBitmap& bitmap, int x, int y, double factor) {
    if (x < 0 || y < 0 || x >= bitmap.Width() || y >= bitmap.Height())
        return;
    uint8_t* pixel = bitmap.ScanLine(y) + 3 * x;
    for (int channel = 0; channel < 3; ++channel)
        pixel[channel] = uint8_t(pixel[channel] * factor);
}

// Returns the brightness: 0.2 beside the picture, nearly 0.9 at the outer edge of a band.
double BandFactor(int fromOuterEdge, int width) {
    // In a band 6 wide, distance 6 gives l = 3 and exp(-1.6), about 0.2; distance 1 gives l = 0.5
    // and about 0.87.
    const double l = fromOuterEdge / (width / 3.0);
    return std::exp(-0.1 - l * l / 6);
}

}

void DrawCropShadow(TBitmap& bitmap, const TRect& image) {
    constexpr int Band = 6;
    const auto [left, top, right, bottom] = image;
    for (int i = 0; i < Band; ++i) {
        const double factor = BandFactor(Band - i, Band);
        // This column runs down to `bottom + i` inclusive, while the row below stops before `right
        // + i`. So each pixel of the corner is darkened just once.
        for (int y = std::max(top + Band, 0); y <= std::min(bottom + i, bitmap.Height() - 1); ++y)
            Darken(bitmap, right + i, y, factor);
        for (int x = std::max(left + Band, 0); x < std::min(right + i, bitmap.Width()); ++x)
            Darken(bitmap, x, bottom + i, factor);
    }
}

void DrawSoftShadowAround(TBitmap& bitmap, const TRect& image) {
    constexpr int Border = 5;
    const TRect around = Inflated(image, Border);
    const TRect seen = Intersection(around, {0, 0, bitmap.Width(), bitmap.Height()});
    if (seen.IsEmpty())
        return;
    // The mask covers the whole surroundings, even where they leave the bitmap, so the blur isn't
    // cut off at the window's edge.
    TPXBitmap mask(around.Width() + 1, around.Height() + 1, px8g, 0.0);
    mask.FillRect(Border, Border, image.Width() + Border + 2, image.Height() + Border + 2, 255.0);
    GaussianBlurBitmap(mask, 2.5);
    // A blurred value of 102 leaves 1 - 102 / 255 = 0.6 of the brightness.
    for (int y = seen.Top; y < seen.Bottom; ++y)
        for (int x = seen.Left; x < seen.Right; ++x)
            if (!image.Contains({x, y}))
                Darken(bitmap, x, y, 1 - mask.Pixels_px8(x - around.Left, y - around.Top) / 255.0);
}

void ShadeOutsideRect(TCanvas& canvas, const TRect& outer, const TRect& inner) {
    if (inner.IsEmpty())
        return;
    const QRegion outside = QRegion(outer.ToQt()) - QRegion(inner.ToQt());
    TPainting painter(canvas, outer.ToQt());
    // The region's rectangles don't overlap, so the translucent black falls on each pixel once.
    for (const QRect& part : outside)
        painter->fillRect(part, QColor(0, 0, 0, 150));
}

TRect ViewHintBox(const TCanvas& canvas, TPoint point, TPXHAlign alignment, const QString& text,
                  const QString& sampleText) {
    constexpr int Distance = 6;
    const int width = std::max(canvas.TextWidth(text), canvas.TextWidth(sampleText)) + 16;
    int x = point.X;
    if (alignment == pxhCenter)
        x -= width / 2 + Distance;
    else if (alignment == pxhRight)
        x -= width + Distance;
    // Centred on X 100 with a width of 80: 100 - 46 = 54, plus 6 is 60, so the box spans 60 to
    // 140. The box keeps 6 pixels from the left and top edges, but nothing holds it back at the
    // right or bottom.
    x = std::max(x, 0) + Distance;
    return Bounds(x, std::max(point.Y, 0) + Distance, width, canvas.TextHeight(text) + 6);
}

void DrawViewHintBox(TCanvas& canvas, const TRect& box, const QString& text) {
    {
        const TPXHintStyle& style = PXGlobalSettings().HintStyle();
        TPainting painter(canvas, box.ToQt());
        painter->setPen(ToQColor(style.BorderColor, style.Transparency));
        painter->setBrush(ToQColor(style.FillColor, style.Transparency));
        // An outline reaches one pixel further than the size given to the painter, hence the -1.
        painter->drawRect(box.Left, box.Top, box.Width() - 1, box.Height() - 1);
    }
    canvas.Brush().SetStyle(bsClear);
    canvas.TextOut(box.Left + (box.Width() - canvas.TextWidth(text)) / 2, box.Top + 3, text);
}

}
