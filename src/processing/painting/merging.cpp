// Blends a second picture into a bitmap.

#include "foundation/colors/color_spaces.h"
#include "processing/geometry/mixing.h"
#include "processing/painting/painting.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

void MergeByPercentage(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source, int percentage,
                       const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || area.IsEmpty() || source.IsEmpty())
        return;
    auto stretched = NewBitmap(area.Width(), area.Height(), source.PixelFormat());
    ResampleNearest(source, *stretched);
    if (IsTranslucent(source) || IsTranslucent(bitmap)) {
        if (const auto alpha = source.FittedAlphaChannel())
            ResampleNearest(*alpha, *stretched->AlphaChannel());
        else if (source.AlphaLocation() == iaRGBA)
            stretched->SynchronizeRGBA(true, false);
        stretched->SetPixelFormat(px24RGB);
        return bitmap.MergeWithAlpha(*stretched, area.Left, area.Top, -1, -1, 255, rfNone, pxlNormal, false,
                                     0, 0, std::clamp(1 - percentage / 100.0, 0.0, 1.0));
    }
    stretched->SetPixelFormat(px24RGB);
    // Beyond these limits, a difference of one level already gives black or white.
    const int kept = std::clamp(percentage, -30000, 30000);
    ForEachRow(area, onPercent, [&](int y) {
        uint8_t* own = bitmap.Scanline(y) + int64_t(area.Left) * 3;
        const uint8_t* other = stretched->Scanline(y - area.Top);
        for (int64_t i = 0; i < int64_t(area.Width()) * 3; ++i)
            own[i] = ClampByte(RoundToEven((own[i] * kept + other[i] * (100 - kept)) / 100.0));
    });
}

void MergeByWeights(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source,
                    const TPXBitmap& weights) {
    const int width = bitmap.Width(), height = bitmap.Height();
    if (bitmap.PixelFormat() != px24RGB || !source.IsSize(width, height, px24RGB) ||
        !weights.IsSize(width, height, px8g))
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    if (IsTranslucent(source) || IsTranslucent(bitmap)) {
        TPXBitmap layer(source);
        const TOpacities opacities(source);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                layer.AlphaChannel()->Scanline(y)[x] =
                    area.Contains({x, y}) ? uint8_t(weights.Scanline(y)[x] * opacities(x, y) / 255) : 0;
        layer.AlphaChannel()->SetFull(false);
        return bitmap.MergeWithAlpha(layer, 0, 0);
    }
    // This runs on one thread, as the rows of a computed source share a buffer.
    for (int y = area.Top; y < area.Bottom; ++y) {
        uint8_t* own = bitmap.Scanline(y);
        const uint8_t *other = source.Scanline(y), *weight = weights.Scanline(y);
        for (int64_t x = area.Left; x < area.Right; ++x)
            for (int64_t i = x * 3; i < x * 3 + 3; ++i)
                own[i] = uint8_t((own[i] * (255 - weight[x]) + other[i] * weight[x]) / 255);
    }
}

}
