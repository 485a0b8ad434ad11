// Rotation by three shears: along the rows, along the columns, along the rows again.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

template <typename T, int Channels>
using TPixelOf = std::array<T, Channels>;

// A shift by whole pixels and by a part of one, in 1/4096.
struct TShift {
    int Whole;
    int Part;

    // Whole must be declared before Part, which is computed from it. Offsets are never negative
    // here, so cutting equals rounding down and Part lies between 0 and 4095. An offset of 2.25
    // gives 2 and 1024. Without antialiasing Part is 0, and Blend returns `current` alone.
    TShift(double offset, bool antialias)
        : Whole(int(offset)), Part(antialias ? int((offset - Whole) * 4096) : 0) {}

    // The pixel before the current one moves in by Part. With a Part of 1024, 100 before 200 gives
    // (102400 + 614400 + 2048) >> 12 = 175. The 2048 is half a unit, for rounding.
    uint8_t Blend(uint8_t previous, uint8_t current) const {
        return uint8_t((previous * Part + current * (4096 - Part) + 2048) >> 12);
    }
    float Blend(float previous, float current) const {
        return (previous * float(Part) + current * float(4096 - Part)) / 4096;
    }
};

// Moves a row of `count` pixels into another one, to begin at `column` there. The rest is background; pixels
// that fall outside are lost.
template <typename T, int Channels>
void ShiftRow(const T* source, int count, const TShift& shift, int column,
              const TPixelOf<T, Channels>& background, T* target, int targetWidth) {
    auto fill = [&](int from, int to) {
        for (int x = std::max(0, from); x < std::min(to, targetWidth); ++x)
            std::memcpy(target + int64_t(x) * Channels, background.data(), sizeof background);
    };
    fill(0, column);
    fill(column + count, targetWidth);
    // These are the source pixels that land inside the target. For a column of -3 the first three
    // are left out. If the row misses the target altogether, `first` isn't below `end`.
    int first = std::max(0, -column), end = std::min(count, targetWidth - column);
    if (first < end) {
        const T* in = source + int64_t(first) * Channels;
        T* out = target + int64_t(first + column) * Channels;
        int64_t samples = int64_t(end - first) * Channels;
        for (int c = 0; c < Channels; ++c)
            out[c] = shift.Blend(background[size_t(c)], in[c]);
        int64_t i = Channels;
        // The fixed count of 16 lets the compiler use vector instructions. The loop behind it does
        // the samples that are left over. Both start at the second pixel, so the one before can
        // always be read.
        for (; i + 16 <= samples; i += 16)
            for (int k = 0; k < 16; ++k)
                out[i + k] = shift.Blend(in[i + k - Channels], in[i + k]);
        for (; i < samples; ++i)
            out[i] = shift.Blend(in[i - Channels], in[i]);
    }
    int behind = column + count;
    // A shift by a part of a pixel makes the row one pixel longer. The last pixel spills into the
    // one behind it: with a Part of 1024, 200 on black leaves 50 there.
    if (shift.Part > 0 && behind >= 0 && behind < targetWidth)
        for (int c = 0; c < Channels; ++c)
            target[int64_t(behind) * Channels + c] =
                shift.Blend(end > first && end == count ? source[int64_t(count - 1) * Channels + c]
                                                        : background[size_t(c)],
                            background[size_t(c)]);
}

template <typename T, int Channels>
std::unique_ptr<TPXBitmap> Sheared(const TPXBitmap& source, double degrees, bool antialias,
                                   const TPixelOf<T, Channels>& background, const TPercentEvent& onPercent) {
    double angle = degrees * std::numbers::pi / 180;
    int w = source.Width(), h = source.Height();
    // A turn equals a shear by the tangent of half the angle, one by the sine, and the first one
    // again. Signs are dropped here; the loops below choose the direction, so that shifts never
    // become negative.
    double t = std::fabs(std::sin(angle / 2) / std::cos(angle / 2));
    double s = std::fabs(std::sin(angle));
    // At 30 degrees a picture of 100 by 50 has t = 0.268 and s = 0.5. It gets 114 columns, then
    // 108 rows. The leads are 7 rows and 14 columns, which are cut off on both sides, so the
    // result has 112 columns and 94 rows.
    int width1 = RoundToEven(h * t + w + 1);
    int lead1 = RoundToEven((width1 - w) * s);
    int height2 = RoundToEven(width1 * s + h + 1);
    int lead2 = RoundToEven((height2 - h - lead1) * t);
    int height = height2 - 2 * lead1;
    int width = RoundToEven(height * t + width1 + 1 - 2 * lead2);

    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(width1, height);
    // In 64 bits, as its products with row numbers below may exceed an int.
    int64_t rowSamples = int64_t(width1) * Channels;

    TScratch<T> first(rowSamples * h);
    RunRowsInBands(0, h, bands, [&](int band, int from, int to) {
        for (int y = from; y < to; ++y) {
            // For a positive angle the lower rows move further to the right, for a negative one
            // the upper rows do.
            TShift shift((angle > 0 ? y : h - y) * t, antialias);
            ShiftRow<T, Channels>(source.Row<T>(y), w, shift, shift.Whole, background,
                                  first.Data() + y * rowSamples, width1);
            // Each of the three shears takes a third of the progress: 0 to 33, 33 to 66 and 66 to
            // 99.
            if (band == 0)
                report((y - from) * 33 / (to - from));
        }
    });

    // Each target pixel looks up which two rows its column brings there.
    std::vector<TShift> shifts;
    // All pixels of a column move by the same amount, so the shifts are computed once and shared
    // by the bands.
    for (int x = 0; x < width1; ++x)
        shifts.emplace_back((angle > 0 ? width1 - x : x) * s, antialias);
    TScratch<T> second(rowSamples * height);
    RunRowsInBands(0, height, bands, [&](int band, int from, int to) {
        for (int y = from; y < to; ++y) {
            T* out = second.Data() + y * rowSamples;
            for (int x = 0; x < width1; ++x, out += Channels) {
                const TShift& shift = shifts[size_t(x)];
                // The upper lead is cut off here, so `second` needs no room for it. With a shift
                // of 20 and a lead of 7, target row 15 takes source row 2.
                int row = y - shift.Whole + lead1;
                const T* current = first.Data() + row * rowSamples + int64_t(x) * Channels;
                // Row h lies just below the picture. Its own pixel is background, but the one
                // before it is the last row, whose remaining part still has to be drawn.
                const T* previous = row > 0 && row <= h && y > 0 ? current - rowSamples : background.data();
                if (row < 0 || row >= h)
                    current = background.data();
                for (int c = 0; c < Channels; ++c)
                    out[c] = shift.Blend(previous[c], current[c]);
            }
            if (band == 0)
                report(33 + (y - from) * 33 / (to - from));
        }
    });

    auto result = NewBitmap(width, height, source.PixelFormat());
    RunRowsInBands(0, height, bands, [&](int band, int from, int to) {
        for (int y = from; y < to; ++y) {
            TShift shift((angle > 0 ? y : height - y) * t, antialias);
            // Starting lead2 columns further left cuts off the empty part on the left. ShiftRow
            // drops what then lies outside.
            ShiftRow<T, Channels>(second.Data() + y * rowSamples, width1, shift, shift.Whole - lead2,
                                  background, result->Row<T>(y), width);
            if (band == 0)
                report(66 + (y - from) * 33 / (to - from));
        }
    });
    return result;
}

template <typename T, int Channels>
void ShearRotate(TPXBitmap& bitmap, double angle, bool antialias, const TPixelOf<T, Channels>& background,
                 const TPercentEvent& onPercent) {
    if (angle == 0 || !std::isfinite(angle) || bitmap.IsEmpty())
        return;
    // Whole thousandths of a degree; shears work up to 45 degrees, quarter turns do the rest.
    double rest = std::fmod(std::trunc(angle * 1000), 360000) / 1000;
    // Exactly 45 degrees stay for the shears. Each quarter turn swaps width and height, so Sheared
    // must be called after these loops.
    while (rest > 45) {
        bitmap.TakePixels(*TurnedQuarter(bitmap, TQuarter::CounterClockwise));
        rest -= 90;
    }
    while (rest < -45) {
        bitmap.TakePixels(*TurnedQuarter(bitmap, TQuarter::Clockwise));
        rest += 90;
    }
    // Only quarter turns were needed, and the picture is an exact copy.
    if (rest == 0)
        return;
    std::unique_ptr<TPXBitmap> turned = Sheared<T, Channels>(bitmap, rest, antialias, background, onPercent);
    bitmap.CopyPaletteTo(*turned);
    bitmap.TakePixels(*turned);
}

}

void ShearRotateBitmap(TPXBitmap& bitmap, double angle, bool antialias, TRGB background,
                       const TPercentEvent& onPercent) {
    // The samples are given in the order in which TRGB holds them, blue first.
    if (bitmap.PixelFormat() == px24RGB)
        ShearRotate<uint8_t, 3>(bitmap, angle, antialias, {background.b, background.g, background.r},
                                onPercent);
    else if (bitmap.PixelFormat() == px1g)
        RotateBinaryNearest(bitmap, angle, background.r && background.g && background.b, onPercent);
    else
        RotateBitmapResized(bitmap, angle, background.ToColor(), onPercent);
}

void ShearRotateChannel(TPXBitmap& channel, double angle, bool antialias, float background,
                        const TPercentEvent& onPercent) {
    // Channels of other formats are left alone. For px8g the background is cut to a whole number
    // and must lie between 0 and 255.
    if (channel.PixelFormat() == px32f)
        ShearRotate<float, 1>(channel, angle, antialias, {background}, onPercent);
    else if (channel.PixelFormat() == px8g)
        ShearRotate<uint8_t, 1>(channel, angle, antialias, {uint8_t(background)}, onPercent);
}

}
