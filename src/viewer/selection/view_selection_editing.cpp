// Moving the selection, and resizing it by its grips.
#include <algorithm>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/services/view_document.h"

namespace pixolan {

namespace {

// Moves a selection and resizes it by eight grips. GetGripAt finds the grip under the mouse in
// screen coordinates; ResizeSelection turns a grip and a point of the picture into a new box, if
// wanted with fixed proportions, and FitSelectionIntoBox makes or stretches the figure to fill it.
// MoveSelection does either by an offset. While polygons exist, only they are changed, and the
// mask is stale until RebuildSelectionMask runs, which MoveSelection does as its last step.
struct TDraggedCorner {
    TPXGrip Grip;
    TPoint Point;
};

// Returns the corner that gives `box` (right and bottom included) the proportions `ratio` when `grip` is
// dragged to `point`. The corner is pulled back until the coordinate that `ratio` gives lies in the picture.
TDraggedCorner CornerOfAspect(TPXGrip grip, TPoint point, const TRect& box, double ratio, TSize space) {
    // `leading` is a reference into `point`, so pulling it back also changes the corner that is
    // returned.
    const auto follow = [](int& leading, int step, auto following, auto isOutside) {
        while (isOutside(following(leading)))
            leading += step;
        return following(leading);
    };
    const auto negative = [](int value) { return value < 0; };
    auto& [x, y] = point;
    switch (grip) {
    case pxTopLeft:
    case pxLeftSide:
        // A left side acts as the top left corner, so the bottom right one stays put. With ratio
        // 2, Right 29 and Bottom 19, dragging to x = 0 gives y = 20 - 30 / 2 = 5, a box of 30 by
        // 15.
        y = follow(
            x, 1, [&](int at) { return RoundCoordinate(box.Bottom + 1 - (box.Right + 1 - at) / ratio); },
            negative);
        return {pxTopLeft, point};
    case pxTopRight:
        y = follow(
            x, -1, [&](int at) { return RoundCoordinate(box.Bottom - (at - box.Left + 1) / ratio); },
            negative);
        return {pxTopRight, point};
    case pxBottomLeft:
        y = follow(
            x, 1, [&](int at) { return RoundCoordinate(box.Top + 1 + (box.Right - at + 1) / ratio); },
            [&](int value) { return value > space.Height; });
        return {pxBottomLeft, point};
    // For the top and bottom sides the height leads and the width follows from it.
    case pxTopSide:
        x = follow(
            y, 1, [&](int at) { return RoundCoordinate(box.Right + 1 - ratio * (box.Bottom - at + 1)); },
            negative);
        return {pxTopLeft, point};
    case pxBottomSide:
        x = follow(
            y, -1, [&](int at) { return RoundCoordinate(box.Left - 1 + ratio * (at - box.Top + 1)); },
            [&](int value) { return value > space.Width; });
        return {pxBottomRight, point};
    // Nothing is pulled back for the remaining grips; KeepAspectInside deals with a corner that
    // leaves the picture. With Left and Top 10 and ratio 2, x = 39 gives y = 9 + 30 / 2 = 24.
    default:
        y = RoundCoordinate(box.Top - 1 + (x - box.Left + 1) / ratio);
        return {pxBottomRight, point};
    }
}

// When one side leaves the picture, both are shortened.
void KeepAspectInside(TRect& box, double ratio, TSize space) {
    // Only the first case that applies is handled, and only the other side is changed here; the
    // overhanging side is cut by the clamping in ResizeSelection. With ratio 2, Right 100, Bottom
    // 30 and a negative Top, Left becomes 100 - 60 = 40, and the clamped box measures 60 by 30.
    if (box.Bottom >= space.Height)
        box.Right = RoundCoordinate(box.Left + ratio * (space.Height - 1 - box.Top));
    else if (box.Top < 0)
        box.Left = RoundCoordinate(box.Right - ratio * box.Bottom);
    else if (box.Right >= space.Width)
        box.Bottom = RoundCoordinate(box.Top + (space.Width - 1 - box.Left) / ratio);
    else if (box.Left < 0)
        box.Top = RoundCoordinate(box.Bottom - box.Right / ratio);
}

// Moves the edge that `side` names to `position`. Unless `exact`, the pixel there ends up inside. The edge
// may pass the opposite one, but the two never meet.
void MoveEdge(int& first, int& last, int side, int position, bool exact, int minimum) {
    // The grip does not act along this axis, as with the width when the top side is dragged.
    if (side == 0)
        return;
    const int fixed = side > 0 ? first : last;
    int& moved = side > 0 ? last : first;
    // The end of a box is exclusive. With the fixed edge at 10, pixel 20 gives 21, while pixel 5
    // on the other side is itself the first one inside and stays 5.
    moved = position + (!exact && position >= fixed);
    if (moved == fixed)
        moved += side;
    // With a minimum the edge can no longer pass the opposite one: a left edge with the right one
    // at 30 and a minimum of 10 stops at 20.
    if (minimum > 0)
        moved = side > 0 ? std::max(moved, fixed + minimum) : std::min(moved, fixed - minimum);
}

}

TRect TPixolanView::SelectionScreenBox() {
    TRect box = fVectorizedSelection->Box();
    // The bounds of the mask include their last pixel, so 1 is added to match the exclusive edges
    // of a polygon box.
    if (fVectorizedSelection->IsEmpty() && !fSelectionMask->IsEmpty())
        box = {fSelectionMask->X1, fSelectionMask->Y1, fSelectionMask->X2 + 1, fSelectionMask->Y2 + 1};
    const TPoint first = SelectionPointToScreen({box.Left, box.Top});
    const TPoint last = SelectionPointToScreen({box.Right, box.Bottom});
    return OrderRect({first.X, first.Y, last.X, last.Y});
}

// Whether the box around the polygons has grips.
bool TPixolanView::HasBoxGrips(bool forRectangle) const {
    // For rectangles the caller decides; GetGripAt passes true.
    if (fVectorizedSelection->IsRectangle())
        return forRectangle;
    if (fVectorizedSelection->Layout == TPXVectorizedSelection::EllipseLayout)
        return fSelectionOptions.Has(pxsoCircleSizeable);
    return fSelectionOptions.Has(pxsoPolygonSizeable) && !fMouseInteractGeneral.Has(miSelectMagicWand) &&
           !fMouseInteractGeneral.Has(miSelectChromaKey);
}

// Returns pxNone unless the selection can be resized right now. A selection that is only a mask
// has no grips, and the layer must be upright because the box runs parallel to the screen.
TPXGrip TPixolanView::GetGripAt(int x, int y) {
    if (!fVisibleSelection || !fSelectionOptions.Has(pxsoSizeable) || fVectorizedSelection->IsEmpty() ||
        !HasBoxGrips(true) || !IsCurrentLayerUpright() || fSelectionMouse->IsMakingFigure() ||
        (SelectsDocumentItem() && !ShownDocument()->HasSelectedItemGrips()))
        return pxNone;
    const TRect box = SelectionScreenBox();
    const std::array<TPoint, 8> grips = GripPoints(box);
    std::array<TRect, 8> rects;
    std::ranges::transform(grips, rects.begin(),
                           [this](TPoint grip) { return GripRect(grip, fGripStyle.Size); });
    // Relies on the grip values following pxTopLeft in the order of GripPoints: four corners, then
    // four sides.
    const auto gripOf = [](size_t index) { return TPXGrip(pxTopLeft + index); };
    if (const size_t hit = FindGripUnder({x, y}, rects, PointDistance({x, y}, CenterOf(box)));
        hit < rects.size())
        return gripOf(hit);
    // Each side works as a grip along its whole length. Small selections, such as a line of text, have
    // thinner ones, so that the mouse can still move the selection.
    const int reach = std::min({3, box.Width() / 4, box.Height() / 4});
    // The pairs are indexes of corners, and pair i belongs to grip 4 + i, so their order must
    // match that of the grips. A box of 40 by 8 has a reach of 2. Below 4 in either direction the
    // reach is 0, and no side answers, as no distance is less than that.
    constexpr std::pair<size_t, size_t> SideEnds[] = {{0, 3}, {1, 2}, {0, 1}, {3, 2}};
    for (size_t i = 0; i < 4; ++i)
        if (PointToSegmentDistance({x, y}, grips[SideEnds[i].first], grips[SideEnds[i].second]) < reach)
            return gripOf(4 + i);
    return pxNone;
}

// Always starts from `figure` and not from the current polygons, so a caller can pass the same
// original for several positions.
void TPixolanView::ResizeSelection(const TPXVectorizedSelection& figure, TPXGrip grip, TPoint point,
                                   bool keepAspect, bool exact) {
    if (SelectsDocumentItem() && ShownDocument()->IsSelectedItemLocked())
        return;
    const TSize space = SelectionSpace();
    TRect box = figure.Box();
    TDraggedCorner dragged{grip, point};
    double ratio = fSelectionLockAspectRatio * fPixelHeight;
    if (keepAspect) {
        // A box without height would make the division below fail.
        if (box.IsEmpty())
            return;
        // Without a positive locked ratio the figure keeps its own: 40 by 20 gives 2.
        if (!(ratio > 0))
            ratio = double(box.Width()) / box.Height();
        // CornerOfAspect counts the right and bottom pixels as part of the box, hence the - 1.
        dragged =
            CornerOfAspect(grip, point, {box.Left, box.Top, box.Right - 1, box.Bottom - 1}, ratio, space);
    }
    // Taken from the dragged corner and not from `grip`, because keeping the proportions turns a
    // side into a corner that moves both axes.
    const TPoint sides = GripSides(dragged.Grip);
    const TSize minimum = SelectsDocumentItem()             ? TSize{10, 10}
                          : fSelectionLockAspectRatio == -2 ? TSize{SelectionAbsWidth, SelectionAbsHeight}
                                                            : TSize{};
    MoveEdge(box.Left, box.Right, sides.X, dragged.Point.X, exact, minimum.Width);
    MoveEdge(box.Top, box.Bottom, sides.Y, dragged.Point.Y, exact, minimum.Height);
    // An edge that has passed its opposite leaves the box reversed, and KeepAspectInside needs it
    // in order.
    box = OrderRect(box);
    if (keepAspect)
        KeepAspectInside(box, ratio, space);
    box = OrderRect({std::clamp(box.Left, 0, space.Width), std::clamp(box.Top, 0, space.Height),
                     std::clamp(box.Right, 0, space.Width), std::clamp(box.Bottom, 0, space.Height)});
    // A box that lies wholly outside the space is clamped to nothing; the figure then stays as it
    // was.
    if (!box.IsEmpty())
        FitSelectionIntoBox(figure, box);
    fInteractionList.SelectionChanged(true);
    Invalidate();
}

// Makes figures again, so that they stay smooth, and then fits them, as not all figures fill their box.
void TPixolanView::FitSelectionIntoBox(const TPXVectorizedSelection& figure, const TRect& box) {
    // These are the live polygons, which `anew` clears while `figure` is still being read.
    // `figure` must therefore be a separate copy, such as the one MoveSelection makes.
    TPXVectorizedSelection& polygons = *fVectorizedSelection;
    const TSize rounding = Unzoomed(SelectionRounding, SelectionRounding);
    const auto anew = [&]() -> TPXVectorizedSelection& {
        // All that is made anew gets the value of the figure's first polygon, so a resize keeps
        // its intensity.
        const int intensity = figure.Values.empty() ? fSelectionIntensity : figure.Values.front();
        polygons.Clear();
        polygons.BeginNewPolygon(intensity);
        return polygons;
    };
    if (figure.IsRectangle())
        anew().SetRectanglePoints(box);
    else if (figure.Layout == figure.RoundRectLayout && rounding.Width > 0 && rounding.Height > 0)
        anew().SetRoundRectPoints(box, rounding, SelectionSpace());
    else if (figure.Layout == figure.EllipseLayout)
        anew().SetEllipsePoints({(box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2},
                                {box.Width(), box.Height()}, SelectionSpace());
    else if (figure.Layout < figure.FirstShapeLayout || SelectionShape == pxsRectangle)
        polygons = figure;
    else
        anew().SetShapePoints(box, TPXShape(figure.Layout - figure.FirstShapeLayout), 0, 0);
    // For copied polygons this is the resizing itself. For generated figures it corrects small
    // differences: an ellipse in a box from 0 to 5 is centred on 2, as the division drops the
    // half.
    polygons.FitInto(box);
}

// Moves only the polygons, if there are any. The mask is made from them when the move has ended.
void TPixolanView::MoveSelectionBy(int dx, int dy, bool cut) {
    if ((dx == 0 && dy == 0) || (SelectsDocumentItem() && ShownDocument()->IsSelectedItemLocked()))
        return;
    cut = cut && !SelectsDocumentItem();
    // Without polygons the mask is the only description of the selection, so it has to move at
    // once.
    if (fVectorizedSelection->IsEmpty()) {
        fSelectionMask->TranslateBitmap(dx, dy, cut);
        fSelectionMask->SyncFull();
    } else {
        fVectorizedSelection->Move(dx, dy, SelectionSpace(), cut);
    }
    fInteractionList.SelectionChanged(false);
    Invalidate();
}

void TPixolanView::MoveSelection(int moveX, int moveY, bool sizing) {
    if (!fSelected || (sizing && fVectorizedSelection->IsEmpty()))
        return;
    if (sizing) {
        // ResizeSelection rewrites the polygons, so it gets a copy to read from.
        const TPXVectorizedSelection figure = *fVectorizedSelection;
        const TRect box = figure.Box();
        // When sizing, the offset counts screen pixels, so the corner goes to the screen and back.
        // When moving, it is passed on as pixels of the picture.
        const TPoint corner = SelectionPointToScreen({box.Right, box.Bottom});
        const TPoint there = CurrentLayer()->ScreenToBitmap(TPoint{corner.X + moveX, corner.Y + moveY});
        // The edge moves by at least one pixel of the picture, however large that is on the screen.
        const auto moved = [](int old, int now, int move) {
            // If a step of one screen pixel still maps to the old edge 20, the edge goes to 21. An
            // axis with no offset keeps its edge, whatever the conversion rounds to.
            return move > 0 ? std::max(now, old + 1) : move < 0 ? std::min(now, old - 1) : old;
        };
        // Exact, because the point names an edge and not a pixel to be taken in.
        ResizeSelection(figure, pxBottomRight,
                        {moved(box.Right, there.X, moveX), moved(box.Bottom, there.Y, moveY)}, false, true);
    } else {
        MoveSelectionBy(moveX, moveY, fSelectionOptions.Has(pxsoCutBorders));
    }
    RebuildSelectionMask();
}

}
