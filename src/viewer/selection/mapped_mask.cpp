/*
 * Carries a mask into another one through an affine transform. It looks up the source pixel under
 * the centre of each destination pixel, so enlarging leaves no holes. Only nonzero values are
 * written; elsewhere dest keeps its content.
 */
#include "viewer/selection/mapped_mask.h"

namespace pixolan {

void MapMask(const TPXMask& source, const QTransform& toSource, TPXMask& dest) {
    const TRect box = source.Box(); // right and bottom included
    const QRect place = toSource.inverted()
                            .mapRect(QRectF(box.Left, box.Top, box.Width() + 1, box.Height() + 1))
                            .toAlignedRect()
                            .intersected({0, 0, dest.Width(), dest.Height()});
    for (int y = place.top(); y <= place.bottom(); ++y)
        for (int x = place.left(); x <= place.right(); ++x) {
            const double column = toSource.m11() * (x + 0.5) + toSource.m21() * (y + 0.5) + toSource.dx();
            const double row = toSource.m12() * (x + 0.5) + toSource.m22() * (y + 0.5) + toSource.dy();
            // Tested before the conversion to int, which would turn -0.4 into column 0.
            if (column < 0 || row < 0 || column >= source.Width() || row >= source.Height())
                continue;
            if (const int value = source.GetPixel(int(column), int(row)))
                dest.SetPixel(x, y, value);
        }
}

}
