// Turning a layer, and turning all layers on a photograph when it is turned or mirrored.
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
// Crops a layer that was within the picture to the picture's edge, if it now reaches beyond it.
void EndAtPicture(TPXLayer& layer, bool wasUponIt, const TRect& picture);
// The turn of a path is in its points, that of other layers in `Rotate`.
double TurnOf(const TPXLayer& layer);
void TurnTo(TPXLayer& layer, double degrees);
// Turns the layer in the direction that is seen on the screen, even when it is mirrored.
void TurnAsSeen(TPXLayer& layer, double degrees);
// Whether the layer's place follows from its points, so that these can be turned about any other point.
bool HasPoints(const TPXLayer& layer);
void TurnPoints(TPXLayer& layer, const std::function<TDPoint(TDPoint)>& turned, const TPXTurn& turn);

// Returns what the layer covers. For a text without a frame this is only its words, which may fill just a
// part of the box.
TRect SeenRect(TPXLayer& layer);
// Whether the text's box follows its words, as no size was ever given to it.
bool IsTextOfDrawing(const TPXLayer& layer);
TDPoint MiddleOfBox(const TPXLayer& layer);
// Returns the middle of the text's frame, or of its words when it has none.
TDPoint MiddleOfCaption(TPXTextLayer& text);

// Keeps layers on their spots of the photograph. Pictures, lines and figures turn with it. Texts stay upright
// together with the frames around them, and so do shapes unless the turn is by quarters. Only the texts of a
// drawing turn with it.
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
        std::optional<TDPoint> BroughtBack; // the way from its spot back onto the picture
    };
    struct TPlaces {
        QUuid Layer;
        TPlace Before, Now;
    };

    std::vector<TUnit> UprightUnits(const TPXTurn& turn, const TRect& picture) const;
    // Returns null when the layer has been moved since.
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
