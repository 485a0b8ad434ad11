#include "processing/effects/vision_effects.h"

#include <algorithm>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "platform/engines/vision.h"
#include "processing/geometry/mixing.h"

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

// `fill` is a single pixel, or empty.
void Warp(TPXBitmap& bitmap, std::span<const TDPoint> from, std::span<const TDPoint> to, TPXBitmap& fill) {
    const auto image = bitmap.GetPXVisionImage(true), pixel = fill.GetPXVisionImage(true);
    TakeRows(bitmap, *Engine<IVisionEngine>().Warp(*image, QtPoints(from), QtPoints(to), pixel.get()));
}

}

void WarpBitmapByPoints(TPXBitmap& bitmap, std::span<const TDPoint> from, std::span<const TDPoint> to,
                        std::optional<TColor> fillColor) {
    if (bitmap.IsEmpty())
        return;
    if (bitmap.PixelFormat() == px1g || bitmap.PixelFormat() == px8p)
        bitmap.SetPixelFormat(px24RGB);
    TPXBitmap fill;
    if (!IsTranslucent(bitmap) && bitmap.PixelFormat() != pxCIELab) {
        if (fillColor) {
            fill.Allocate(1, 1, bitmap.PixelFormat());
            fill.SetPixels(0, 0, ColorToTRGB(*fillColor));
        }
        return Warp(bitmap, from, to, fill);
    }
    auto warp = [&](const TMixedChannel& channel) {
        if (fillColor) {
            fill.Allocate(1, 1, px32f);
            fill.Row<float>(0)[0] = channel.Uncovered;
        }
        Warp(channel.Samples, from, to, fill);
    };
    MixPixels(bitmap, warp, {fillColor.value_or(clBlack)});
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
