#include "viewer/layers/layer_turning.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/model/layer_look.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/turning.h"
#include "viewer/pixolanview.h"

namespace pixolan {

bool IsUpon(const TPXLayer& layer, const TRect& picture) {
    const TRect covered = CoveredRect(layer);
    return Intersection(picture, covered) == covered;
}

void EndAtPicture(TPXLayer& layer, bool wasUponIt, const TRect& picture) {
    if (wasUponIt && !IsCropped(layer) && !IsUpon(layer, picture))
        layer.SetCropped(true);
}

// Where a point of the picture has come to.
struct TLayersOnTurned::TWay {
    TPXTurn Turn;
    TRect Before, Now;

    TDPoint operator()(TDPoint point) const {
        const TDPoint from = MiddleOf(Before), to = MiddleOf(Now);
        const TDPoint moved = RotateDPointXY({(point.X - from.X) * (Turn.FlipHorizontal ? -1 : 1),
                                              (point.Y - from.Y) * (Turn.FlipVertical ? -1 : 1)},
                                             {}, Turn.Angle);
        return {to.X + moved.X, to.Y + moved.Y};
    }
    static TDPoint MiddleOf(const TRect& rect) {
        return {(rect.Left + rect.Right) / 2.0, (rect.Top + rect.Bottom) / 2.0};
    }
    bool IsMirrored() const { return Turn.FlipHorizontal != Turn.FlipVertical; }
    bool TakesBack(const TWay& last) const {
        // To mirror vertically is to mirror horizontally, and turn that upside down.
        const auto angle = [](const TPXTurn& turn) { return turn.Angle + (turn.FlipVertical ? 180 : 0); };
        const double sum = angle(Turn) + (IsMirrored() ? -angle(last.Turn) : angle(last.Turn));
        return IsMirrored() == last.IsMirrored() && std::remainder(sum, 360) == 0 && Now == last.Before;
    }
};

namespace {

constexpr int Turned = -1; // in place of a unit

// A layer is mirrored after it is turned. To mirror it the other way, too, is to turn it upside down.
void MirrorLayer(TPXLayer& layer, TFlipDir direction) {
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
    layer.SetRotate(layer.Rotate() + (layer.Flip() == fdNone ? turn.Angle : -turn.Angle));
}

// In a box that is turned, they look turned without being so, and have sharper edges. With locked proportions
// they would shrink there.
bool IsSymmetric(const TPXLayer& layer) {
    constexpr TPXShape shapes[] = {pxsRectangle, pxsRoundRect, pxsEllipse, pxsDiamond, pxsCross};
    return layer.Kind() == pxlkShape && !layer.AspectRatioLocked() &&
           std::ranges::count(shapes, static_cast<const TPXShapeLayer&>(layer).Shape()) > 0;
}

bool HasPoints(const TPXLayer& layer) {
    if (layer.Kind() == pxlkPolyline)
        return layer.Flip() == fdNone && layer.Rotate() == 0 && !layer.AspectRatioLocked() &&
               !static_cast<const TPXPolylineLayer&>(layer).EnableComplexPath();
    return layer.Flip() == fdNone && (layer.Kind() == pxlkLine || layer.Kind() == pxlkAngle);
}

}

// For each layer that stays upright, the number of those that it stays together with.
std::vector<int> TLayersOnTurned::UnitsOfUpright(bool isQuarter, const TRect& picture) const {
    const int count = fView.LayersCount();
    std::vector<int> units(size_t(count), Turned);
    std::vector<TRect> covered;
    for (int i = 0; i < count; ++i)
        covered.push_back(CoveredRect(fView.GetLayer(i)));
    const auto isFigure = [&](int layer) {
        const TPXLayerKind kind = fView.GetLayer(layer).Kind();
        return kind == pxlkShape || kind == pxlkPolyline;
    };
    // What surrounds most of the photograph is a frame of that: each text in it names a spot of its own.
    const auto isFrameOf = [&](int figure, int text) {
        const TRect &frame = covered[size_t(figure)], &words = covered[size_t(text)];
        return isFigure(figure) && Intersection(frame, words) == words &&
               2.0 * frame.Width() * frame.Height() <= double(picture.Width()) * picture.Height();
    };
    for (int i = 1; i < count; ++i) {
        const bool isText = fView.GetLayer(i).Kind() == pxlkText;
        if (isText || (isFigure(i) && !isQuarter && !HasPoints(fView.GetLayer(i))))
            units[size_t(i)] = i;
        int frame = isText ? i - 1 : 0;
        while (frame > 0 && !isFrameOf(frame, i))
            --frame;
        if (frame > 0)
            units[size_t(i)] = units[size_t(frame)] = frame;
    }
    std::map<int, int> groups;
    for (int i = 1; i < count; ++i)
        if (const int group = fView.GetLayer(i).GroupIndex(); group != 0 && units[size_t(i)] != Turned)
            units[size_t(i)] = groups.emplace(group, units[size_t(i)]).first->second;
    return units;
}

void TLayersOnTurned::Follow(const TPXTurn& turn, const TRect& before, const TRect& now) {
    const TWay way{turn, before, now};
    const auto pixel = [&](TDPoint point) {
        const TDPoint middle = way({point.X + 0.5, point.Y + 0.5});
        return TDPoint(middle.X - 0.5, middle.Y - 0.5);
    };
    const int quarters = QuarterTurnsOf(turn.Angle);
    const std::vector<int> units = UnitsOfUpright(quarters >= 0, before);
    StayUpright(way, units);
    for (int i = 1; i < fView.LayersCount(); ++i) {
        TPXLayer& layer = fView.GetLayer(i);
        if (units[size_t(i)] != Turned)
            continue;
        const bool wasUponIt = IsUpon(layer, before);
        if (HasPoints(layer) && layer.Kind() == pxlkLine) {
            auto& line = static_cast<TPXLineLayer&>(layer);
            TPXLinePoints points = line.GetPoints(pxpbBitmap);
            std::ranges::transform(points, points.begin(), pixel);
            line.SetPointsD(points, pxpbBitmap);
        } else if (HasPoints(layer) && layer.Kind() == pxlkPolyline) {
            auto& polyline = static_cast<TPXPolylineLayer&>(layer);
            TPXDPointArray points = polyline.GetPoints(pxpbBitmap);
            std::ranges::transform(points, points.begin(), pixel);
            polyline.SetPointsD(points, pxpbBitmap);
        } else if (HasPoints(layer) && static_cast<TPXAngleLayer&>(layer).PointCount() == 3) {
            auto& angle = static_cast<TPXAngleLayer&>(layer);
            const double between = angle.EndAngle() - angle.StartAngle();
            TPXAnglePoints points = angle.GetPoints(pxpbBitmap);
            for (TPoint& point : points)
                point = pixel(TDPoint(point.X, point.Y)).ToPoint();
            if (way.IsMirrored()) // it is measured one way around
                std::swap(points.front(), points.back());
            angle.SetPoints(points, pxpbBitmap);
            angle.SetEndAngle(angle.StartAngle() + between); // whole pixels have changed it a little
        } else {
            const TDPoint place = way(TWay::MiddleOf(CoveredRect(layer)));
            if (!IsSymmetric(layer))
                TurnLayer(layer, turn);
            else if (way.IsMirrored())
                layer.SetRotate(-layer.Rotate());
            if (layer.TurnsInsideBox() && quarters % 2 != 0)
                layer.SetBounds(layer.PosXD(), layer.PosYD(), layer.HeightD(), layer.WidthD());
            const TDPoint middle = TWay::MiddleOf(CoveredRect(layer));
            layer.MoveTo(layer.PosXD() + std::nearbyint(place.X - middle.X),
                         layer.PosYD() + std::nearbyint(place.Y - middle.Y));
        }
        EndAtPicture(layer, wasUponIt, now);
    }
}

// What was seen upon the photograph still is, as far as there is room, and what was cut off stays out of
// sight. Turned back, or on and on all the way around, it has all where that was.
void TLayersOnTurned::StayUpright(const TWay& way, const std::vector<int>& units) {
    const TRect &before = way.Before, &now = way.Now;
    const bool takesBack = fLast && way.TakesBack(*fLast);
    const std::vector<TPlaces> known = std::exchange(fPlaces, {});
    const auto pastOf = [&](const TPXLayer& layer) {
        const auto past = std::ranges::find_if(known, [&](const TPlaces& turned) {
            return turned.Layer == layer.Guid() &&
                   turned.Now.Position == TDPoint(layer.PosXD(), layer.PosYD());
        });
        return past == known.end() ? nullptr : &*past;
    };
    bool goesOn = fLast && fLast->Now == before;
    for (int i = 1; i < fView.LayersCount(); ++i)
        goesOn = goesOn && (units[size_t(i)] == Turned || pastOf(fView.GetLayer(i)));
    fLast = std::make_shared<TWay>(way);
    const auto broughtBack = [&](const TPXLayer& layer) {
        return goesOn ? pastOf(layer)->Now.BroughtBack : std::nullopt;
    };

    struct TUnit {
        TRect Seen;
        bool WasSeenWhole = false;
    };
    std::map<int, TUnit> seenOf;
    for (int i = 1; i < fView.LayersCount(); ++i)
        if (units[size_t(i)] != Turned) {
            const TPXLayer& layer = fView.GetLayer(i);
            TUnit& unit = seenOf[units[size_t(i)]];
            TRect seen = CoveredRect(layer);
            if (const std::optional<TDPoint> back = broughtBack(layer)) {
                seen.Offset(-int(back->X), -int(back->Y));
                unit.WasSeenWhole = true;
            } else if (IsCropped(layer)) {
                seen = Intersection(seen, before);
            }
            unit.Seen = BoxAround(unit.Seen, seen);
        }
    for (int i = 1; i < fView.LayersCount(); ++i) {
        if (units[size_t(i)] == Turned)
            continue;
        TPXLayer& layer = fView.GetLayer(i);
        const TDPoint place(layer.PosXD(), layer.PosYD());
        const TRect covered = CoveredRect(layer);
        const bool wasUponIt = IsUpon(layer, before);
        const TPlaces* past = pastOf(layer);
        const std::optional<TDPoint> last = broughtBack(layer);
        std::optional<TDPoint> back;
        if (takesBack && past) {
            layer.MoveTo(past->Before.Position.X, past->Before.Position.Y);
            back = past->Before.BroughtBack;
        } else if (IsCropped(layer) && Intersection(covered, before).IsEmpty()) {
            layer.MoveTo(place.X + (covered.Left >= before.Right ? now.Right - before.Right : 0),
                         place.Y + (covered.Top >= before.Bottom ? now.Bottom - before.Bottom : 0));
        } else {
            auto [seen, wasSeenWhole] = seenOf[units[size_t(i)]];
            const TDPoint middle = TWay::MiddleOf(seen), to = way(middle);
            const int right = RoundCoordinate(to.X - middle.X), down = RoundCoordinate(to.Y - middle.Y);
            wasSeenWhole = wasSeenWhole || Intersection(seen, before) == seen;
            seen.Offset(right, down);
            if (wasSeenWhole)
                back = ShiftInto(seen, now);
            const TDPoint from = last.value_or(TDPoint()), onto = back.value_or(TDPoint());
            layer.MoveTo(place.X - from.X + right + onto.X, place.Y - from.Y + down + onto.Y);
            EndAtPicture(layer, wasUponIt, now);
        }
        fPlaces.push_back({layer.Guid(), {place, last}, {{layer.PosXD(), layer.PosYD()}, back}});
    }
}

}
