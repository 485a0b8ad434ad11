/*
 * Converts between values and pixels along a ruler in a view, a ruler box or another control, and
 * lets the mouse drag grips along it. The scale rests on `fViewPos`, the value at the origin, and
 * on `fDPU`, the pixels per unit before DPI scaling; marks, grips and mouse positions share it
 * through `PixelOf` and `ValueAt`. Changes go through `UpdateEx`, which marks the ruler stale and
 * repaints it unless updates are locked. A press picks a grip, moves place it through
 * `SetGripsPos`, and beyond the ends `ScrollView` shifts the origin first.
 */
#include "viewer/rulers/ruler.h"

#include <algorithm>
#include <cmath>

#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/rulerbox.h"

namespace pixolan {

namespace {

constexpr int ScrollInterval = 30;  // milliseconds
constexpr double FarAway = 1000000; // pixels; longer distances are cut to this, so that sums stay small

bool IsPositive(double value) {
    return std::isfinite(value) && value > 0;
}

double Limited(const TPXRulerGrip& grip, double value) {
    // The hidden position is a marker, and clamping it would make the grip appear at a limit.
    // Limits with Max not above Min don't count.
    return grip.Max > grip.Min && value != HiddenGripPos ? std::clamp(value, grip.Min, grip.Max) : value;
}

}

// The casts find the owner's class only once that class's constructor is running, so a base class
// constructor can't create the ruler.
TPXRuler::TPXRuler(TCustomControl& owner)
    : fOwner(owner), fView(dynamic_cast<TPixolanView*>(&owner)), fInBox(dynamic_cast<TRulerBox*>(&owner)),
      fGrips(1), fSize{owner.Width(), owner.Height()} {
    LegacyStyle = fInBox;
    if (fInBox)
        fFont = FontOfWidget(owner);
    fFont.OnChange = [this] { Update(); };
    fScrollTimer.SetInterval(ScrollInterval);
    fScrollTimer.OnTimer = [this] {
        // The timer stops itself if the capture or the grip is lost without a release of the
        // button. Its steps pass an empty callback.
        if (fOwner.MouseCapture() && IsGrip(fClickedGrip))
            StepBeyondEnd({});
        else
            fScrollTimer.SetEnabled(false);
    };
}

// Updating

void TPXRuler::UpdateEx(bool repaintAll, bool doInvalidate) {
    // Set even under a lock. The rest then waits for the `UpdateEx` in `UnlockUpdate`.
    fStale = true;
    if (fLockUpdateCount > 0)
        return;
    if (FitInView) {
        // With 500 pixels for values 0 to 10 and a DPI scale of 1.25, `fDPU` becomes 40 and
        // `DotPerUnit` 50.
        if (fViewMax != fViewMin)
            fDPU = Length() / (fViewMax - fViewMin) / GetControlDPIScale(&fOwner);
        ClampViewPos();
    }
    fBandOverGrips = repaintAll || FitInView;
    if (!doInvalidate)
        return;
    if (!fView)
        fOwner.Invalidate();
    else if (fView->ShowRulers().Has(RulerDir))
        fView->InvalidateRulers();
}

void TPXRuler::UnlockUpdate(bool repaintAll, bool doInvalidate) {
    // Surplus unlocks leave the count at 0. Flags passed to `UpdateEx` during the lock aren't
    // kept, so this call must ask for all that is needed.
    fLockUpdateCount = std::max(fLockUpdateCount - 1, 0);
    UpdateEx(repaintAll, doInvalidate);
}

void TPXRuler::UpdateSize(int width, int height) {
    // An offset larger than the owner gives a negative size, which becomes 0.
    fSize = {std::max(width, 0), std::max(height, 0)};
    Update();
}

void TPXRuler::SetOffsetX(int offset) {
    fOffsetX = offset;
    UpdateSize(fOwner.Width() - offset, fSize.Height);
}

void TPXRuler::SetOffsetY(int offset) {
    fOffsetY = offset;
    UpdateSize(fSize.Width, fOwner.Height() - offset);
}

// The offset along the ruler is free space before its origin, which is at the other end of an inverted ruler.
TPoint TPXRuler::Corner() const {
    return {Inverted && IsHorizontal() ? 0 : fOffsetX, Inverted && !IsHorizontal() ? 0 : fOffsetY};
}

double TPXRuler::SizeScale() const {
    // Only sizes such as the label spacing depend on this setting. `DotPerUnit` follows the DPI
    // scale regardless.
    return PXGlobalSettings().AutoScale() == pxdsEnabled ? GetControlDPIScale(&fOwner) : 1;
}

int TPXRuler::Scaled(int pixels) const {
    return RoundCoordinate(SizeScale() * pixels);
}

// The scale

double TPXRuler::DotPerUnit() const {
    return fDPU * GetControlDPIScale(&fOwner);
}

void TPXRuler::SetDotPerUnit(double pixels) {
    // Stored without the DPI scale: 60 pixels at a scale of 1.5 are kept as 40, and give 80 at a
    // scale of 2.
    fDPU = pixels / GetControlDPIScale(&fOwner);
    Update();
}

void TPXRuler::SetViewPos(double value) {
    fViewPos = value;
    ClampViewPos();
    Update();
}

void TPXRuler::SetViewMin(double value) {
    fViewMin = value;
    // Overwrites limits set for single grips, so those must be set afterwards. Positions aren't
    // clamped here.
    for (TPXRulerGrip& grip : fGrips)
        grip.Min = value;
    SetViewPos(fViewPos);
}

void TPXRuler::SetViewMax(double value) {
    fViewMax = value;
    for (TPXRulerGrip& grip : fGrips)
        grip.Max = value;
    SetViewPos(fViewPos);
}

void TPXRuler::ClampViewPos() {
    if (fViewMax <= fViewMin || Length() <= 0 || !IsPositive(fDPU))
        return;
    const double last = FitInView ? fViewMin : fViewMax - Length() / DotPerUnit();
    // The minimum has to win. For values 0 to 100 with 50 units visible, 70 becomes 50; with 200
    // units visible, `last` is -100 and the position becomes 0.
    fViewPos = std::max(std::min(fViewPos, last), fViewMin);
}

int TPXRuler::PixelOf(double value) const {
    // Clamped before rounding, so that far values fit an int. From a `fViewPos` of 2 at 10 pixels
    // per unit, value 5 lies at 30, or at 170 on an inverted ruler of 200 pixels.
    const int distance = RoundCoordinate(std::clamp((value - fViewPos) * DotPerUnit(), -FarAway, FarAway));
    return Inverted ? Length() - distance : distance;
}

double TPXRuler::ValueAt(int pixel) const {
    return IsPositive(fDPU) ? (Inverted ? Length() - pixel : pixel) / DotPerUnit() + fViewPos : fViewPos;
}

bool TPXRuler::HasScale() const {
    // `LabelFrequency` is tested by itself too, since two negative factors would give a positive
    // product.
    return IsPositive(DotPerUnit() * LabelFrequency) && IsPositive(LabelFrequency) && std::isfinite(fViewPos);
}

double TPXRuler::StepFactor() const {
    const double pixels = DotPerUnit() * LabelFrequency;
    const int spacing = Scaled(MinLabelSpacing);
    double factor = 1;
    // 12 pixels per label with a spacing of 40 grow to 24 and 48, so the factor is 4. Without
    // `HasScale`, a scale of 0 would never reach the spacing.
    while (HasScale() && std::max(RoundCoordinate(pixels * factor), 1) < spacing)
        factor *= 2;
    return factor;
}

std::vector<TPXRuler::TMark> TPXRuler::Marks(double step) const {
    std::vector<TMark> marks;
    if (!HasScale() || !IsPositive(step))
        return marks;
    const double dotPerUnit = DotPerUnit();
    // Marks closer than a pixel are thinned out, which also bounds their number by the length.
    while (step * dotPerUnit < 1)
        step *= 2;
    const double first = std::trunc(fViewPos / step);
    // The 2 extra marks cover the cut steps at both ends: 100 pixels at 10 per unit from 2.5, with
    // a step of 1, give the values 2 to 13.
    const int count = TruncCoordinate(Length() / dotPerUnit / step) + 2;
    for (int i = 0; i < count; ++i) {
        const double value = (first + i) * step;
        // The tolerance keeps the last value valid despite rounding: 3 * 0.1 is slightly more than
        // 0.3.
        const bool valid = value >= 0 && value <= LastValidValue + step * 1e-9;
        if (valid || DisplayNegativeValues != pxnvNever)
            marks.push_back({value, PixelOf(value), valid});
    }
    return marks;
}

// Grips

TPXRulerGrip TPXRuler::Grip(int grip) const {
    return IsGrip(grip) ? fGrips[size_t(grip)] : TPXRulerGrip{.Color = 0};
}

void TPXRuler::SetGripsCount(int count) {
    if (count == GripsCount())
        return;
    fGrips.resize(size_t(std::max(count, 0)),
                  {.Color = fGripColorDefault, .Kind = fGripKindDefault, .Min = fViewMin, .Max = fViewMax});
    // `fClickedGrip` may stay out of range, so the mouse code checks it with `IsGrip`.
    if (!IsGrip(SelectedGrip))
        SelectedGrip = -1;
    Update();
}

void TPXRuler::SetGripsPos(int grip, double value) {
    if (!IsGrip(grip))
        return;
    fGrips[size_t(grip)].Pos = Limited(Grip(grip), value);
    UpdateEx(false, true);
    Report(OnRulerGripPosChange, grip);
}

void TPXRuler::SetGripsColor(int grip, TColor color) {
    if (!IsGrip(grip))
        return;
    fGrips[size_t(grip)].Color = color;
    // One flag serves colour and kind, so setting either detaches the grip from both defaults.
    fGrips[size_t(grip)].UseDefaults = false;
    Update();
}

void TPXRuler::SetGripsKind(int grip, TGripKind kind) {
    if (!IsGrip(grip))
        return;
    fGrips[size_t(grip)].Kind = kind;
    fGrips[size_t(grip)].UseDefaults = false;
    Update();
}

void TPXRuler::SetGripsMin(int grip, double value) {
    if (!IsGrip(grip))
        return;
    fGrips[size_t(grip)].Min = value;
    ClampGrips();
}

void TPXRuler::SetGripsMax(int grip, double value) {
    if (!IsGrip(grip))
        return;
    fGrips[size_t(grip)].Max = value;
    ClampGrips();
}

void TPXRuler::ClampGrips() {
    // `SetGripsPos` reports even an unchanged position, so only grips outside their limits are set
    // again.
    for (int i = 0; i < GripsCount(); ++i)
        if (Limited(Grip(i), GripsPos(i)) != GripsPos(i))
            SetGripsPos(i, GripsPos(i));
    Update();
}

void TPXRuler::SetGripKindDefault(TGripKind kind) {
    fGripKindDefault = kind;
    for (TPXRulerGrip& grip : fGrips)
        if (grip.UseDefaults)
            grip.Kind = kind;
    Update();
}

void TPXRuler::SetGripColorDefault(TColor color) {
    fGripColorDefault = color;
    for (TPXRulerGrip& grip : fGrips)
        if (grip.UseDefaults)
            grip.Color = color;
    Update();
}

void TPXRuler::RescaleGrips(double factor) {
    // Limits and position change together, for example by 2.54 from inches to centimetres. The
    // factor must be positive, or Min and Max would change places.
    for (TPXRulerGrip& grip : fGrips) {
        grip.Min *= factor;
        grip.Max *= factor;
        if (grip.Pos != HiddenGripPos)
            grip.Pos *= factor;
    }
    Update();
    // Reported only after all grips are converted, so that handlers don't find a mixture of units.
    for (int i = 0; i < GripsCount(); ++i)
        if (GripsPos(i) != HiddenGripPos)
            Report(OnRulerGripPosChange, i);
}

void TPXRuler::Report(const TRulerGripClickEvent& event, int grip) {
    // Events count grips from the first user grip, and those before it are never reported.
    if (grip >= FirstUserGrip() && IsGrip(grip))
        fOwner.Fire(event, fOwner, RulerDir, grip - FirstUserGrip(), GripsPos(grip));
}

// Mouse

// Ignores the cursor grip: it is where the mouse has just entered the ruler, and would catch most presses.
int TPXRuler::GripAt(TPoint point) const {
    // Where grips overlap, the one with the highest index is taken.
    for (int i = GripsCount() - 1; i >= FirstUserGrip(); --i) {
        QRect box;
        for (const TPoint corner : GetGripPoints(i))
            box |= QRect(corner.X, corner.Y, 1, 1);
        if (box.contains(point.X, point.Y))
            return i;
    }
    return -1;
}

void TPXRuler::HandleMouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    fClickedGrip = -1;
    if (button != mbLeft)
        return;
    fPressedAt = {x, y};
    const TPoint point{x - Corner().X, y - Corner().Y};
    fClickedGrip = GripAt(point);
    if (fClickedGrip < 0)
        return fOwner.Fire(OnRulerClick, fOwner, RulerDir, ValueAt(Along(point)));
    SelectedGrip = fClickedGrip;
    fPointer = Along(point);
    // Keeps the grip from jumping to the pointer: taken at 100 while it stands at 103, it follows
    // 3 pixels ahead.
    fGrabDistance = PixelOf(GripsPos(fClickedGrip)) - fPointer;
    if (shift.Has(ssDouble))
        Report(OnRulerGripDblClick, fClickedGrip);
}

void TPXRuler::HandleMouseMoveEx(TShiftState, int x, int y, const TRulerSetGripPosEvent& setGripCallBack) {
    if (!fOwner.MouseCapture() || !IsGrip(fClickedGrip))
        return;
    fPointer = Along({x, y}) - Along(Corner());
    // While the timer runs, moves beyond the end only refresh `fPointer`, which its next step
    // uses.
    if (fPointer >= 0 && fPointer < Length()) {
        fScrollTimer.SetEnabled(false);
        DragTo(ValueAt(fPointer + fGrabDistance), setGripCallBack);
    } else if (!fScrollTimer.Enabled()) {
        // A view scrolls one step for each move of the mouse, other rulers at the pace of the timer.
        fScrollTimer.SetEnabled(!fView);
        StepBeyondEnd(setGripCallBack);
    }
}

void TPXRuler::HandleMouseUp(TMouseButton, TShiftState, int x, int y) {
    fScrollTimer.SetEnabled(false);
    // Cleared before the report, so the handler finds the drag already ended.
    const int grip = std::exchange(fClickedGrip, -1);
    if (fPressedAt == TPoint{x, y})
        Report(OnRulerGripClick, grip);
}

void TPXRuler::DragTo(double value, const TRulerSetGripPosEvent& adjust) {
    // The callback comes first, so the grip's limits apply to the value it leaves.
    fOwner.Fire(adjust, fOwner, value);
    SetGripsPos(fClickedGrip, value);
}

void TPXRuler::StepBeyondEnd(const TRulerSetGripPosEvent& adjust) {
    if (!IsPositive(fDPU))
        return;
    const int direction = fPointer < 0 ? -1 : 1;
    // When nothing is left to scroll, the grip goes to the very end, wherever the mouse has taken hold of it.
    const int pixel = ScrollView(direction, ScrollRate / DotPerUnit())
                          ? std::clamp(fPointer, 0, std::max(Length() - 1, 0)) + fGrabDistance
                          : std::clamp(fPointer + fGrabDistance, 0, Length());
    DragTo(ValueAt(pixel), adjust);
}

// Scrolls towards the left or top end when `direction` is -1. A view scrolls by pixels, other rulers by
// units.
bool TPXRuler::ScrollView(int direction, double distance) {
    if (fView) {
        // Rounded up, so that a distance of 0.2 still moves the view by a pixel.
        const int step = direction * RoundCoordinate(std::min(std::ceil(distance), FarAway));
        return IsHorizontal() ? fView->DoHorizScroll(pxscPosition, fView->ViewX() + step)
                              : fView->DoVertScroll(pxscPosition, fView->ViewY() + step);
    }
    // `SetViewPos` clamps, so an unchanged position means that the end was reached.
    const double before = fViewPos;
    SetViewPos(fViewPos + (Inverted ? -direction : direction) * distance);
    return fViewPos != before;
}

}
