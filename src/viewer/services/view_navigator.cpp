// The navigator: a second view that shows the whole picture. Its selection is the part that this view shows.
#include "viewer/painting/shading.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Connects a navigator, or only releases the present one when given null. The old connection is
// undone first, so a second call for the same navigator with other options sets it up afresh.
void TPixolanView::SetNavigator(TPixolanView* navigator, TPXNavigatorOptions options) {
    // Two views that are navigators of each other would follow each other for ever.
    for (const TPixolanView* view = navigator; view; view = view->fNavigator)
        if (view == this)
            return;
    if (navigator && !fPXBitmapValid)
        SetLayersCurrent(0);
    // Clearing fNavigator first makes UpdateNavigator and ShareBitmapWithNavigator return at once
    // while the old navigator is being changed.
    if (TPixolanView* old = std::exchange(fNavigator, nullptr)) {
        old->OnSelectionChanging = {};
        // fNavigatorOptions still holds the old connection's options here, so a wheel handler is
        // removed only where this view has set one.
        if (fNavigatorOptions.Has(pxnoMouseWheelZoom))
            old->OnMouseWheel = {};
        if (std::exchange(fNavigatorBitmap, nullptr))
            old->SetExternalBitmap(nullptr);
        old->fIsNavigator = false;
        old->fNavigatorSource = nullptr;
        old->Deselect();
    }
    if (!navigator)
        return;
    // A navigator follows one source at a time. Its former source must take back its handlers and
    // bitmap before the new ones are set, or it would remove those later.
    if (navigator->fNavigatorSource)
        navigator->fNavigatorSource->SetNavigator(nullptr);
    navigator->fIsNavigator = true;
    navigator->fNavigatorSource = this;
    // Both views keep the options: this one for the handlers, the navigator for
    // PaintNavigatorFrame, which reads its own copy.
    navigator->fNavigatorOptions = fNavigatorOptions = options;
    navigator->SetEnableAlphaChannel(fEnableAlphaChannel);
    navigator->SetAutoFit(true);
    navigator->SetMouseInteractGeneral({miSelect});
    navigator->SelectionBase = pxsbBitmap;
    navigator->SetSelectionLockAspectRatio(0);
    navigator->SetSelectionOptions({pxsoMoveable, pxsoCanScroll});
    navigator->OnSelectionChanging = [this](TPixolanView&) { NavigatorSelectionChanging(); };
    if (options.Has(pxnoMouseWheelZoom))
        navigator->OnMouseWheel = [this](TShiftState, int delta, TPoint mousePos) {
            NavigatorMouseWheel(delta, mousePos);
            return true;
        };
    fNavigator = navigator;
    fNavigatorBitmap = nullptr;
    // Without a lent bitmap the navigator keeps a picture of its own, and fNavigatorBitmap stays
    // null.
    if (!options.Has(pxnoDontAssignNavBitmap) && !fPXBitmap->IsVirtual())
        navigator->SetExternalBitmap(fNavigatorBitmap = fPXBitmap);
    UpdateNavigator();
}

// The navigator only borrows its bitmap. When that leaves the stack, the navigator gets the background's.
void TPixolanView::ShareBitmapWithNavigator() {
    if (!fNavigator || !fNavigatorBitmap)
        return;
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        if (layer->Kind() == pxlkImage && layer->Bitmap() == fNavigatorBitmap)
            return;
    fNavigator->SetExternalBitmap(fNavigatorBitmap = LayerAt(0).Bitmap());
}

// Returns the navigator's pixels per pixel of this view's picture, or 0 while either has none.
double TPixolanView::NavigatorScale() {
    // A navigator with its own picture 400 pixels wide, for a background of 4000, gives 0.1.
    // Callers must check for 0 before they divide.
    const int width = fNavigatorBitmap ? fNavigatorBitmap->Width() : LayerAt(0).OriginalWidth();
    return width > 0 ? double(fNavigator->fPXBitmap->Width()) / width : 0;
}

void TPixolanView::UpdateNavigator() {
    if (!fNavigator || fNavigatorInside || fLockPaint > 0)
        return;
    // Select can fire OnSelectionChanging, which would scroll this view in return. The flag makes
    // NavigatorSelectionChanging ignore it.
    const TControlScope inside = Temporarily(fNavigatorInside, true);
    const double scale = NavigatorScale();
    const auto scaled = [scale](int pixels) { return RoundCoordinate(pixels * scale); };
    const TRect seen = RectScr2Bmp(Bounds(fOffX, fOffY, fExtX, fExtY));
    // Each edge is rounded by itself: at a scale of 0.1, visible columns 1000 to 3000 give a frame
    // from 100 to 300.
    const TRect frame{scaled(seen.Left), scaled(seen.Top), scaled(seen.Right), scaled(seen.Bottom)};
    fNavigator->SelectionAbsWidth = frame.Width();
    fNavigator->SelectionAbsHeight = frame.Height();
    // The frame counts pixels of the bitmap, so it needs this base even if the navigator's own has
    // been changed since.
    const TControlScope base = fNavigator->Temporarily(fNavigator->SelectionBase, pxsbBitmap);
    fNavigator->Select(frame);
}

// The way back from UpdateNavigator: when the user moves the frame, this view scrolls to it.
void TPixolanView::NavigatorSelectionChanging() {
    const double scale = NavigatorScale();
    if (fNavigatorInside || scale == 0 ||
        (fNavigatorOptions.Has(pxnoDontRefreshSrcIfNavNotFocused) && !fNavigator->hasFocus()))
        return;
    const TControlScope inside = Temporarily(fNavigatorInside, true);
    // The frame's corner becomes a picture pixel and then a zoomed one: 100 at a scale of 0.1 is
    // pixel 1000, which at a factor of 0.5 gives position 500.
    SetViewXY(RoundCoordinate(fNavigator->SelX1() / scale * fZoomD100X),
              RoundCoordinate(fNavigator->SelY1() / scale * fZoomD100Y));
}

void TPixolanView::NavigatorMouseWheel(int delta, TPoint mousePos) {
    const TPXMouseWheelParams params = fNavigator->MouseWheelParams;
    const double scale = NavigatorScale();
    const TDPoint point(fNavigator->XScr2Bmp(mousePos.X), fNavigator->YScr2Bmp(mousePos.Y));
    // A delta of 120 gives the step -1, and -120 gives 1; InvertDirection swaps them.
    const double zoom = ZoomAfterWheel(params, (delta < 1) != params.InvertDirection ? 1 : -1);
    if (params.ZoomPosition == pxmwMouse && scale > 0)
        ZoomAt(XBmp2Scr(RoundCoordinate(point.X / scale)), YBmp2Scr(RoundCoordinate(point.Y / scale)), zoom,
               false);
    else
        SetZoom(zoom);
}

// Runs in the navigator.
void TPixolanView::PaintNavigatorFrame() {
    if (!fIsNavigator || !fSelected)
        return;
    const TRect frame = SelectionScreenBox();
    TCanvas& canvas = Canvas();
    if (fNavigatorOptions.Has(pxnoMarkOuter))
        ShadeOutsideRect(canvas, Bounds(fOffX, fOffY, fRW, fRH), frame);
    canvas.Pen() = {};
    canvas.Pen().SetColor(fSelColor1);
    // The clear brush leaves the picture visible inside the frame. The solid style is set again
    // for what is painted next on this canvas.
    canvas.Brush().SetStyle(bsClear);
    canvas.Rectangle(frame);
    canvas.Brush().SetStyle(bsSolid);
}

}
