/*
 * Keeps a shape, its modifier and its corner rounding, and turns them into the TPXFrameStyle that
 * the drawing code takes. The setters store their value without a range check and then call
 * Restyled. Figure builds the style afresh from the present fields, both for Draw and for the
 * outline that PointInShape tests, so the two follow the same limit for the border.
 */
#include "layers/kinds/shape_layer.h"

#include <cmath>

#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"

namespace pixolan {

TPXShapeLayer::TPXShapeLayer(TPXLayerHost* owner) : TPXVectorLayer(owner, pxlkShape) {
    Initialize();
}

void TPXShapeLayer::SetKindDefaults() {
    Fields() = {.fShape = PXGlobalSettings().DefaultLayerShape()};
    fResizedWidth = fResizedHeight = 100;
    fBorderColor = clBlack;
    fBorderWidth = 1;
    fFillColor = clRed;
    fFillColor2 = clNone;
    fFillGradient = gpgVertical;
}

void TPXShapeLayer::AssignKind(TPXLayer& source) {
    if (auto* shape = dynamic_cast<TPXShapeLayer*>(&source))
        Fields() = shape->Fields();
}

// The cast is unchecked, so the other layer must be a shape too. AssignKind accepts a different
// kind and copies nothing from it.
void TPXShapeLayer::SwapKind(TPXLayer& other) {
    std::swap(Fields(), static_cast<TPXShapeLayer&>(other).Fields());
}

void TPXShapeLayer::SetShape(TPXShape shape) {
    fShape = shape;
    Restyled();
}

void TPXShapeLayer::SetShapeModifier(int modifier) {
    fShapeModifier = modifier;
    Restyled();
}

void TPXShapeLayer::SetAutoCurving(int curving) {
    fAutoCurving = curving;
    Restyled();
}

double TPXShapeLayer::PreferredAspectRatio() const {
    return GetShapeAspectRatio(fShape);
}

bool TPXShapeLayer::PointInShape(int x, int y, TPXPointBase base) {
    const TPoint point = Converted({double(x), double(y)}, LayerRect(), base, pxpbBitmap).ToPoint();
    return PointInDPolygon(point.X, point.Y, Outline().Points);
}

TPXFrameStyle TPXShapeLayer::Figure() const {
    TPXFrameStyle figure{.Shape = fShape,
                         .ShapeModifier = fShapeModifier,
                         .Angle = RoundCoordinate(fRotate),
                         .AspectRatio = LockedAspectRatio(fShape),
                         .Border = BorderStyle(),
                         .Fill = FillStyle(),
                         .Curving = fAutoCurving};
    // Limits the width of the line. Otherwise it would reach out of a small box, above all with its corners
    // when the shape is rotated.
    const double angle = DegreesToRadians(fRotate);
    const double widest =
        std::min(Width(), Height()) / (std::abs(std::cos(angle)) + std::abs(std::sin(angle)));
    // A box of 100 by 60 allows a border of 60 when upright and of 60 / 1.41 = 42 at 45 degrees.
    // The floor of 1 keeps a thin line in a tiny box, while a width of 0 stays 0.
    figure.Border.Width = std::min(figure.Border.Width, std::max(RoundCoordinate(widest), 1));
    return figure;
}

void TPXShapeLayer::Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) {
    DrawShapeOnCanvas(canvas, box, Figure(), drawing);
}

TColor TPXShapeLayer::KindEdgeSmoothingColor() const {
    if (fShape == pxsRectangle)
        return clNone;
    return ScaledBorderWidth(1) > 0 ? fBorderColor : HasSolidFill() ? fFillColor : clNone;
}

}
