// What the mouse does: the owner's events first, then tools that take the event for themselves, then the
// view's own behaviour, and at the end all tools.
#include <algorithm>
#include <cmath>

#include <QPointer>

#include "viewer/input/cursor_images.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Handlers of the owner see the selection base that they chose, everything below works in client pixels.
class TPixolanView::TClientPixels {
public:
    explicit TClientPixels(TPixolanView& view) : fView(&view) {
        view.fSavedSelectionBase = std::exchange(view.SelectionBase, pxsbClientArea);
    }
    ~TClientPixels() {
        if (fView)
            fView->SelectionBase = fView->fSavedSelectionBase;
    }

private:
    QPointer<TPixolanView> fView;
};

void TPixolanView::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    QPointer<TPixolanView> alive(this);
    TPXView::MouseDown(button, shift, x, y);
    if (!alive || (button == mbRight && shift.Has(ssLeft)))
        return;
    if (DelayZoomFilter)
        fActiveZoomFilter = rfNone;
    const TClientPixels clientPixels(*this);
    fDoubleClicking = false;
    fMouseDown = {x, y};
    fPred = {x, y};
    fMDView = {fViewX, fViewY};
    fInteractionList.MouseDownExclusive(button, shift, x, y);
    if (alive && button == mbLeft && fMouseInteractGeneral.Has(miScroll) && CanScroll())
        SetTempCursor(crScrollHand, true);
    if (alive)
        fInteractionList.MouseDown(button, shift, x, y);
}

void TPixolanView::DragScroll(int x, int y) {
    SetViewXY(TruncCoordinate(fMDView.X - std::trunc((x - fMouseDown.X) * MouseScrollRate)),
              TruncCoordinate(fMDView.Y - std::trunc((y - fMouseDown.Y) * MouseScrollRate)));
}

void TPixolanView::MouseMove(TShiftState shift, int x, int y) {
    QPointer<TPixolanView> alive(this);
    TPXView::MouseMove(shift, x, y);
    if (!alive)
        return;
    fPendingInvalidateRect = {};
    const TClientPixels clientPixels(*this);
    const bool dragging = MouseCapture() && !fDoubleClicking;
    const bool taken = fInteractionList.MouseMoveExclusive(shift, x, y, MouseCapture());
    if (alive && !taken && dragging && fMouseInteractGeneral.Has(miScroll))
        DragScroll(x, y);
    if (!alive)
        return;
    fInteractionList.MouseMove(shift, x, y, MouseCapture());
    if (!alive)
        return;

    if (fCurrZoneCursor.Shape != pxcsDefault && fPred != TPoint{x, y}) {
        const auto half = [](int size, double zoom) { return int(std::ceil(std::max(size * zoom, 13.0))); };
        const int halfWidth = half(fCurrZoneCursor.Size.Width, fZoomD100X);
        const int halfHeight = half(fCurrZoneCursor.Size.Height, fZoomD100Y);
        AddPendingInvalidateRect({x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight});
        AddPendingInvalidateRect(std::exchange(fLastZoneCursorRect, {}));
    }
    FlushPendingInvalidate();

    const bool scrollsOnly =
        fMouseInteractGeneral == TPXMouseInteract{miScroll} && fMouseInteractLayers.IsEmpty() && CanScroll();
    if (scrollsOnly && !fSavedScreenCursor)
        SetTempCursor(crScrollHand, false);
    else if (!scrollsOnly && fCurrentCursor == crScrollHand)
        RestoreCursor();
    fPred = {x, y};
}

void TPixolanView::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    QPointer<TPixolanView> alive(this);
    TPXView::MouseUp(button, shift, x, y);
    if (!alive || fDoubleClicking)
        return;
    fInteractionHint.clear();
    {
        const TClientPixels clientPixels(*this);
        const bool taken = fInteractionList.MouseUpExclusive(button, shift, x, y);
        if (alive && !taken) {
            const bool clickZooms =
                fMouseInteractGeneral.Has(miZoom) || fMouseInteractGeneral.Has(miSmoothZoom);
            if (clickZooms && fMouseDown == TPoint{x, y})
                ClickZoom(button, shift, x, y);
            else if (button == mbLeft && fMouseInteractGeneral.Has(miScroll) && CanScroll())
                DragScroll(x, y);
        }
        if (!alive)
            return;
        if (button == mbLeft && fSavedScreenCursor)
            RestoreCursor();
        fInteractionList.MouseUp(button, shift, x, y);
        if (alive && fActiveZoomFilter != fZoomFilter) {
            fActiveZoomFilter = fZoomFilter;
            Update();
        }
    }
    if (alive && button == mbLeft)
        CallBitmapChangeEvents(pxctMouseClickPos);
}

void TPixolanView::ClickZoom(TMouseButton button, TShiftState shift, int x, int y) {
    if (button == mbLeft && !shift.Has(ssCtrl))
        ZoomIn(false, x, y);
    else if (button == mbLeft || (button == mbRight && PopupMenus.IsEmpty() && !OnContextPopup))
        ZoomOut(false, x, y);
}

void TPixolanView::DblClick(TMouseButton button, TShiftState shift, int x, int y) {
    QPointer<TPixolanView> alive(this);
    TPXView::DblClick(button, shift, x, y);
    if (!alive || button != mbLeft || fInteractionList.DoubleClickExclusive(x, y) || !alive ||
        !fMouseInteractGeneral.Has(miDblClickZoom))
        return;
    fDoubleClicking = true;
    if (shift.Has(ssCtrl) || shift.Has(ssShift))
        ZoomOut(false, fMouseDown.X, fMouseDown.Y);
    else
        ZoomIn(false, fMouseDown.X, fMouseDown.Y);
}

void TPixolanView::MouseLeave() {
    TPXView::MouseLeave();
    fInteractionList.MouseLeave();
    if (fCurrZoneCursor.Shape == pxcsDefault)
        return;
    AddPendingInvalidateRect(std::exchange(fLastZoneCursorRect, {}));
    FlushPendingInvalidate();
}

bool TPixolanView::ContextPopup(TPoint mousePos) {
    return TPXView::ContextPopup(mousePos) || fInteractionList.PopupMenuExclusive(mousePos);
}

// What a mouse move has to repaint is collected and invalidated once.

void TPixolanView::AddPendingInvalidateRect(const TRect& rect) {
    if (rect.IsEmpty())
        return;
    TRect& all = fPendingInvalidateRect;
    if (all.IsEmpty())
        all = rect;
    else
        all = {std::min(all.Left, rect.Left), std::min(all.Top, rect.Top), std::max(all.Right, rect.Right),
               std::max(all.Bottom, rect.Bottom)};
}

void TPixolanView::FlushPendingInvalidate() {
    InvalidateRect(std::exchange(fPendingInvalidateRect, {}));
}

}
