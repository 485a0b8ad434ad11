// How a layer turns, and those together that lie on a photograph when that is turned or mirrored.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QUuid>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanView;
class TPXLayer;
class TPXTextLayer;
struct TPXTurn;

bool IsUpon(const TPXLayer& layer, const TRect& picture);
// What lay upon the picture ends at its edge, wherever that is now.
void EndAtPicture(TPXLayer& layer, bool wasUponIt, const TRect& picture);
// A path turns its points; other layers have their turn in Rotate.
double TurnOf(const TPXLayer& layer);
void TurnTo(TPXLayer& layer, double degrees);
// The way that one sees it turn, also when it is mirrored.
void TurnAsSeen(TPXLayer& layer, double degrees);
// It lies where its points are, so that these can be turned about any other.
bool HasPoints(const TPXLayer& layer);
void TurnPoints(TPXLayer& layer, const std::function<TDPoint(TDPoint)>& turned, const TPXTurn& turn);

// What the layer covers, or only the words of a text without a frame: they may fill just a part of the box.
TRect SeenRect(TPXLayer& layer);
// Its box follows the words, until somebody gives it one.
bool IsTextOfDrawing(const TPXLayer& layer);
TDPoint MiddleOfBox(const TPXLayer& layer);
// Of its frame, or else of the words.
TDPoint MiddleOfCaption(TPXTextLayer& text);

// What marks a spot of the photograph stays on that. Pictures, lines and figures turn with it. Texts stay
// upright, and with them the frames that they stand in, and so do shapes at a slant. Only those of a drawing
// lie down with that.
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

    std::vector<TUnit> UprightUnits(const TPXTurn& turn, const TRect& picture) const;
    // Null when it has been moved since.
    const TPlaces* LastTurnOf(const TPXLayer& layer) const;
    TShift ShiftOf(const TUnit& unit, const TWay& way, bool goesOn) const;
    void StayUpright(const std::vector<TUnit>& units, const TWay& way);

    TPixolanView& fView;
    std::vector<TRect> fSeen; // of each layer, before the turn
    // The last turn, which may be taken back.
    std::shared_ptr<const TWay> fLast;
    std::vector<TPlaces> fPlaces;
};

}
