// Layers that keep their places when several turn: those of a group, and those that go with the photograph
// that they lie on when that is turned or mirrored.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include <QUuid>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanView;
class TPXLayer;
struct TPXTurn;

bool IsUpon(const TPXLayer& layer, const TRect& picture);
// What lay upon the picture ends at its edge, wherever that is now.
void EndAtPicture(TPXLayer& layer, bool wasUponIt, const TRect& picture);
// The way that one sees it turn, also when it is mirrored.
void TurnAsSeen(TPXLayer& layer, double degrees);

TDPoint MiddleOfBox(const TPXLayer& layer);
// Of what is seen: a text may fill only a part of its box.
TDPoint MiddleOfPicture(TPXLayer& layer);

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

// What marks a spot of the photograph stays on that. Pictures, lines and figures turn with it. Texts stay
// upright, and with them the frames that they stand in, and so do shapes at a slant.
class TLayersOnTurned {
public:
    explicit TLayersOnTurned(TPixolanView& view) : fView(view) {}

    // The picture covered `before`, and covers `now`.
    void Follow(const TPXTurn& turn, const TRect& before, const TRect& now);

private:
    struct TWay;
    struct TShift;
    using TUnit = std::vector<int>; // layers that keep their places to each other
    struct TPlace {
        TDPoint Position;
        std::optional<TDPoint> BroughtBack; // onto the picture, from its spot
    };
    struct TPlaces {
        QUuid Layer;
        TPlace Before, Now;
    };

    std::vector<TUnit> UprightUnits(bool isQuarter, const TRect& picture) const;
    // Null when it has been moved since.
    const TPlaces* LastTurnOf(const TPXLayer& layer) const;
    TShift ShiftOf(const TUnit& unit, const TWay& way, bool goesOn) const;
    void StayUpright(const std::vector<TUnit>& units, const TWay& way);

    TPixolanView& fView;
    // The last turn, which may be taken back.
    std::shared_ptr<const TWay> fLast;
    std::vector<TPlaces> fPlaces;
};

}
