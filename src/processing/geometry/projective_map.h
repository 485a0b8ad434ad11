// The projective map from the unit square to a quadrilateral.
#pragma once

#include <optional>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

// (u, v) goes to ((A u + B v + C) / (G u + H v + I), (D u + E v + F) / (G u + H v + I)).
struct TProjectiveMap {
    double A, B, C, D, E, F, G, H, I = 1;

    // (0, 0), (1, 0), (1, 1) and (0, 1) go to the corners in their order. Nothing for corners on one line.
    static std::optional<TProjectiveMap> ToCorners(std::span<const TDPoint, 4> corners);

    // The way back, from a point to (u, v).
    TProjectiveMap Inverse() const;

    TDPoint Map(double u, double v) const {
        double w = G * u + H * v + I;
        if (w == 0)
            w = 1;
        return {(A * u + B * v + C) / w, (D * u + E * v + F) / w};
    }
};

}
