// The brush, its cursor, and how mouse and pen make strokes.
#include "viewer/brushes/cursor_tool.h"

#include <algorithm>

#include "viewer/brushes/dabs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Mouse events that follow the pen's within this many milliseconds are its echo.
constexpr int PenEchoTime = 333;

// The cast keeps the fraction that an integer division would lose: with a grid of 10, position 37
// gives 3.7, then 4, and so 40. The grid must not be zero; SnapGrid gives at least 10.
int Snapped(int position, int grid) {
    return grid * RoundCoordinate(double(position) / grid);
}

}

TPXCursorToolInteraction::TPXCursorToolInteraction(TPixolanView& parent, const TKind& kind)
    : TPXUserInteraction(parent), fKind(kind) {
    fCancelOnModeChange = true;
}

TPXCursorToolInteraction::~TPXCursorToolInteraction() = default;

// The brush

int TPXCursorToolInteraction::BrushSize() const {
    // A brush of 20 by 30 gives 200030, which SetBrushSize splits again into 20 and 30. The two
    // forms can't be confused, as a single side is at most 9999 and the smallest pair of different
    // sides is 10002.
    const auto [width, height] = fBrushSize;
    return width == height ? width : width * (LargestSide + 1) + height;
}

void TPXCursorToolInteraction::SetBrushSize(int size) {
    if (size > LargestSide)
        SetBrushSides(size / (LargestSide + 1), size % (LargestSide + 1));
    else
        SetBrushSides(size, size);
}

void TPXCursorToolInteraction::SetBrushSides(int width, int height) {
    // Both sides are clamped here, so zero and negative sizes from the setters become 1. The
    // cursor is rebuilt only when the clamped size differs from the old one.
    const TSize size{std::clamp(width, 1, LargestSide), std::clamp(height, 1, LargestSide)};
    if (std::exchange(fBrushSize, size) != size)
        UpdateBrushCursor();
}

void TPXCursorToolInteraction::SetBrushShape(TPXCursorShape shape) {
    shape = NearestShape(shape);
    if (std::exchange(fBrushShape, shape) != shape)
        UpdateBrushCursor();
}

TPXCursorShape TPXCursorToolInteraction::NearestShape(TPXCursorShape shape) const {
    return shape == pxcsRoundRect ? pxcsRectangle : shape;
}

TPXCursorShape TPXCursorToolInteraction::EffectiveBrushShape() const {
    return fBrushShape == pxcsRectangle ? pxcsRectangle : pxcsCircle;
}

void TPXCursorToolInteraction::SetFeathering(int depth) {
    if (std::exchange(fFeathering, depth) != depth)
        UpdateBrushCursor();
}

double TPXCursorToolInteraction::CurrentOpacity() const {
    if (!fPenMode)
        return 1;
    // Pressure counts 1.33 times, so full opacity is reached from about 770 of 1024 on, and the
    // clamp cuts what lies above. Without any pressure, a strength of 0.9 leaves an opacity of
    // 0.1.
    const double missing = (FullPressure - fPenCurrentOpacPressure * 1.33) / FullPressure;
    return std::clamp(1 - missing * PenEffects.OpacityStrength, 0.0, 1.0);
}

TSize TPXCursorToolInteraction::CurrentBrushSize() const {
    if (!fPenMode)
        return fBrushSize;
    // With half the pressure and a strength of 0.75, a side of 50 loses 0.5 * 37.5 and becomes 31.
    // The lower limit of 1 keeps the brush from vanishing at a strength of 1.
    const double missing = double(FullPressure - fPenCurrentSizePressure) / FullPressure;
    const auto pressed = [&](int side) {
        return std::clamp(RoundCoordinate(side - missing * (side * PenEffects.BrushSizeStrength)), 1,
                          LargestSide);
    };
    return {pressed(fBrushSize.Width), pressed(fBrushSize.Height)};
}

// Showing it

TPXBrushSample TPXCursorToolInteraction::OwnSample() const {
    return {.Width = fBrushSize.Width, .Height = fBrushSize.Height, .Shape = EffectiveBrushShape()};
}

std::unique_ptr<TPXBitmap> TPXCursorToolInteraction::GetBrushPreview(TPXBrushSample sample) const {
    sample.Width = std::clamp(sample.Width, 1, LargestSide);
    sample.Height = std::clamp(sample.Height, 1, LargestSide);
    std::unique_ptr<TPXBitmap> preview = DrawSample(sample);
    // A depth of 0 in the sample turns feathering off, while -1 takes the depth of the tool.
    if (const int depth = sample.Feathering == -1 ? fFeathering : sample.Feathering; depth > 0)
        preview->FeatherAlphaEdges(depth);
    return preview;
}

std::unique_ptr<TPXBitmap> TPXCursorToolInteraction::DrawSample(const TPXBrushSample& sample) const {
    return CreateBrushShapeBitmap(
        {.Size = {sample.Width, sample.Height}, .Shape = sample.Shape, .Color = 0x6E6E6E});
}

void TPXCursorToolInteraction::UpdateBrushCursor() {
    if (!fParent.AutoCursors)
        return;
    // A disabled tool removes the cursor only if no other cursor tool is enabled and the magic
    // wand isn't selected, because the cursor in the view may then be theirs.
    if (fEnabled)
        ShowBrushCursor();
    else if (!fParent.IsAnyCursorToolEnabled() && !fParent.MouseInteractGeneral().Has(miSelectMagicWand))
        fParent.SetZoneCursorBitmap(nullptr);
    Refresh();
}

void TPXCursorToolInteraction::ShowBrushCursor() {
    fParent.SetTempZoneCursor(EffectiveBrushShape(), fBrushSize.Width, fBrushSize.Height);
}

// As a tool

void TPXCursorToolInteraction::SetEnabled(bool enabled) {
    // A real switch in either direction gives up the stroke and restores the picture. Enabling a
    // tool again that is already enabled leaves its stroke alone.
    if (fEnabled != enabled)
        DropStroke();
    // The view forgets the cursor at every change of its mode.
    if (std::exchange(fEnabled, enabled) || enabled)
        UpdateBrushCursor();
}

void TPXCursorToolInteraction::Cancel() {
    // The stroke is dropped before the event, so a handler finds fStroke empty and fPressed
    // cleared. Moves are then ignored until the next press.
    DropStroke();
    DoUserInteraction(fKind.Canceled, 0);
}

// The stroke's own undo step begins during the stroke, and must not end it.
void TPXCursorToolInteraction::MakeWay() {
    if (fPressed && !IsOwnChange() && fStroke && (fUndoPending || fStroke->UndoStep))
        StrokeMouseUp();
}

void TPXCursorToolInteraction::Reset() {
    // The qualified call runs this class's Cancel even if a derived tool overrides it. With
    // neither a stroke nor a held button, no event is sent.
    if (fStroke || fPressed)
        TPXCursorToolInteraction::Cancel();
}

void TPXCursorToolInteraction::ImageChanged(int changeSource) {
    // Changes of a layer are reported by the next update of the view, and may come from the stroke itself.
    if (IsOwnChange(changeSource) || (changeSource == pxicLayers && StrokeHasItsPicture()))
        return;
    // The undo data belongs to the picture before this change. Clearing UndoStep as well keeps
    // DropStroke, which Reset reaches through Cancel, from taking back an undo step on the
    // stroke's behalf.
    fStep.reset();
    if (fStroke)
        fStroke->UndoStep.reset();
    // The old pixels that were kept must not be put back into a changed picture.
    if (fStroke && changeSource != pxicLayers)
        fStroke->Before = {};
    Reset();
}

// The mouse

bool TPXCursorToolInteraction::MouseDownExclusive(TMouseButton button, TShiftState, int x, int y) {
    // Pen mode ends only here, with the first press that comes late enough after the last pen
    // event. Moves and releases of the mouse just read the flag.
    fPenMode = fPenMode && !fPenModeLast.hasExpired(PenEchoTime);
    if (fPenMode || (fPressed && button != fButton))
        return true;
    fTakesMenu = fTemporaryEraseMode = ErasesWith(button, false);
    fButton = button;
    return (button == mbLeft || fTemporaryEraseMode) && StrokeMouseDown(x, y);
}

bool TPXCursorToolInteraction::MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) {
    return fPenMode || ((captured || fTemporaryEraseMode) && StrokeMouseMove(shift, x, y));
}

bool TPXCursorToolInteraction::MouseUpExclusive(TMouseButton button, TShiftState, int, int) {
    return fPenMode || (button == fButton && StrokeMouseUp());
}

bool TPXCursorToolInteraction::PopupMenuExclusive(TPoint mousePos) {
    // The exchange uses up the flag, so one erasing press suppresses one menu at most. A menu at
    // (-1, -1) isn't suppressed, but clears the flag too.
    return std::exchange(fTakesMenu, false) && mousePos != TPoint{-1, -1};
}

int TPXCursorToolInteraction::SnapGrid() const {
    return std::max(10, std::min(CurrentBrushSizeX(), CurrentBrushSizeY()));
}

bool TPXCursorToolInteraction::StrokeMouseDown(int x, int y) {
    RequireImageLayer(fParent, "Brush");
    fLastStepPt.reset();
    fStep.reset(); // a press may paint nothing and only choose the source for cloning
    const TPoint point = fParent.CurrentLayer()->PixelAt({x, y});
    // The grid runs through the first point, even if Shift is pressed later.
    fSnapOffset = {point.X - Snapped(point.X, SnapGrid()), point.Y - Snapped(point.Y, SnapGrid())};
    // An empty result means that nothing was painted. The tool then stays inactive, and the moves
    // that follow are ignored because fPressed isn't set.
    if (BeginStroke(point, true).IsEmpty())
        return false;
    fActive = fPressed = true;
    DoUserInteraction(fKind.Start, 0);
    return true;
}

bool TPXCursorToolInteraction::StrokeMouseMove(TShiftState shift, int x, int y) {
    if (!fPressed)
        return false;
    TPoint point = fParent.CurrentLayer()->PixelAt({x, y});
    // With a grid of 30, a press at 37 snaps to 30 and leaves an offset of 7. A move to 95 then
    // snaps to 90 and paints at 97, in line with the press.
    if (IsHeldFor(fParent, shift, pxssShift_MoveSnapping))
        point = {Snapped(point.X, SnapGrid()) + fSnapOffset.X, Snapped(point.Y, SnapGrid()) + fSnapOffset.Y};
    // Each discrete dab is a stroke of its own, but passing false keeps the undo data of the
    // press, so the whole drag is one step. A stamp does nothing on moves.
    if (PaintMode == pxpmDiscrete)
        BeginStroke(point, false);
    else if (PaintMode == pxpmContinuous && (!fStroke || point != fStroke->Last || Dabbing().AtRest) &&
             !ContinueStroke(point).IsEmpty())
        DoUserInteraction(fKind.Step, 0);
    return true;
}

bool TPXCursorToolInteraction::StrokeMouseUp() {
    // Cleared first, so that handlers called while the stroke ends see the button as released.
    const bool pressed = std::exchange(fPressed, false);
    bool painted = false;
    {
        // The last merge may still depend on the erase mode, so this is reset only after
        // EndStroke, and also when that throws.
        const TControlScope end = fParent.AtEnd([this] { fTemporaryEraseMode = fActive = false; });
        painted = !EndStroke().IsEmpty();
    }
    // If the stroke has changed no pixel, its undo step is removed.
    if (pressed && fStep && fStep->IsEmpty() && !fUndoPending)
        TakeBackUndoStep(fParent, UndoName().second);
    if (painted)
        DoUserInteraction(fKind.End, 0);
    return pressed;
}

// The pen

void TPXCursorToolInteraction::PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift,
                                            int x, int y, int pressure) {
    fPenMode = true;
    // The timer starts after the work is done, so a slow painting doesn't use up the time in which
    // echoes are recognised.
    const TControlScope end = fParent.AtEnd([this] { fPenModeLast.start(); });
    const bool erases = ErasesWith(button, true);
    // The pen's second button was pressed or released during a stroke.
    const bool restarts = event == pxpeMove && fPressed && erases != fTemporaryEraseMode;
    // The old stroke must be merged before fTemporaryEraseMode changes. The new one then begins at
    // the same point in the other mode.
    if (event == pxpeUp || restarts)
        StrokeMouseUp();
    // Previews and strokes from code must not depend on how the pen was lifted.
    if (event == pxpeUp)
        return TakePressure(shift, FullPressure);
    // Pressure is stored before any painting, because the brush size and the opacity of the next
    // dab are computed from it.
    TakePressure(shift, pressure);
    if (event == pxpeDown || restarts) {
        fTemporaryEraseMode = erases;
        StrokeMouseDown(x, y);
    } else {
        StrokeMouseMove(shift, x, y);
    }
}

void TPXCursorToolInteraction::TakePressure(TShiftState shift, int pressure) {
    // An effect that is off gets full pressure, which leaves size or opacity unreduced.
    const auto pressureFor = [&](TPXEnabled enabled, TShiftStateItem key) {
        return enabled == enTrue || (enabled == enAuto && shift.Has(key))
                   ? std::clamp(pressure, 0, FullPressure)
                   : FullPressure;
    };
    const int opacity = pressureFor(PenEffects.OpacityEnabled, ssCtrl);
    fPenCurrentSizePressure = pressureFor(PenEffects.BrushSizeEnabled, ssAlt);
    // Tools are told only when the tens change: from 509 to 512 they are, from 512 to 518 they
    // aren't. The exact value is stored either way.
    if (std::exchange(fPenCurrentOpacPressure, opacity) / 10 != opacity / 10)
        OpacityChanged();
}

}
