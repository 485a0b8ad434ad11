// Showing the selection: marching ants, grips and grid on the window, filling and marking in the back buffer.
#include <algorithm>

#include <QElapsedTimer>

#include "bitmap/mask/mask.h"
#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/painting/dashed_lines.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/mapped_mask.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

namespace {

// Lower bound for the interval that DrawSelectionOutline derives from its own drawing time. A
// positive delay given to SetDelayTimer isn't held to it.
constexpr int ShortestTick = 210; // milliseconds

// Masks can only be drawn upright. For other layers, this function returns the mask as the window shows it.
// One more pixel on each side keeps a selection that goes on outside from getting an outline at the window's
// edge.
std::unique_ptr<TPXMask> SeenInWindow(const TPXMask& mask, const TPXLayer& layer, const TPXRectangle& place) {
    auto seen = std::make_unique<TPXMask>();
    seen->AllocateBits(place.width, place.height, mask.BitsPerPixel());
    const auto toPixels = [&](int x, int y) {
        return layer.ExactScreenToBitmap({double(place.x + x), double(place.y + y)});
    };
    // Three window pixels are enough to get the whole mapping: the steps to the right and down
    // give its four factors, and the first point its offset. For an unturned layer shown at twice
    // its size, a step to the right is {0.5, 0} and one down {0, 0.5}.
    const TDPoint first = toPixels(0, 0), right = toPixels(1, 0), below = toPixels(0, 1);
    MapMask(mask,
            {right.X - first.X, right.Y - first.Y, below.X - first.X, below.Y - first.Y, first.X, first.Y},
            *seen);
    seen->SyncRect();
    return seen;
}

// The mask to draw, and its place in the window.
struct TShownMask {
    // An upright layer borrows the given mask with the given rectangles. For another layer, the
    // mask is mapped to window pixels first, and both rectangles are replaced to match that copy.
    TShownMask(TPXMask& mask, TPixolanView& view, const TPXDrawingInfo& upright)
        : Place(upright.Dst()), Part(upright.Src()), fMask(&mask) {
        if (view.IsCurrentLayerUpright())
            return;
        const TSize client = view.ClientSize();
        // A client area of 800 x 600 gives {-1, -1, 802, 602}. The mapped mask has exactly this
        // size, so Part begins at 0, 0 and the mask is drawn without scaling.
        Place = {-1, -1, client.Width + 2, client.Height + 2};
        Part = {0, 0, Place.width, Place.height};
        fSeen = SeenInWindow(mask, *view.CurrentLayer(), Place);
        fMask = fSeen.get();
    }
    TPXMask* operator->() const { return fMask; }

    TPXRectangle Place;
    TPXRectangle Part;

private:
    // Points either to the caller's mask, which must then outlive this object, or to the copy that
    // fSeen owns.
    TPXMask* fMask;
    std::unique_ptr<TPXMask> fSeen;
};

}

// Settings

void TPixolanView::SetVisibleSelection(bool visible) {
    fVisibleSelection = visible;
    SetUpdateReason(pxurSelectionChanged);
    Update();
}

void TPixolanView::SetSelColor1(TColor color) {
    fSelColor1 = color;
    Invalidate();
}

void TPixolanView::SetSelColor2(TColor color) {
    fSelColor2 = color;
    Invalidate();
}

void TPixolanView::SetSelectionGripStyle(const TPXGripStyle& style) {
    fGripStyle = style;
    Invalidate();
}

void TPixolanView::SetSelectionMarkOuterStyle(int alpha, TColor color, bool liveUpdate) {
    fMarkOuterAlpha = alpha;
    fMarkOuterColor = color;
    fMarkOuterLive = liveUpdate;
}

// A positive value is the interval in milliseconds. A negative one is the share of time, in
// percent, that drawing the outline may take, and DrawSelectionOutline works out the interval from
// it. Zero leaves the interval as it is.
void TPixolanView::SetDelayTimer(int value) {
    fDelayTimer = value;
    if (value > 0)
        fSelectionTimer.SetInterval(value);
}

// On the window

bool TPixolanView::IsSelectionAnimated() const {
    return fSelected && fVisibleSelection && fSelectionOptions.Has(pxsoAnimated) && isVisible();
}

// Needs a current layer, which both callers check first.
TPXDrawingInfo TPixolanView::SelectionMaskOnScreen() {
    TPXLayer& layer = *CurrentLayer();
    // A layer that fills the view's layers at its original size and position is drawn with the
    // view's own target and source rectangles. In other cases the whole mask is stretched to the
    // layer's box.
    if (!ShownDocument() && layer.LayerRect() == RectangleToRect(fLayersRect) && layer.PosX() == 0 &&
        layer.PosY() == 0 && layer.IsOriginalSize())
        return {fOffX, fOffY, fRW, fRH, fScX, fScY, fScW, fScH};
    const TRect box = CurrentLayerBox();
    return {box.Left,
            box.Top,
            box.Width(),
            box.Height(),
            0,
            0,
            fSelectionMask->Width(),
            fSelectionMask->Height()};
}

void TPixolanView::DrawSelectionOutline() {
    if (!fSelected || !fVisibleSelection || !isVisible() || fLockPaint > 0 || !CurrentLayer())
        return;
    if (IsSelectionAnimated())
        fSelectionTimer.SetEnabled(true);
    const TControlScope unclip =
        AtEnd([this, state = Canvas().SaveState()] { Canvas().RestoreState(state); });
    // The clip is narrowed rather than replaced, so that the grips which MarchOutline has excluded
    // stay excluded.
    Canvas().IntersectClip(AreaInsideRulers());
    // Polygons are drawn while they are being edited, or if there is no mask. Otherwise the mask
    // is what counts.
    const bool byPolygons =
        !fVectorizedSelection->IsEmpty() && (fSelectionMask->IsEmpty() || IsEditingSelection());
    // Holds back only the outline of the mask. Polygons are drawn without waiting.
    const bool waits = DelayDisplaySelection && fSelStable > 0 && !IsEditingSelection();
    // Partial polygons don't describe the whole selection, so the mask's outline is drawn as well.
    if ((!byPolygons || fPolygonsArePartial) && !fSelectionMask->IsEmpty() && !waits) {
        QElapsedTimer time;
        time.start();
        const TShownMask mask(*fSelectionMask, *this, SelectionMaskOnScreen());
        Canvas().Pen() = {};
        Canvas().Pen().SetWidth(FrameThickness(*this));
        mask->DrawOutline(Canvas(), mask.Place, mask.Part, fAniSelCounter, fSelColor1, fSelColor2);
        Canvas().Pen() = {};
        // With a delay of -20, an outline that took 60 ms gets an interval of 60 * 100 / 20 = 300
        // ms. One that took 30 ms would get 150 ms and is raised to ShortestTick.
        if (fDelayTimer < 0)
            fSelectionTimer.SetInterval(
                std::max(ShortestTick, int(time.elapsed() * 100 / -int64_t(fDelayTimer))));
    }
    if (byPolygons)
        DrawSelectionPolygons();
    if (!fVectorizedSelection->IsEmpty() && IsCurrentLayerUpright())
        DrawSelectionGrips();
}

// Draws the outline over its last phase. The grips are left out: their smooth edges would get harder each
// time.
void TPixolanView::MarchOutline() {
    const TControlScope unclip =
        AtEnd([this, state = Canvas().SaveState()] { Canvas().RestoreState(state); });
    QRegion beside = ClientRect().ToQt();
    // The extra pixel on each side keeps the dashes away from the smooth edges of the grips too.
    for (const TRect& grip : SelectionGripRects())
        beside -= grip.ToQt().adjusted(-1, -1, 1, 1);
    Canvas().SetClip(beside);
    DrawSelectionOutline();
}

void TPixolanView::DrawSelectionPolygons() {
    // The pattern of dashes repeats after 8 steps of the counter.
    TDashedLines lines(ClientRect(), fAniSelCounter % 8, FrameThickness(*this));
    const TRect box = SelectionScreenBox();
    std::vector<std::vector<TPoint>> outlines;
    if (fVectorizedSelection->IsRectangle()) {
        // The box excludes its right column and bottom row, but the outline has to run on pixels
        // inside it. The first four grip points are the corners, and the loop below joins them in
        // their order.
        const auto corners = GripPoints(TRect{box.Left, box.Top, box.Right - 1, box.Bottom - 1});
        outlines.emplace_back(corners.begin(), corners.begin() + 4);
        if (const TPXInteractionState state = fSelectionMouse->State();
            state == pxisSelectingRect || state == pxisMovingSelection)
            DrawSelectionGrid(box.Left, box.Top, box.Right, box.Bottom);
    } else {
        for (const std::span<const TDPoint> polygon : fVectorizedSelection->Polygons()) {
            outlines.emplace_back();
            for (const TDPoint& point : polygon)
                outlines.back().push_back(
                    SelectionPointToScreen({RoundCoordinate(point.X), RoundCoordinate(point.Y)}));
        }
    }
    for (const std::vector<TPoint>& outline : outlines) {
        for (size_t i = 1; i < outline.size(); ++i)
            lines.Add(outline[i - 1], outline[i]);
        // The polygon being made is the last one and stays open. Those before it are closed.
        if (!fSelectionMouse->IsMakingPolygon() || &outline != &outlines.back())
            lines.Add(outline.back(), outline.front());
    }
    if (fSelectionOptions.Has(pxsoShowCenter) && !box.IsEmpty()) {
        constexpr int Arm = 11;
        const int x = box.Left + box.Width() / 2, y = box.Top + box.Height() / 2;
        lines.Add({x - Arm, y}, {x + Arm, y});
        lines.Add({x, y - Arm}, {x, y + Arm});
    }
    // All lines are collected before they are drawn, the cross in the center included.
    lines.Draw(Canvas(), fSelColor1, fSelColor2);

    // Two outlines of four points get the numbers 0 to 3 and 5 to 8, since the marker between them
    // takes number 4.
    int vertex = 0;
    for (const std::vector<TPoint>& outline : outlines) {
        for (const TPoint point : outline)
            Fire(OnDrawPolygon, *this, 0, vertex++, Canvas(), point.X, point.Y);
        ++vertex; // the marker counts as a point
    }
}

void TPixolanView::DrawSelectionGrips() {
    // While the selection is being edited, grips are shown only for resizing, where the user holds
    // one of them.
    if (IsEditingSelection() && fSelectionMouse->State() != pxisResizingSelection)
        return;
    const TRect box = SelectionScreenBox();
    DrawSelectionGrid(box.Left, box.Top, box.Right, box.Bottom);
    TPXCanvas canvas(Canvas());
    for (const TRect& grip : SelectionGripRects())
        DrawGrip(canvas, grip, fGripStyle, false);
}

// Drawing and MarchOutline both take the grips from here, so the area left out always matches the
// grips drawn.
std::vector<TRect> TPixolanView::SelectionGripRects() {
    if (!fSelectionOptions.Has(pxsoSizeable) || fVectorizedSelection->IsEmpty() || !IsCurrentLayerUpright())
        return {};
    const bool sides = HasBoxGrips(ExtendedGrips);
    const bool corners = fVectorizedSelection->IsRectangle() ||
                         (sides && ExtendedGrips && SelectionType() != TPXVectorizedSelection::EllipseLayout);
    std::vector<TRect> rects;
    const std::array<TPoint, 8> grips = GripPoints(SelectionScreenBox());
    // Points 0 to 3 are corners and 4 to 7 are sides. An ellipse with side grips gets 4 to 7, and
    // a rectangle without them 0 to 3. With neither, the range is empty.
    for (size_t i = corners ? 0 : 4; i < (sides ? 8u : 4u); ++i)
        rects.push_back(GripRect(grips[i], fGripStyle.Size));
    return rects;
}

void TPixolanView::DrawSelectionGrid(int x1, int y1, int x2, int y2) {
    TCanvas& canvas = Canvas();
    canvas.Pen() = {};
    canvas.Pen().SetColor(PXGlobalSettings().SelectionGridColor());
    for (int k = 1; k < SelectionGridHeight; ++k) {
        // Each line is computed from the whole height, so rounding errors don't add up: a height
        // of 100 in 3 parts gives offsets 33 and 66. The product is taken in 64 bits, as it may
        // not fit in an int.
        const int y = y1 + int(int64_t(y2 - y1) * k / SelectionGridHeight);
        canvas.MoveTo(x1, y);
        canvas.LineTo(x2, y);
    }
    for (int k = 1; k < SelectionGridWidth; ++k) {
        const int x = x1 + int(int64_t(x2 - x1) * k / SelectionGridWidth);
        canvas.MoveTo(x, y1);
        canvas.LineTo(x, y2);
    }
}

// Draws the line from a polygon's last corner to the mouse.
void TPixolanView::DrawRubberBand() {
    if (!fSelectionMouse->IsAddingCorners() || fVectorizedSelection->IsEmpty() ||
        fVectorizedSelection->EndsWithMarker())
        return;
    const TPoint last = SelectionPointToScreen(GetPolySel(PolySelCount() - 1));
    TCanvas& canvas = Canvas();
    canvas.Pen() = {};
    // This mode inverts the pixels below, so drawing the same line again removes it. For that,
    // fPred and the last corner must be the same both times.
    canvas.Pen().SetMode(pmNot);
    canvas.MoveTo(fPred.X, fPred.Y);
    canvas.LineTo(last.X, last.Y);
    canvas.Pen() = {};
}

// In the back buffer

void TPixolanView::PaintSelectionMarks(TPXBitmap& dest) {
    if (!fVisibleSelection || !fSelected || fSelectionMask->IsEmpty() || !CurrentLayer())
        return;
    // Uses the same mapping as the outline, so that the filling and the marching ants agree on the
    // selection's edge.
    const TShownMask mask(*fSelectionMask, *this, SelectionMaskOnScreen());
    if (fSelectionOptions.Has(pxsoFilled))
        mask->InvertCanvas(dest.Canvas(), mask.Place, mask.Part);
    if (fSelectionOptions.Has(pxsoMarkOuter))
        mask->DrawOuter(dest.VclBitmap(), mask.Place, mask.Part, fMarkOuterAlpha, fMarkOuterColor);
}

}
