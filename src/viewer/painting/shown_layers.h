// A record of the layers in the window. It helps to find the parts of the window that a change doesn't
// affect.
#pragma once

#include <array>
#include <vector>

#include <QRect>
#include <QUuid>

#include "foundation/definitions/soft_shadow.h"

namespace pixolan {

struct TShownLayers {
    struct TLayer {
        QUuid Guid;
        unsigned Changes = 0;
        TPXVSoftShadow Shadow, Glow; // public fields: `Changes` misses their changes
        QRect Area;                  // client pixels, with the marks and grips

        friend bool operator==(const TLayer&, const TLayer&) = default;
    };
    std::vector<TLayer> Layers;
    std::array<double, 14> Place{}; // the picture's place in the window, the current layer and the filter
};

}
