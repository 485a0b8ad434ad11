#pragma once

#include <functional>
#include <map>
#include <optional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanView;
class TPXLayer;

// Turns the layers of a group as one, and a layer with its mask. Layers that aren't to turn are left out.
class TGroupTurn {
public:
    TGroupTurn(TPixolanView& view, bool selectedOnly);

    // Returns the middle of the layer's group, around which the group turns.
    std::optional<TDPoint> MiddleFor(const TPXLayer& layer) const;
    // `turn` must turn the layer by itself, by as many degrees.
    void Turn(TPXLayer& layer, double degrees, const std::function<void()>& turn) const;

private:
    std::map<int, TDPoint> fMiddles;
};

}
