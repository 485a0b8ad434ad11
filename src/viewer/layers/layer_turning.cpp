/*
 * Turns and mirrors single layers, and after the whole picture was turned, moves the layers on it
 * to match. `Follow` first measures what the layers cover, since later steps need the state before
 * the turn. Layers that stay upright are gathered into units and only shifted; the others are
 * turned by their points or by their box. `TWay` is the map from old to new places that both ways
 * share. The last turn and the places it gave are remembered, so the next call can undo it exactly
 * or go on from it without adding up corrections.
 */
#include "viewer/layers/layer_turning.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/point_runs.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/cropping.h"
#include "processing/geometry/turning.h"
#include "viewer/pixolanview.h"

namespace pixolan {

bool IsUpon(const TPXLayer& layer, const TRect& picture) {
    const TRect covered = CoveredRect(layer);
    // A layer that just touches the edge still counts: with a picture from 0 to 400, a layer from
    // 380 to 400 is upon it, one from 380 to 401 is not.
    return Intersection(picture, covered) == covered;
}

void EndAtPicture(TPXLayer& layer, bool wasUponIt, const TRect& picture) {
    // The caller has to find `wasUponIt` before it moves the layer. A layer that already reached
    // beyond the picture is left as it was.
    if (wasUponIt && !IsCropped(layer) && !IsUpon(layer, picture))
        layer.SetCropped(true);
}

static bool TurnsItsPoints(const TPXLayer& layer) {
    return layer.Kind() == pxlkPolyline;
}

double TurnOf(const TPXLayer& layer) {
    return TurnsItsPoints(layer) ? layer.GetRotationForInteraction(false) : layer.Rotate();
}

void TurnTo(TPXLayer& layer, double degrees) {
    // A path can only be turned by a difference, so the turn it already has is subtracted: from 30
    // to 90 degrees it turns by 60.
    if (TurnsItsPoints(layer))
        layer.RotateByDelta(false, degrees - TurnOf(layer));
    else
        layer.SetRotate(degrees);
}

// A layer is mirrored after it is turned, so its turn looks reversed.
void TurnAsSeen(TPXLayer& layer, double degrees) {
    if (TurnsItsPoints(layer))
        return layer.RotateByDelta(false, degrees);
    // A mirrored layer at 30 degrees that is to turn by 90 on the screen gets 30 - 90 = -60.
    layer.SetRotate(layer.Rotate() + (layer.Flip() == fdNone ? degrees : -degrees));
}

bool IsTextOfDrawing(const TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    return text && text->AutoSize() && text->KeepsLines() && text->MaxWidth() == -1;
}

TDPoint MiddleOfBox(const TPXLayer& layer) {
    return {layer.PosXD() + layer.WidthD() / 2, layer.PosYD() + layer.HeightD() / 2};
}

// Returns the place of the words from the corner of the box, before it is mirrored.
static TRect PlaceOfWords(TPXTextLayer& text) {
    // Formatted text is drawn into a transparent bitmap, and the words are where pixels aren't
    // transparent. The bounding box names its last column and row, so 1 is added to get edges that
    // lie behind them.
    if (text.IsFormatted()) {
        std::unique_ptr<TPXBitmap> picture;
        text.CopyToBitmap(picture, text.Width(), text.Height(), /*enableAlpha=*/true, /*useDisplayAR=*/false);
        const TRect seen = GetAlphaBoundingRect(*picture, 0);
        return {seen.Left, seen.Top, seen.Right + 1, seen.Bottom + 1};
    }
    // Plain text needs no drawing: the size of its lines gives the box around them once turned.
    // That box is centred on the middle of the lines, and the layer's position is subtracted to
    // measure from its corner.
    const TPXTextLayer::TLines lines = text.ShownLines();
    const TSize size = CalcRotatedExtent(lines.Size.Width, lines.Size.Height, RoundCoordinate(text.Rotate()));
    return Bounds(RoundCoordinate(lines.Middle.X - size.Width / 2.0) - text.PosX(),
                  RoundCoordinate(lines.Middle.Y - size.Height / 2.0) - text.PosY(), size.Width, size.Height);
}

TRect SeenRect(TPXLayer& layer) {
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    const TRect box = CoveredRect(layer);
    if (!text || text->HasFrame())
        return box;
    TRect words = PlaceOfWords(*text);
    if (words.IsEmpty())
        return box;
    // Mirroring swaps the distances from both sides: in a box 100 wide, words from 10 to 40 are
    // seen from 60 to 90.
    if (text->Flip() == fdHorizontal)
        words = {box.Width() - words.Right, words.Top, box.Width() - words.Left, words.Bottom};
    else if (text->Flip() == fdVertical)
        words = {words.Left, box.Height() - words.Bottom, words.Right, box.Height() - words.Top};
    words.Offset(box.Left, box.Top);
    return words;
}

TDPoint MiddleOfCaption(TPXTextLayer& text) {
    if (text.HasFrame())
        return MiddleOfBox(text);
    const TDPoint seen = MiddleOf(SeenRect(text));
    // The seen rectangle has whole pixels, so the fraction of the layer's exact position is added
    // again.
    return {seen.X + text.PosXD() - text.PosX(), seen.Y + text.PosYD() - text.PosY()};
}

// Maps a point of the picture to where the turn has moved it.
struct TLayersOnTurned::TWay {
    TPXTurn Turn;
    TRect Before, Now;

    // Measures the point from the old middle, mirrors it, turns it, and adds it to the new middle.
    // The mirroring has to come first, as in `TurnLayer`, or layers would turn the other way than
    // their places.
    TDPoint operator()(TDPoint point) const {
        const TDPoint from = MiddleOf(Before), to = MiddleOf(Now);
        const TDPoint moved = RotateDPointXY({(point.X - from.X) * (Turn.FlipHorizontal ? -1 : 1),
                                              (point.Y - from.Y) * (Turn.FlipVertical ? -1 : 1)},
                                             {}, Turn.Angle);
        return {to.X + moved.X, to.Y + moved.Y};
    }
    // Mirroring in both directions is only a half turn, so it doesn't count as mirrored.
    bool IsMirrored() const { return Turn.FlipHorizontal != Turn.FlipVertical; }
    bool TakesBack(const TWay& last) const {
        // Mirroring vertically is the same as mirroring horizontally with a half turn.
        const auto angle = [](const TPXTurn& turn) { return turn.Angle + (turn.FlipVertical ? 180 : 0); };
        // Two plain turns cancel when their angles add up to full circles, such as 90 and 270.
        // After a mirroring the second turn runs against the first, so two mirrored turns cancel
        // when their angles are equal. The picture must also get its former rectangle back, which
        // fails if it was cropped in between.
        const double sum = angle(Turn) + (IsMirrored() ? -angle(last.Turn) : angle(last.Turn));
        return IsMirrored() == last.IsMirrored() && std::remainder(sum, 360) == 0 && Now == last.Before;
    }
};

// How far a unit moves to stay on its spot, and from there back onto the picture if all of it was visible.
struct TLayersOnTurned::TShift {
    TDPoint ToSpot;
    std::optional<TDPoint> Back;
};

namespace {

// A layer that is mirrored in both directions is the same as one with a half turn.
void MirrorLayer(TPXLayer& layer, TFlipDir direction) {
    // The new mirroring comes on top of the layer's turn, so `Rotate` can stay. The same direction
    // twice cancels out, while the two different directions leave a half turn.
    if (layer.Flip() == fdNone) {
        layer.SetFlip(direction);
    } else {
        if (layer.Flip() != direction)
            layer.SetRotate(layer.Rotate() + 180);
        layer.SetFlip(fdNone);
    }
}

void TurnLayer(TPXLayer& layer, const TPXTurn& turn) {
    if (turn.FlipHorizontal)
        MirrorLayer(layer, fdHorizontal);
    if (turn.FlipVertical)
        MirrorLayer(layer, fdVertical);
    // This comes after the mirroring because `TurnAsSeen` chooses its sign by the layer's new
    // flip.
    TurnAsSeen(layer, turn.Angle);
}

// Whether the layer is a symmetric shape. In a turned box such a shape looks turned without being so, and has
// sharper edges. With a locked aspect ratio it would shrink there. A shape that is turned by quarters already
// goes on turning.
bool IsSymmetric(const TPXLayer& layer) {
    // These shapes look the same after a mirroring or a half turn, so swapping the box's sides is
    // enough for a quarter turn. At 0 or 45 degrees a shape passes the test below, at 90, 180 or
    // 270 it doesn't.
    constexpr TPXShape shapes[] = {pxsRectangle, pxsRoundRect, pxsEllipse, pxsDiamond, pxsCross};
    const int degrees = RoundCoordinate(layer.Rotate());
    return layer.Kind() == pxlkShape && !layer.AspectRatioLocked() &&
           (degrees % 90 != 0 || degrees % 360 == 0) &&
           std::ranges::count(shapes, static_cast<const TPXShapeLayer&>(layer).Shape()) > 0;
}

}

bool HasPoints(const TPXLayer& layer) {
    if (TurnsItsPoints(layer))
        return true;
    // A mirrored line or angle is left out, and `Follow` then turns it by its box like other
    // layers.
    return layer.Flip() == fdNone &&
           (layer.Kind() == pxlkLine ||
            (layer.Kind() == pxlkAngle && static_cast<const TPXAngleLayer&>(layer).PointCount() == 3));
}

// Call this only for layers that `HasPoints` accepts, because the last branch takes whatever is
// left for an angle with three points. `turned` has to map points in the same way as `turn`
// describes.
void TurnPoints(TPXLayer& layer, const std::function<TDPoint(TDPoint)>& turned, const TPXTurn& turn) {
    const bool isMirrored = turn.FlipHorizontal != turn.FlipVertical;
    if (layer.Kind() == pxlkLine) {
        auto& line = static_cast<TPXLineLayer&>(layer);
        TPXLinePoints points = line.GetPoints(pxpbBitmap);
        std::ranges::transform(points, points.begin(), turned);
        line.SetPointsD(points, pxpbBitmap);
    } else if (TurnsItsPoints(layer)) {
        const double rotation = layer.GetRotationForInteraction(false);
        // Mirroring reverses the turn the figure already has: a path at 30 degrees ends at 90 - 30
        // = 60 when it is mirrored and turned by 90.
        static_cast<TPXPolylineLayer&>(layer).MoveFigure(turned,
                                                         turn.Angle + (isMirrored ? -rotation : rotation));
    } else {
        auto& angle = static_cast<TPXAngleLayer&>(layer);
        TPXDPointArray points = angle.LeadingPoints();
        std::ranges::transform(points, points.begin(), turned);
        if (isMirrored) // an angle is always measured in the same direction
            std::swap(points.front(), points.back());
        // The old sweep is passed on, so that rounding in the moved points can't change the
        // measured value.
        angle.SetPointsD(points, angle.SweepAngle());
    }
}

void TLayersOnTurned::Follow(const TPXTurn& turn, const TRect& before, const TRect& now) {
    const TWay way{turn, before, now};
    const int quarters = QuarterTurnsOf(turn.Angle);
    // The list has an entry for the background too, so that its indices are those of the layers.
    // It must be complete before any layer moves.
    fSeen.clear();
    for (int i = 0; i < fView.LayersCount(); ++i)
        fSeen.push_back(SeenRect(fView.GetLayer(i)));
    const std::vector<TUnit> upright = UprightUnits(turn, before);
    StayUpright(upright, way);
    for (int i = 1; i < fView.LayersCount(); ++i) {
        // These layers already have their new places, and would be moved twice.
        if (std::ranges::any_of(upright, [&](const TUnit& unit) { return std::ranges::count(unit, i) > 0; }))
            continue;
        TPXLayer& layer = fView.GetLayer(i);
        const bool wasUponIt = IsUpon(layer, before);
        if (HasPoints(layer)) {
            const auto turned = [&](TDPoint pixel) {
                // A point names a pixel, whose middle lies half a pixel further. When a picture
                // 400 wide is mirrored, pixel 0 goes by 0.5 and 399.5 to pixel 399; without the
                // halves it would land on 400, outside the picture.
                const TDPoint middle = way({pixel.X + 0.5, pixel.Y + 0.5});
                return TDPoint(middle.X - 0.5, middle.Y - 0.5);
            };
            TurnPoints(layer, turned, turn);
        } else {
            // Where the middle of the layer belongs is found before its turn and size change.
            const TDPoint place = way(MiddleOf(CoveredRect(layer)));
            const TDPoint corner(layer.PosXD(), layer.PosYD()), size(layer.WidthD(), layer.HeightD());
            if (!IsSymmetric(layer))
                TurnLayer(layer, turn);
            else if (way.IsMirrored())
                layer.SetRotate(-layer.Rotate());
            // After an odd number of quarters, a box of 80 by 30 becomes 30 by 80 at the same
            // corner. The move below brings its middle to the right place.
            if (layer.TurnsInsideBox() && quarters % 2 != 0)
                layer.SetBounds(corner.X, corner.Y, size.Y, size.X);
            const TDPoint middle = MiddleOf(CoveredRect(layer));
            // The layer moves by whole pixels, so any fraction in its position is kept.
            layer.MoveTo(layer.PosXD() + std::nearbyint(place.X - middle.X),
                         layer.PosYD() + std::nearbyint(place.Y - middle.Y));
        }
        EndAtPicture(layer, wasUponIt, now);
    }
}

// Returns what stays upright: texts with their frames, all upright layers of a group, and shapes unless the
// turn is by quarters.
std::vector<TLayersOnTurned::TUnit> TLayersOnTurned::UprightUnits(const TPXTurn& turn,
                                                                  const TRect& picture) const {
    const int quarters = QuarterTurnsOf(turn.Angle);
    // Drawings turn only by quarters without mirroring, as mirrored letters couldn't be read.
    // Otherwise their texts stay upright like others.
    const bool turnsDrawings = quarters > 0 && !turn.FlipHorizontal && !turn.FlipVertical;
    const auto isFigure = [](const TPXLayer& layer) {
        return layer.Kind() == pxlkShape || layer.Kind() == pxlkPolyline;
    };
    // A figure around most of the photograph isn't the frame of a text: each text in it marks a spot of its
    // own.
    const auto isFrameOf = [&](const TPXLayer& figure, const TRect& text) {
        if (!isFigure(figure))
            return false;
        const TRect frame = CoveredRect(figure);
        // The frame may take up at most half of the picture: on 400 by 300 pixels, 300 by 200 is
        // still a frame, 300 by 210 is not. The factor 2.0 makes the product a `double`, which
        // can't overflow like an `int`.
        return Intersection(frame, text) == text &&
               2.0 * frame.Width() * frame.Height() <= double(picture.Width()) * picture.Height();
    };
    std::map<int, int> firstOf; // a layer's unit is named by one of its layers
    for (int i = 1; i < fView.LayersCount(); ++i) {
        const TPXLayer& layer = fView.GetLayer(i);
        if (layer.Kind() == pxlkText && !(turnsDrawings && IsTextOfDrawing(layer))) {
            const TRect text = fSeen[i];
            // The search goes down from the text, so the nearest figure below it wins. It ends at
            // 0, the background, which means that there is no frame.
            int frame = i - 1;
            while (frame > 0 && !isFrameOf(fView.GetLayer(frame), text))
                --frame;
            firstOf[i] = frame > 0 ? frame : i;
            if (frame > 0)
                firstOf[frame] = frame;
        } else if (layer.Kind() == pxlkShape && quarters < 0) {
            firstOf[i] = i;
        }
    }
    std::map<int, int> groups;
    std::map<int, TUnit> units;
    for (const auto& [layer, first] : firstOf) {
        const int group = fView.GetLayer(layer).GroupIndex();
        // The first layer met in a group names the unit for all of them. If text 5 has frame 3,
        // both are filed under 3; if text 8 shares a group with them, it joins that unit although
        // it has no frame.
        units[group == 0 ? first : groups.emplace(group, first).first->second].push_back(layer);
    }
    std::vector<TUnit> result;
    for (auto& [first, unit] : units)
        result.push_back(std::move(unit));
    return result;
}

// The position must match exactly, so ask before moving the layer. The pointer leads into
// `fPlaces` and is valid until `StayUpright` replaces that list.
const TLayersOnTurned::TPlaces* TLayersOnTurned::LastTurnOf(const TPXLayer& layer) const {
    const auto last = std::ranges::find_if(fPlaces, [&](const TPlaces& places) {
        return places.Layer == layer.Guid() && places.Now.Position == TDPoint(layer.PosXD(), layer.PosYD());
    });
    return last == fPlaces.end() ? nullptr : &*last;
}

// The whole unit gets one shift, which keeps its layers in place to each other. With `goesOn`,
// each layer of the unit must have an entry from the last turn, as it is used without a check.
TLayersOnTurned::TShift TLayersOnTurned::ShiftOf(const TUnit& unit, const TWay& way, bool goesOn) const {
    TRect seen;
    bool wasSeenWhole = false;
    for (int i : unit) {
        const TPXLayer& layer = fView.GetLayer(i);
        TRect part = fSeen[i];
        if (const auto back = goesOn ? LastTurnOf(layer)->Now.BroughtBack : std::nullopt) {
            // Takes back the last correction, so the shift starts from the true spot. Otherwise a
            // layer pushed in from the edge would drift further with each turn.
            part.Offset(-int(back->X), -int(back->Y));
            wasSeenWhole = true;
        } else if (IsCropped(layer)) {
            // Only the visible part of a cropped layer counts, so what was cut off isn't brought
            // onto the picture.
            part = Intersection(part, way.Before);
        }
        seen = BoxAround(seen, part);
    }
    wasSeenWhole = wasSeenWhole || Intersection(seen, way.Before) == seen;
    // A corner between pixels moves to another such corner, and is back in its place after four quarters.
    const TDPoint exact = MiddleOf(seen), middle(std::floor(exact.X), std::floor(exact.Y)), to = way(middle);
    const TPoint shift(RoundCoordinate(to.X - middle.X), RoundCoordinate(to.Y - middle.Y));
    seen.Offset(shift.X, shift.Y);
    return {TDPoint(shift.X, shift.Y), wasSeenWhole ? std::optional(ShiftInto(seen, way.Now)) : std::nullopt};
}

// What was visible on the photograph stays visible as far as there is room, and what was cut off stays
// hidden. When the photograph is turned back, or all the way around, everything is back in its place.
void TLayersOnTurned::StayUpright(const std::vector<TUnit>& units, const TWay& way) {
    const TRect &before = way.Before, &now = way.Now;
    const bool takesBack = fLast && way.TakesBack(*fLast);
    const bool goesOn =
        fLast && fLast->Now == before && std::ranges::all_of(units, [&](const TUnit& unit) {
            // One layer that was moved or added since is enough to make all units start afresh
            // from where they are now.
            return std::ranges::all_of(unit, [&](int i) { return LastTurnOf(fView.GetLayer(i)) != nullptr; });
        });
    std::vector<TPlaces> places;
    for (const TUnit& unit : units) {
        const TShift shift = ShiftOf(unit, way, goesOn);
        for (int i : unit) {
            TPXLayer& layer = fView.GetLayer(i);
            const TRect& seen = fSeen[i];
            // Read before the layer moves, since the lookup compares its position.
            const TPlaces* last = LastTurnOf(layer);
            const TPlace place{{layer.PosXD(), layer.PosYD()}, goesOn ? last->Now.BroughtBack : std::nullopt};
            std::optional<TDPoint> back;
            if (takesBack && last) {
                layer.MoveTo(last->Before.Position.X, last->Before.Position.Y);
                // The earlier correction is restored along with the position, so a further turn
                // can still start from the true spot.
                back = last->Before.BroughtBack;
            } else if (IsCropped(layer) && Intersection(seen, before).IsEmpty()) {
                // A hidden layer beyond the right or bottom edge follows that edge: if the picture
                // shrinks from 400 to 300, a layer at 420 goes to 320 and stays hidden.
                layer.MoveTo(place.Position.X + (seen.Left >= before.Right ? now.Right - before.Right : 0),
                             place.Position.Y + (seen.Top >= before.Bottom ? now.Bottom - before.Bottom : 0));
            } else {
                const bool wasUponIt = IsUpon(layer, before);
                back = shift.Back;
                const TDPoint from = place.BroughtBack.value_or(TDPoint()), onto = back.value_or(TDPoint());
                // Goes back to the true spot, on to the new one, and from there onto the picture.
                // A layer at 280 that was brought back by -20 has its spot at 300; a shift of -100
                // and a new correction of 5 put it at 205.
                layer.MoveTo(place.Position.X - from.X + shift.ToSpot.X + onto.X,
                             place.Position.Y - from.Y + shift.ToSpot.Y + onto.Y);
                EndAtPicture(layer, wasUponIt, now);
            }
            places.push_back({layer.Guid(), place, {{layer.PosXD(), layer.PosYD()}, back}});
        }
    }
    fLast = std::make_shared<TWay>(way);
    // The list is replaced only now, because the loop above still reads the places of the last
    // turn.
    fPlaces = std::move(places);
}

}
