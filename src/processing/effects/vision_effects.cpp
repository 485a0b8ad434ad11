#include "processing/effects/vision_effects.h"

#include <algorithm>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "platform/engines/vision.h"

namespace pixolan {

namespace {

// Format, alpha channel and settings of the bitmap stay.
void TakeRows(TPXBitmap& bitmap, const TPXVisionImage& image) {
    for (int y = 0; y < bitmap.Height(); ++y)
        std::copy_n(image.Row(y), image.RowLen(), bitmap.Scanline(y));
    bitmap.Changed();
}

std::vector<QPointF> QtPoints(std::span<const TDPoint> points) {
    std::vector<QPointF> converted;
    for (const TDPoint& point : points)
        converted.emplace_back(point.X, point.Y);
    return converted;
}

void WarpPlane(TPXBitmap& plane, std::span<const TDPoint> from, std::span<const TDPoint> to,
               std::optional<TColor> fillColor) {
    const auto image = plane.GetPXVisionImage(true);
    std::shared_ptr<TPXVisionImage> fill;
    if (fillColor) {
        TPXBitmap pixel(1, 1, plane.PixelFormat());
        pixel.SetPixels(0, 0, ColorToTRGB(*fillColor));
        fill = pixel.GetPXVisionImage(true);
    }
    TakeRows(plane, *Engine<IVisionEngine>().Warp(*image, QtPoints(from), QtPoints(to), fill.get()));
}

}

void WarpBitmapByPoints(TPXBitmap& bitmap, std::span<const TDPoint> from, std::span<const TDPoint> to,
                        std::optional<TColor> fillColor) {
    if (bitmap.IsEmpty())
        return;
    if (bitmap.PixelFormat() == px1g || bitmap.PixelFormat() == px8p)
        bitmap.SetPixelFormat(px24RGB);
    WarpPlane(bitmap, from, to, fillColor);
    if (TPXBitmap* alpha = bitmap.AlphaChannelOpt(); alpha && !alpha->SyncFull()) {
        WarpPlane(*alpha, from, to, fillColor ? std::optional<TColor>(clWhite) : std::nullopt);
        alpha->SyncFull();
    }
}

void InpaintBitmap(TPXBitmap& bitmap, TPXBitmap& mask, int radius, int method) {
    // The library looks at the neighbours of a pixel on all sides.
    if (bitmap.Width() < 3 || bitmap.Height() < 3)
        return;
    const auto image = bitmap.GetPXVisionImage(true);
    TakeRows(bitmap, *Engine<IVisionEngine>().Inpaint(*image, *mask.GetPXVisionImage(true), radius, method));
}

void DenoiseBitmap(TPXBitmap& bitmap, double strength) {
    constexpr int PatchSize = 7, WindowSize = 21;
    static_assert(DenoiseReach == PatchSize / 2 + WindowSize / 2);
    if (const auto image = bitmap.GetPXVisionImage(true))
        TakeRows(bitmap, *Engine<IVisionEngine>().Denoise(*image, strength, strength, PatchSize, WindowSize));
}

}
