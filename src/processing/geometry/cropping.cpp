// Cutting out turned rectangles and quadrilaterals.
#include "processing/geometry/cropping.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "processing/geometry/projective_map.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Bytes of `source` at a place between four pixels; those beyond the last column or row count as 0.
void Blend(const TPXBitmap& source, TDPoint place, int bytes, uint8_t* out) {
    bool inside = place.X > -1 && place.Y > -1 && place.X < source.Width() && place.Y < source.Height();
    if (!inside) {
        std::memset(out, 0, size_t(bytes));
        return;
    }
    int x = int(place.X), y = int(place.Y);
    bool right = x + 1 < source.Width(), below = y + 1 < source.Height();
    const uint8_t* upper = source.Scanline(y) + int64_t(x) * bytes;
    const uint8_t* lower = below ? source.Scanline(y + 1) + int64_t(x) * bytes : nullptr;
    for (int i = 0; i < bytes; ++i)
        out[i] = uint8_t(BilinearInterpolate(upper[i], lower ? lower[i] : 0, right ? upper[i + bytes] : 0,
                                             right && lower ? lower[i + bytes] : 0, place.X, place.Y));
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

    TPXBitmap cut;
    AllocateBitmap(cut, box.Width() + 1, box.Height() + 1, bitmap.PixelFormat(), pxNoFill, 0);
    bitmap.CopyPaletteTo(cut);
    bitmap.AlphaChannel();
    bitmap.CopyRectTo(cut, std::max(0, box.Left), std::max(0, box.Top), -std::min(0, box.Left),
                      -std::min(0, box.Top), box.Width() + 1, box.Height() + 1, true);
    cut.AlphaChannel()->SetFull(false);
    cut.Rotate(-rotation, mode, clWhite);

    TRect part = CenterRectCoordsInBox(rect, {0, 0, cut.Width() - 1, cut.Height() - 1});
    TPXBitmap straight;
    int width = rect.Right - rect.Left + 1, height = rect.Bottom - rect.Top + 1;
    AllocateBitmap(straight, width, height, cut.PixelFormat(), pxNoFill, 0);
    cut.CopyPaletteTo(straight);
    cut.CopyRectTo(straight, std::max(0, part.Left), std::max(0, part.Top), -std::min(0, part.Left),
                   -std::min(0, part.Top), width, height, true);
    bitmap.AssignImage(straight);
    bitmap.AlphaChannel()->AssignImage(*straight.AlphaChannel());
    bitmap.AlphaChannel()->SyncFull();
    bitmap.HasAlphaChannel(true);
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
    const int bytes = bitmap.BitCount() / 8;
    const std::optional<TSize> size = CalcStraightenedSize(bitmap, corners);
    if (!size || bytes < 1)
        return;
    const int width = size->Width, height = size->Height;
    const std::optional<TProjectiveMap> map = TProjectiveMap::ToCorners(corners);

    TPXBitmap straight;
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    AllocateBitmap(straight, width, height, bitmap.PixelFormat());
    TPXBitmap* straightAlpha = alpha ? straight.AlphaChannel() : nullptr;
    RunRowsInBands(0, height, GetImageProcThreadCount(width, height), [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            uint8_t* out = straight.Scanline(y);
            for (int x = 0; x < width; ++x, out += bytes) {
                TDPoint place = map->Map(double(x) / width, double(y) / height);
                Blend(bitmap, place, bytes, out);
                if (alpha)
                    Blend(*alpha, place, 1, straightAlpha->Scanline(y) + x);
            }
        }
    });
    bitmap.AssignImage(straight);
    if (straightAlpha) {
        bitmap.AlphaChannel()->AssignImage(*straightAlpha);
        bitmap.AlphaChannel()->SyncFull();
    }
}

}
