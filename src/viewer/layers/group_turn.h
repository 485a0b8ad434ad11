#pragma once

#include <functional>
#include <map>
#include <optional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanView;
class TPXLayer;

// The layers of a group turn as one, and so does a layer with its mask, as far as they are to turn.
class TGroupTurn {
public:
    TGroupTurn(TPixolanView& view, bool selectedOnly);

    // Of the layer's group. It stays where it is when that turns.
    std::optional<TDPoint> MiddleFor(const TPXLayer& layer) const;
    // `turn` is how the layer itself turns by as many degrees.
    void Turn(TPXLayer& layer, double degrees, const std::function<void()>& turn) const;

private:
    std::map<int, TDPoint> fMiddles;
};

}
