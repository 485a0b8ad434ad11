// The four corners of a crop before it is turned, and the rules that they keep while a grip is dragged.
#pragma once

#include <array>
#include <optional>

#include "viewer/view_types.h"

namespace pixolan {

// The corners go clockwise from the top left, until a grip is dragged across the opposite side.
using TCropFrame = std::array<TDPoint, 4>;

TCropFrame FrameOfRect(const TDRect& rect);
// These convert between the outermost pixels of a rectangle and the frame around them.
TCropFrame AroundPixels(TCropFrame corners);
TCropFrame PixelsWithin(TCropFrame frame);
TDPoint MiddleOf(const TCropFrame& frame);
TCropFrame Turned(TCropFrame frame, double angle); // about its middle
// The points are in the order of TPXGrip, from pxTopLeft on.
std::array<TDPoint, 8> GripPointsOf(const TCropFrame& frame);

// Returns the boundary between two pixels that is nearest to a position.
double NearestEdge(double position);

// Moves a grip to `point`. `shown` is the frame turned by `angle`, the result is the new frame before it is
// turned. In perspective a corner moves alone.
TCropFrame DragGrip(const TCropFrame& shown, double angle, TPXGrip grip, TDPoint point, bool perspective);

// The functions below take frames in pixels of the picture.

// Moves sides that the mouse has put next to the picture's edge onto it. Sides that are still where they were
// in `before` stay. `scale` is the number of client pixels for each pixel of the picture, across and down.
void SnapToPicture(TCropFrame& frame, const std::optional<TCropFrame>& before, TDPoint size, TDPoint scale);
// Gives the frame a fixed or smallest size by moving the sides that the grip moves. A size below 1 is free.
void LockSize(TCropFrame& frame, TPXGrip grip, TSize size, bool asMinimum);
// `ratio` is width / height. The corner or side opposite the grip stays.
void FitToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds);
// Rounds the frame to the nearest whole pixels that have the ratio. The corner opposite the grip stays.
void FitPixelsToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds);
TDPoint ClampInto(TDPoint point, const TDRect& bounds);

}
