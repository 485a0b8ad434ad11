// Where formatted text stands within the frame of a text layer.
#pragma once

#include <functional>

#include "bitmap/canvas/drawing_styles.h"

namespace pixolan {

class TPXCanvas;
class TPXRichText;

// Unzoomed pixels, so that lines break in the same places at every zoom.
struct TPXTextRoom {
    TPoint Space;  // the least between the box and the text
    int WrapWidth; // 0: lines end only where the text ends them
    TRect Text;    // within the box; as wide as its lines are laid out
};
// The size of a text whose lines are wrapped at a width, or at 0 not at all.
using TPXTextMeasure = std::function<TSize(int wrapWidth)>;
TPXTextRoom RoomForText(TSize box, const TPXTextMeasure& measure, const TPXTextStyle& style,
                        const TPXFrameStyle& frame, bool measuring);

struct TPXTextBoxLayout {
    TSize Size; // that text and frame need
    TRect TextRect;
    int LineWidth; // unzoomed
};
// Lays the text out in `box` and draws the frame, but not the text. pxdmMeasureLabel finds the size.
TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, TPXRichText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing);

}
