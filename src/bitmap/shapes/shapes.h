// The outlines of all shapes, as points, as regions and as proportions.
//
// shapes.cpp: turning, fitting and regions. shape_outlines.cpp: the generators. shape_tables.cpp: fixed
// outlines.
#pragma once

#include <QRegion>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TCanvas;

struct TPXShapeOptions {
    int Angle = 0;           // degrees
    bool KeepAspect = false; // when an angle that isn't a quarter turn makes the outline larger
    int Modifier = 0;        // sweep of an ellipse segment, count of a custom shape
    double AspectRatio = 1;  // width / height that round parts are drawn for; 1 takes the rectangle's
};

// Returns the outline in `rect`, which excludes its right and bottom. The outline may hold markers. Raises
// "Unexpected Shape:" for a number that is no shape.
TPXDPointArray GetShapePoints(TPXShape shape, const TRect& rect, const TPXShapeOptions& options = {});
// Returns the outline in whole pixels. Raises when it has more than 5000 points.
TPXArrayOfTPoint GetShapeIntPoints(TPXShape shape, const TRect& rect, const TPXShapeOptions& options = {});

// Returns the name in the current language, empty for a number that is no shape (shape_names.cpp).
QString GetShapeName(TPXShape shape);

// Whether a text fills the shape up to its edges. In all other shapes, there is room for one more letter.
constexpr bool IsTextBox(TPXShape shape) {
    return shape == pxsRectangle || shape == pxsRoundRect;
}

// Returns false for the shapes whose outline doesn't end where it began.
bool IsShapeClosed(TPXShape shape);

// Returns the width / height in which the shape looks best; 0 for any.
double GetShapeAspectRatio(TPXShape shape);

enum TPXShapeFit : uint8_t {
    pxsfNever,
    pxsfAlways,
    pxsfPreferred // only shapes with a ratio of their own
};
// Reduces `rect` to the largest rectangle of the shape's proportions inside it. Returns false when nothing
// changes.
bool FitRectToShapeAspect(TRect& rect, int angle, TPXShapeFit fit, TPXShape shape);

// Returns the pixels of a shape, including those where parts of it overlap.
QRegion CreateShapeRegion(TPXShape shape, const TRect& rect, TPXShapeFit fit = pxsfNever, int angle = 0,
                          int shapeModifier = 0);

// Blends `color` over the rectangle.
void AlphaFillRect(TCanvas& canvas, const TRect& rect, TColor color, uint8_t alpha);

}
