/*
 * Blurs a picture in one direction: each pixel becomes the weighted mean of the pixels along a
 * trail that starts at it. The trail is worked out once as offsets and weights, then applied row
 * by row from a padded copy, so that the bitmap can be overwritten in place. Opaque pictures are
 * drawn as bytes, while translucent ones pass through MixPixels and are drawn as float samples.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "processing/filters/blur.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// A pixel that contributes to the sum of another one.
struct TTrailTap {
    int X;
    int Y;
    double Weight;
};

// Returns a trail that begins at the pixel itself and fades, in steps of one pixel.
std::vector<TTrailTap> MakeTrail(double angle, int radius, int sigma) {
    // Weights fall from step to step, so the first negligible one ends the trail. With sigma 1,
    // step 7 still weighs about 2e-11, but step 8 only about 1e-14, so at most 8 taps remain.
    constexpr double negligible = 1e-12;
    // A length of at least 3 keeps `right` and `down` from both rounding to 0, which would make
    // `distance` a zero divisor. Angle 0 with radius 1 gives the offsets (0, 0), (1, 0) and (2,
    // 0).
    const int length = std::max(2 * std::clamp(radius, 0, 1 << 20) + 1, 3);
    const double radians = angle * M_PI / 180;
    const double down = std::nearbyint(std::sin(radians) * length);
    const double right = std::nearbyint(std::cos(radians) * length);
    const double distance = std::hypot(right, down);
    std::vector<TTrailTap> trail;
    double total = 0;
    for (int t = 0; t < length; ++t) {
        double weight = 0;
        for (int part = 0; part < 3; ++part) {
            const double x = (3.0 * t + part) / (3.0 * sigma);
            weight += std::exp(-x * x / 2);
        }
        if (weight < negligible)
            break;
        total += weight;
        trail.push_back(
            {RoundCoordinate(t * right / distance), RoundCoordinate(t * down / distance), weight});
    }
    for (TTrailTap& tap : trail)
        tap.Weight /= total;
    return trail;
}

// Beyond the borders, the outermost pixels are repeated.
template <typename T>
void DrawTrails(TPXBitmap& bitmap, const std::vector<TTrailTap>& trail, const TPercentEvent& onPercent) {
    constexpr int block = 16;
    const int width = bitmap.Width(), height = bitmap.Height(),
              channels = bitmap.BitCount() / 8 / int(sizeof(T));
    int left = 0, right = 0;
    for (const TTrailTap& tap : trail) {
        // A tap a full width away sees only the repeated border pixel, so one width of padding per
        // side is enough for longer trails, too. The clamp of X while drawing must match this
        // limit.
        left = std::max(left, std::min(-tap.X, width));
        right = std::max(right, std::min(tap.X, width));
    }
    // The rows of this copy are extended by the reach of the trail.
    const int64_t rowSize = int64_t(left + width + right) * channels + block;
    TScratch<T> copy(rowSize * height);
    const int bands = GetImageProcThreadCount(width, height);
    RunInBandCount(bands, height, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            T* row = copy.Data() + y * rowSize + int64_t(left) * channels;
            std::copy_n(bitmap.Row<T>(y), int64_t(width) * channels, row);
            // Runs outward, so that each sample copies one already set: with 3 channels, row[-1]
            // takes row[2], then row[-4] takes row[-1].
            for (int64_t i = 1; i <= int64_t(left) * channels; ++i)
                row[-i] = row[channels - i];
            for (int64_t i = int64_t(width) * channels; i < int64_t(width + right) * channels; ++i)
                row[i] = row[i - channels];
        }
    });

    RunInBandCount(bands, height, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        std::vector<const T*> starts(trail.size());
        for (int y = first; y < end; ++y) {
            for (size_t t = 0; t < trail.size(); ++t) {
                const int64_t row = std::clamp<int64_t>(int64_t(y) + trail[t].Y, 0, height - 1);
                starts[t] = copy.Data() + row * rowSize +
                            int64_t(left + std::clamp(trail[t].X, -width, width)) * channels;
            }
            T* out = bitmap.Row<T>(y);
            // Sums are always formed for a full block, even at the row's end. The `block` extra
            // samples per row of the copy keep these reads inside it.
            for (int64_t x = 0, count = int64_t(width) * channels; x < count; x += block) {
                double sum[block] = {};
                for (size_t t = 0; t < trail.size(); ++t) {
                    const T* p = starts[t] + x;
                    const double weight = trail[t].Weight;
                    for (int i = 0; i < block; ++i)
                        sum[i] += weight * p[i];
                }
                for (int i = 0; i < std::min<int64_t>(block, count - x); ++i)
                    out[x + i] = T(sum[i] + 1e-9); // keeps the colour of even areas
            }
            if (band == 0)
                report.BitmapRow(y, end);
        }
    });
}

}

void MotionBlurBitmap(TPXBitmap& bitmap, double angle, int radius, int sigma,
                      const TPercentEvent& onPercent) {
    if (sigma < 1 || !std::isfinite(angle) || bitmap.IsEmpty() ||
        (bitmap.PixelFormat() != px8g && bitmap.PixelFormat() != px24RGB))
        return;
    const std::vector<TTrailTap> trail = MakeTrail(angle, radius, sigma);
    if (!IsTranslucent(bitmap))
        return DrawTrails<uint8_t>(bitmap, trail, onPercent);
    auto blur = [&](const TMixedChannel& channel) {
        DrawTrails<float>(channel.Samples, trail, channel.OnPercent);
    };
    MixPixels(bitmap, blur, {}, onPercent);
}

}
