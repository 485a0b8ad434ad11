#include "processing/filters/hidden_colors.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "processing/filters/blur.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"

namespace pixolan {

void CoverHiddenColors(TPXBitmap& bitmap, const TRect& region) {
    constexpr double Reach = 8; // the deviation of a blur, which sees four times as far
    const TPXPixelFormat format = bitmap.PixelFormat();
    if ((format != px24RGB && format != px32RGB) || !IsTranslucent(bitmap))
        return;
    TPXBitmap around;
    around.AssignEx(bitmap, false);
    around.SetAlphaLocation(iaAlphaChannel);
    around.SetPixelFormat(px24RGB);
    const TPXBitmap alpha(*around.FittedAlphaChannel());
    GaussianBlurBitmap(around, Reach);
    const int64_t step = bitmap.BitCount() / 8;
    const TRect area = ClipToBitmap(region, bitmap);
    ForEachRow(area, {}, [&](int y) {
        for (int x = area.Left; x < area.Right; ++x)
            if (alpha.Scanline(y)[x] == 0)
                std::memcpy(bitmap.Scanline(y) + x * step, &around.Row<TRGB>(y)[x], sizeof(TRGB));
    });
}

void SpreadVisibleColors(TPXBitmap& colors, const TPXBitmap& alpha) {
    constexpr int Unknown = INT32_MAX / 2;
    const int width = colors.Width(), height = colors.Height();
    const int64_t step = colors.BitCount() / 8;
    // How far away each pixel's colour comes from.
    std::vector<int> distances(size_t(width) * size_t(height));
    for (int y = 0; y < height; ++y)
        std::transform(alpha.Scanline(y), alpha.Scanline(y) + width, distances.begin() + int64_t(y) * width,
                       [](uint8_t opacity) { return opacity == 0 ? Unknown : 0; });
    const auto takeFrom = [&](int x, int y, int fromX, int fromY) {
        if (fromX < 0 || fromY < 0 || fromX >= width || fromY >= height)
            return;
        int& distance = distances[size_t(y) * size_t(width) + size_t(x)];
        const int other = distances[size_t(fromY) * size_t(width) + size_t(fromX)];
        if (other + 1 < distance) {
            distance = other + 1;
            std::memcpy(colors.Scanline(y) + x * step, colors.Scanline(fromY) + fromX * step, size_t(step));
        }
    };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            takeFrom(x, y, x - 1, y);
            takeFrom(x, y, x, y - 1);
        }
    for (int y = height - 1; y >= 0; --y)
        for (int x = width - 1; x >= 0; --x) {
            takeFrom(x, y, x + 1, y);
            takeFrom(x, y, x, y + 1);
        }
}

void SpreadVisibleColors(TPXBitmap& bitmap) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px1g && format != px8p && bitmap.AlphaLocation() == iaAlphaChannel && IsTranslucent(bitmap))
        SpreadVisibleColors(bitmap, *bitmap.FittedAlphaChannel());
}

}
