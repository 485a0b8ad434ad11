/*
 * Paints a gradient as a series of one-pixel strips across the rectangle, each in a solid colour
 * interpolated from the two resolved end colours.
 */
#include "foundation/colors/gradient_fill.h"

namespace pixolan {

void GradientFillRectGDI(TCanvas& canvas, const TRect& rect, TColor first, TColor second, bool vertical) {
    // An empty rectangle could make `steps` zero, by which `mixed` divides.
    if (rect.IsEmpty())
        return;
    const int steps = vertical ? rect.Height() : rect.Width();
    const QColor from = ToQColor(ColorToRGB(first));
    const QColor to = ToQColor(ColorToRGB(second));
    // The second colour would be reached at the first pixel outside.
    auto mixed = [steps](int a, int b, int step) { return a + int(int64_t(b - a) * step / steps); };
    TPainting painter(canvas, rect.ToQt());
    for (int i = 0; i < steps; ++i) {
        // Channels are interpolated separately and cut to whole numbers: from 0 to 255 in four
        // steps they are 0, 63, 127 and 191.
        const QColor color(mixed(from.red(), to.red(), i), mixed(from.green(), to.green(), i),
                           mixed(from.blue(), to.blue(), i));
        painter->fillRect(vertical ? QRect(rect.Left, rect.Top + i, rect.Width(), 1)
                                   : QRect(rect.Left + i, rect.Top, 1, rect.Height()),
                          color);
    }
}

}
