// The four corners of a crop before it is turned, and the rules that they keep while a grip is dragged.
#pragma once

#include <array>
#include <optional>

#include "viewer/view_types.h"

namespace pixolan {

// Clockwise from the top left, until a grip is dragged across the opposite side.
using TCropFrame = std::array<TDPoint, 4>;

TCropFrame FrameOfRect(const TDRect& rect);
// Around a rectangle whose corners are its outermost pixels, and back.
TCropFrame AroundPixels(TCropFrame corners);
TCropFrame PixelsWithin(TCropFrame frame);
TDPoint MiddleOf(const TCropFrame& frame);
TCropFrame Turned(TCropFrame frame, double angle); // about its middle
// In the order of TPXGrip from pxTopLeft on.
std::array<TDPoint, 8> GripPointsOf(const TCropFrame& frame);

// The boundary between two pixels that is next to a position.
double NearestEdge(double position);

// The frame that, turned by `angle`, is `shown` with one of its grips at `point`. In perspective a corner
// moves alone.
TCropFrame DragGrip(const TCropFrame& shown, double angle, TPXGrip grip, TDPoint point, bool perspective);

// The rest is for frames in pixels of the picture.

// A side that the mouse has put next to the picture's edge is meant to lie on it. `before`: what hasn't moved
// since stays. `scale`: client pixels for each pixel of the picture, across and down.
void SnapToPicture(TCropFrame& frame, const std::optional<TCropFrame>& before, TDPoint size, TDPoint scale);
// The sides that the grip moves give way. A size below 1 is free.
void LockSize(TCropFrame& frame, TPXGrip grip, TSize size, bool asMinimum);
// `ratio` is width / height. What lies opposite the grip stays.
void FitToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds);
// The nearest whole pixels that have the ratio, from what lies opposite the grip on.
void FitPixelsToRatio(TCropFrame& frame, TPXGrip grip, double ratio, const std::optional<TDRect>& bounds);
TDPoint ClampInto(TDPoint point, const TDRect& bounds);

}
