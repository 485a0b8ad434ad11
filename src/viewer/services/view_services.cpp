// Resolution and scale, and hints beside the mouse.
#include <cmath>

#include "foundation/geometry/measuring.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

int TPixolanView::DpiX() {
    return IO().Params().DpiX();
}

int TPixolanView::DpiY() {
    return IO().Params().DpiY();
}

TDPoint TPixolanView::ExactDpi() {
    return {IO().Params().ExactDpiX(), IO().Params().ExactDpiY()};
}

// Updates only the rulers. SetDPI sets both axes and then updates the view too.
void TPixolanView::SetDpiX(int dpi) {
    IO().Params().SetDpiX(dpi);
    fRulerParams->Update(true);
}

void TPixolanView::SetDpiY(int dpi) {
    IO().Params().SetDpiY(dpi);
    fRulerParams->Update(true);
}

void TPixolanView::SetDPI(int dpiX, int dpiY) {
    SetDpiX(dpiX);
    SetDpiY(dpiY);
    Update(); // the resolution may give the picture another shape
}

// Setting the present value again returns before the costly rendering.
void TPixolanView::SetScaleX(double scale) {
    if (std::exchange(fScaleX, scale) == scale)
        return;
    RenderAgain();
    fRulerParams->Update(false);
}

void TPixolanView::SetScaleY(double scale) {
    if (std::exchange(fScaleY, scale) == scale)
        return;
    RenderAgain();
    fRulerParams->Update(false);
}

void TPixolanView::SetScale(double pixels, double value, TPXUnits units) {
    SetScale(pixels, value, pixels, value, units);
}

// Makes a number of pixels stand for a length, as a factor on the resolution: 600 pixels for 2
// inches at 150 dpi give 600 * 1 / (150 * 2) = 2.
void TPixolanView::SetScale(double pixelsX, double valueX, double pixelsY, double valueY, TPXUnits units) {
    if (units == pxuPixels)
        return;
    const double perInch = MeasureUnitsPerInch(units, 0);
    const TDPoint dpi = ExactDpi();
    const double x = pixelsX * perInch / (dpi.X * valueX), y = pixelsY * perInch / (dpi.Y * valueY);
    // A zero value or resolution gives infinity or NaN. Both axes are checked before either is
    // stored, so a refused call changes nothing.
    if (!std::isnormal(x) || !std::isnormal(y))
        return;
    if (x == 1 && y == 1) // the default resolution is right, so the picture now has one
        IO().Params().SetExactDpi(dpi.X, dpi.Y);
    // The fields are set directly, so that both axes change before the one update.
    fScaleX = x;
    fScaleY = y;
    LayersCacheReset(pxliAll);
    Update();
}

void TPixolanView::SetInteractionHint(const QString& text, const THintPlace& place) {
    // Tools may have drawn anywhere. For dragged layers and rulers the view knows the place.
    const bool knowsPlaces = IsLayerTransforming() || InteractionState() == pxisMeasuring;
    const auto invalidate = [=, this] {
        if (!fInteractionHint.isEmpty())
            knowsPlaces ? InvalidateRect(InteractionHintBox()) : Invalidate();
    };
    // The lambda reads the members when it is called: this call covers the old hint's place, and
    // the one below the new hint's. An empty text just removes the hint.
    invalidate();
    fInteractionHint = text;
    fInteractionHintPlace = place;
    fInteractionHintOp = 0;
    invalidate();
}

// The handler gets copies, and may change the text and the position before they are shown.
void TPixolanView::SetInteractionHintEx(int operation, const QString& text, const THintPlace& place) {
    QString shown = text;
    THintPlace where = place;
    Fire(OnInteractionHint, *this, operation, shown, where.X, where.Y);
    // If the handler turns a text of 5 characters into one of 10, a MinText of 5 gives way to the
    // longer text. An empty MinText stays empty.
    if (shown != text && !where.MinText.isEmpty() && where.MinText.size() < shown.size())
        where.MinText = shown;
    SetInteractionHint(shown, where);
    // This must follow SetInteractionHint, which resets the operation to 0.
    fInteractionHintOp = operation;
}

}
