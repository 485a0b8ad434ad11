// A relief, round corners, and a reflection.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/curves.h"
#include "foundation/pxsettings.h"
#include "processing/effects/distortion.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/row_passes.h"

namespace pixolan {

namespace {

// A cone of light around (128, 128).
using TLightTable = std::array<std::array<uint8_t, 256>, 256>;

std::unique_ptr<TLightTable> MakeLightTable() {
    auto table = std::make_unique<TLightTable>();
    auto& light = *table;
    for (int i = 0; i < 256; ++i)
        for (int j = 0; j < 256; ++j)
            light[i][j] = ClampByte(int((1 - std::hypot(i - 128, j - 128) / 128) * 256));
    light[128][128] = uint8_t((light[129][129] + light[127][127]) / 2);
    return table;
}

std::unique_ptr<TPXBitmap> GreysOf(const TPXBitmap& bitmap, const TRect& area) {
    auto greys = NewBitmap(area.Width(), area.Height(), px8g);
    const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
    ForEachRow(area, {}, [&](int y) {
        const TRGB* colors = bitmap.Row<TRGB>(y);
        std::transform(
            colors + area.Left, colors + area.Right, greys->Scanline(y - area.Top), [weights](TRGB c) {
                return ClampByte((c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) / 100);
            });
    });
    return greys;
}

// Returns the offset in entries of the light table.
int OffsetFromLight(int position, int light, int reach) {
    return int(std::clamp<int64_t>((int64_t(position) - light) * 128 / reach, -1000, 1000));
}

// Returns for each row how many pixels the corners take from both its ends.
std::vector<int> CornerRuns(TSize image, TSize round) {
    const auto [width, height] = image;
    const int steps = round.Width + round.Height;
    std::vector<int> upper(static_cast<size_t>(height)), lower(static_cast<size_t>(height));
    for (TPoint p : BezierPoints({0, round.Height}, {0, 0}, {round.Width, 0}, {round.Width, 0}, steps)) {
        int& run = upper[size_t(std::clamp(p.Y, 0, height - 1))];
        run = std::max(run, p.X + 1);
    }
    const TPoint end{width - round.Width, height};
    for (TPoint p : BezierPoints({width, height - round.Height}, {width, height}, end, end, steps)) {
        int& run = lower[size_t(std::clamp(p.Y - 1, 0, height - 1))];
        run = std::max(run, width - p.X + 1);
    }
    // A point of the curve takes everything between it and its corner.
    auto longer = [](int a, int b) { return std::max(a, b); };
    std::partial_sum(upper.rbegin(), upper.rend(), upper.rbegin(), longer);
    std::partial_sum(lower.begin(), lower.end(), lower.begin(), longer);
    std::transform(upper.begin(), upper.end(), lower.begin(), upper.begin(), longer);
    return upper;
}

}

void BumpMappingBitmap(TPXBitmap& bitmap, const TRect& region, const TBumpLight& light,
                       const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || light.Lamp.Width == 0 || light.Lamp.Height == 0 ||
        area.Width() < 1 || area.Height() < 1)
        return;
    SpreadVisibleColors(bitmap, area);
    const auto table = MakeLightTable();
    const auto greys = GreysOf(bitmap, area);
    std::vector<int> columnOffsets;
    for (int x = area.Left; x < area.Right; ++x)
        columnOffsets.push_back(OffsetFromLight(x, light.Center.X, light.Lamp.Width));
    const double percentage = std::clamp(light.Percentage, -100000, 100000);
    const int lastX = area.Width() - 1, lastY = area.Height() - 1;

    ForEachRow(WholeBitmap(*greys), onPercent, [&](int y) {
        const uint8_t *above = greys->Scanline(std::max(y - 1, 0)), *here = greys->Scanline(y),
                      *below = greys->Scanline(std::min(y + 1, lastY));
        const int rowOffset = OffsetFromLight(area.Top + y, light.Center.Y, light.Lamp.Height);
        TRGB* colors = bitmap.Row<TRGB>(area.Top + y) + area.Left;
        for (int x = 0; x <= lastX; ++x) {
            const int slopeX = here[std::min(x + 1, lastX)] - here[std::max(x - 1, 0)],
                      slopeY = below[x] - above[x];
            const double lit = (100 - percentage) *
                               (*table)[ClampByte(slopeX - columnOffsets[size_t(x)] + 128)]
                                       [ClampByte(slopeY - rowOffset + 128)];
            auto mix = [=](uint8_t own, uint8_t lamp) {
                return ClampByte(RoundToEven((own * percentage * 255 + lamp * lit) / (100 * 255)));
            };
            colors[x] = {mix(colors[x].b, light.Color.b), mix(colors[x].g, light.Color.g),
                         mix(colors[x].r, light.Color.r)};
        }
    });
}

void RoundBitmapCorners(TPXBitmap& bitmap, TSize round) {
    if (bitmap.IsEmpty() || bitmap.IsAlpha() || round.Width < 1 || round.Height < 1)
        return;
    constexpr int LargestRadius = 1 << 20; // each pixel of the radius becomes a point of the curve
    const int width = bitmap.Width();
    const auto runs = CornerRuns({width, bitmap.Height()}, {std::min(round.Width, LargestRadius),
                                                            std::min(round.Height, LargestRadius)});
    bitmap.SyncAlphaChannel();
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    for (int y = 0; y < bitmap.Height(); ++y) {
        const int run = std::min(runs[size_t(y)], width);
        std::fill_n(alpha.Scanline(y), run, 0);
        std::fill_n(alpha.Scanline(y) + width - run, run, 0);
    }
    alpha.SetFull(false);
}

void ReflectBitmap(TPXBitmap& bitmap, const TReflection& reflection, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || bitmap.IsAlpha())
        return;
    const TRect original = WholeBitmap(bitmap);
    const int width = original.Width(), height = original.Height();
    bitmap.SyncAlphaChannel();
    bitmap.Resize(width, RoundCoordinate(2.0 * height), clBlack);
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    ForEachRow(original, onPercent, [&](int y) {
        const int mirrored = 2 * height - 1 - y;
        std::copy_n(bitmap.Row<TRGB>(y), width, bitmap.Row<TRGB>(mirrored));
        const double share = std::clamp(double(y) / height - (100.0 - reflection.Percentage) / 100, 0.0, 1.0);
        std::transform(alpha.Scanline(y), alpha.Scanline(y) + width, alpha.Scanline(mirrored),
                       [&](uint8_t own) {
                           return ClampByte(std::max(reflection.MinAlpha,
                                                     std::min(reflection.MaxAlpha, int(own * share + 1e-9))));
                       });
    });
    alpha.SetFull(false);
}

}
