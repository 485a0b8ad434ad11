#include "viewer/tools/crop_frame.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/painting/grips.h"

namespace pixolan {

namespace {

// These functions lead from a corner to the others.
size_t Beside(size_t corner) {
    return corner ^ 1;
}

size_t AboveOrBelow(size_t corner) {
    return 3 - corner;
}

size_t Opposite(size_t corner) {
    return (corner + 2) % 4;
}

bool IsCorner(TPXGrip grip) {
    return grip <= pxBottomLeft;
}

// Returns the corners that a grip moves. For a corner grip both are the same.
std::pair<size_t, size_t> CornersOf(TPXGrip grip) {
    static constexpr std::pair<size_t, size_t> Corners[] = {{0, 0}, {1, 1}, {2, 2}, {3, 3},
                                                            {0, 3}, {1, 2}, {0, 1}, {3, 2}};
    return Corners[grip - pxTopLeft];
}

// Makes the frame the rectangle between `point` and the opposite corner.
void MoveCorner(TCropFrame& frame, size_t corner, TDPoint point) {
    const TDPoint fixed = frame[Opposite(corner)];
    frame[corner] = point;
    frame[Beside(corner)] = {fixed.X, point.Y};
    frame[AboveOrBelow(corner)] = {point.X, fixed.Y};
}

// Moves the right and bottom sides out or in by one pixel. The sides of a single pixel can only move out.
TCropFrame WithFarSidesMoved(TCropFrame frame, int distance) {
    const TCropFrame before = frame;
    const auto way = [&](double own, double opposite, bool isLast) {
        return own > opposite || (own == opposite && isLast && distance > 0) ? distance : 0;
    };
    for (size_t i = 0; i < frame.size(); ++i) {
        const TDPoint opposite = before[Opposite(i)];
        frame[i].Offset(way(before[i].X, opposite.X, i == 1 || i == 2), way(before[i].Y, opposite.Y, i >= 2));
    }
    return frame;
}

// Outside the picture, a side within `Reach` snaps to the edge. Inside, it snaps only below 100 %, and only
// across pixels that the mouse can't hit.
double OntoEdge(double side, double opposite, double length, double scale) {
    constexpr double Reach = 6; // client pixels
    if (std::max(side, opposite) <= 0 || std::min(side, opposite) >= length)
        return side; // the frame lies beside the picture
    const double edge = side < opposite ? 0 : length;
    const double beyond = side < opposite ? -side : side - length;
    const double reach = beyond > 0 ? Reach / scale : std::ceil(Reach * (1 / scale - 1) - 1e-6);
    return std::abs(beyond) <= reach ? edge : side;
}

// Returns the end of the line, or the point where the line leaves the bounds.
TDPoint EndWithin(TDPoint from, TDPoint to, const TDRect& bounds) {
    const TDPoint inside = ClampInto(to, bounds);
    const auto share = [](double start, double end, double limit) {
        return end == start ? 1 : std::clamp((limit - start) / (end - start), 0.0, 1.0);
    };
    const double part = std::min(share(from.X, to.X, inside.X), share(from.Y, to.Y, inside.Y));
    return {from.X + part * (to.X - from.X), from.Y + part * (to.Y - from.Y)};
}

}

TCropFrame FrameOfRect(const TDRect& rect) {
    return {
        {{rect.Left, rect.Top}, {rect.Right, rect.Top}, {rect.Right, rect.Bottom}, {rect.Left, rect.Bottom}}};
}

TCropFrame AroundPixels(TCropFrame corners) {
    return WithFarSidesMoved(corners, 1);
}

TCropFrame PixelsWithin(TCropFrame frame) {
    return WithFarSidesMoved(frame, -1);
}

TDPoint MiddleOf(const TCropFrame& frame) {
    TDPoint middle;
    for (const TDPoint& corner : frame)
        middle.Offset(corner.X / 4, corner.Y / 4);
    return middle;
}

TCropFrame Turned(TCropFrame frame, double angle) {
    if (angle != 0)
        RotateDPoints(frame, MiddleOf(frame), angle);
    return frame;
}

std::array<TDPoint, 8> GripPointsOf(const TCropFrame& frame) {
    std::array<TDPoint, 8> points;
    for (size_t i = 0; i < points.size(); ++i) {
        const auto [a, b] = CornersOf(TPXGrip(pxTopLeft + i));
        points[i] = {(frame[a].X + frame[b].X) / 2, (frame[a].Y + frame[b].Y) / 2};
    }
    return points;
}

// A position halfway between two edges goes to the higher one, even when its conversion from the screen has
// made it a little too small. So both sides of a moved frame go the same way.
double NearestEdge(double position) {
    return std::floor(position + 0.5 + 1e-6);
}

TCropFrame DragGrip(const TCropFrame& shown, double angle, TPXGrip grip, TDPoint point, bool perspective) {
    TCropFrame frame = shown;
    const auto [first, second] = CornersOf(grip);
    if (!IsCorner(grip)) {
        const TDPoint offset = CalcPerpendicularOffset(shown[first], shown[second], point);
        frame[first].Offset(offset.X, offset.Y);
        frame[second].Offset(offset.X, offset.Y);
    } else if (perspective) {
        frame[first] = point;
    } else {
        const auto [dragged, fixed] = RotateSegmentAroundMid(point, shown[Opposite(first)], -angle);
        frame[Opposite(first)] = fixed;
        MoveCorner(frame, first, dragged);
        return frame;
    }
    return Turned(frame, -angle);
}

void SnapToPicture(TCropFrame& frame, const std::optional<TCropFrame>& before, TDPoint size, TDPoint scale) {
    const TCropFrame given = frame;
    for (size_t i = 0; i < frame.size(); ++i)
        for (double TDPoint::*const along : {&TDPoint::X, &TDPoint::Y})
            if (!before || std::abs(given[i].*along - (*before)[i].*along) > 1e-6)
                frame[i].*along =
                    OntoEdge(given[i].*along, given[Opposite(i)].*along, size.*along, scale.*along);
}

void LockSize(TCropFrame& frame, TPXGrip grip, TSize size, bool asMinimum) {
    const TPoint sides = GripSides(grip);
    // `far` is the corner at the other end of the side that begins at corner 0.
    const auto lock = [&](double TDPoint::*along, size_t far, int side, int length) {
        const double present = frame[2].*along - frame[0].*along;
        if (length < 1 || side == 0 || (asMinimum && std::abs(present) >= length))
            return;
        const int towardsFar = present < 0 ? -length : length;
        if (side > 0)
            frame[far].*along = frame[0].*along + towardsFar;
        else
            frame[0].*along = frame[far].*along - towardsFar;
        frame[2].*along = frame[far].*along;
        frame[Opposite(far)].*along = frame[0].*along;
    };
    lock(&TDPoint::X, 1, sides.X, size.Width);
    lock(&TDPoint::Y, 3, sides.Y, size.Height);
}

void FitToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds) {
    const size_t corner = CornersOf(grip).first;
    const TDPoint moved = frame[corner], fixed = frame[Opposite(corner)];
    const bool falls = (moved.X < fixed.X) == (moved.Y < fixed.Y);
    TDPoint onDiagonal = PerpendicularFoot(fixed, (falls ? 1 : -1) / ratio, moved);
    if (bounds)
        onDiagonal = EndWithin(fixed, onDiagonal, *bounds);
    MoveCorner(frame, corner, onDiagonal);
    if (IsCorner(grip))
        return;
    // The sides next to the dragged one share the change.
    if (GripSides(grip).X == 0)
        OffsetDPoints(frame, (moved.X - onDiagonal.X) / 2, 0);
    else
        OffsetDPoints(frame, 0, (moved.Y - onDiagonal.Y) / 2);
    if (bounds) {
        const TDPoint shift = ShiftInto(GetDPointsBounds(frame), *bounds);
        OffsetDPoints(frame, shift.X, shift.Y);
    }
}

void FitPixelsToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds) {
    const size_t corner = CornersOf(grip).first;
    const auto whole = [](TDPoint point) { return TDPoint(NearestEdge(point.X), NearestEdge(point.Y)); };
    const TDPoint moved = whole(frame[corner]),
                  fixed = frame[Opposite(corner)] = whole(frame[Opposite(corner)]);
    const int wayX = moved.X < fixed.X ? -1 : 1, wayY = moved.Y < fixed.Y ? -1 : 1;
    // The shorter side leads, so that rounding the other one changes the ratio least.
    double width = std::max(std::abs(moved.X - fixed.X), 1.0),
           height = std::max(std::abs(moved.Y - fixed.Y), 1.0);
    const auto follow = [&] {
        if (ratio >= 1)
            width = std::nearbyint((height = std::max(height, 1.0)) * ratio);
        else
            height = std::nearbyint((width = std::max(width, 1.0)) / ratio);
    };
    if (std::nearbyint(height * ratio) != width && std::nearbyint(width / ratio) != height)
        follow();
    if (bounds) {
        const double roomX = wayX > 0 ? bounds->Right - fixed.X : fixed.X - bounds->Left;
        const double roomY = wayY > 0 ? bounds->Bottom - fixed.Y : fixed.Y - bounds->Top;
        while ((width > roomX || height > roomY) && std::min(width, height) > 1) {
            --width;
            --height;
            follow();
        }
    }
    MoveCorner(frame, corner, {fixed.X + wayX * width, fixed.Y + wayY * height});
}

TDPoint ClampInto(TDPoint point, const TDRect& bounds) {
    return {std::max(std::min(point.X, bounds.Right), bounds.Left),
            std::max(std::min(point.Y, bounds.Bottom), bounds.Top)};
}

}
