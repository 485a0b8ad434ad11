// Rotation that blends the 4 or 16 nearest source pixels.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <type_traits>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Pixels of three channels have bytes, single channels bytes or floats.
template <typename T, int Channels>
TLanes Load(const T* p) {
    if constexpr (Channels == 3)
        return TLanes{float(p[0]), float(p[1]), float(p[2]), 0};
    else
        return TLanes{float(p[0]), 0, 0, 0};
}

template <typename T, int Channels>
void Store(TLanes value, T* p) {
    if constexpr (std::is_floating_point_v<T>) {
        *p = value[0];
    } else {
        uint32_t bytes = CutToBytes(value);
        std::memcpy(p, &bytes, Channels);
    }
}

// Where the target pixels of a row lie on the source.
struct TPath {
    double X, Y;         // of target column 0
    double StepX, StepY; // to the next column

    double XAt(int column) const { return X + column * StepX; }
    double YAt(int column) const { return Y + column * StepY; }
    bool Inside(int column, double margin, double width, double height) const {
        double x = XAt(column), y = YAt(column);
        return x >= margin && y >= margin && x < width - margin && y < height - margin;
    }
    // The columns from `first` to `end` - 1 that lie in the source's rectangle without a margin: one run, for
    // the path is a straight line.
    std::pair<int, int> Run(int columns, double margin, double width, double height) const {
        double low = 0, high = columns;
        auto cut = [&](double start, double step, double length) {
            double from = margin - start, to = length - margin - start;
            if (std::fabs(step) < 1e-12) {
                if (from > 0 || to <= 0)
                    high = -1;
                return;
            }
            double a = from / step, b = to / step;
            low = std::max(low, std::min(a, b));
            high = std::min(high, std::max(a, b));
        };
        cut(X, StepX, width);
        cut(Y, StepY, height);
        if (high <= low)
            return {0, 0};
        int first = int(std::floor(low)), end = std::min(columns, int(std::ceil(high)) + 1);
        while (first < end && !Inside(first, margin, width, height))
            ++first;
        while (end > first && !Inside(end - 1, margin, width, height))
            --end;
        return {first, end};
    }
};

// The weights of four neighbours for a place between the second and the third.
std::array<float, 4> CubicWeights(double t) {
    return {float(-t * (1 - t) * (1 - t)), float(1 - 2 * t * t + t * t * t), float(t * (1 + t - t * t)),
            float(-t * t * (1 - t))};
}

template <typename T, int Channels>
class TSampler {
public:
    TSampler(const TPXBitmap& source, TLanes background)
        : fBackground(background), fWidth(source.Width()), fHeight(source.Height()) {
        for (int y = 0; y < fHeight; ++y)
            fRows.push_back(source.Row<T>(y));
    }

    // All four neighbours lie inside, and so do the four bytes behind them.
    TLanes BilinearInside(double x, double y) const {
        int column = int(x), row = int(y);
        const T* upper = fRows[size_t(row)] + int64_t(column) * Channels;
        const T* lower = fRows[size_t(row) + 1] + int64_t(column) * Channels;
        const float right = float(x - column), down = float(y - row);
        if constexpr (std::is_floating_point_v<T>)
            return Mix(Load<T, 1>(upper), Load<T, 1>(upper + 1), Load<T, 1>(lower), Load<T, 1>(lower + 1),
                       right, down);
        else
            return Mix(FourBytes(upper), FourBytes(upper + Channels), FourBytes(lower),
                       FourBytes(lower + Channels), right, down);
    }
    TLanes Bilinear(double x, double y) const {
        int column = int(std::floor(x)), row = int(std::floor(y));
        return Mix(At(column, row), At(column + 1, row), At(column, row + 1), At(column + 1, row + 1),
                   float(x - column), float(y - row));
    }
    TLanes Bicubic(double x, double y) const {
        int column = int(std::floor(x)), row = int(std::floor(y));
        std::array<float, 4> across = CubicWeights(x - column), down = CubicWeights(y - row);
        TLanes sum{};
        for (int j = 0; j < 4; ++j) {
            TLanes line{};
            for (int i = 0; i < 4; ++i)
                line += At(column - 1 + i, row - 1 + j) * across[size_t(i)];
            sum += line * down[size_t(j)];
        }
        if constexpr (!std::is_floating_point_v<T>)
            for (int c = 0; c < Channels; ++c)
                sum[c] = float(std::clamp(RoundToEven(sum[c]), 0, 255));
        return sum;
    }

private:
    // Blended bytes lie a little below whole numbers at times, and are cut.
    static constexpr float AboveCut = std::is_floating_point_v<T> ? 0 : 5e-4f;

    static TLanes Mix(TLanes a, TLanes b, TLanes c, TLanes d, float fx, float fy) {
        TLanes top = a + (b - a) * fx;
        TLanes bottom = c + (d - c) * fx;
        return top + (bottom - top) * fy + AboveCut;
    }
    TLanes At(int x, int y) const {
        if (x < 0 || y < 0 || x >= fWidth || y >= fHeight)
            return fBackground;
        return Load<T, Channels>(fRows[size_t(y)] + int64_t(x) * Channels);
    }

    std::vector<const T*> fRows;
    TLanes fBackground;
    int fWidth, fHeight;
};

template <typename T, int Channels>
void Draw(const TPXBitmap& source, TPXBitmap& target, double angle, TPXAntialiasMode mode,
          const std::array<T, Channels>& background, const TPercentEvent& onPercent) {
    int w = source.Width(), h = source.Height();
    TSize size = CalcRotatedSizeInt(w, h, {(w - 1) / 2.0, (h - 1) / 2.0}, angle);
    AllocateBitmap(target, size.Width, size.Height, source.PixelFormat());
    source.CopyPaletteTo(target);

    double radians = angle * std::numbers::pi / 180;
    double c = std::cos(radians), s = std::sin(radians);
    double targetX = (size.Width - 1) / 2.0, targetY = (size.Height - 1) / 2.0;
    TSampler<T, Channels> sampler(source, Load<T, Channels>(background.data()));
    TPercentReporter report(onPercent);
    RunRowsInBands(
        0, size.Height, GetImageProcThreadCount(size.Width, size.Height), [&](int band, int top, int end) {
            for (int y = top; y < end; ++y) {
                T* out = target.Row<T>(y);
                TPath path{-targetX * c + (w - 1) / 2.0 - (y - targetY) * s,
                           -targetX * s + (h - 1) / 2.0 + (y - targetY) * c, c, s};
                // Outside the source's reach there is background only, in the inner run no neighbour is
                // missing.
                auto [reachFirst, reachEnd] = path.Run(size.Width, -2, w, h);
                auto [innerFirst, innerEnd] = path.Run(size.Width, 0, w - 5, h - 1);
                auto fill = [&](int first, int last) {
                    for (T* p = out + int64_t(first) * Channels; first < last; ++first, p += Channels)
                        std::memcpy(p, background.data(), sizeof background);
                };
                fill(0, reachFirst);
                auto blend = [&](int first, int last) {
                    for (int x = first; x < last; ++x) {
                        TLanes value = mode == pxrBicubic ? sampler.Bicubic(path.XAt(x), path.YAt(x))
                                                          : sampler.Bilinear(path.XAt(x), path.YAt(x));
                        Store<T, Channels>(value, out + int64_t(x) * Channels);
                    }
                };
                if (mode == pxrBicubic || innerFirst >= innerEnd) {
                    blend(reachFirst, reachEnd);
                } else {
                    blend(reachFirst, innerFirst);
                    for (int x = innerFirst; x < innerEnd; ++x)
                        Store<T, Channels>(sampler.BilinearInside(path.XAt(x), path.YAt(x)),
                                           out + int64_t(x) * Channels);
                    blend(innerEnd, reachEnd);
                }
                fill(reachEnd, size.Width);
                if (band == 0)
                    report.BitmapRow(y - top, end - top);
            }
        });
}

}

void DrawRotatedBitmap(const TPXBitmap& source, TPXBitmap& target, double angle, TPXAntialiasMode mode,
                       TColor background, const TPercentEvent& onPercent) {
    if (source.IsEmpty() || !std::isfinite(angle))
        return;
    const TRGB color = ColorToTRGB(background);
    const std::unique_ptr<TPXBitmap> copy = source.PixelFormat() == px24RGB ? nullptr : CopyTo24Bit(source);
    Draw<uint8_t, 3>(copy ? *copy : source, target, angle, mode, {color.b, color.g, color.r}, onPercent);
}

void RotateBitmapInPlace(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TColor background,
                         const TPercentEvent& onPercent) {
    TPXBitmap turned;
    DrawRotatedBitmap(bitmap, turned, angle, mode, background, onPercent);
    if (!turned.IsEmpty())
        bitmap.TakePixels(turned);
}

void RotateChannelInPlace(TPXBitmap& channel, double angle, TPXAntialiasMode mode, float background,
                          const TPercentEvent& onPercent) {
    if (channel.IsEmpty() || !std::isfinite(angle))
        return;
    TPXBitmap turned;
    if (channel.PixelFormat() == px32f)
        Draw<float, 1>(channel, turned, angle, mode, {background}, onPercent);
    else if (channel.PixelFormat() == px8g)
        Draw<uint8_t, 1>(channel, turned, angle, mode, {uint8_t(background)}, onPercent);
    if (!turned.IsEmpty())
        channel.TakePixels(turned);
}

}
