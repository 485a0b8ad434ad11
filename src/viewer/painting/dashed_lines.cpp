/*
 * Sorts the pixels of lines into two sets of points, one for each colour, and then draws each set
 * in one go. Lines are added first, and each goes on with the dashes where the last one stopped.
 */
#include "viewer/painting/dashed_lines.h"

#include <algorithm>
#include <cmath>

#include "platform/graphics/canvas.h"

namespace pixolan {

int FrameThickness(const QWidget& control) {
    return std::max(qRound(control.devicePixelRatioF()), 1);
}

void TDashedLines::Add(TPoint from, TPoint to) {
    const double dx = double(to.X) - from.X, dy = double(to.Y) - from.Y;
    const bool wide = std::abs(dx) >= std::abs(dy);
    const int64_t steps = int64_t(std::abs(wide ? dx : dy));
    // Each step moves one pixel along the longer axis, so the visible range there gives the visible steps.
    const int64_t start = wide ? from.X : from.Y;
    const int64_t low = wide ? fVisible.Left : fVisible.Top, high = wide ? fVisible.Right : fVisible.Bottom;
    const bool forward = (wide ? dx : dy) > 0;
    // From X 10 to X 0 with 4 to 8 visible, steps 2 to 6 run. Step 2 lands on 8, just outside, and
    // is dropped by the check in the loop.
    const int64_t first = std::max<int64_t>(forward ? low - start : start - high, 0);
    const int64_t last = std::min(forward ? high - start : start - low + 1, steps);
    for (int64_t step = first; step < last; ++step) {
        const double part = double(step) / double(steps);
        const TPoint pixel{int(std::nearbyint(from.X + dx * part)), int(std::nearbyint(from.Y + dy * part))};
        // With a thickness of 2, counts 0 to 7 get the first colour and 8 to 15 the second.
        if (fVisible.Contains(pixel))
            fPixels[(fCounter + step) / fThickness % 8 >= 4] << pixel.ToQt();
    }
    // Skipped pixels count too, so the dashes stay in place whatever part is visible.
    fCounter += steps;
}

void TDashedLines::Draw(TCanvas& canvas, TColor color1, TColor color2) const {
    const QRect area = fPixels[0].boundingRect() | fPixels[1].boundingRect();
    if (area.isEmpty())
        return;
    const int more = fThickness - 1;
    TPainting painter(canvas, area.adjusted(-more, -more, more, more));
    painter->setPen(QPen(ToQColor(color1), fThickness));
    painter->drawPoints(fPixels[0]);
    painter->setPen(QPen(ToQColor(color2), fThickness));
    painter->drawPoints(fPixels[1]);
}

}
