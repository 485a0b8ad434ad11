/*
 * Solves for the coefficients of a projective map from four corners, and inverts such a map.
 */
#include "processing/geometry/projective_map.h"

#include <cmath>

namespace pixolan {

std::optional<TProjectiveMap> TProjectiveMap::ToCorners(std::span<const TDPoint, 4> p) {
    double x1 = p[1].X - p[2].X, x2 = p[3].X - p[2].X, x3 = p[0].X - p[1].X + p[2].X - p[3].X;
    double y1 = p[1].Y - p[2].Y, y2 = p[3].Y - p[2].Y, y3 = p[0].Y - p[1].Y + p[2].Y - p[3].Y;
    double determinant = x1 * y2 - x2 * y1;
    // For a parallelogram x3 and y3 are 0, so g and h vanish and the map is affine. No division is
    // possible when the last three corners lie on one line.
    if (!std::isfinite(determinant) || std::fabs(determinant) < 1e-9)
        return {};
    double g = (x3 * y2 - y3 * x2) / determinant;
    double h = (y3 * x1 - x3 * y1) / determinant;
    return TProjectiveMap{p[1].X - p[0].X + g * p[1].X,
                          p[3].X - p[0].X + h * p[3].X,
                          p[0].X,
                          p[1].Y - p[0].Y + g * p[1].Y,
                          p[3].Y - p[0].Y + h * p[3].Y,
                          p[0].Y,
                          g,
                          h};
}

// The cofactors aren't divided by the determinant, because Map divides by w and a common factor
// cancels out.
TProjectiveMap TProjectiveMap::Inverse() const {
    return {E * I - F * H, C * H - B * I, B * F - C * E, F * G - D * I, A * I - C * G,
            C * D - A * F, D * H - E * G, B * G - A * H, A * E - B * D};
}

}
