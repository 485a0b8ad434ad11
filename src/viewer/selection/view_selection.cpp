// Selecting by shapes and polygons, and the settings of the selection.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/services/view_document.h"

namespace pixolan {

namespace {

// Moves the span to between 0 and `size` without changing its length.
void ShiftInside(int& first, int& last, int size) {
    // Pulls the span back from the far border first, but never past 0. With a size of 100, 90 to
    // 120 becomes 70 to 100, and -5 to 15 becomes 0 to 20. A span longer than the size starts at 0
    // and still sticks out at the far end, so callers have to clamp it.
    const int shift = std::max(std::min(0, size - last), -first);
    first += shift;
    last += shift;
}

}

// Coordinates

TSize TPixolanView::SelectionSpace() {
    // The lowest layer of a document is selected by page, not by its bitmap, and the two sizes can
    // differ.
    if (const TPXViewDocument* document = ShownDocument(); document && fLayersCurrent == 0)
        return {document->PageRect().Width(), document->PageRect().Height()};
    return {PXBitmap_Width(), PXBitmap_Height()};
}

// Waits for the picture and adapts the mask to it. Returns whether the current layer has pixels to select by.
bool TPixolanView::PrepareSelecting() {
    WaitForImageReady();
    // These two tools choose pixels by their colour, so changes pending in the document have to
    // reach the bitmap first. The mask is fitted only after that, when the size of the bitmap is
    // settled.
    const bool byContent =
        fMouseInteractGeneral.Has(miSelectMagicWand) || fMouseInteractGeneral.Has(miSelectChromaKey);
    if (TPXViewDocument* document = ShownDocument(); document && byContent && document->NeedSync())
        document->SyncToBitmap();
    FollowBitmapSize();
    return fPXBitmapValid;
}

TPoint TPixolanView::ToSelectionPoint(int givenX, int givenY) {
    if (SelectionBase == pxsbBitmap)
        return {givenX, givenY};
    return CurrentLayer()->ScreenToBitmap(TPoint{givenX, givenY});
}

// Gives the pixel under a point, while ToSelectionPoint gives a position between pixels for the
// corners of polygons.
TPoint TPixolanView::ToSelectedPixel(int givenX, int givenY) {
    if (SelectionBase == pxsbBitmap)
        return {givenX, givenY};
    return CurrentLayer()->PixelAt({givenX, givenY});
}

TPoint TPixolanView::SelectionPointToScreen(TPoint point) {
    return CurrentLayer()->BitmapToScreen(point);
}

// Converts the radii of an ellipse on the screen to those of its box in the layer's pixels.
TSize TPixolanView::Unzoomed(int width, int height) {
    // Keeps a value such as 49.9999999, which stands for 50, from being cut to 49.
    constexpr double Rounding = 1e-6;
    const auto place = [this](double x, double y) { return CurrentLayer()->ExactScreenToBitmap({x, y}); };
    // The distances from the mapped origin remove the layer's offset and leave zoom and rotation.
    // Each side of the box combines both axes: at a zoom of 1 and a rotation of 45 degrees, radii
    // of 30 and 40 both become 35, the root of 450 + 800 cut to a whole number.
    const TDPoint from = place(0, 0), across = place(width, 0), down = place(0, height);
    return {TruncCoordinate(std::hypot(across.X - from.X, down.X - from.X) + Rounding),
            TruncCoordinate(std::hypot(across.Y - from.Y, down.Y - from.Y) + Rounding)};
}

// The right column and the bottom row belong to the box.
TRect TPixolanView::SelectionBox() {
    // While the selection is edited, the mask lags behind the polygons. A navigator draws no
    // polygons into its mask, so there they count as long as the mask is empty.
    const bool polygonsLead = IsEditingSelection() || (fIsNavigator && fSelectionMask->IsEmpty());
    if (!polygonsLead || fVectorizedSelection->IsEmpty())
        return fSelectionMask->Box();
    const TRect box = fVectorizedSelection->Box();
    // The sides of polygons lie between pixels: one that reaches from 0 to 10 covers the pixels 0
    // to 9.
    return {box.Left, box.Top, box.Right - 1, box.Bottom - 1};
}

int TPixolanView::SelX1() {
    return SelectionBox().Left;
}

int TPixolanView::SelY1() {
    return SelectionBox().Top;
}

int TPixolanView::SelX2() {
    return SelectionBox().Right;
}

int TPixolanView::SelY2() {
    return SelectionBox().Bottom;
}

TPXRectangle TPixolanView::SelectedRect() {
    if (!fPXBitmapValid)
        return {};
    // With nothing selected the whole area counts as selected. Below, 1 is added because
    // SelectionBox includes its last column and row.
    if (!fSelected)
        return {0, 0, SelectionSpace().Width, SelectionSpace().Height};
    const TRect box = SelectionBox();
    return {box.Left, box.Top, box.Width() + 1, box.Height() + 1};
}

void TPixolanView::SetSelectedRect(const TPXRectangle& clientRect) {
    // The rectangle is in client coordinates whatever SelectionBase says. The scope puts the old
    // base back on leaving, also after an exception.
    const TControlScope base = Temporarily(SelectionBase, pxsbClientArea);
    Select(RectangleToRect(clientRect));
}

bool TPixolanView::IsPointInsideSelection(int x, int y) {
    const TPoint point = ToSelectedPixel(x, y);
    return fSelectionMask->IsPointInside(point.X, point.Y);
}

// Polygons

void TPixolanView::StartSelectionPolygon(TPXSelOp op) {
    if (op == pxspReplace) {
        fVectorizedSelection->Clear();
        if (!fSelectionMask->IsEmpty())
            fSelectionMask->Empty();
    }
    // Noted when the first polygon begins: if the mask already holds something, the polygons will
    // describe only a part of the selection. RebuildSelectionMask then must not empty the mask,
    // and EndSelect drops the polygons after drawing them.
    if (fVectorizedSelection->IsEmpty())
        fPolygonsArePartial = !fSelectionMask->IsEmpty();
    // Subtracting is done by drawing a polygon of intensity 0 over the others.
    fVectorizedSelection->BeginNewPolygon(op == pxspSubtract ? 0 : fSelectionIntensity);
}

void TPixolanView::AddSelPointEx(TPoint point) {
    // Points given in bitmap coordinates may lie outside the selection space, where AddPt alone
    // limits them.
    const TSize space = SelectionSpace();
    if (SelectionBase == pxsbClientArea)
        point = {std::clamp(point.X, 0, space.Width), std::clamp(point.Y, 0, space.Height)};
    fVectorizedSelection->AddPt(point.X, point.Y);
    fSelected = true;
}

void TPixolanView::AddSelPoint(int x, int y) {
    PrepareSelecting();
    // The first point needs an open polygon, so that its intensity is recorded.
    if (fVectorizedSelection->IsEmpty())
        AddSelBreak();
    AddSelPointEx(ToSelectionPoint(x, y));
    RenderAgain();
}

void TPixolanView::AddSelCurve(int endX, int endY, double radiusMult, int pointCount) {
    std::optional<TArc> arc;
    // The arc starts at the last point of the open polygon. Without one, or with a radius below 1,
    // the call fails before any point is added.
    if (!fVectorizedSelection->IsEmpty() && !fVectorizedSelection->EndsWithMarker())
        arc = CalcArcThroughDPoints(fVectorizedSelection->DPoints().back(), ToSelectionPoint(endX, endY),
                                    radiusMult);
    if (!arc || arc->Radius < 1)
        throw EPXException(QStringLiteral("Cannot generate selection curve"));
    const auto onCircle = [&](TDPoint center, double angle) {
        return DPointOnEllipse(center, arc->Radius, arc->Radius, angle);
    };
    // The centre lies one radius from the last point, opposite to the start angle. It is fixed
    // before the loop, as each added point becomes the new last one.
    const TDPoint center = onCircle(fVectorizedSelection->DPoints().back(), arc->StartAngle - 180);
    // Starts at 1 because the start of the arc is already in the list. A sweep of 90 with three
    // points goes on at 30, 60 and 90 degrees from the start.
    for (int k = 1; k <= pointCount; ++k) {
        const TDPoint point = onCircle(center, arc->StartAngle + k * arc->SweepAngle / pointCount);
        AddSelPointEx({RoundCoordinate(point.X), RoundCoordinate(point.Y)});
    }
    RenderAgain();
}

void TPixolanView::DelLastSelPoint() {
    fVectorizedSelection->RemoveLastPoint();
    RenderAgain();
}

void TPixolanView::AddSelBreak() {
    StartSelectionPolygon(pxspAdd);
}

void TPixolanView::CloseOpenPolygon() {
    if (fSelectionMouse->IsAddingCorners())
        fSelectionMouse->ClosePolygon();
}

void TPixolanView::BeginSelect() {
    // Calls may follow one another, but painting is locked only once, and the first EndSelect
    // unlocks it.
    if (!std::exchange(fInsideSelection, true))
        LockPaint();
}

void TPixolanView::EndSelect() {
    // Unlocks painting on every way out, including the exception below. Without a BeginSelect
    // before it, nothing is unlocked.
    const TControlScope shown = AtEnd([this] {
        if (std::exchange(fInsideSelection, false))
            UnlockPaint();
    });
    // A navigator keeps its polygons and leaves the mask alone, which is why other methods ask for
    // fIsNavigator before they rely on the mask.
    if (!fIsNavigator) {
        try {
            fVectorizedSelection->RasterizeTo(*fSelectionMask);
        } catch (const std::bad_alloc&) { // polygons alone would be shown, but select nothing
            Deselect();
            throw;
        }
        // Polygons of intensity 0 take pixels away, which can leave the mask's box too large. It
        // is computed again before the mask is asked whether anything is left.
        const std::vector<int>& values = fVectorizedSelection->Values;
        if (std::find(values.begin(), values.end(), 0) != values.end())
            fSelectionMask->SyncRect();
        fSelected = !fSelectionMask->IsEmpty();
        // Partial polygons have now been merged into the mask and can't stand for the whole
        // selection, so they go. The mask alone holds it from here on.
        if (std::exchange(fPolygonsArePartial, false) || !fSelected)
            fVectorizedSelection->Clear();
    }
    if (fSelectionOptions.Has(pxsoMarkOuter) || fSelectionOptions.Has(pxsoFilled))
        RenderAgain();
    Invalidate();
}

// Must be called when the polygons have changed.
void TPixolanView::RebuildSelectionMask() {
    // Whole polygons are drawn into an empty mask, or their former places would stay selected.
    // Partial ones have to be drawn over what is there.
    if (!fPolygonsArePartial && !fVectorizedSelection->IsEmpty())
        fSelectionMask->Empty();
    EndSelect();
}

// Shapes

bool TPixolanView::BuildSelectionShape(const TRect& given, const TSelectionShape& shape, TPXSelOp op) {
    // A box without width or height is refused before anything changes, so even pxspReplace keeps
    // the old selection.
    if (given.Left == given.Right || given.Top == given.Bottom)
        return false;
    PrepareSelecting();
    const TSize space = SelectionSpace();
    // Keeps the points so close that differences between two of them fit into an int.
    const auto near = [](TPoint point) {
        constexpr int Far = 1 << 29;
        return TPoint{std::clamp(point.X, -Far, Far), std::clamp(point.Y, -Far, Far)};
    };
    const TPoint from = near(ToSelectionPoint(given.Left, given.Top));
    TPoint to = near(ToSelectionPoint(given.Right, given.Bottom));
    // The height follows from the width, but keeps its direction.
    const int wayX = to.X < from.X ? -1 : 1, wayY = to.Y < from.Y ? -1 : 1;
    // The ratio is width to height. With a ratio of 2, a drag from (10, 10) to (110, 30) gets a
    // height of 100 / 2 and ends at Y = 60. If the space is only 40 high, the width follows from
    // the rows up to the last one, and X becomes 10 + 2 * 29 = 68.
    if (const double ratio = fSelectionLockAspectRatio * fPixelHeight; ratio > 0) {
        to.Y = RoundCoordinate(from.Y + wayY * std::nearbyint(std::abs(double(to.X) - from.X) / ratio));
        if (to.Y >= space.Height || to.Y < 0)
            to.X =
                RoundCoordinate(from.X + wayX * ratio * std::abs((to.Y < 0 ? 0 : space.Height - 1) - from.Y));
    } else if (shape.Square && fSelectionLockAspectRatio == -1) {
        // A ratio of -1 asks for equal sides. The division by fPixelHeight allows for pixels that
        // aren't square.
        to.Y = RoundCoordinate(from.Y + wayY * std::abs(double(to.X) - from.X) / fPixelHeight);
    }
    // The values derived from the ratio can be far larger than the given ones, so they are limited
    // again.
    to = near(to);
    TRect box = OrderRect({from.X, from.Y, to.X, to.Y});
    // Shifting has to come before clamping, which would otherwise cut the box at the border
    // instead of keeping its size. It also needs the corners in order.
    if (shape.KeepInside) {
        ShiftInside(box.Left, box.Right, space.Width);
        ShiftInside(box.Top, box.Bottom, space.Height);
    }
    box = {std::clamp(box.Left, 0, space.Width), std::clamp(box.Top, 0, space.Height),
           std::clamp(box.Right, 0, space.Width), std::clamp(box.Bottom, 0, space.Height)};

    StartSelectionPolygon(op);
    // A modifier sends even a rectangle through the general shapes. Only plain rectangles can have
    // rounded corners or be stored as four points.
    if (shape.Shape != pxsRectangle || shape.Modifier != 0)
        fVectorizedSelection->SetShapePoints(box, shape.Shape, shape.Angle, shape.Modifier);
    else if (shape.Rounding.Width > 0 && shape.Rounding.Height > 0)
        fVectorizedSelection->SetRoundRectPoints(box, shape.Rounding, space);
    else
        fVectorizedSelection->SetRectanglePoints(box);
    fSelected = true;
    Invalidate();
    return true;
}

void TPixolanView::SelectShapeEx(const TRect& given, const TSelectionShape& shape, TPXSelOp op) {
    // A refused box neither redraws the view nor reports a change.
    if (!BuildSelectionShape(given, shape, op))
        return;
    EndSelect();
    if (!fIsNavigator)
        RenderAgain();
    fInteractionList.SelectionChanged(true);
}

void TPixolanView::Select(int x1, int y1, int x2, int y2, TPXSelOp op) {
    SelectShapeEx({x1, y1, x2, y2}, {}, op);
}

void TPixolanView::Select(const TRect& rect, TPXSelOp op) {
    Select(rect.Left, rect.Top, rect.Right, rect.Bottom, op);
}

void TPixolanView::SelectRoundRect(const TRect& rect, int roundWidth, int roundHeight, TPXSelOp op) {
    SelectShapeEx(rect, {.Rounding = Unzoomed(roundWidth, roundHeight)}, op);
}

void TPixolanView::SelectShape(const TRect& rect, TPXShape shape, int angle, int modifier, TPXSelOp op) {
    SelectShapeEx(rect, {.Shape = shape, .Angle = angle, .Modifier = modifier}, op);
}

void TPixolanView::SelectEllipse(int centerX, int centerY, int width, int height, TPXSelOp op) {
    PrepareSelecting();
    // Only sizes given on the screen need converting. The result is a width and a height, which
    // SetEllipsePoints halves to get the radii.
    const TSize size = SelectionBase == pxsbClientArea ? Unzoomed(width, height) : TSize{width, height};
    if (size.Width <= 0 || size.Height <= 0)
        return;
    StartSelectionPolygon(op);
    // One point for every four pixels of the circumference.
    const int radius = std::min({size.Width, size.Height, 1 << 20}) / 2;
    // A size of 200 by 100 has a smaller radius of 50, so 314 / 4 gives 78 points. Fewer than
    // three would enclose no area.
    const int pointCount = std::max(3, int(radius * 2 * std::numbers::pi) / 4);
    fVectorizedSelection->SetEllipsePoints(ToSelectionPoint(centerX, centerY), size, SelectionSpace(),
                                           pointCount);
    EndSelect();
    RenderAgain();
    fInteractionList.SelectionChanged(true);
}

// The whole selection

void TPixolanView::Deselect() {
    // Polygons, mask, flags and the state of the mouse are reset together, because each of them
    // can hold a part of the selection.
    fSelected = false;
    fPolygonsArePartial = false;
    fVectorizedSelection->Clear();
    fSelectionMask->Empty();
    fSelectionMask->SetFull(false);
    fSelectionMouse->Forget();
    RestoreCursor();
    SetUpdateReason(pxurSelectionChanged);
    Update();
}

void TPixolanView::InvertSelection() {
    PrepareSelecting();
    // The inverse of a full mask is empty, so this ends in Deselect. An empty mask, in turn,
    // becomes a selection of everything.
    if (fSelectionMask->SyncFull()) {
        Deselect();
        return;
    }
    fSelectionMask->Negative(fSelectionIntensity);
    fSelectionMask->SyncRect();
    SelectCustom();
}

// Keeps the selection's place on the picture when another layer has become the current one.
void TPixolanView::SelectionFollowsLayer(TPoint oldLayerPosition) {
    const TSize space = SelectionSpace();
    TPXMask& mask = *fSelectionMask;
    // The mask first grows to the larger of both sizes, so that nothing is cut off before it has
    // been moved, and is trimmed to the new layer afterwards. If the old layer stood at 100 and
    // the new one stands at 130, the mask moves by -30: column 50 of the old layer is column 20 of
    // the new one.
    mask.Resize(std::max(mask.Width(), space.Width), std::max(mask.Height(), space.Height));
    mask.TranslateBitmap(oldLayerPosition.X - CurrentLayer()->PosX(),
                         oldLayerPosition.Y - CurrentLayer()->PosY(), true);
    mask.Resize(space.Width, space.Height);
    mask.SyncFull();
    mask.SyncRect();
    fBitmapSize = space;
    SelectCustom();
}

// Settings

void TPixolanView::SetSelectionMaskDepth(int depth) {
    if ((depth != 1 && depth != 8) || depth == fSelectionMaskDepth)
        return;
    // The mask has to change first, since SetSelectionIntensity looks at its depth. Going to 8
    // bits, that call sets the selected pixels to 255.
    fSelectionMask->SetBitsPerPixel(depth);
    fSelectionMaskDepth = depth;
    SetSelectionIntensity(depth == 1 ? 1 : 255);
}

void TPixolanView::SetSelectionIntensity(int intensity) {
    fSelectionIntensity = intensity;
    // Polygons of intensity 0 stay as they are, because they deselect.
    for (int& value : fVectorizedSelection->Values)
        if (value != 0)
            value = intensity;
    TPXMask& mask = *fSelectionMask;
    if (!fSelected || mask.IsEmpty() || mask.BitsPerPixel() != 8)
        return;
    // All selected pixels get the same value, also those at smooth edges that were selected only
    // in part. Unselected pixels inside the box stay at 0.
    for (int y = mask.Y1; y <= mask.Y2; ++y)
        for (uint8_t& value : std::span(mask.GetScanline(y) + mask.X1, size_t(mask.X2 - mask.X1 + 1)))
            if (value != 0)
                value = uint8_t(std::clamp(intensity, 0, 255));
    mask.SyncFull();
}

void TPixolanView::SetSelectionOptions(TPXSelectionOptions options) {
    options.Exclude(pxsoAllowMoveByKeyboard);
    fSelectionOptions = options;
    SetUpdateReason(pxurSelectionChanged);
    Update();
}

void TPixolanView::SetSelectionLockAspectRatio(double ratio) {
    if (std::exchange(fSelectionLockAspectRatio, ratio) == ratio)
        return;
    // A locked ratio switches resizing on and an unlocked one switches it off. SetSelectionOptions
    // also updates the view.
    const TPXSelectionOptions sizeable{pxsoSizeable};
    SetSelectionOptions(ratio != 0 ? fSelectionOptions + sizeable : fSelectionOptions - sizeable);
}

double TPixolanView::SelectionAspectRatio() const {
    // The two ratios are reciprocal: a lock of 2, twice as wide as high, is reported as 0.5. In
    // both, 0 stands for no lock, which also avoids dividing by zero.
    return fSelectionLockAspectRatio == 0 ? 0 : 1 / fSelectionLockAspectRatio;
}

void TPixolanView::SetSelectionAspectRatio(double ratio) {
    SetSelectionLockAspectRatio(ratio == 0 ? 0 : 1 / ratio);
}

}
