/*
 * Adds a shape to a mask by drawing it in white on a picture of the mask and copying the picture
 * back.
 */
#include "bitmap/mask/mask.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/rectangles.h"

namespace pixolan {

void TPXMask::SetShape(int x1, int y1, int x2, int y2, TPXShape shape, bool adjustAspectRatio, int angle,
                       int shapeModifier, bool antiAlias) {
    if (fWidth == 0 || fHeight == 0)
        return;
    TRect box = OrderRect({x1, y1, x2, y2});
    if (adjustAspectRatio)
        FitRectToShapeAspect(box, angle, pxsfPreferred, shape);
    // Starting from the mask's own pixels keeps what was selected before.
    TPXBitmap picture;
    picture.CopyFromTPXMask(this);
    TPXFrameStyle figure{.Shape = shape, .ShapeModifier = shapeModifier, .Angle = angle, .Fill = {clWhite}};
    TPXCanvas(picture.Canvas())
        .AdvancedDrawShape(box.Left, box.Top, box.Width(), box.Height(), figure, false, antiAlias, false);
    picture.CopyToTPXMask(*this);
    // Drawing bypasses FillSpan and GrowBox, so the box and fFull are brought up to date here.
    SyncRect();
    SyncFull();
}

}
