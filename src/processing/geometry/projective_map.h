// The projective map from the unit square to a quadrilateral.
#pragma once

#include <optional>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Maps (u, v) to ((A u + B v + C) / (G u + H v + I), (D u + E v + F) / (G u + H v + I)).
struct TProjectiveMap {
    double A, B, C, D, E, F, G, H, I = 1;

    // Maps (0, 0), (1, 0), (1, 1) and (0, 1) to the corners in this order. Returns nothing if the corners lie
    // on one line.
    static std::optional<TProjectiveMap> ToCorners(std::span<const TDPoint, 4> corners);

    // Returns the reverse map, from a point to (u, v).
    TProjectiveMap Inverse() const;

    TDPoint Map(double u, double v) const {
        double w = G * u + H * v + I;
        if (w == 0)
            w = 1;
        return {(A * u + B * v + C) / w, (D * u + E * v + F) / w};
    }
};

}
