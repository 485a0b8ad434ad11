// Scrolling: the origin, scroll bars and the wheel.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/fitting.h"
#include "io/pixolanio.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

// The origin

void TPixolanView::SetViewX(int x) {
    MoveOrigin(x, std::nullopt);
}

void TPixolanView::SetViewY(int y) {
    MoveOrigin(std::nullopt, y);
}

void TPixolanView::SetViewXY(int x, int y) {
    MoveOrigin(x, y);
}

void TPixolanView::MoveOrigin(std::optional<int> x, std::optional<int> y) {
    // Called with the wish as it came in, before it is limited, and even when the origin doesn't
    // change in the end.
    if (x)
        DoViewChanging(0, *x);
    if (y)
        DoViewChanging(1, *y);
    const TPoint old{fViewX, fViewY};
    TPoint wanted{x.value_or(fViewX), y.value_or(fViewY)};
    // An axis without a value keeps its origin here, so it takes part in the comparison and the
    // limits like the other.
    if (wanted == old)
        return;
    const TPoint min = GetMinViewXY(true);
    const TPoint max = GetMaxViewXY();
    // A wish of 900 with a limit of 700 becomes 700. The lower limit is below 0 only when layers
    // reach beyond the picture's left or top.
    wanted = {std::max(std::min(wanted.X, max.X), min.X), std::max(std::min(wanted.Y, max.Y), min.Y)};
    fViewX = wanted.X;
    fViewY = wanted.Y;
    // Compared again after limiting: scrolling on at the end of the picture must cause neither a
    // repaint nor a notice.
    if (wanted == old)
        return;
    UpdateSourceAndTables();
    Unsettle();
    fUpdateBackBuffer = true;
    fFullUpdateRequest = true;
    Invalidate();
    // Only an axis that was asked for has its bar moved, and the stored ratio turns zoomed pixels
    // into the bar's units.
    if (x && (fScrollBars == ssHorizontal || fScrollBars == ssBoth))
        SetScrollPos(sbHorizontal, TruncCoordinate(fViewX / fRXScroll));
    if (y && (fScrollBars == ssVertical || fScrollBars == ssBoth))
        SetScrollPos(sbVertical, TruncCoordinate(fViewY / fRYScroll));
    DoViewChange(0);
}

void TPixolanView::CenterImage() {
    // A picture of 2000 pixels at 50 % is 1000 wide, so a view of 600 starts at 200. Results
    // outside the limits are corrected by MoveOrigin.
    SetViewXY(TruncCoordinate((fPXBitmap->Width() * fZoomD100X - ViewAreaWidth()) / 2),
              TruncCoordinate((fPXBitmap->Height() * fZoomD100Y - AreaInsideRulers().Height()) / 2));
}

TRect TPixolanView::VisibleBitmapRect() {
    const TEdges rulers = RulerAreas();
    // The right and bottom edges are moved in by the gap at the left and top, which is as wide on
    // both sides of a centered picture. In a view of 800 with a gap of 100 and no rulers, the
    // right edge is at 700.
    return {RoundCoordinate(fViewX / fZoomX * 100), RoundCoordinate(fViewY / fZoomY * 100),
            XScr2Bmp(rulers.Left + ViewAreaWidth() - (fOffX - rulers.Left)),
            YScr2Bmp(rulers.Top + ViewAreaHeight() - (fOffY - rulers.Top))};
}

void TPixolanView::SetVisibleBitmapRect(const TRect& rect) {
    const TSize bitmap{fPXBitmap->Width(), fPXBitmap->Height()};
    const TSize area{ViewAreaWidth(), RoundCoordinate(ViewAreaHeight() / fPixelHeight)};
    // A view without any area has no shape to adapt to, so the rectangle is then used as it is.
    const TRect shown =
        area.Width > 0 && area.Height > 0 ? AdjustRectToAspect(rect, bitmap, area, amOutside) : rect;
    if (shown.IsEmpty())
        return;
    const TRect client = AreaInsideRulers();
    const TControlScope lock = LockedPaint();
    const TDPoint shape = PixelShape();
    // The smaller factor keeps the whole rectangle visible: 400 by 200 square pixels in 800 by 600
    // allow 2 and 3, so the zoom becomes 200 %.
    const double factor =
        std::min(client.Width() / (shown.Width() * shape.X), client.Height() / (shown.Height() * shape.Y));
    // The zoom goes first, because the origins below are computed with the new factors and limited
    // by the new size.
    SetZoom(factor * 100);
    SetViewX(RoundCoordinate(shown.Left * fZoomD100X));
    SetViewY(RoundCoordinate(shown.Top * fZoomD100Y));
}

void TPixolanView::DoViewChange(int change) {
    // Rulers, interactions and the text editor follow the view before OnViewChange fires, so a
    // handler finds them up to date.
    fRulerParams->Update(false);
    fInteractionList.ViewChanged(change);
    PositionTextEditor(change == 1);
    Fire(OnViewChange, *this, change);
    CallBitmapChangeEvents(pxctView);
    UpdateNavigator();
    AskForToolbarUpdate();
}

// Scroll bars

void TPixolanView::ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position) {
    const bool horizontal = kind == sbHorizontal;
    const TPXScrollCommand command = GetScrollCommand(code);
    if (command != pxscPosition) {
        Scroll(horizontal, command, 0);
        return;
    }
    const bool tracking = horizontal ? HScrollBarParams.Tracking : VScrollBarParams.Tracking;
    // Without tracking, positions that arrive during the drag are ignored and the view moves with
    // the final one. At a ratio of 2, bar position 400 means origin 800.
    if (tracking || code != scTrack)
        Scroll(horizontal, pxscPosition, RoundCoordinate(position * (horizontal ? fRXScroll : fRYScroll)));
}

bool TPixolanView::DoVertScroll(TPXScrollCommand command, int position) {
    return Scroll(false, command, position);
}

bool TPixolanView::DoHorizScroll(TPXScrollCommand command, int position) {
    return Scroll(true, command, position);
}

bool TPixolanView::Scroll(bool horizontal, TPXScrollCommand command, int position) {
    const TPXScrollBarParams& params = horizontal ? HScrollBarParams : VScrollBarParams;
    const int old = horizontal ? fViewX : fViewY;
    // One step is a whole number of screen pixels and never 0: it is 3 at 350 % and 1 at 50 %.
    const int unit = std::max(int(horizontal ? fZoomD100X : fZoomD100Y), 1);
    // A step of -1 stands for one unit here and for the visible length in PageStep. The 64-bit
    // products keep large settings from overflowing before they are clamped.
    const int64_t line = params.LineStep == -1 ? unit : int64_t(unit) * params.LineStep;
    const int area = horizontal ? ViewAreaWidth() : ViewAreaHeight();
    const int64_t page = params.PageStep == -1 ? area : int64_t(unit) * params.PageStep;
    const TPoint max = GetMaxViewXY();
    int64_t wanted = old;
    switch (command) {
    case pxscPosition:
        wanted = position;
        break;
    case pxscTop:
        wanted = 0;
        break;
    case pxscBottom:
        wanted = horizontal ? max.X : max.Y;
        break;
    case pxscLineUp:
        wanted -= line;
        break;
    case pxscLineDown:
        wanted += line;
        break;
    case pxscPageUp:
        wanted -= page;
        break;
    case pxscPageDown:
        wanted += page;
        break;
    // Leaves the origin alone, so the result is false.
    case pxscEndScroll:
        break;
    }
    const int clamped = int(std::clamp<int64_t>(wanted, INT32_MIN, INT32_MAX));
    if (horizontal)
        SetViewX(clamped);
    else
        SetViewY(clamped);
    // Read again because the setter limits the origin. The result tells whether the view really
    // moved, not whether a move was asked for.
    const int now = horizontal ? fViewX : fViewY;
    if (now == old)
        return false;
    fInteractionList.ImageScrolled(horizontal, now >= old);
    return true;
}

// The wheel

void TPixolanView::MouseWheelScroll(int direction, int x, int y) {
    const TShiftState shift = CurrentShiftState();
    const bool ctrl = shift.Has(ssCtrl);
    // The second set of wheel settings counts only with Ctrl, and only when it has an action;
    // otherwise Ctrl leaves the usual one in force.
    const bool alternative = ctrl && MouseWheelParamsAlt.Action != pxmwNone;
    const TPXMouseWheelParams& params = alternative ? MouseWheelParamsAlt : MouseWheelParams;
    if (params.InvertDirection)
        direction = -direction;
    // When both sets scroll vertically, Ctrl would make no difference in direction, so it selects
    // horizontal scrolling. Alt or its lock turns the direction once more, so Ctrl and Alt
    // together scroll vertically again.
    bool vertical =
        !(ctrl && MouseWheelParams.Action == pxmwVScroll && MouseWheelParamsAlt.Action == pxmwVScroll);
    if (shift.Has(ssAlt) || ShiftKeyLock.Has(pxssAlt_InvertWheel))
        vertical = !vertical;
    switch (params.Action) {
    case pxmwNone:
        break;
    case pxmwVScroll:
        ScrollByWheel(params, direction, vertical);
        break;
    case pxmwZoom:
    case pxmwZoomView:
        if (const double zoom = ZoomAfterWheel(params, direction); params.ZoomPosition == pxmwMouse)
            ZoomAt(x, y, zoom, false);
        else
            SetZoom(zoom);
        break;
    case pxmwNavigate:
        IO().Seek(direction < 0 ? pxioSeekPrior : pxioSeekNext);
        break;
    }
}

void TPixolanView::ScrollByWheel(const TPXMouseWheelParams& params, int direction, bool vertical) {
    const TPoint max = GetMaxViewXY();
    // A picture that can move only sideways is scrolled sideways, whichever direction was asked
    // for.
    const bool horizontal = !vertical || (max.X > 0 && max.Y == 0);
    double step = 0;
    // An absolute value counts picture pixels, a relative one is a percentage of the visible
    // length: 15 in a view of 600 moves by 90. At least one screen pixel keeps a relative step
    // from vanishing.
    if (params.Variation == pxmwAbsolute)
        step = double(params.Value) * std::max(int(horizontal ? fZoomD100X : fZoomD100Y), 1);
    else
        step = std::max(
            std::nearbyint((horizontal ? ViewAreaWidth() : ViewAreaHeight()) * params.Value / 100.0), 1.0);
    if (horizontal)
        SetViewX(RoundCoordinate(fViewX + step * direction));
    else
        SetViewY(RoundCoordinate(fViewY + step * direction));
}

double TPixolanView::ZoomAfterWheel(const TPXMouseWheelParams& params, int direction) {
    // A relative step depends on the current zoom, so up and down don't cancel out: with a value
    // of 25, 200 % rises to 250 %, and the way back is 62, to 188 %.
    const double step = params.Variation == pxmwAbsolute
                            ? params.Value
                            : std::max(std::nearbyint(Zoom() * params.Value / 100), 1.0);
    double zoom = Zoom() + step * direction;
    // Limited before the comparison, so at the largest zoom another step inwards reports nothing.
    // A MaxZoom of 0 sets no limit here.
    if (MaxZoom > 0)
        zoom = std::min(zoom, double(MaxZoom));
    if (zoom > Zoom())
        DoZoomIn(zoom);
    else if (zoom < Zoom())
        DoZoomOut(zoom);
    return zoom;
}

}
