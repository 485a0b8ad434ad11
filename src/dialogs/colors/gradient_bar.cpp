/*
 * Paints a bar that blends from the end colour, at the left or top, to the begin colour, and can
 * carry a grip that the user drags. Mouse presses and moves go through Pick, which turns the
 * position into fColorIndex, from 0 to 255, and fires OnChange; Paint turns the index back into a
 * position.
 */
#include "dialogs/pxgradientbar.h"
#include "foundation/colors/color_spaces.h"

namespace pixolan {

TPXGradientBar::TPXGradientBar(QWidget* parent) : TPXColorControl(parent, {40, 300}) {}

void TPXGradientBar::SetBeginColor(TColor color) {
    fBeginColor = color;
    Invalidate();
}

void TPXGradientBar::SetEndColor(TColor color) {
    fEndColor = color;
    Invalidate();
}

void TPXGradientBar::SetDirection(TPXGradientDir direction) {
    fDirection = direction;
    Invalidate();
}

void TPXGradientBar::SetMouseInteract(TPXMouseInteractGr interact) {
    fMouseInteract = interact;
    Invalidate();
}

void TPXGradientBar::SetColorIndex(int index) {
    fColorIndex = index;
    Invalidate();
}

// Index 0 gives the end colour and 255 the begin colour. From a red of 0 to one of 200, index 51
// gives 51 * 200 / 255 = 40.
TRGB TPXGradientBar::Step(int index) const {
    const TRGB begin = ColorToTRGB(fBeginColor), end = ColorToTRGB(fEndColor);
    const auto mix = [&](int from, int to) { return uint8_t(from + ClampByte(index) * (to - from) / 255); };
    return CreateTRGB(mix(end.r, begin.r), mix(end.g, begin.g), mix(end.b, begin.b));
}

TRect TPXGradientBar::Stripe(int from, int to) const {
    return fDirection == gdHorizontal ? TRect{from, 0, to, ClientHeight()}
                                      : TRect{0, from, ClientWidth(), to};
}

void TPXGradientBar::Paint() {
    const int span = Span();
    // Also keeps the divisions by the span from dividing by zero.
    if (span < 1)
        return;
    for (int at = 0; at <= span; ++at) {
        Canvas().Brush().SetColor(Step(at * 255 / span).ToColor());
        Canvas().FillRect(Stripe(at, at + 1));
    }
    // An index outside 0 to 255 hides the grip.
    if (fMouseInteract.Has(migDragGrip) && ClampByte(fColorIndex) == fColorIndex) {
        const int grip = fColorIndex * span / 255;
        const TRect frame = Stripe(grip - Scaled(3), grip + Scaled(3));
        // Inverting a medium grey hardly changes it.
        if (const TRGB below = RGB(); std::abs(below.r + below.g + below.b - 3 * 128) < 3 * 48) {
            // Reached if the sum of the channels is 241 to 527. A plain outline is drawn instead
            // of an inverted one.
            Canvas().Pen() = {};
            Canvas().Brush().SetStyle(bsClear);
            Canvas().Rectangle(frame);
        } else {
            DrawMarker(frame);
        }
    }
}

void TPXGradientBar::Pick(int x, int y) {
    if (!fMouseInteract.Has(migDragGrip) || Span() < 1)
        return;
    // Positions beyond the ends count as the ends. Both conversions round down: with a span of
    // 299, pixel 150 gives index 127, whose grip is drawn at 148.
    SetColorIndex(ClampInt(fDirection == gdHorizontal ? x : y, 0, Span()) * 255 / Span());
    Fire(OnChange, *this);
}

void TPXGradientBar::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXColorControl::MouseDown(button, shift, x, y);
    if (button == mbLeft)
        Pick(x, y);
}

void TPXGradientBar::MouseMove(TShiftState shift, int x, int y) {
    TPXColorControl::MouseMove(shift, x, y);
    // The mouse stays captured during a drag, which can therefore go on outside the bar.
    if (MouseCapture())
        Pick(x, y);
}

}
