// The data of SVG paths.
#pragma once

#include <QPainterPath>
#include <QStringView>
#include <QTransform>

#include "foundation/pxxDefs.h"

namespace pixolan {

// The end points of all segments, each with the format that describes the way to it.
struct TSVGPathData {
    TPXDPointArray Points;
    TPXPointFormatArray Formats; // empty: straight lines
};

// Raises EPXException for empty or malformed data.
TSVGPathData ReadSVGPath(QStringView data);

TSVGPathData PathDataOf(const QPainterPath& path);

TDPoint TransformSVGPoint(QPointF point, const QTransform& transform);
// Transforms all points, control points and arcs, but no markers.
void TransformSVGPoints(TSVGPathData& path, const QTransform& transform);

struct TSVGScale {
    double X, Y;     // the lengths of the axes; one is negative under a mirror
    double Rotation; // degrees, clockwise, -180 to 180

    double Mean() const { return (std::abs(X) + std::abs(Y)) / 2; }
};
TSVGScale GetSVGTransformScale(const QTransform& transform);
// Whether the transform changes right angles.
bool IsSlanting(const QTransform& transform);
// Whether the transform does more than rotate, mirror and enlarge.
bool IsStretching(const QTransform& transform);

}
