// The handles by which selections and layers are resized and turned.
#pragma once

#include <array>
#include <span>

#include "viewer/view_types.h"

namespace pixolan {

class TPXCanvas;

// Returns the places of the eight sizing grips in the order of TPXGrip. `corners` go clockwise from the top
// left.
std::array<TPoint, 8> GripPoints(const std::array<TPoint, 4>& corners);
std::array<TPoint, 8> GripPoints(const TRect& box);
TRect GripRect(TPoint center, int halfSize);
TPoint CenterOf(const TRect& rect);
// Returns the index of the nearest grip under the mouse, or the number of grips when there is none.
// `toMiddle` is the mouse's distance to the middle of the selection or layer. A grip that isn't nearer than
// that doesn't count: the mouse then moves the whole thing.
size_t FindGripUnder(TPoint mouse, std::span<const TRect> grips, double toMiddle);

// Which edges a grip moves: -1 the left or top one, 1 the right or bottom one, 0 neither.
TPoint GripSides(TPXGrip grip);
// Returns a grip's direction from the centre in degrees: 0 is the top, clockwise.
double GripAngle(TPXGrip grip);

void DrawGrip(TPXCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate);
void DrawGripOnCanvas(TCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate);

}
