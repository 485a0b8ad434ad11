/*
 * Paints a frame as four filled strips just inside a rectangle.
 */
#include "layers/model/layer_border.h"

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

bool DrawLayerBorder(TPXBitmap& dest, const TRect& rect, TColor color, int width) {
    if (width < 1 || rect.IsEmpty() || color == clNone)
        return false;
    TCanvas& canvas = dest.Canvas();
    canvas.Brush().SetColor(color);
    const auto [left, top, right, bottom] = rect;
    canvas.FillRect({left, top, right, top + width});
    canvas.FillRect({left, bottom - width, right, bottom});
    // The sides leave out the rows of the first two strips: in a box 8 high with width 2, they
    // cover rows 2 to 5.
    canvas.FillRect({left, top + width, left + width, bottom - width});
    canvas.FillRect({right - width, top + width, right, bottom - width});
    return true;
}

}
