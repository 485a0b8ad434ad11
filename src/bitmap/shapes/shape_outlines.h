// Builds the outlines of shapes in the unit box.
#pragma once

#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

// A point, or an arc to it: `Curve` is the factor that CalcArcThroughDPoints bends it by, 0 for a straight
// line.
struct TCurvedPoint {
    double Curve;
    double X;
    double Y;
};

// Fixed outlines (shape_tables.cpp); empty for shapes that have none.
std::span<const TDPoint> ShapeTable(TPXShape shape);
std::span<const TCurvedPoint> CurvedShapeTable(TPXShape shape);
// The degrees that an arc of the shape's curved table spans, for its number of points.
int CurvedShapeDegrees(TPXShape shape);

struct TShapeOutline {
    TPXDPointArray Points;
    // How this shape comes from the one that was drawn: mirrored first, then with x and y exchanged.
    bool MirrorX = false;
    bool MirrorY = false;
    bool SwapAxes = false;
};

// `aspectRatio`, the width / height of the target, keeps round parts round; `quality` is the number of
// degrees that one point of an arc stands for. Raises for a number that is no shape.
TShapeOutline BuildShapeOutline(TPXShape shape, int modifier, double aspectRatio, int quality);

}
