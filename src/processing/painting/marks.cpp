// Dots, the marker pen and flood fills.

#include <cmath>
#include <cstring>
#include <numbers>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/colors/palettes.h"
#include "processing/painting/painting.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

void PaintDotGrid(TPXBitmap& bitmap, const TRect& region, int gap, TRGB color,
                  const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    const int64_t step = std::max(gap, 0) + int64_t(1);
    ForEachRow(area, onPercent, [&](int y) {
        if ((y - area.Top) % step == 0)
            for (int64_t x = area.Left; x < area.Right; x += step)
                bitmap.Row<TRGB>(y)[x] = color;
    });
}

// The disc is made of circles around its centre.
void PaintMarkerDot(TPXBitmap& bitmap, const TPenMarker& marker) {
    if (bitmap.PixelFormat() != px24RGB || !WholeBitmap(bitmap).Contains(marker.Center))
        return;
    TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    auto mark = [&](int x, int y) {
        x = std::clamp(x, 0, bitmap.Width() - 1);
        y = std::clamp(y, 0, bitmap.Height() - 1);
        TRGB& pixel = bitmap.Row<TRGB>(y)[x];
        if (!ColorsWithinTolerance(pixel, marker.Background, marker.Tolerance))
            return;
        pixel = marker.Color;
        if (alpha)
            alpha->Scanline(y)[x] = 255;
    };
    mark(marker.Center.X, marker.Center.Y);
    constexpr double fullTurn = 2 * std::numbers::pi;
    const int largest = std::min(marker.Radius, int(std::hypot(bitmap.Width(), bitmap.Height())) + 1);
    for (int radius = 1; radius <= largest; ++radius) {
        const int count = 2 * RoundToEven(fullTurn * radius);
        for (int i = 0; i < count; ++i) {
            const double angle = i * fullTurn / count;
            mark(RoundToEven(marker.Center.X + radius * std::cos(angle)),
                 RoundToEven(marker.Center.Y + radius * std::sin(angle)));
        }
    }
    bitmap.Changed();
}

void FloodFillBitmap(TPXBitmap& bitmap, const TWandSeed& seed, TColor color, int alpha) {
    TPXMask area;
    area.AllocateBits(bitmap.Width(), bitmap.Height(), 1);
    TWandSeed visible = seed;
    visible.SkipHidden = true;
    MagicWandFloodMask(bitmap, visible, area, 255);
    if (area.IsEmpty())
        return;
    TPXBitmap* channel = bitmap.AlphaChannelOpt();
    const bool hasOwnAlpha = bitmap.AlphaLocation() == iaRGBA;
    if (alpha >= 0 && (channel || hasOwnAlpha)) {
        const int before = bitmap.Alpha(seed.Point.X, seed.Point.Y);
        for (int y = area.Y1; y <= area.Y2; ++y)
            for (int x = area.X1; x <= area.X2; ++x)
                if (area.IsPointInside(x, y)) {
                    uint8_t& opacity = hasOwnAlpha ? bitmap.Row<TRGBA>(y)[x].a : channel->Scanline(y)[x];
                    // A smooth edge keeps its transparency relative to the seed.
                    opacity = ClampByte(before == 0 ? alpha : (opacity * alpha + before / 2) / before);
                }
        if (!hasOwnAlpha)
            channel->SyncFull();
    }
    if (color != clNone)
        ClearMasked(bitmap, area, ColorToTRGB(color));
}

}
