/*
 * Hands pictures to the vision engine for warping, inpainting and denoising, and copies the
 * results back into the same bitmap. Each operation wraps the bitmap as an engine image, receives
 * a new image and passes it to TakeRows. Warping sends translucent and CIELab pictures through
 * MixPixels, one float channel at a time. Denoising splits smaller pictures into overlapping
 * bands, because the engine wouldn't use threads for them.
 */
#include "processing/effects/vision_effects.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "platform/engines/vision.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Keeps the format, the alpha channel and the settings of the bitmap.
void TakeRows(TPXBitmap& bitmap, const TPXVisionImage& image) {
    // The image must have the size and the pixel format of the bitmap. Rows are copied singly, so
    // the two may pad their rows differently.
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
    // Bits and palette indexes can't be interpolated. This comes first, as the fill pixel below
    // takes its format from the bitmap.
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
        // The fill pixel must match the float samples, and its value differs from channel to
        // channel. Without a fill colour it stays empty, and the black that is passed to MixPixels
        // below isn't used here.
        if (fillColor) {
            fill.Allocate(1, 1, px32f);
            fill.Row<float>(0)[0] = channel.Uncovered;
        }
        Warp(channel.Samples, from, to, fill);
    };
    MixPixels(bitmap, warp, {fillColor.value_or(clBlack)});
}

void InpaintBitmap(TPXBitmap& bitmap, TPXBitmap& mask, int radius, int method) {
    // The library needs neighbours on all sides of a pixel.
    if (bitmap.Width() < 3 || bitmap.Height() < 3)
        return;
    const auto image = bitmap.GetPXVisionImage(true);
    TakeRows(bitmap, *Engine<IVisionEngine>().Inpaint(*image, *mask.GetPXVisionImage(true), radius, method));
}

static void DenoiseInOnePiece(TPXBitmap& bitmap, double strength) {
    constexpr int PatchSize = 7, WindowSize = 21;
    // 7 / 2 + 21 / 2 = 3 + 10 = 13. DenoiseBitmap overlaps its bands by this much, so other sizes
    // need another DenoiseReach.
    static_assert(DenoiseReach == PatchSize / 2 + WindowSize / 2);
    if (const auto image = bitmap.GetPXVisionImage(true))
        TakeRows(bitmap, *Engine<IVisionEngine>().Denoise(*image, strength, strength, PatchSize, WindowSize));
}

void DenoiseBitmap(TPXBitmap& bitmap, double strength) {
    // The library uses threads only for larger pictures, but needs microseconds per pixel.
    constexpr int64_t SpreadByLibrary = 1 << 20;
    constexpr int LeastRows = 32; // without the surrounding rows that a band reads
    const int width = bitmap.Width(), height = bitmap.Height();
    // The huge height asks for as many threads as a large picture would get, since even a small
    // one is slow here. A picture of 100 rows gets at most 3 bands, and one below 64 rows is done
    // in one piece.
    const int bands = std::min(GetImageProcThreadCount(width, INT32_MAX), height / LeastRows);
    if (bands < 2 || int64_t(width) * height >= SpreadByLibrary)
        return DenoiseInOnePiece(bitmap, strength);
    // Bands read rows that their neighbours overwrite, so they need an untouched copy.
    const std::unique_ptr<TPXBitmap> noisy = CopyPixelsOf(bitmap);
    RunInBandCount(bands, height, [&](int, int first, int end) {
        // For rows 32 to 63 of 96, the part holds rows 19 to 76, and row 32 is its row 13. Only
        // the inner rows are copied back, as those near a cut lack neighbours. The rectangle of
        // the part includes its right and bottom, hence the - 1.
        const int top = std::max(first - DenoiseReach, 0), bottom = std::min(end + DenoiseReach, height);
        TPXBitmap part(std::as_const(*noisy), TRect{0, top, width - 1, bottom - 1});
        DenoiseInOnePiece(part, strength);
        for (int y = first; y < end; ++y)
            std::copy_n(part.Scanline(y - top), int64_t(width) * bitmap.BitCount() / 8, bitmap.Scanline(y));
    });
    bitmap.Changed();
}

}
