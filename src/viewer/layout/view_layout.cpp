// The picture's place in the window, and `Update`, which computes it after any change.
#include <algorithm>
#include <cmath>
#include <optional>

#include "bitmap/mask/mask.h"
#include "foundation/tasks/occupancy.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

namespace {

int TruncTimes(int pixels, double factor) {
    return TruncCoordinate(pixels * factor);
}

}

// Sizes

TSize TPixolanView::ViewClientSize() const {
    if (HasParentWindow())
        return ClientSize();
    if (DisplayOptions.Has(pxdoPaintWhenOffScreen))
        return {Width(), Height()};
    return {50, 50};
}

TRect TPixolanView::AreaInsideRulers() const {
    const TSize client = ViewClientSize();
    const TEdges rulers = RulerAreas();
    return {rulers.Left, rulers.Top, client.Width - rulers.Right, client.Height - rulers.Bottom};
}

int TPixolanView::ViewAreaWidth() const {
    // Rulers and margins can take more than a small window has, so the result stops at 0.
    return std::max(AreaInsideRulers().Width() - 2 * fOuterMargin, 0);
}

int TPixolanView::ViewAreaHeight() const {
    return std::max(AreaInsideRulers().Height() - 2 * fOuterMargin, 0);
}

TPixolanView::TEdges TPixolanView::CalcEdges(bool noVertSB, bool noHorizSB) const {
    int horizontal = BorderWidth();
    int vertical = BorderWidth();
    switch (fBackgroundStyle) {
    case pxbsCropped:
        horizontal = vertical = 2;
        break;
    case pxbsCropShadow:
        horizontal = vertical = 5;
        break;
    case pxbsSoftShadow:
        horizontal = vertical = 9;
        break;
    default:
        // Unless the flag is set, the edge is half of what the client area lacks, scroll bar
        // included: a width of 217 with 200 inside gives 8 for each side.
        if (!noVertSB)
            horizontal = (Width() - ViewClientSize().Width) / 2;
        if (!noHorizSB)
            vertical = (Height() - ViewClientSize().Height) / 2;
    }
    horizontal += fOuterMargin;
    vertical += fOuterMargin;
    const TEdges rulers = RulerAreas();
    return {rulers.Left + horizontal, rulers.Top + vertical, rulers.Right + horizontal,
            rulers.Bottom + vertical};
}

int TPixolanView::IdealComponentWidth() {
    const int width = TruncCoordinate(MaxLayerWidth() * fZoomX / 100);
    if (fScrollBars != ssHorizontal && fScrollBars != ssBoth && fShowRulers.IsEmpty())
        return width + 1;
    // The difference between Width and ViewAreaWidth is what frame, bars, rulers and margins take.
    // With 300 and 270, a picture that is 500 wide when zoomed needs 532, two spare pixels
    // included.
    return Width() + width + 1 - ViewAreaWidth() + 1;
}

int TPixolanView::IdealComponentHeight() {
    const int height = TruncCoordinate(MaxLayerHeight() * fZoomY / 100);
    if (fScrollBars != ssHorizontal && fScrollBars != ssBoth && fShowRulers.IsEmpty())
        return height + 1;
    return Height() + height + 1 - ViewAreaHeight() + 1;
}

int TPixolanView::IdealImageWidth() {
    const TEdges edges = CalcEdges(true, true);
    return Width() - edges.Left - edges.Right;
}

int TPixolanView::IdealImageHeight() {
    const TEdges edges = CalcEdges(true, true);
    return Height() - edges.Top - edges.Bottom;
}

// Extents

void TPixolanView::UpdateExtents() {
    // Computes three things for each axis: the zoomed length, the part of it that fits into the
    // view, and the offset of that part in the client area. AxisX and AxisY read the zoomed
    // lengths, so a change of zoom must pass through here before positions are converted.
    fZZWW = RoundCoordinate(fLayersRect.width * fZoomD100X);
    fZZHH = RoundCoordinate(fLayersRect.height * fZoomD100Y);
    const int width = ViewAreaWidth();
    const int height = ViewAreaHeight();
    const TEdges rulers = RulerAreas();
    fExtX = std::min(fZZWW, width);
    fExtY = std::min(fZZHH, height);
    fOffX = 0;
    if (fImageHorizAlignment == pxhCenter)
        fOffX = (fExtX < width ? (width - fExtX) / 2 : 0) - fLayersRect.x;
    else if (fImageHorizAlignment == pxhRight && fExtX < width)
        fOffX = std::min(width - fZZWW, width - fOuterMargin - rulers.Right);
    fOffY = 0;
    if (fImageVertAlignment == pxvCenter)
        fOffY = (fExtY < height ? (height - fExtY) / 2 : 0) - fLayersRect.y;
    else if (fImageVertAlignment == pxvBottom && fExtY < height)
        fOffY = std::min(height - fZZHH, height - fOuterMargin - rulers.Bottom);
    // Up to here the offsets count from the area inside rulers and margins. For a zoomed picture
    // of 600 centered in 800, with its layers starting at 0, that is 100; now they count from the
    // client area.
    fOffX += rulers.Left + fOuterMargin;
    fOffY += rulers.Top + fOuterMargin;
}

TPoint TPixolanView::GetMaxViewXY() {
    const int viewWidth = ViewAreaWidth();
    const int viewHeight = ViewAreaHeight();
    const int layersWidth = fLayersRect.width;
    const int layersHeight = fLayersRect.height;
    int width = TruncTimes(layersWidth, fZoomD100X);
    int height = TruncTimes(layersHeight, fZoomD100Y);
    // With equal zooms the extra pixel below is given to both axes or to neither, and only when
    // both exceed the view by more than 10 pixels and there can be scroll bars. With different
    // zooms each axis decides for itself.
    const bool sameZoom = fZoomX == fZoomY;
    bool widerThanView = width > viewWidth + 10;
    bool higherThanView = height > viewHeight + 10;
    if (sameZoom)
        widerThanView = higherThanView = widerThanView && higherThanView && fScrollBars != ssNone;
    // One pixel of the picture is added, so that its last one is never cut.
    if (widerThanView)
        width = TruncTimes(layersWidth + 1, fZoomD100X);
    if (higherThanView)
        height = TruncTimes(layersHeight + 1, fZoomD100Y);
    if (width <= 0 || height <= 0)
        return {};

    // The largest origin puts the end of the picture at the end of the view: 1000 zoomed pixels in
    // a view of 600 give 400. A picture that fits gives 0, never a negative limit.
    TPoint result{std::max(width - viewWidth, 0), std::max(height - viewHeight, 0)};
    // A magnified picture scrolls by whole pixels of its own.
    if (AxisX().PixelAt(result.X) == 0)
        result.X = 0;
    if (AxisY().PixelAt(result.Y) == 0)
        result.Y = 0;
    // Here the whole control is measured instead of the client area, which may already have lost
    // space to scroll bars. Otherwise two bars could keep each other alive: in a control of 500 by
    // 500 with bars of 17, a picture of 490 by 490 exceeds the remaining 483 only because the bars
    // are there. With equal zooms the limits are dropped only when both directions fit.
    const TEdges rulers = RulerAreas();
    const bool fitsX = Width() - 2 * fOuterMargin - rulers.Left - rulers.Right >= width;
    const bool fitsY = Height() - 2 * fOuterMargin - rulers.Top - rulers.Bottom >= height;
    if (sameZoom ? fitsX && fitsY : fitsX)
        result.X = 0;
    if (sameZoom ? fitsX && fitsY : fitsY)
        result.Y = 0;
    return result;
}

TPoint TPixolanView::GetMinViewXY(bool allowNegative) {
    // Only further layers can lie to the left of the picture or above it, so a single layer keeps
    // the limit at 0.
    if (!allowNegative || LayersCount() < 2)
        return {};
    return {std::min(fLayersRect.x, 0), std::min(fLayersRect.y, 0)};
}

bool TPixolanView::CanScroll() {
    const TPoint max = GetMaxViewXY();
    return max.X > 0 || max.Y > 0;
}

void TPixolanView::SetImageHorizAlignment(TPXHAlign alignment) {
    // The exchange stores the new value and returns the former one, so setting the same alignment
    // again causes no update.
    if (std::exchange(fImageHorizAlignment, alignment) == alignment)
        return;
    SetUpdateReason(pxurScrolled);
    Update();
}

void TPixolanView::SetImageVertAlignment(TPXVAlign alignment) {
    if (std::exchange(fImageVertAlignment, alignment) == alignment)
        return;
    SetUpdateReason(pxurScrolled);
    Update();
}

void TPixolanView::SetCenter(bool center) {
    SetImageHorizAlignment(center ? pxhCenter : pxhLeft);
    SetImageVertAlignment(center ? pxvCenter : pxvTop);
}

// Update

void TPixolanView::Update() {
    // Both hints are taken before the early return, so a locked call drops them too. The next call
    // then repaints everything, as it may have to show more changes than the hints described.
    const bool onlyLayersChange = std::exchange(fOnlyLayersChange, false);
    const std::optional<TRect> onlyArea = std::exchange(fOnlyAreaChanges, std::nullopt);
    if (fLockUpdate > 0 || fDestroying)
        return;
    // Runs at each return below, also at the early one for a view without a window. The nested
    // call further down runs its own, which is why the reason is copied first and fUpdating is set
    // again afterwards.
    const TControlScope end = AtEnd([this] {
        AskForToolbarUpdate();
        SetUpdateReason(pxurDefault);
        fUpdating = false;
    });
    const TPXUpdateReason reason = fUpdateReason;
    WaitForImageReady();
    fUpdating = true;
    // Pending changes of layers or selection may alter more than the given area, so they rule out
    // the narrow repaint.
    const bool onlyPixelsChange =
        onlyArea && !fPendingLayersChange && !fPendingSelectionChange && PaintsPixelsInPlace();
    // Remembers where the layers are before the layout is computed. If they are elsewhere
    // afterwards, repainting just the changed area would leave the rest of the picture in its old
    // place.
    const auto place = onlyPixelsChange ? ShownLayers().Place : TShownLayers().Place;

    if (reason == pxurZoomed || reason == pxurScrolled || reason == pxurComponentStuffChanged)
        AbortTransition();
    if (IPXEffectsChain* chain = fPXBitmap->EnabledEffectsChain())
        chain->Update();
    if (fNeedUpdateLiveBackground && fBackgroundStyle == pxbsBlurredImage)
        RebuildLiveBackground();
    // Only square pixels keep the picture's shape when it is turned. While an operation has the picture, it
    // must not change.
    if (std::fmod(LayerAt(0).Rotate(), 180) != 0 && !IsRefused(&*LayerAt(0).Bitmap()))
        MakePixelsSquare();
    // The steps from here on build on each other: layers settle first, then the rectangle around
    // them, then the zoom that depends on it, and last the origin and scroll bars that depend on
    // the zoom.
    UpdateLayers();
    UpdateLayersRect();
    FollowPixelShape();
    // The picture may have grown, and the largest zoom depends on its size.
    const TDPoint largest = ZoomsFor(TAxis::Both, LargestZoom());
    StoreZoom(TAxis::X, std::min(fZoomX, largest.X));
    StoreZoom(TAxis::Y, std::min(fZoomY, largest.Y));
    ApplyAutoFit();
    FollowBitmapSize();
    if (HasParentWindow()) {
        // Showing or hiding a bar changes the client area, on which fitting, limits and the other
        // bar depend, so everything is computed once more. fUpdatingAgain stops this after one
        // repetition, as a bar that comes and goes in turn would never let it end.
        const TSize before = ClientSize();
        // The origin must be within its limits before the bars are arranged, because their
        // positions are computed from it.
        PullBackOrigin();
        ArrangeScrollBars();
        if (before != ClientSize() && !fUpdatingAgain) {
            const TControlScope again = Temporarily(fUpdatingAgain, true);
            Update();
            // The nested call has cleared this at its end, but the outer one still has work to do.
            fUpdating = true;
        }
    } else if (!DisplayOptions.Has(pxdoPaintWhenOffScreen)) {
        return;
    }
    UpdateExtents();
    UpdateSourceAndTables();
    fRulerParams->Update(false);
    fInteractionList.ControlUpdated();
    // These requests are set even while invalidating is blocked, so the work isn't lost and is
    // left to a later paint.
    fUpdateBackBuffer = true;
    if (onlyLayersChange && !fBlockInvalidate) {
        InvalidateChangedLayers();
    } else if (onlyPixelsChange && !fBlockInvalidate && place == ShownLayers().Place) {
        InvalidateRect(*onlyArea);
    } else {
        // A full repaint makes the current arrangement the known one. Outside of layer editing an
        // empty record is kept.
        fShownLayers = IsLayerEditingMode() ? ShownLayers() : TShownLayers();
        fFullUpdateRequest = true;
        if (!fBlockInvalidate)
            Invalidate();
    }
    // Zooming and scrolling don't change what the attached navigator shows of the picture, so only
    // the other reasons reach it. The copied reason is needed, since a nested call has reset the
    // member.
    if (fNavigator && (reason == pxurDefault || reason == pxurIO || reason == pxurImageEdited))
        fNavigator->Update();
    UpdateNavigator();
}

// To be called when the picture is unchanged, but something that is drawn into the back buffer with it isn't.
void TPixolanView::RenderAgain() {
    fUpdateBackBuffer = true;
    Invalidate();
}

void TPixolanView::UpdateNoPaint() {
    const TControlScope block = Temporarily(fBlockInvalidate, true);
    Update();
}

void TPixolanView::UnlockUpdateEx() {
    // Only counts down, and never below 0. It doesn't call Update, so changes made under the lock
    // stay undrawn until someone does.
    if (fLockUpdate > 0)
        --fLockUpdate;
}

TControlScope TPixolanView::HeldNotices() {
    // Update returns early as long as the returned scope lives. Its end releases the lock without
    // an update.
    LockUpdate();
    return AtEnd([this] { UnlockUpdateEx(); });
}

void TPixolanView::UpdateLayers() {
    for (int i = 0; i < LayersCount(); ++i)
        LayerAt(i).Update(false);
    if (fPendingSelectionChange)
        DoLayerSelectionChange();
    // The flag is cleared before the notice goes out, so an Update that is caused by the notice
    // doesn't send it again.
    if (std::exchange(fPendingLayersChange, false))
        fPendingChangeIsSaved ? TellImageChange(pxicLayers) : ImageChange(pxicLayers);
}

void TPixolanView::ApplyAutoFit() {
    // Empty layers have no ideal zoom. While a text is being edited, the zoom stays as it is.
    if (!(fAutoShrink || fAutoStretch) || fTempDisableAutoFit || fLayersRect.width <= 0 ||
        fLayersRect.height <= 0 || fTextEditingLayer > 0)
        return;
    double zoom = Zoom();
    DoViewChanging(2, zoom);
    // The top is kept in picture pixels, because the zoom changes next. An origin of 300 at 50 %
    // is row 600, which becomes 450 at 75 %.
    const double top = fViewY * f100DZoomY;
    // The lower limit keeps the zoom above zero, however small the view is.
    ZoomAtCenter(TAxis::Both, std::max(GetIdealZoom(fAutoStretch, fAutoShrink, fFitMode), 0.01));
    if (ShownDocument()) // readers look for their place at the top
        fViewY = std::min(RoundCoordinate(top * fZoomD100Y), GetMaxViewXY().Y);
    // The new zoom has made extents and tables outdated, and they must be right before
    // DoViewChange tells others about it. Update computes them again once the scroll bars are
    // arranged.
    UpdateExtents();
    UpdateSourceAndTables();
    DoViewChange(0);
    if (fUpdateReason == pxurIO && fFitCropping != 0 && Center())
        CenterImage();
    // Ends both countdowns, so Tick doesn't start another update for a zoom that this one already
    // lays out.
    fViewStable = 0;
    fSelStable = 0;
}

// Resizes the mask to the picture's new size. Returns false when nothing of the selection is left, or when
// memory runs out.
static bool FitMask(TPXMask& mask, TSize space) try {
    // A selection that lay wholly in a part that was cut off leaves an empty mask, which counts as
    // no selection.
    mask.Resize(space.Width, space.Height);
    mask.SyncRect();
    mask.SyncFull();
    return !mask.IsEmpty();
} catch (const std::bad_alloc&) {
    // The mask must have the picture's size even when its content can't be kept.
    mask.AllocateBits(space.Width, space.Height, mask.BitsPerPixel());
    return false;
}

void TPixolanView::FollowBitmapSize() {
    if (const TSize space = SelectionSpace(); std::exchange(fBitmapSize, space) != space) {
        // Without a selection there is nothing to carry over, so a new mask of the right size is
        // enough.
        if (fSelected && !fSelectionMask->IsEmpty())
            fSelected = FitMask(*fSelectionMask, space);
        else
            fSelectionMask->AllocateBits(space.Width, space.Height, fSelectionMaskDepth);
        // Polygons that reach beyond a picture that has shrunk no longer describe the mask.
        const TRect box = fVectorizedSelection->Box();
        if (!fSelected || (!IsEditingSelection() && (box.Right > space.Width || box.Bottom > space.Height)))
            fVectorizedSelection->Clear();
    }
    const TSize size{fPXBitmap->Width(), fPXBitmap->Height()};
    TPXBitmap* alpha = fPXBitmap->AlphaChannelOpt();
    // A separate alpha channel must match the picture pixel by pixel. One of another size is
    // allocated anew and filled with 255, which is opaque.
    if (alpha && fPXBitmap->AlphaLocation() == iaAlphaChannel &&
        (alpha->Width() != size.Width || alpha->Height() != size.Height))
        alpha->Allocate(size.Width, size.Height, px8g, 255.0);
}

void TPixolanView::PullBackOrigin() {
    const TPoint max = GetMaxViewXY();
    // Only origins beyond the upper limit are moved; negative ones stay. The limit is stored
    // whatever happens to `wanted` in DoViewChanging.
    const auto pull = [&](int& view, int limit, int change) {
        if (view <= limit)
            return false;
        int wanted = limit;
        DoViewChanging(change, wanted);
        view = limit;
        return true;
    };
    // Both axes are pulled before the result is tested. Joining the calls with || would skip the
    // second after the first has moved, and DoViewChange is to report the finished origin just
    // once.
    const bool pulledX = pull(fViewX, max.X, 0);
    const bool pulledY = pull(fViewY, max.Y, 1);
    if (pulledX || pulledY)
        DoViewChange(0);
}

void TPixolanView::ArrangeScrollBars() {
    const auto arrange = [&](TScrollStyle bar, int limit, int view, int visible, double& ratio) {
        if (fScrollBars != bar && fScrollBars != ssBoth)
            return;
        if (limit < 1) {
            if (fScrollBarsAlwaysVisible)
                ConfigureScrollBars(bar, false, 0, 0);
            else
                SetScrollBarsVisible(bar, false);
            return;
        }
        // The ratio is the number of zoomed pixels per unit of the bar. If ScrollRange were 1000,
        // a view of 400 with a limit of 1600 would give 2, so origin 800 would stand at 400 with a
        // page of 200. MoveOrigin and ScrollBarMoved convert with the stored ratio.
        ratio = (double(visible) + limit) / ScrollRange;
        ConfigureScrollBars(bar, true, view / ratio, visible / ratio);
    };
    // The horizontal bar takes some of the view's height, so the vertical one is computed after it.
    arrange(ssHorizontal, GetMaxViewXY().X, fViewX, ViewAreaWidth(), fRXScroll);
    arrange(ssVertical, GetMaxViewXY().Y, fViewY, ViewAreaHeight(), fRYScroll);
}

// Settling: while the user scrolls or zooms, pictures are drawn fast; they get their filters when the view
// has been left alone for some ticks.

void TPixolanView::Unsettle(bool ignoreLayerCaching) {
    // At exactly 100 % on both axes no pixels are resampled, so there is no filter to wait for.
    const bool filterWaits = DelayZoomFilter && fZoomFilter != rfNone && !(fZoomX == 100 && fZoomY == 100);
    const bool layersWait = IsLayerEditingMode() && (ignoreLayerCaching || fLayersCaching == 0) &&
                            LayersFastDrawing == pxfDelayed;
    // Each call starts the countdown anew, so only the last of a series of movements lets it run
    // out.
    if ((filterWaits || layersWait) && !ShownDocument())
        fViewStable = DelayZoomTime;
    // Needed for the view's countdown too, as this call switches on the timer that drives both.
    RestartSelStable(false);
}

void TPixolanView::RestartSelStable(bool settled) {
    fSelStable = settled ? 0 : 2;
    fSelectionTimer.SetEnabled(true);
}

void TPixolanView::DrawLayersFastForAWhile() {
    if (!IsLayerEditingMode() || LayersFastDrawing != pxfDelayed)
        return;
    fViewStable = DelayZoomTime;
    fSelectionTimer.SetEnabled(true);
}

void TPixolanView::Settle() {
    fSelStable = 0;
    // Updates only when a countdown was still running, and clears it first so that Tick can't do
    // the same again.
    if (std::exchange(fViewStable, 0) > 0)
        Update();
}

void TPixolanView::Tick() {
    // True only in the tick that brings the count to 0. A restart sets it to 2, so that is the
    // second tick; a count that is already 0 stays there.
    const bool outlineWaited = fSelStable > 0 && --fSelStable == 0;
    const bool marches = IsSelectionAnimated() && !IsEditingSelection();
    if (fViewStable > 0 && --fViewStable == 0)
        Update();
    // Adds 1 while the outline marches and 0 otherwise. The remainder keeps the counter below
    // 1048576, so it never overflows.
    fAniSelCounter = (fAniSelCounter + marches) % (1 << 20);
    // An outline that has waited needs a full repaint to appear, while a marching one is only
    // moved on.
    if (outlineWaited && fSelected)
        Invalidate();
    else if (marches)
        MarchOutline();
    // The timer stops itself when no countdown and no animation is left, so whoever starts a
    // countdown must enable it again.
    fSelectionTimer.SetEnabled(fSelStable > 0 || fViewStable > 0 || IsSelectionAnimated());
}

}
