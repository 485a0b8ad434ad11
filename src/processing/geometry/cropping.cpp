// Cutting out turned rectangles and quadrilaterals.
#include "processing/geometry/cropping.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/projective_map.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

uint8_t Between(uint8_t v00, uint8_t v01, uint8_t v10, uint8_t v11, TDPoint place) {
    return uint8_t(BilinearInterpolate(v00, v01, v10, v11, place.X, place.Y));
}
float Between(float v00, float v01, float v10, float v11, TDPoint place) {
    const double fx = place.X - std::floor(place.X), fy = place.Y - std::floor(place.Y);
    return float((1 - fx) * ((1 - fy) * v00 + fy * v01) + fx * ((1 - fy) * v10 + fy * v11));
}

// Samples of `source` at a place between four pixels; those beyond the last column or row count as 0.
template <typename T>
void Blend(const TPXBitmap& source, TDPoint place, int samples, T* out) {
    bool inside = place.X > -1 && place.Y > -1 && place.X < source.Width() && place.Y < source.Height();
    if (!inside) {
        std::fill_n(out, samples, T(0));
        return;
    }
    int x = int(place.X), y = int(place.Y);
    bool right = x + 1 < source.Width(), below = y + 1 < source.Height();
    const T* upper = source.Row<T>(y) + int64_t(x) * samples;
    const T* lower = below ? source.Row<T>(y + 1) + int64_t(x) * samples : nullptr;
    for (int i = 0; i < samples; ++i)
        out[i] = Between(upper[i], lower ? lower[i] : T(0), right ? upper[i + samples] : T(0),
                         right && lower ? lower[i + samples] : T(0), place);
}

template <typename T>
void Straighten(TPXBitmap& bitmap, TSize size, const TProjectiveMap& map) {
    TPXBitmap straight;
    AllocateBitmap(straight, size.Width, size.Height, bitmap.PixelFormat());
    const int samples = bitmap.BitCount() / 8 / int(sizeof(T));
    ForEachRow(WholeBitmap(straight), {}, [&](int y) {
        T* out = straight.Row<T>(y);
        for (int x = 0; x < size.Width; ++x, out += samples)
            Blend(bitmap, map.Map(double(x) / size.Width, double(y) / size.Height), samples, out);
    });
    bitmap.TakePixels(straight);
}

}

void CropRotatedRect(TPXBitmap& bitmap, const TRect& rect, double rotation, TPXAntialiasMode mode) {
    std::array<TDPoint, 4> corners{TDPoint(rect.Left, rect.Top), TDPoint(rect.Right, rect.Top),
                                   TDPoint(rect.Right, rect.Bottom), TDPoint(rect.Left, rect.Bottom)};
    RotateDPoints(corners, {(double(rect.Left) + rect.Right) / 2, (double(rect.Top) + rect.Bottom) / 2},
                  rotation);
    TDRect bounds = GetDPointsBounds(corners);
    // Two pixels more on every side, so that the corners are blended with what lies around them.
    TRect box{int(std::floor(bounds.Left)) - 2, int(std::floor(bounds.Top)) - 2,
              int(std::ceil(bounds.Right)) + 2, int(std::ceil(bounds.Bottom)) + 2};

    const int right = bitmap.Width() - 1, bottom = bitmap.Height() - 1;
    const TRect inside{std::clamp(box.Left, 0, right), std::clamp(box.Top, 0, bottom),
                       std::clamp(box.Right, 0, right), std::clamp(box.Bottom, 0, bottom)};
    TPXBitmap cut(bitmap, inside);
    box.Offset(-inside.Left, -inside.Top);
    cut.Crop(box); // transparent where it reaches beyond the picture
    cut.Rotate(-rotation, mode, clWhite);
    cut.Crop(CenterRectCoordsInBox(rect, {0, 0, cut.Width() - 1, cut.Height() - 1}));
    bitmap.AssignImage(cut);
    bitmap.ReplaceAlphaChannel(cut.DetachAlphaChannel());
    bitmap.HasAlphaChannel(true);
    bitmap.SetTurns(cut.Turns());
}

std::optional<TSize> CalcStraightenedSize(const TPXBitmap& bitmap, std::span<const TDPoint, 4> corners) {
    double across = std::max(DPointDistance(corners[0], corners[1]), DPointDistance(corners[2], corners[3]));
    double down = std::max(DPointDistance(corners[1], corners[2]), DPointDistance(corners[3], corners[0]));
    if (!TProjectiveMap::ToCorners(corners) || down == 0 || bitmap.IsEmpty())
        return {};
    double aspect = CalcPerspectiveRectAspect({corners[0], corners[1], corners[2], corners[3]},
                                              {bitmap.Width() / 2.0, bitmap.Height() / 2.0});
    // Corners that no rectangle can be seen as have no proportions of their own.
    if (!std::isfinite(aspect) || aspect < across / down / 20 || aspect > across / down * 20)
        aspect = across / down;
    bool wide = across / down >= aspect;
    int width = TruncCoordinate(wide ? across : aspect * down);
    int height = TruncCoordinate(wide ? across / aspect : down);
    if (width < 1 || height < 1)
        return {};
    return TSize{width, height};
}

void CropQuadrilateral(TPXBitmap& bitmap, std::span<const TDPoint, 4> corners) {
    const std::optional<TSize> size = CalcStraightenedSize(bitmap, corners);
    if (!size)
        return;
    const TProjectiveMap map = *TProjectiveMap::ToCorners(corners);
    const bool hasPlainBytes = TPXPixelFormats{px8g, px24RGB, pxCMYK, px32RGB}.Has(bitmap.PixelFormat());
    if (hasPlainBytes && !IsTranslucent(bitmap)) {
        Straighten<uint8_t>(bitmap, *size, map);
        if (TPXBitmap* alpha = bitmap.AlphaChannelOpt()) {
            Straighten<uint8_t>(*alpha, *size, map);
            alpha->SyncFull();
        }
    } else {
        MixPixels(bitmap,
                  [&](const TMixedChannel& channel) { Straighten<float>(channel.Samples, *size, map); });
    }
    // The side that becomes the upper one also says how the picture was turned.
    const double angle =
        RadiansToDegrees(std::atan2(corners[1].Y - corners[0].Y, corners[1].X - corners[0].X));
    TPXTurns turns = bitmap.Turns();
    turns.Turn(int(std::lround(angle / 90)));
    bitmap.SetTurns(turns);
}

}
