// The grips of a view's rulers, and what mouse, keys and the menu of units do.
#include <cmath>

#include <QMenu>

#include "foundation/pxsettings.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

// Positions in the units of GripsPosBase

double TPXViewRulerParams::Read(const TPXRuler& ruler, double (TPXRuler::*property)(int) const,
                                int userGrip) const {
    // An index that the ruler doesn't have reads as 0, whatever the base.
    if (userGrip < 0 || Own(userGrip) >= ruler.GripsCount())
        return 0;
    // The value is in ruler units here. The marker for a hidden grip has to be returned before any
    // scaling, or callers could no longer recognize it.
    const double value = (ruler.*property)(Own(userGrip));
    if (GripsPosBase == pxrbRuler || value == HiddenGripPos)
        return value;
    if (GripsPosBase == pxrbScreen)
        return StartOf(ruler) + ruler.PixelOf(value);
    // Picture pixels count from the left or top, while an inverted ruler counts from the other
    // end. With 500 pixels at 10 per unit, the value 38 gives 380 pixels and reads as 500 - 380 =
    // 120.
    const double pixels = value * PixelsPerUnit(ruler);
    return TruncCoordinate(ruler.Inverted ? LayersLength(ruler) - pixels : pixels);
}

double TPXViewRulerParams::ValueOf(const TPXRuler& ruler, double pos) const {
    if (GripsPosBase == pxrbRuler || pos == HiddenGripPos)
        return pos;
    // The clamp comes before the rounding, so that a huge position still fits a 32-bit integer.
    if (GripsPosBase == pxrbScreen)
        return ruler.ValueAt(RoundCoordinate(std::clamp(pos, -1e9, 1e9)) - StartOf(ruler));
    // Positions in the picture are rounded to whole pixels first. On the inverted ruler of 500
    // pixels at 10 per unit, 120 becomes (500 - 120) / 10 = 38, which Read turns back into 120.
    const double pixels = std::nearbyint(pos);
    return (ruler.Inverted ? LayersLength(ruler) - pixels : pixels) / PixelsPerUnit(ruler);
}

void TPXViewRulerParams::PlaceGrip(TPXRuler& ruler, int userGrip, double pos) {
    // The conversion has to come first, because Snapped expects ruler units.
    ruler.SetGripsPos(Own(userGrip), Snapped(ruler, ValueOf(ruler, pos), fSnapGrips));
}

void TPXViewRulerParams::ScrollToGrip(const TPXRuler& ruler, int grip) {
    // Index 0 is the cursor's grip, which never scrolls the view. A hidden grip has no place to
    // scroll to.
    if (grip < 1 || grip >= ruler.GripsCount() || ruler.GripsPos(grip) == HiddenGripPos)
        return;
    const bool horizontal = ruler.RulerDir == rdHorizontal;
    // The distance from the start of the view in screen pixels. An inverted ruler measures it from
    // the far end, hence length - distance below.
    const double distance = (ruler.GripsPos(grip) - ruler.ViewPos()) * ruler.DotPerUnit();
    const TRect inside = fOwner.AreaInsideRulers();
    const int length = horizontal ? inside.Width() : inside.Height();
    const double pixel = std::nearbyint(ruler.Inverted ? length - distance : distance);
    if (pixel >= 0 && pixel < length)
        return;
    // The view stops at whole pixels of the picture. One pixel more keeps it from stopping short.
    const double spare = std::ceil((horizontal ? fOwner.ZoomX() : fOwner.ZoomY()) / 100);
    // Moves just far enough to bring the grip inside the nearer edge. At 100% zoom spare is 1: in
    // a length of 400, a grip at pixel 450 gives a way of 450 - 400 + 1 = 51 and ends at 399, the
    // last visible pixel.
    const double way = pixel < 0 ? pixel - spare : pixel - length + spare;
    if (horizontal)
        fOwner.SetViewX(RoundCoordinate(fOwner.ViewX() + way));
    else
        fOwner.SetViewY(RoundCoordinate(fOwner.ViewY() + way));
}

// Looks

void TPXViewRulerParams::SetGripKindDefault(TGripKind kind) {
    fHorzRuler.SetGripKindDefault(kind);
    fVertRuler.SetGripKindDefault(kind);
}

void TPXViewRulerParams::SetGripColorDefault(TColor color) {
    fHorzRuler.SetGripColorDefault(color);
    fVertRuler.SetGripColorDefault(color);
}

void TPXViewRulerParams::SetCursorGripKind(TGripKind kind) {
    fHorzRuler.SetGripsKind(0, kind);
    fVertRuler.SetGripsKind(0, kind);
}

// Snapping

double TPXViewRulerParams::Snapped(const TPXRuler& ruler, double value, TPXRulerSnapping snapping) const {
    // A hidden grip stays hidden; rounding or limiting the marker would put it on the scale.
    if (value == HiddenGripPos)
        return value;
    const double step = snapping == pxsnSnapToTick    ? ruler.Frequency
                        : snapping == pxsnSnapToLabel ? ruler.LabelFrequency
                                                      : 1;
    // The test of the step avoids a division by 0 when a frequency is 0. With a step of 0.25, the
    // value 1.4 gives 5.6, rounds to 6 and becomes 1.5.
    if (snapping != pxsnNone && step > 0)
        value = std::nearbyint(value / step) * step;
    // Comes after the rounding, so the end of the layers wins over the step: with layers 6.3 units
    // long and a step of 0.5, the value 6.3 rounds to 6.5 and is brought back to 6.3.
    if (fConstrainGrips)
        value = std::max(std::min(value, LayersLength(ruler) / PixelsPerUnit(ruler)), 0.0);
    return value;
}

void TPXViewRulerParams::SetSnapGrips(TPXRulerSnapping snapping) {
    fSnapGrips = snapping;
    SnapAllGrips();
}

void TPXViewRulerParams::SetConstrainGrips(bool constrain) {
    fConstrainGrips = constrain;
    SnapAllGrips();
}

void TPXViewRulerParams::SnapAllGrips() {
    // With neither snapping nor constraint, Snapped would return each value unchanged.
    if (!fConstrainGrips && fSnapGrips == pxsnNone)
        return;
    for (TPXRuler* ruler : {&fHorzRuler, &fVertRuler})
        for (int i = 0; i < ruler->GripsCount(); ++i)
            ruler->SetGripsPos(i, Snapped(*ruler, ruler->GripsPos(i), fSnapGrips));
    Update(true);
}

// Mouse and keys

bool TPXViewRulerParams::HandleMouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    // Forgets the last move, so that the first one after the press is handled even if it comes
    // from the same place.
    fLastMouseMove.reset();
    fPressed = nullptr;
    for (TPXRuler* ruler : {&fHorzRuler, &fVertRuler}) {
        // A press outside the rulers clears the selection on both, so arrow keys no longer move a
        // grip.
        ruler->SelectedGrip = PtOverRuler(x, y) ? ruler->SelectedGrip : -1;
        if (RectOf(*ruler).Contains({x, y}))
            fPressed = ruler;
    }
    fHasMouse = fPressed;
    if (!fPressed)
        return false;
    const TRect rect = RectOf(*fPressed);
    // The ruler expects coordinates relative to its own corner.
    fPressed->HandleMouseDown(button, shift, x - rect.Left, y - rect.Top);
    return true;
}

bool TPXViewRulerParams::HandleMouseMove(TShiftState shift, int x, int y) {
    if (fOwner.ShowRulers().IsEmpty())
        return fHasMouse = false;
    const std::pair move{TPoint{x, y}, shift};
    // During a capture even a repeated move goes on to the pressed ruler.
    if (std::exchange(fLastMouseMove, move) == move && !fOwner.MouseCapture())
        return fHasMouse;
    const bool inside = fOwner.AreaInsideRulers().Contains({x, y});
    const bool dragging = fOwner.MouseCapture() || shift.Has(ssRight) || shift.Has(ssMiddle);
    // In a drag, the place where it began decides: one begun in the picture stays with the view
    // even over a ruler, and one begun on a ruler stays with it over the picture. Otherwise all
    // that lies outside the picture's area belongs to the rulers.
    fHasMouse = dragging ? fPressed != nullptr : !inside;
    if (inside)
        MoveCursorGrips(x, y);
    if (TPXRuler* ruler = fPressed) {
        const TRect rect = RectOf(*ruler);
        // The callback changes the value in place, so a dragged grip obeys the same snapping and
        // limits as one set by PlaceGrip.
        ruler->HandleMouseMoveEx(shift, x - rect.Left, y - rect.Top, [&](TCustomControl&, double& value) {
            value = Snapped(*ruler, value, fSnapGrips);
        });
    }
    return fHasMouse;
}

void TPXViewRulerParams::MoveCursorGrips(int x, int y) {
    if (fOwner.ShowRulers().IsEmpty() || GripHeight() == 0 || CursorGripKind() == gkNone)
        return;
    for (const auto& [ruler, client] : {std::pair{&fHorzRuler, x}, std::pair{&fVertRuler, y}}) {
        // Makes sure that grip 0 exists before it is placed; the user's grips after it are kept.
        ruler->SetGripsCount(std::max(ruler->GripsCount(), 1));
        ruler->SetGripsPos(0, Snapped(*ruler, ruler->ValueAt(client - StartOf(*ruler)), pxsnNone));
    }
}

bool TPXViewRulerParams::HandleMouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TPXRuler* ruler = fPressed;
    if (!ruler)
        return false;
    // The pressed ruler is kept, so the drag goes on. This needs the capture to be gone by the
    // time the last button's release arrives here.
    if (fOwner.MouseCapture())
        return true; // another button was released during a drag
    // Cleared before the ruler handles the release, so code run by that call already finds
    // IsPressed() false.
    fPressed = nullptr;
    const TRect rect = RectOf(*ruler);
    ruler->HandleMouseUp(button, shift, x - rect.Left, y - rect.Top);
    return true;
}

// The keys Left and Up lower the value, also on an inverted ruler.
void TPXViewRulerParams::HandleArrowKey(uint16_t key, TShiftState shift) {
    TPXRuler& ruler = key == VK_LEFT || key == VK_RIGHT ? fHorzRuler : fVertRuler;
    const int grip = ruler.SelectedGrip;
    if (!IsShown(ruler) || grip < 1 || ruler.GripsPos(grip) == HiddenGripPos)
        return;
    // SetBoth gives both rulers the same frequencies, so the horizontal one's serve for either.
    const double step = shift.Has(ssShift) ? LabelFrequency() : Frequency();
    const double value = ruler.GripsPos(grip) + (key == VK_LEFT || key == VK_UP ? -step : step);
    // Only the constraint applies. Snapping could undo the step: with labels every 10 and ticks
    // every 1, a grip at 20 would go to 21 and be rounded back to 20.
    ruler.SetGripsPos(grip, Snapped(ruler, value, pxsnNone));
    ScrollToGrip(ruler, grip);
}

// The menu

void TPXViewRulerParams::AddItemsToPopupMenu(QMenu& popup) {
    // Removes whatever the menu held, so other items have to be added after this call.
    popup.clear();
    for (const TPXUnits units : {pxuPixels, pxuInches, pxuFeet, pxuYards, pxuMiles, pxuMicrons, pxuNanometers,
                                 pxuMillimeters, pxuCentimeters, pxuMeters, pxuKM}) {
        if (units == pxuInches || units == pxuMicrons)
            popup.addSeparator();
        // A unit without a caption in the settings is left out of the menu.
        const QString caption = PXGlobalSettings().MeasureUnits(units);
        if (caption.isEmpty())
            continue;
        QAction* item = popup.addAction(caption);
        item->setData(int(units));
        item->setCheckable(true);
        item->setChecked(units == fUnits);
        // With the view as context, Qt drops the connection when the view is destroyed, even if
        // the menu lives on.
        QObject::connect(item, &QAction::triggered, &fOwner, [this, units] { SetUnits(units); });
    }
}

}
