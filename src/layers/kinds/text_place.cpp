/*
 * Holds one point of a text still while its box changes. The constructor records the alignment and
 * its point, and Restore shifts the layer until the point is back. TakeAlignment comes in between,
 * since Restore measures with the recorded alignment.
 */
#include "layers/kinds/text_place.h"

#include "foundation/geometry/geometry.h"
#include "layers/kinds/text_layer.h"

namespace pixolan {

// Returns a share of the box, counted from its middle.
static double FromMiddle(bool isMiddle, bool isEnd) {
    return isMiddle ? 0 : isEnd ? 0.5 : -0.5;
}

// Returns the point for lines with this alignment.
static TDPoint PointOf(TPXTextLayer& text, TPXAlignment alignment) {
    const double across = FromMiddle(alignment == pxjCenter, alignment == pxjRight),
                 down = FromMiddle(text.Layout() == pxlCenter, text.Layout() == pxlBottom);
    const bool hasTurnedLines = text.Rotate() != 0 && text.AutoSize() && text.KeepsLines();
    // Stays zero for turned lines with a frame, which gives the middle of the box.
    TDPoint way;
    if (!hasTurnedLines) {
        way = {across * text.WidthD(), down * text.HeightD()};
    } else if (!text.HasFrame()) {
        TPXTextLayer upright(text.Owner());
        upright.Assign(text);
        upright.SetRotate(0);
        way = RotateDPointXY({across * upright.WidthD(), down * upright.HeightD()}, {}, text.Rotate());
    }
    return {text.PosXD() + text.WidthD() / 2 + (text.Flip() == fdHorizontal ? -way.X : way.X),
            text.PosYD() + text.HeightD() / 2 + (text.Flip() == fdVertical ? -way.Y : way.Y)};
}

// The point is computed from fAlignment, so that field must be declared first.
TTextPlace::TTextPlace(TPXTextLayer& text)
    : fAlignment(text.AlignmentOfLines()), fPoint(PointOf(text, fAlignment)) {}

void TTextPlace::TakeAlignment(TPXTextLayer& text) {
    const TPXAlignment alignment = text.AlignmentOfLines();
    if (alignment == fAlignment)
        return;
    const TDPoint before = PointOf(text, fAlignment), now = PointOf(text, alignment);
    fPoint.Offset(now.X - before.X, now.Y - before.Y);
    fAlignment = alignment;
}

void TTextPlace::Restore(TPXTextLayer& text) const {
    const TDPoint now = PointOf(text, fAlignment);
    // A right-aligned upright box at x 100 that grows from 200 to 260 has its point at 360 instead
    // of 300, and moves to 40.
    text.MoveTo(text.PosXD() + fPoint.X - now.X, text.PosYD() + fPoint.Y - now.Y);
}

}
