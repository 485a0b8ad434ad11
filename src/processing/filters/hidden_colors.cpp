#include "processing/filters/hidden_colors.h"

#include <cstring>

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

}
