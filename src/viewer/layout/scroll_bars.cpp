// Scroll bars and wheel of all views.
#include "viewer/pxview.h"

namespace pixolan {

namespace {

bool Includes(TScrollStyle bars, TScrollBarKind kind) {
    return bars == ssBoth || bars == (kind == sbHorizontal ? ssHorizontal : ssVertical);
}

}

void TPXView::SetScrollBars(TScrollStyle bars) {
    fScrollBars = bars;
    // Without a window handle only the style is stored.
    if (!HandleAllocated())
        return;
    // Bars outside the new style are hidden here, because ConfigureScrollBars and
    // SetScrollBarsVisible skip them and would leave them standing.
    for (TScrollBarKind kind : {sbVertical, sbHorizontal})
        if (!Includes(bars, kind))
            ShowScrollBar(kind, false);
    ComponentStuffChanged();
}

TScrollStyle TPXView::CurrentScrollBars() const {
    if (IsScrollBarShown(sbHorizontal))
        return IsScrollBarShown(sbVertical) ? ssBoth : ssHorizontal;
    return IsScrollBarShown(sbVertical) ? ssVertical : ssNone;
}

void TPXView::SetScrollBarsAlwaysVisible(bool always) {
    fScrollBarsAlwaysVisible = always;
    ComponentStuffChanged();
}

void TPXView::ConfigureScrollBars(TScrollStyle bars, bool enabled, double position, double page) {
    for (TScrollBarKind kind : {sbVertical, sbHorizontal}) {
        if (!Includes(bars, kind))
            continue;
        // Position and page count in units of ScrollRange, not in pixels. A disabled bar gets zero
        // for all three values.
        SetScrollInfo(kind, enabled ? ScrollRange : 0, enabled ? int(page) : 0, enabled ? int(position) : 0);
        EnableScrollBar(kind, enabled);
        ShowScrollBar(kind, true);
    }
}

void TPXView::SetScrollBarsVisible(TScrollStyle bars, bool visible) {
    for (TScrollBarKind kind : {sbVertical, sbHorizontal})
        if (Includes(bars, kind))
            ShowScrollBar(kind, visible);
}

// Dragging the thumb and dropping it both end in the default case, so a caller that treats them
// differently must look at the scroll code itself.
TPXScrollCommand TPXView::GetScrollCommand(TScrollCode code) {
    switch (code) {
    case scLineUp:
        return pxscLineUp;
    case scLineDown:
        return pxscLineDown;
    case scPageUp:
        return pxscPageUp;
    case scPageDown:
        return pxscPageDown;
    case scTop:
        return pxscTop;
    case scBottom:
        return pxscBottom;
    case scEndScroll:
        return pxscEndScroll;
    default:
        return pxscPosition;
    }
}

bool TPXView::MouseWheel(TShiftState shift, int delta, TPoint mousePos) {
    // The base class comes first, and the view scrolls only when that returns false. Just the sign
    // of delta counts, not its size: a positive one gives -1.
    if (!TCustomControl::MouseWheel(shift, delta, mousePos))
        MouseWheelScroll(delta > 0 ? -1 : 1, mousePos.X, mousePos.Y);
    return true;
}

}
