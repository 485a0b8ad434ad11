// The handles by which selections and layers are resized and turned.
#pragma once

#include <array>
#include <span>

#include "viewer/view_types.h"

namespace pixolan {

class TPXCanvas;

// Where the eight sizing grips stand, in the order of TPXGrip. Corners go clockwise from the top left.
std::array<TPoint, 8> GripPoints(const std::array<TPoint, 4>& corners);
std::array<TPoint, 8> GripPoints(const TRect& box);
TRect GripRect(TPoint center, int halfSize);
TPoint CenterOf(const TRect& rect);
// The number of the grip that the mouse takes, or how many there are when it takes none. Of several that
// reach to it, it is the nearest one. Where the middle of the thing is as near, the mouse moves it.
size_t FindGripUnder(TPoint mouse, std::span<const TRect> grips, double toMiddle);

// Which edges a grip moves: -1 the left or top one, 1 the right or bottom one, 0 neither.
TPoint GripSides(TPXGrip grip);
// Seen from the centre: 0 is the top, clockwise.
double GripAngle(TPXGrip grip);

void DrawGrip(TPXCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate);
void DrawGripOnCanvas(TCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate);

}
