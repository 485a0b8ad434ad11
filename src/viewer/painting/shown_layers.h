// What the window shows of the layers, as far as it takes to tell which part of it a change leaves as it is.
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
        TPXVSoftShadow Shadow, Glow; // they change without a word
        QRect Area;                  // of the screen, with the marks and grips

        friend bool operator==(const TLayer&, const TLayer&) = default;
    };
    std::vector<TLayer> Layers;
    std::array<double, 14> Place{}; // of the picture in the window, and which layer is current
};

}
