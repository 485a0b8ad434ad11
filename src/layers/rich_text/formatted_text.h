// Places formatted text in the frame of a text layer.
#pragma once

#include <functional>

#include "bitmap/canvas/drawing_styles.h"

namespace pixolan {

class TPXCanvas;
class TPXRichText;

// In unzoomed pixels, so that lines break in the same places at every zoom.
struct TPXTextRoom {
    TPoint Space;  // the least distance between the box and the text
    int WrapWidth; // 0: no wrapping
    TRect Text;    // within the box; as wide as its lines are laid out
};
// Returns the size of a text that is wrapped at this width; 0 doesn't wrap.
using TPXTextMeasure = std::function<TSize(int wrapWidth)>;
TPXTextRoom RoomForText(TSize box, const TPXTextMeasure& measure, const TPXTextStyle& style,
                        const TPXFrameStyle& frame, bool measuring);

struct TPXTextBoxLayout {
    TSize Size; // that text and frame need
    TRect TextRect;
    int LineWidth; // unzoomed
};
// Lays the text out in `box` and draws the frame, but not the text. With pxdmMeasureLabel, it only measures.
TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, TPXRichText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing);

}
