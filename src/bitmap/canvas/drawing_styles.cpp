/*
 * Copies and resets the look of styled text, while each object keeps its own size listener.
 */
#include "bitmap/canvas/drawing_styles.h"

#include "platform/events.h"

namespace pixolan {

TPXCanvasTextStyling& TPXCanvasTextStyling::operator=(const TPXCanvasTextStyling& source) {
    Assign(source);
    return *this;
}

void TPXCanvasTextStyling::Reset() {
    Assign({});
}

void TPXCanvasTextStyling::Assign(const TPXCanvasTextStyling& source) {
    BorderColor = source.BorderColor;
    BorderLineJoin = source.BorderLineJoin;
    FillTransparency1 = source.FillTransparency1;
    FillTransparency2 = source.FillTransparency2;
    FillColor2 = source.FillColor2;
    FillGradient = source.FillGradient;
    // Goes through the setter so that this object's listener hears of a new width, and comes last
    // so that the listener finds the other values already copied.
    SetBorderWidth(source.fBorderWidth);
}

void TPXCanvasTextStyling::SetBorderWidth(int width) {
    if (fBorderWidth == width)
        return;
    fBorderWidth = width;
    CallHandler(OnSizeChange);
}

}
