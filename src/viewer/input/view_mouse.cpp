// The mouse. Its events go to the owner's handlers first, then to the rulers, then to tools that take them
// for themselves, then to the view's own behaviour, and at the end to all tools.
#include <algorithm>
#include <cmath>

#include <QApplication>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/input/cursor_images.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/services/view_document.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

namespace {

// Marks a hint as one set by ShowLayerHintOrLink, so that it and MouseLeave take away a hint of
// this kind and leave the hint of another operation alone.
constexpr int LayerHintOperation = 801;

}

// The view itself works in client pixels. The owner's handlers see the SelectionBase that the owner has set.

TControlScope TPixolanView::InClientPixels() {
    // A filled fSavedSelectionBase means that an event is being handled. The outermost scope alone
    // saves and restores the base, so nested calls change nothing. The result must be held in a
    // named variable, as the base goes back when it ends.
    const bool outermost = !fSavedSelectionBase;
    if (outermost)
        fSavedSelectionBase = std::exchange(SelectionBase, pxsbClientArea);
    return AtEnd([this, outermost] {
        if (outermost)
            SelectionBase = *std::exchange(fSavedSelectionBase, std::nullopt);
    });
}

TControlScope TPixolanView::InOwnersBase() {
    // The reverse of InClientPixels, for the time a handler runs. The save is emptied meanwhile,
    // and the end of the scope stores whatever SelectionBase then holds, so a base that a handler
    // sets outlives the event. Outside an event this does nothing.
    const bool insideEvent = fSavedSelectionBase.has_value();
    if (insideEvent)
        SelectionBase = *std::exchange(fSavedSelectionBase, std::nullopt);
    return AtEnd([this, insideEvent] {
        if (insideEvent)
            fSavedSelectionBase = std::exchange(SelectionBase, pxsbClientArea);
    });
}

TPoint TPixolanView::ClampToCurrentLayer(int x, int y) {
    const TRect box = CurrentLayerBox();
    // The result may lie one past Right and Bottom. With Left 10 and Right 19, x = 50 gives 20 and
    // x = 3 gives 10. The maximum is taken last, so Left and Top win if the box is turned inside
    // out.
    return {std::max(std::min(x, box.Right + 1), box.Left), std::max(std::min(y, box.Bottom + 1), box.Top)};
}

// Clamps to the layer that is current at the time of the call, which need not be the one that was
// current at the press.
TPoint TPixolanView::DragStart() {
    const TPoint press = fPress.Client();
    return ClampToCurrentLayer(press.X, press.Y);
}

// Pressing

void TPixolanView::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    TPXView::MouseDown(button, shift, x, y);
    fNudgeStep = 0;
    // A right press during a left drag is dropped before RememberPress, so the drag keeps its
    // starting point.
    if (button == mbRight && shift.Has(ssLeft))
        return;
    const bool overRuler = fRulerParams->PtOverRuler(x, y);
    if (TPXViewDocument* document = ShownDocument(); document && !overRuler)
        document->PickPageAt({x, y});
    // Comes before InClientPixels, so whatever picking a layer sets off still sees the owner's
    // base. It also comes before RememberPress, which clamps to the current layer and must find
    // the newly picked one.
    const bool selectionAllowed = !overRuler && PickLayerBeforeSelecting(button, shift, x, y);
    const TControlScope base = InClientPixels();
    RememberPress(x, y);
    if (button == mbLeft) {
        // The index is read before the editing ends, so RemoveEmptyText gets the edited layer
        // whatever EndTextEditing does to the field.
        const int edited = fTextEditingLayer;
        EndTextEditing(true);
        RemoveEmptyText(*this, edited);
    }
    // The rulers work in the owner's base. The scope ends with the lambda, so the tools that
    // follow are back in client pixels.
    const auto rulersTake = [&] {
        const TControlScope ownersBase = InOwnersBase();
        return fRulerParams->HandleMouseDown(button, shift, x, y);
    };
    // The order decides who gets the press: the rulers, then an exclusive tool, then the
    // selection, and the layers if the selection returns false. The call after this block reaches
    // the tools in every case.
    if (!rulersTake() && !fInteractionList.MouseDownExclusive(button, shift, x, y)) {
        if (button == mbLeft && !fSelectionMouse->Press(shift, {x, y}, selectionAllowed))
            fLayerMouse->Press(shift, {x, y});
        if (button == mbRight && fSelectionOptions.Has(pxsoRightButtonSelectLayers))
            fLayerMouse->Pick(shift, {x, y});
        if (button == mbLeft && fMouseInteractGeneral.Has(miScroll) && CanScroll() &&
            FindLayerLinkAt(x, y, true) < 0)
            SetTempCursor(crScrollHand, true);
    }
    fInteractionList.MouseDown(button, shift, x, y);
}

// When the mouse both selects and handles layers, a press first picks the layer. Returns false when the press
// isn't meant for the selection.
bool TPixolanView::PickLayerBeforeSelecting(TMouseButton button, TShiftState shift, int x, int y) {
    // A polygon in the making keeps its layer: its next corner may lie over another layer and must
    // not switch to that one.
    const bool picks = button == mbLeft && HasSelectionMouseInteract(fMouseInteractGeneral) &&
                       IsLayerEditInteractOnly(fMouseInteractLayers) && !fSelectionMouse->IsMakingPolygon();
    // A grip of the current layer goes before a layer found at the same point, or a grip lying
    // over another layer could not be grasped.
    if (picks && GetCurrentLayerGripAt(x, y) == pxNone) {
        const int layer = FindLayerAt(x, y, true, SelectsTransparentPixels());
        if (layer >= 0 && layer != fLayersCurrent)
            SelectLayerByUser(layer, shift);
    }
    // Tested after the pick, because the pick can have changed which layer is current.
    if (fSelectionOptions.Has(pxsoSelectOnlyImageLayers) && !fPXBitmapValid)
        return false;
    // A press that doesn't pick layers is left to the selection. One that does is refused over a
    // handle, and also when objects are selected and the current layer is above the background.
    return !picks ||
           !(IsOverLayerHandle(x, y) || (fMouseInteractGeneral.Has(miPdfSelectObject) && fLayersCurrent > 0));
}

// A grip counts whatever the options are, but a side counts only when layers may be moved. A
// locked layer has no handles.
bool TPixolanView::IsOverLayerHandle(int x, int y) {
    if (CurrentLayer()->Locked())
        return false;
    return GetCurrentLayerGripAt(x, y) != pxNone ||
           (fMouseInteractLayers.Has(mlMoveLayers) && GetCurrentLayerSideAt(x, y) != pxNone);
}

void TPixolanView::RememberPress(int x, int y) {
    fDoubleClicking = false;
    fLastMouseMove = {x, y};
    fPress = fPredL = {*this, {x, y}};
    fPred = ClampToCurrentLayer(x, y);
    // The mouse at the press, the view at the press and the view last reached. The last two start
    // equal, so the first DragScroll takes the view as untouched.
    fScrollDrag = {{x, y}, {fViewX, fViewY}, {fViewX, fViewY}};
    // AdjustBlackWhite works from these values through the whole drag, so its moves don't add up
    // on each other.
    fBaseBlackValue = fPXBitmap->BlackValue();
    fBaseWhiteValue = fPXBitmap->WhiteValue();
    // Two zeros are taken as no range being set, and the full range of the pixel format stands in
    // for them. Otherwise the drag would start from a range of a single value.
    if (fBaseBlackValue == 0 && fBaseWhiteValue == 0)
        fBaseWhiteValue = fPXBitmap->PixelFormat() == px16g   ? 65535
                          : fPXBitmap->PixelFormat() == px32f ? 1
                                                              : 255;
}

// Moving

void TPixolanView::MouseMove(TShiftState shift, int x, int y) {
    TPXView::MouseMove(shift, x, y);
    // Kept apart from the event so that the auto-scroll timer can repeat the last move without a
    // new mouse event.
    FollowMouse(shift, x, y);
}

void TPixolanView::FollowMouse(TShiftState shift, int x, int y) {
    // Must be read before fPredL is overwritten at the end. The timer's repeated move has the same
    // coordinates and so doesn't count as moved.
    const bool moved = fPredL.Given() != TPoint{x, y};
    fLastMouseMove = {x, y};
    fLastShift = shift;
    const bool onRulers = RulersTakeMove(shift, x, y);
    const TControlScope base = InClientPixels();
    // Neither point is const: Drag may snap the first and Hover the second, and the changed values
    // become fPredL and fPred for the next move.
    TPoint point{x, y};
    TPoint clamped = ClampToCurrentLayer(x, y);
    if (!onRulers && !fInteractionList.MouseMoveExclusive(shift, x, y, MouseCapture())) {
        // After a double click the button can still be down, but its press has already been ended,
        // so the move is handled as hovering.
        if (MouseCapture() && !fDoubleClicking)
            Drag(shift, point, clamped);
        else
            Hover(shift, point, clamped);
    }
    fInteractionList.MouseMove(shift, x, y, MouseCapture());

    if (moved && fCurrZoneCursor.Shape != pxcsDefault)
        InvalidateZoneCursor(x, y);
    // Stands before the return for the rulers, so areas collected during a move over them are
    // repainted too.
    FlushPendingInvalidate();
    if (onRulers) {
        fPredL = {*this, point};
        return;
    }
    if (moved && fMouseInteractGeneral.Has(miMovingScroll) && !MouseCapture())
        ScrollByHovering(x, y);
    // Equality, not Has: the hand is shown while hovering only if scrolling is the sole thing the
    // mouse does and there is somewhere to scroll.
    const bool scrollsOnly =
        fMouseInteractGeneral == TPXMouseInteract{miScroll} && fMouseInteractLayers.IsEmpty() && CanScroll();
    if (fMouseInteractGeneral.Has(miAdjustBlackWhite))
        SetTempCursor(crBlackAndWhite, false);
    else if (scrollsOnly && !fSavedScreenCursor)
        SetTempCursor(crScrollHand, false);
    else if (!scrollsOnly && fCurrentCursor == crScrollHand && !MouseCapture())
        RestoreCursor();
    // Comes after the cursor choices above, so that the hand of a link replaces them.
    ShowLayerHintOrLink(x, y);
    fPred = clamped;
    fPredL = {*this, point};
    if (OnMouseInSel && IsPointInsideSelection(clamped.X, clamped.Y)) {
        const TControlScope ownersBase = InOwnersBase();
        Fire(OnMouseInSel, *this);
    }
}

void TPixolanView::Hover(TShiftState shift, TPoint point, TPoint& clamped) {
    // The selection gets the move if layers take no part, or if they are merely edited and the
    // mouse isn't over a handle of the current one.
    const bool selects = HasSelectionMouseInteract(fMouseInteractGeneral) &&
                         (fMouseInteractLayers.IsEmpty() || (IsLayerEditInteractOnly(fMouseInteractLayers) &&
                                                             !IsOverLayerHandle(point.X, point.Y)));
    if (fSelectionMouse->IsAddingCorners()) {
        clamped = fSelectionMouse->SnapToLastCorner(shift, clamped);
        Invalidate(); // the rubber band
        DoSelectionChanging();
    } else if (selects) {
        fSelectionMouse->Hover(shift, point);
    } else {
        fLayerMouse->Hover(point);
    }
}

// Changes `point` when layers snap to their grid.
void TPixolanView::Drag(TShiftState shift, TPoint& point, TPoint clamped) {
    // Scrolling goes before changing the levels, and both before the selection. The selection gets
    // the clamped point, while layers get the free one and so can be dragged past their old box.
    if (fMouseInteractGeneral.Has(miScroll))
        DragScroll(point.X, point.Y);
    else if (fMouseInteractGeneral.Has(miAdjustBlackWhite) && fPXBitmapValid)
        AdjustBlackWhite(point.X, point.Y);
    else if (IsEditingSelection())
        fSelectionMouse->Drag(shift, clamped);
    else
        fLayerMouse->Drag(shift, point);
}

void TPixolanView::DragScroll(int x, int y) {
    // Drops the zoom filter for the length of the drag. MouseUp puts fZoomFilter back.
    if (DelayZoomFilter)
        fActiveZoomFilter = rfNone;
    const TPoint now{fViewX, fViewY};
    auto& [mouse, view, reached] = fScrollDrag;
    // If the view isn't where the last call left it, something else has scrolled it. The drag then
    // starts anew from there and from the previous mouse position, or the view would jump back.
    if (now != reached) {
        mouse = fPredL.Given();
        view = now;
    }
    // Counted from the start of the drag, so truncated fractions aren't lost. At a rate of 0.5,
    // five moves of one pixel give trunc(2.5) = 2, where single steps would each give 0.
    SetViewXY(TruncCoordinate(view.X - std::trunc((x - mouse.X) * MouseScrollRate)),
              TruncCoordinate(view.Y - std::trunc((y - mouse.Y) * MouseScrollRate)));
    // Read back rather than computed, because SetViewXY may stop short of the wish. The next call
    // would otherwise take that for a foreign scroll.
    reached = {fViewX, fViewY};
}

// Scrolls as far across the picture as the mouse is across the window.
void TPixolanView::ScrollByHovering(int x, int y) {
    const auto origin = [](int position, int size, int limit) {
        // Overshoots at both ends, so the picture's edges are reached before the window's. With
        // size 1000 and limit 500, position 0 gives about -10, position 20 gives 0 and position
        // 999 about 513.
        const double part = double(std::max(std::min(position, size - 1), 0)) / std::max(size, 1);
        return TruncCoordinate((part - 0.02) * 1.05 * limit);
    };
    const TPoint max = GetMaxViewXY();
    SetViewXYSmooth(origin(x, ClientWidth(), max.X), origin(y, ClientHeight(), max.Y));
}

// Moving the mouse right widens the range of shown values, moving it down lowers the range.
void TPixolanView::AdjustBlackWhite(int x, int y) {
    // Both the rate and the client size are divisors below.
    if (MouseScrollRate == 0 || ClientRect().IsEmpty())
        return;
    const TPXPixelFormat format = fPXBitmap->PixelFormat();
    const TPoint press = fPress.Given();
    const double across = double(x - press.X) / ClientWidth(), down = double(y - press.Y) / ClientHeight();
    // Exponential, so equal distances multiply the range equally. At rate 1, an eighth of the
    // width doubles it: 0 to 255 is a range of 256 and becomes 512, which gives black -128 and
    // white 383 around the middle 127.5.
    const double range = std::clamp(
        (fBaseWhiteValue - fBaseBlackValue + 1) * std::exp2(across * 8 / MouseScrollRate), 0.01, 1e30);
    // How far the middle falls for a drag over the full height at rate 1. With 255, half the
    // height takes a middle of 127.5 to 0.
    const double step = format == px16g ? 65535 / 24.0 : format == px32f ? 1 / 24.0 : 255;
    const double middle = (fBaseBlackValue + fBaseWhiteValue) / 2 - down * step * MouseScrollRate;
    const double black = middle - (range - 1) / 2;
    const double white = middle + (range - 1) / 2;
    fPXBitmap->SetBlackValue(black);
    // White is kept at least one above black, except for px32f, where a whole unit may be the
    // entire range.
    fPXBitmap->SetWhiteValue(format != px32f && white - black < 1 ? black + 1 : white);
    CurrentLayer()->InvalidateCache();
    RenderAgain();
    Fire(OnViewChange, *this, 3);
}

void TPixolanView::ShowLayerHintOrLink(int x, int y) {
    QString hint;
    int link = -1;
    // With the button held, both stay empty, so a hint or hand left by an earlier move is cleared
    // below.
    if (!MouseCapture()) {
        hint = FindLayerHintAt(x, y);
        link = FindLayerLinkAt(x, y, true);
    }
    if (link >= 0) {
        SetTempCursor(crHandPoint, false);
        if (hint.isEmpty())
            hint = LayerAt(link).URL();
    } else if (fCurrentCursor == crHandPoint && fCursor != crHandPoint) {
        RestoreCursor();
    }
    if (!hint.isEmpty())
        SetInteractionHintEx(LayerHintOperation, hint, {.X = x, .Y = y});
    else if (fInteractionHintOp == LayerHintOperation)
        SetInteractionHint({}, {});
}

// Scrolling while something is dragged out of the window

bool TPixolanView::AutoScrollTowardCursor(int scrollInterval) {
    const TPXInteractionState state = fLayerMouse->State();
    // An enabled timer means that the last step hasn't been followed up yet, so steps don't pile
    // up.
    if (fAutoScrollTimer.Enabled() || state == pxisRotatingLayer || state == pxisResizingLayer)
        return false;
    // The signed distance outside the visible extent, and 0 inside it. With first 10 and extent
    // 100, position 4 gives -6, 109 gives 0 and 115 gives 6. The farther out the mouse is, the
    // faster the view scrolls.
    const auto beyond = [](int position, int first, int extent) {
        return position < first ? position - first : std::max(position - (first + extent - 1), 0);
    };
    const TPoint mouse = MouseCapture() ? fLastMouseMove : MousePos();
    const TPoint old{fViewX, fViewY};
    SetViewXY(fViewX + beyond(mouse.X, fOffX, fExtX), fViewY + beyond(mouse.Y, fOffY, fExtY));
    // The view is at its limit. No timer is started, or it would go on firing for nothing.
    if (old == TPoint{fViewX, fViewY})
        return false;
    ShiftMouseCoords(fViewX - old.X, fViewY - old.Y);
    fAutoScrollTimer.OnTimer = [this] {
        // Fires once for each step. It must be off before the move is repeated, because an enabled
        // timer makes AutoScrollTowardCursor refuse the next step.
        fAutoScrollTimer.SetEnabled(false);
        if (MouseCapture())
            FollowMouse(fLastShift, fLastMouseMove.X, fLastMouseMove.Y);
    };
    fAutoScrollTimer.SetInterval(std::max(scrollInterval, 1));
    fAutoScrollTimer.SetEnabled(true);
    return true;
}

void TPixolanView::ShiftMouseCoords(int dx, int dy) {
    // When the view moves right, the picture moves left on the screen. After scrolling by 10, a
    // previous point at 50 lies at 40.
    fPred = {fPred.X - dx, fPred.Y - dy};
}

// Releasing

void TPixolanView::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    TPXView::MouseUp(button, shift, x, y);
    const bool onRulers = fRulerParams->HandleMouseUp(button, shift, x, y);
    // DblClick has already ended this press with a MouseUp of its own, so the real release must
    // not end it twice.
    if (fDoubleClicking)
        return;
    SetInteractionHint({}, {});
    {
        // The block ends this scope before the toolbar update and the bitmap events below, which
        // therefore run in the owner's base.
        const TControlScope base = InClientPixels();
        const bool changed = !onRulers && !fInteractionList.MouseUpExclusive(button, shift, x, y) &&
                             Release(button, shift, x, y);
        fInteractionList.MouseUp(button, shift, x, y);
        if (button == mbLeft) {
            fAutoScrollTimer.SetEnabled(false);
            // Both drags are ended even if the rulers or an exclusive tool took the release, so
            // none stays open after the button is up.
            fSelectionMouse->EndDrag();
            fLayerMouse->Release(shift, {x, y});
            if (fSavedScreenCursor)
                RestoreCursor();
            if (changed)
                DoSelectionChange();
        }
        if (!onRulers && fSelectionMouse->ClosesPolygon(button, {x, y}))
            fSelectionMouse->ClosePolygon();
        fSelectionMouse->TurnLayerBack();
        fActiveZoomFilter = fZoomFilter;
        if (fLacksZoomFilter)
            Update();
    }
    AskForToolbarUpdate();
    if (button == mbLeft)
        CallBitmapChangeEvents(pxctMouseClickPos);
}

// Returns true when the selection was changed.
bool TPixolanView::Release(TMouseButton button, TShiftState shift, int x, int y) {
    if ((OnLayerNotify || OnLayerNotifyEx) && button != mbMiddle)
        DoLayerNotify(FindLayerAt(x, y, false, SelectsTransparentPixels()),
                      button == mbLeft ? pxlLeftClicked : pxlRightClicked);
    const bool clickZooms = fMouseInteractGeneral.Has(miZoom) || fMouseInteractGeneral.Has(miSmoothZoom);
    const TPoint press = fPress.Given();
    // A drag that begins on a link scrolls the picture and doesn't open the link.
    const bool clicks =
        button == mbLeft && std::abs(x - press.X) + std::abs(y - press.Y) < QApplication::startDragDistance();
    if (const int link = clicks ? FindLayerLinkAt(x, y, true) : -1; link >= 0)
        Fire(OnClickLink, *this, x, y, link, QString(LayerAt(link).URL()));
    else if (clickZooms && press == TPoint{x, y})
        ClickZoom(button, shift, x, y);
    else if (button == mbLeft && fMouseInteractGeneral.Has(miScroll) && CanScroll())
        DragScroll(x, y);
    else if (button == mbLeft)
        return fSelectionMouse->Release(shift, {x, y});
    return false;
}

void TPixolanView::ClickZoom(TMouseButton button, TShiftState shift, int x, int y) {
    // With any menu or context handler, a right click belongs to the menu and doesn't zoom out.
    // Ctrl with the left button still does.
    const bool hasMenu = PopupMenu || !PopupMenus.IsEmpty() || OnContextPopup;
    if (button == mbLeft && !shift.Has(ssCtrl))
        ZoomIn(false, x, y);
    else if (button == mbLeft || (button == mbRight && !hasMenu))
        ZoomOut(false, x, y);
}

// Double clicks

void TPixolanView::DblClick(TMouseButton button, TShiftState shift, int x, int y) {
    TPXView::DblClick(button, shift, x, y);
    if (button != mbLeft || fRulerParams->PtOverRuler(x, y))
        return;
    if (fSelectionMouse->IsAddingCorners()) {
        fVectorizedSelection->RemoveLastPoint(); // both presses gave the same corner
        CloseOpenPolygon();
        return;
    }
    if (fInteractionList.DoubleClickExclusive(x, y))
        return;
    if (LayersCount() > 1 || fLayerEditingMode || OnLayerNotify || OnLayerNotifyEx)
        DblClickLayer(shift);
    if (!fMouseInteractGeneral.Has(miDblClickZoom))
        return;
    // Ends what the press has begun.
    if (!fDoubleClicking && InteractionState() != pxisNone)
        MouseUp(mbLeft, shift - TShiftState{ssLeft}, x, y);
    // Until RememberPress clears it at the next press, moves count as hovering and MouseUp returns
    // early.
    fDoubleClicking = true;
    if (fSavedScreenCursor)
        RestoreCursor();
    if (shift.Has(ssCtrl) || shift.Has(ssShift))
        ZoomOut(false, x, y);
    else
        ZoomIn(false, x, y);
}

void TPixolanView::DblClickLayer(TShiftState shift) {
    const auto [x, y] = fPress.Given();
    // Ends the press before an editor or a dialog takes the mouse.
    MouseUp(mbLeft, shift - TShiftState{ssLeft, ssDouble}, x, y);
    // Set after the MouseUp above, which would return early if it found the flag.
    fDoubleClicking = true;
    const int layer = FindLayerAt(x, y, true, SelectsTransparentPixels());
    const bool makesPolylines = fMouseInteractLayers.Has(mlClickCreatePolylineLayers) ||
                                fMouseInteractLayers.Has(mlDrawCreatePolylineLayers);
    // Text opens on the background too, but the properties dialog needs a layer above it. When
    // polylines are being made, a double click on one of the layer's points doesn't open the
    // dialog.
    if (layer >= 0 && !fLayerOptions.Has(loDisableTextEditOnDblClick) && IsOverLayerText(layer, {x, y}))
        LayersActivateTextEditor(layer);
    else if (layer > 0 && fLayerOptions.Has(loPropsOnDblClick) &&
             !(makesPolylines && FindLayerPointAt(x, y, layer, false, false).Point >= 0))
        LayersShowPropertiesDialog(layer);
    DoLayerNotify(layer, pxlDblClicked);
}

// Areas that a mouse move must repaint are collected and invalidated together

void TPixolanView::MouseLeave() {
    TPXView::MouseLeave();
    fInteractionList.MouseLeave();
    if (fInteractionHintOp == LayerHintOperation)
        SetInteractionHint({}, {});
    AddPendingInvalidateRect(std::exchange(fLastZoneCursorRect, {}));
    FlushPendingInvalidate();
}

void TPixolanView::InvalidateZoneCursor(int x, int y) {
    const TSize size = ZoneCursorOnScreen();
    // The whole size is used as half the box, which leaves room around the cursor. A width of 5 is
    // raised to 12 and gives 13 pixels to each side.
    const int halfWidth = std::clamp(size.Width, 12, 999'999) + 1;
    const int halfHeight = std::clamp(size.Height, 12, 999'999) + 1;
    AddPendingInvalidateRect({x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight});
    AddPendingInvalidateRect(std::exchange(fLastZoneCursorRect, {}));
}

void TPixolanView::AddPendingInvalidateRect(const TRect& rect) {
    fPendingInvalidateRect = BoxAround(fPendingInvalidateRect, rect);
}

void TPixolanView::FlushPendingInvalidate() {
    // The field is emptied before the call, so an area added while it runs is kept for the next
    // flush.
    InvalidateRect(std::exchange(fPendingInvalidateRect, {}));
}

}
