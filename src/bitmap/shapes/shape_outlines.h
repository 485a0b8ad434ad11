// Builds the outlines of shapes in the unit box.
#pragma once

#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

// A point, or an arc that leads to it: `Curve` is the factor by which CalcArcThroughDPoints bends the arc, 0
// for a straight line.
struct TCurvedPoint {
    double Curve;
    double X;
    double Y;
};

// These return fixed outlines (shape_tables.cpp), and nothing for shapes that have none.
std::span<const TDPoint> ShapeTable(TPXShape shape);
std::span<const TCurvedPoint> CurvedShapeTable(TPXShape shape);
// Returns the degrees that an arc in the shape's curved table spans. They determine its number of points.
int CurvedShapeDegrees(TPXShape shape);

struct TShapeOutline {
    TPXDPointArray Points;
    // How this shape is made from the outline: mirrored first, then with x and y exchanged.
    bool MirrorX = false;
    bool MirrorY = false;
    bool SwapAxes = false;
};

// `aspectRatio`, the width / height of the target, keeps round parts round. `quality` is the number of
// degrees for each point of an arc. Raises for a number that is no shape.
TShapeOutline BuildShapeOutline(TPXShape shape, int modifier, double aspectRatio, int quality);

}
