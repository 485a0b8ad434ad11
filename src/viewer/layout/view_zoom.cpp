// Zooming and fitting.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/rectangles.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// The longest side of a zoomed picture, in screen pixels. Coordinates of a longer one would overflow.
constexpr double LongestZoomedSide = 1 << 24;

// Returns null while the parameters aren't known.
const TIOParams* ParamsOf(TPixolanIO* io, TPXBitmap& picture) {
    return io ? io->ParamsOf(picture) : picture.ParamsEnabled() ? &picture.Params() : nullptr;
}

}

// Setting the zoom

void TPixolanView::SetZoom(double percent) {
    ChangeZoom(TAxis::Both, false, true, percent);
}

void TPixolanView::SetZoomX(double percent) {
    ChangeZoom(TAxis::X, false, true, percent);
}

void TPixolanView::SetZoomY(double percent) {
    ChangeZoom(TAxis::Y, false, true, percent);
}

// In percent. A layer area 10000 pixels wide and less high, with square pixels, may grow to 167772
// percent, which makes it 2^24 screen pixels wide. The 1.0 keeps an empty area from dividing by
// zero.
double TPixolanView::LargestZoom() const {
    const TDPoint shape = PixelShape();
    return LongestZoomedSide * 100 /
           std::max({fLayersRect.width * shape.X, fLayersRect.height * shape.Y, 1.0});
}

// Neither factor is below 1, so the shape only ever enlarges: a pixel height of 2 gives {1, 2},
// one of 0.5 gives {2, 1}.
TDPoint TPixolanView::PixelShape() const {
    return {std::max(1 / fPixelHeight, 1.0), std::max(fPixelHeight, 1.0)};
}

// Only a zoom for both axes takes the pixel shape into account. A zoom for one axis is used as it
// is, so callers such as Stretch multiply by the shape themselves.
TDPoint TPixolanView::ZoomsFor(TAxis axis, double zoom) const {
    const TDPoint shape = axis == TAxis::Both ? PixelShape() : TDPoint(1, 1);
    return {zoom * shape.X, zoom * shape.Y};
}

// Keeps the zoom, its hundredth and its reciprocal in step for each axis it touches. The zoom must
// not be 0, as the reciprocal divides by it.
void TPixolanView::StoreZoom(TAxis axis, double zoom) {
    const TDPoint zooms = ZoomsFor(axis, zoom);
    if (axis != TAxis::Y) {
        fZoomX = zooms.X;
        fZoomD100X = fZoomX / 100;
        f100DZoomX = 100 / fZoomX;
    }
    if (axis != TAxis::X) {
        fZoomY = zooms.Y;
        fZoomD100Y = fZoomY / 100;
        f100DZoomY = 100 / fZoomY;
    }
}

// Shows the pixels of a fax as high as they are on paper, unless the program has zoomed the two axes
// differently.
void TPixolanView::FollowPixelShape() {
    double told = fNavigatorSource ? fNavigatorSource->fPixelHeight : 1;
    TPXBitmap& picture = *LayerAt(0).Bitmap();
    if (!fNavigatorSource && (fPixolanIO || picture.ParamsEnabled())) {
        const TIOParams* params = ParamsOf(fPixolanIO.get(), picture);
        if (!params)
            return;
        told = params->PixelHeightOnScreen();
    }
    const double zoom = Zoom();
    // Has to be found before fPixelHeight changes, since ZoomsFor works with the old shape until
    // then. Afterwards a zoom set for both axes would look like one set for each axis on its own.
    const bool isAsOne = qFuzzyCompare(fZoomY, ZoomsFor(TAxis::Both, zoom).Y);
    fPixelHeight = ShownDocument() ? 1 : told;
    if (isAsOne)
        StoreZoom(TAxis::Both, zoom);
}

// Without events this only moves the zoom and the view position. With events it also ends a smooth
// scroll, suspends or switches off auto fit, updates the view and reports the change.
void TPixolanView::ChangeZoom(TAxis axis, bool resetViewY, bool withEvents, double zoom) {
    if (!withEvents) {
        ZoomAtCenter(axis, zoom);
        return;
    }
    EndSmoothTask(pxstScroll);
    DoViewChanging(2, zoom);
    zoom = std::min(zoom, LargestZoom());
    const TDPoint zooms = ZoomsFor(axis, zoom);
    // Compares only the axes that are about to change, after the limit is applied, so asking for
    // more than the largest zoom again does nothing. The negated test below also turns away NaN.
    const bool differs = (axis != TAxis::Y && zooms.X != fZoomX) || (axis != TAxis::X && zooms.Y != fZoomY);
    if (!(zoom > 0) || !differs)
        return;
    // With this option a zoom switches auto fit off for good. Otherwise it is only suspended,
    // until Fit or one of the auto fit setters clears the flag.
    if (DisplayOptions.Has(pxdoDisableAutoFitWhenZoom))
        fAutoShrink = fAutoStretch = false;
    else
        fTempDisableAutoFit = true;
    Unsettle(true);
    {
        LockPaint();
        // Paint is unlocked at the end of this block, also when something in it throws, and so
        // before Invalidate and the final event.
        const TControlScope lock = AtEnd([this] { NPUnlockPaint(); });
        ZoomAtCenter(axis, zoom);
        // Scroll bars that come or go in the first update change the room for the second one.
        for (int i = 0; i < 2; ++i) {
            SetUpdateReason(pxurZoomed);
            Update();
        }
        UpdateSourceAndTables();
        fInteractionList.ImageZoomed(resetViewY);
    }
    Invalidate();
    DoViewChange(1);
}

void TPixolanView::ZoomAtCenter(TAxis axis, double zoom) {
    zoom = std::min(zoom, LargestZoom());
    const TDPoint zooms = ZoomsFor(axis, zoom);
    const int halfWidth = ViewAreaWidth() / 2;
    const int halfHeight = ViewAreaHeight() / 2;
    const TEdges rulers = RulerAreas();
    // The picture point in the middle of the view, worked out with the old reciprocal, so this
    // must come before StoreZoom. With a view 400 wide at position 0 and 100 percent, and no
    // rulers, margin or offset, it is 200. Going to 200 percent then gives the position 200 * 2 -
    // 200 = 200, which leaves the same point in the middle.
    const double centerX =
        std::nearbyint((rulers.Left + halfWidth + double(fViewX) + fOuterMargin - fOffX) * f100DZoomX);
    const double centerY =
        std::nearbyint((rulers.Top + halfHeight + double(fViewY) + fOuterMargin - fOffY) * f100DZoomY);
    const int x = TruncCoordinate(centerX * (zooms.X / 100) - halfWidth);
    const int y = TruncCoordinate(centerY * (zooms.Y / 100) - halfHeight);
    if (axis == TAxis::Both)
        StoreZoom(axis, zoom);
    const TPoint min = GetMinViewXY(true);
    const TPoint max = GetMaxViewXY();
    // The lower limit is applied last and wins when the range is empty. std::clamp would be
    // undefined with a minimum above the maximum.
    if (axis != TAxis::Y)
        fViewX = std::max(std::min(x, max.X), min.X);
    if (axis != TAxis::X)
        fViewY = std::max(std::min(y, max.Y), min.Y);
    StoreZoom(axis, zoom);
}

void TPixolanView::SetZoomFilter(TResampleFilter filter) {
    fZoomFilter = filter;
    fActiveZoomFilter = filter;
    Update();
}

// Zooming at a point and in steps

void TPixolanView::ZoomAt(int x, int y, double zoom, bool center) {
    DoViewChanging(0, x);
    DoViewChanging(1, y);
    const TControlScope lock = LockedPaint();
    // The picture point has to be read before the zoom changes. With center it moves to the middle
    // of the view area, otherwise it stays at the given client position.
    const double pictureX = XScr2Bmp(x) + PageOrigin().X;
    const double pictureY = YScr2Bmp(y) + PageOrigin().Y;
    if (!center)
        return ZoomAbout({pictureX + 1, pictureY + 1}, {x, y}, zoom);
    SetZoom(zoom);
    SetViewXY(TruncCoordinate(pictureX * fZoomD100X - ViewAreaWidth() / 2),
              TruncCoordinate(pictureY * fZoomD100Y - ViewAreaHeight() / 2));
}

// Solves for the view position that puts the picture point at the client point. At 200 percent,
// picture X 100 and client X 50 give 100 * 2 - 50 = 150, plus the left ruler and the margin. The
// factors are read after SetZoom, which may have limited the zoom.
void TPixolanView::ZoomAbout(TDPoint picture, TPoint client, double zoom) {
    const TControlScope lock = LockedPaint();
    SetZoom(zoom);
    SetViewXY(TruncCoordinate(picture.X * fZoomD100X - client.X + RulerAreas().Left + fOuterMargin),
              TruncCoordinate(picture.Y * fZoomD100Y - client.Y + RulerAreas().Top + fOuterMargin));
}

void TPixolanView::DoZoomIn(double& zoom) {
    const TControlScope base = InOwnersBase();
    Fire(OnZoomIn, *this, zoom);
}

void TPixolanView::DoZoomOut(double& zoom) {
    const TControlScope base = InOwnersBase();
    Fire(OnZoomOut, *this, zoom);
}

void TPixolanView::ApplyZoomStep(double zoom, int x, int y) {
    if (fMouseInteractGeneral.Has(miSmoothZoom))
        SetZoomSmooth(zoom, x, y);
    else
        ZoomAt(x, y, zoom, false);
}

void TPixolanView::ZoomIn(bool fitAndFullOnly, int x, int y) {
    const double ideal = GetIdealZoom();
    double zoom = 0;
    // With fitAndFullOnly the only stops are the fitting zoom and 100, and the fit is tested
    // first. If 40 fits, 25 goes to 40, then to 100, and then nothing happens. If 150 fits, 50
    // goes straight to 150.
    if (!fitAndFullOnly)
        zoom = GetNextZoomStep(Zoom(), true, ideal);
    else if (Zoom() < ideal)
        zoom = ideal;
    else if (Zoom() < 100)
        zoom = 100;
    else
        return;
    // A MaxZoom of 0 or less means no limit. DoZoomIn passes the limited value by reference, so a
    // handler can replace it.
    if (MaxZoom > 0)
        zoom = std::min(zoom, double(MaxZoom));
    DoZoomIn(zoom);
    if (x == -1 && y == -1)
        SetZoom(zoom);
    else if (ZoomsFor(TAxis::Both, zoom) != TDPoint(fZoomX, fZoomY))
        ApplyZoomStep(zoom, x, y);
}

void TPixolanView::ZoomOut(bool fitAndFullOnly, int x, int y) {
    const double ideal = GetIdealZoom();
    double zoom = 0;
    // The fit is tested before 100 here too. If 150 fits, 200 goes to 150 and then to 100, but if
    // 40 fits, 200 goes straight to 40.
    if (!fitAndFullOnly)
        zoom = GetNextZoomStep(Zoom(), false, ideal);
    else if (Zoom() > ideal)
        zoom = ideal;
    else if (Zoom() > 100)
        zoom = 100;
    else
        return;
    DoZoomOut(zoom);
    if (x == -1 || y == -1)
        SetZoom(zoom);
    else if (ZoomsFor(TAxis::Both, zoom) != TDPoint(fZoomX, fZoomY))
        ApplyZoomStep(zoom, x, y);
}

// To the selection

void TPixolanView::ZoomSelection(bool aspectRatio) {
    ZoomToSelection(aspectRatio, false);
    fSelectionMouse->TurnLayerBack();
}

void TPixolanView::ZoomToSelection(bool aspectRatio, bool withEvent) {
    const TRect box = SelectionBox();
    if (!fSelected || box.Left < 0 || box.Top < 0 || box.Width() < 1 || box.Height() < 1)
        return;
    const TDPoint from = CurrentLayer()->BitmapToPicture(TPoint{box.Left, box.Top});
    // The box includes its right and bottom pixels, so the far corner lies one further. The
    // corners are put in order below because the conversion from the layer may swap them.
    const TDPoint to = CurrentLayer()->BitmapToPicture(TPoint{box.Right + 1, box.Bottom + 1});
    const TDRect place = OrderDRect({from.X, from.Y, to.X, to.Y});
    const TDPoint first(place.Left, place.Top), size(place.Width(), place.Height());
    const TPoint origin = PageOrigin();
    const TControlScope lock = LockedPaint();
    Deselect();
    // A control of 800 by 600 and a selection of 200 by 100 give 400 and 600 percent, so 400 shows
    // all of it. The common zoom is divided by the shape because SetZoom multiplies by it again.
    const TDPoint zooms(Width() * 100 / size.X, Height() * 100 / size.Y), shape = PixelShape();
    double zoom = std::min(zooms.X / shape.X, zooms.Y / shape.Y);
    if (withEvent)
        DoZoomIn(zoom);
    if (aspectRatio) {
        SetZoom(zoom);
    } else {
        SetZoomX(zooms.X);
        SetZoomY(zooms.Y);
    }
    // Puts the middle of the selection in the middle of the view area, with the factors that the
    // zoom above has really led to. This also works for a side that is larger than the view, where
    // the bracket is negative.
    SetViewXY(TruncCoordinate((first.X + origin.X) * fZoomD100X) -
                  (ViewAreaWidth() - TruncCoordinate(size.X * fZoomD100X)) / 2,
              TruncCoordinate((first.Y + origin.Y) * fZoomD100Y) -
                  (ViewAreaHeight() - TruncCoordinate(size.Y * fZoomD100Y)) / 2);
}

// The zoom that fits

double TPixolanView::GetIdealZoom(double cropping) {
    // Returns 0 when there is nothing to fit, and callers such as ChangeZoom ignore a zoom of 0.
    if (SizeToFit().Width <= 0 || SizeToFit().Height <= 0)
        return 0;
    const bool horizontalBar = fScrollBars == ssHorizontal || fScrollBars == ssBoth;
    const bool verticalBar = fScrollBars == ssVertical || fScrollBars == ssBoth;
    TEdges edges =
        CalcEdges(!(fScrollBarsAlwaysVisible && horizontalBar), !(fScrollBarsAlwaysVisible && verticalBar));
    if (cropping != 0 && !fScrollBarsAlwaysVisible) {
        if (horizontalBar)
            edges.Left += ScrollBarSize(sbVertical);
        if (verticalBar)
            edges.Bottom += ScrollBarSize(sbHorizontal);
    } else if (ShownDocument() && fLayersRect.height > SizeToFit().Height && verticalBar &&
               !fScrollBarsAlwaysVisible) {
        edges.Right += ScrollBarSize(sbVertical); // the pages lie below each other and are scrolled
    }
    const double x = (Width() - edges.Left - edges.Right) / (SizeToFit().Width / 100.0);
    const double y = (Height() - edges.Top - edges.Bottom) / (SizeToFit().Height / 100.0);
    const double fitting = std::min(x, y);
    if (cropping <= 0)
        return fitting;
    // Goes from showing everything at 0 to filling the view at 1: with 50 and 80 for the two axes,
    // a cropping of 0.5 gives 65. The room kept for scroll bars above can make this smaller than
    // the plain fit, which is therefore the lower bound. The inner call ends at once, as its
    // cropping is 0.
    return std::max(GetIdealZoom(0), fitting + (std::max(x, y) - fitting) * cropping);
}

TDPoint TPixolanView::GetIdealZoomXY(bool ignoreScrollBars) {
    if (SizeToFit().Width <= 0 || SizeToFit().Height <= 0)
        return {};
    const TEdges edges = CalcEdges(true, true);
    const int width = ignoreScrollBars ? ViewAreaWidth() : Width();
    const int height = ignoreScrollBars ? ViewAreaHeight() : Height();
    // Each axis is fitted on its own, so using both values gives up the proportions of the
    // picture.
    return {(width - edges.Left - edges.Right) / (SizeToFit().Width / 100.0),
            (height - edges.Top - edges.Bottom) / (SizeToFit().Height / 100.0)};
}

double TPixolanView::GetIdealZoom(bool canStretch, bool canShrink, TPXFitMode fitMode) {
    const TEdges edges = CalcEdges(false, false);
    const int width = ViewClientSize().Width - edges.Left - edges.Right;
    const int height = ViewClientSize().Height - edges.Top - edges.Bottom;
    const int layersWidth = SizeToFit().Width;
    const int layersHeight = SizeToFit().Height;
    if (width <= 0 || height <= 0 || layersWidth <= 1 || layersHeight <= 1)
        return 100;
    // A side too long for its room counts as shrinking, and one that is shorter or just fits
    // counts as stretching. If that direction isn't allowed, the picture stays at 100.
    const auto choose = [&](int available, int needed, double fitting) {
        const bool changes = available < needed ? canShrink : canStretch;
        return changes ? fitting : 100.0;
    };
    // The side that is longer in relation to its room decides: a picture of 2000 by 1000 in 1000
    // by 800 gives 2 against 1.25, so the width does.
    const bool widthDecides =
        fitMode == pxfmWidth ||
        (fitMode == pxfmBoth && layersWidth / double(width) > layersHeight / double(height));
    if (widthDecides)
        return choose(width, layersWidth,
                      fitMode == pxfmWidth ? GetIdealZoomXY(true).X : GetIdealZoom(fFitCropping));
    return choose(height, layersHeight,
                  fitMode == pxfmHeight ? GetIdealZoomXY(true).Y : GetIdealZoom(fFitCropping));
}

// Fitting

void TPixolanView::Fit(bool stretchSmall, double cropping) {
    if (SizeToFit().Width < 2 || SizeToFit().Height < 2)
        return;
    SetScrollBarsVisible(ssBoth, false);
    const double zoom = GetIdealZoom(cropping);
    ChangeZoom(TAxis::Both, true, true, stretchSmall ? zoom : std::min(zoom, 100.0));
    // ChangeZoom may have suspended auto fit, which a fit must not do.
    fTempDisableAutoFit = false;
}

void TPixolanView::Stretch() {
    if (SizeToFit().Width < 2 || SizeToFit().Height < 2)
        return;
    SetScrollBarsVisible(ssBoth, false);
    const TDPoint zoom = GetIdealZoomXY(false), shape = PixelShape();
    {
        const TControlScope lock = LockedPaint();
        // ZoomsFor leaves out the pixel shape for a single axis, so it is multiplied in here. The
        // lock keeps the state between the two zooms off the screen.
        SetZoomX(zoom.X * shape.X);
        SetZoomY(zoom.Y * shape.Y);
    }
    SetScrollBarsVisible(ssBoth, false);
}

void TPixolanView::FitToWidth() {
    const TEdges edges = CalcEdges(false, true);
    if (SizeToFit().Width < 2 || SizeToFit().Height < 2)
        return;
    const TControlScope lock = LockedPaint();
    // The first zoom uses the whole width of the control, and its updates settle which scroll bars
    // show. The second uses the width that is left. With a control 820 wide, a bar of 20 and a
    // picture of 400, that is 205 and then 200 percent.
    ChangeZoom(TAxis::Both, false, true, (Width() - edges.Left - edges.Right) / (SizeToFit().Width / 100.0));
    ChangeZoom(TAxis::Both, true, true, ViewAreaWidth() / (SizeToFit().Width / 100.0));
}

void TPixolanView::FitToHeight() {
    const TEdges edges = CalcEdges(true, false);
    if (SizeToFit().Width < 2 || SizeToFit().Height < 2)
        return;
    const TControlScope lock = LockedPaint();
    ChangeZoom(TAxis::Both, false, true,
               (Height() - edges.Top - edges.Bottom) / (SizeToFit().Height / 100.0));
    ChangeZoom(TAxis::Both, true, true, ViewAreaHeight() / (SizeToFit().Height / 100.0));
}

void TPixolanView::SetAutoFit(bool fit) {
    if (fit != AutoFit())
        fAutoShrink = fAutoStretch = fit;
    // Cleared even if the value stays the same, so setting auto fit again resumes it after a zoom.
    fTempDisableAutoFit = false;
}

void TPixolanView::SetAutoShrink(bool shrink) {
    // The same value still counts while auto fit is suspended, since setting it again is a way to
    // resume. SetAutoStretch works alike.
    if (fAutoShrink == shrink && !fTempDisableAutoFit)
        return;
    fAutoShrink = shrink;
    fTempDisableAutoFit = false;
    if (!DisplayOptions.Has(pxdoDisableAutoFitWhenZoom))
        return;
    if (shrink)
        Update();
    else if (Zoom() < 100)
        ChangeZoom(TAxis::Both, true, true, 100);
}

void TPixolanView::SetAutoStretch(bool stretch) {
    if (fAutoStretch == stretch && !fTempDisableAutoFit)
        return;
    fAutoStretch = stretch;
    fTempDisableAutoFit = false;
    if (!DisplayOptions.Has(pxdoDisableAutoFitWhenZoom))
        return;
    if (stretch)
        Update();
    else if (Zoom() > 100)
        ChangeZoom(TAxis::Both, true, true, 100);
}

void TPixolanView::SetFitMode(TPXFitMode mode) {
    if (std::exchange(fFitMode, mode) != mode && DisplayOptions.Has(pxdoDisableAutoFitWhenZoom))
        Update();
}

void TPixolanView::SetFitCropping(double cropping) {
    // The exchange comes first in the condition, so the new cropping is stored even when the
    // option makes this return early.
    if (std::exchange(fFitCropping, cropping) == cropping || !DisplayOptions.Has(pxdoDisableAutoFitWhenZoom))
        return;
    Update();
    if (cropping != 0 && Center())
        CenterImage();
}

}
