/*
 * Copies pixels from another place in the picture. The first BeginStroke only chooses the source
 * point, and the second fixes the offset from the stroke to that point; from then on PaintDab
 * reads at this offset from where it paints. The setters can enter either state directly from
 * code. ImageChanged uses the remembered layer and size to decide whether the source still holds,
 * and Cancel clears it. A marker shows the source: MoveMarker invalidates its place, and PaintRect
 * draws it.
 */
#include "viewer/brushes/clone_tool.h"

#include <algorithm>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/brushes/dabs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Far beyond any picture, and small enough for sums.
int WithinReach(int64_t offset) {
    return int(std::clamp<int64_t>(offset, -(1 << 28), 1 << 28));
}

}

TPXCloneToolInteraction::TPXCloneToolInteraction(TPixolanView& parent)
    : TPXCursorToolInteraction(parent,
                               {pxisCloning, pxiCloneStart, pxiCloning, pxiCloneEnd, pxiCloneCanceled}) {}

// The source

static TSize SizeOf(const TPXBitmap* picture) {
    return picture ? TSize{picture->Width(), picture->Height()} : TSize();
}

void TPXCloneToolInteraction::ChooseSource(TPXCloneToolInteractionState state) {
    fCloneState = state;
    fSourceLayer = {fParent, fParent.LayersCurrent()};
    fSourceSize = SizeOf(fParent.PXBitmap());
    Refresh();
}

bool TPXCloneToolInteraction::HasItsSource() const {
    return fSourceLayer.IsCurrent() && SizeOf(fParent.PXBitmap()) == fSourceSize;
}

void TPXCloneToolInteraction::SetSourcePoint(TPoint point) {
    fCloneSourcePt = {WithinReach(point.X), WithinReach(point.Y)};
    ChooseSource(pxclSourceSelected);
}

void TPXCloneToolInteraction::SetSourceOffset(TPoint offset) {
    fCloneSourceOffset = {WithinReach(offset.X), WithinReach(offset.Y)};
    ChooseSource(pxclDestSelected);
}

void TPXCloneToolInteraction::Cancel() {
    fCloneSourcePt = fCloneSourceOffset = {};
    // The state changes before the base class is called, so a nested call would stop here.
    if (std::exchange(fCloneState, pxclUnselected) != pxclUnselected)
        TPXCursorToolInteraction::Cancel();
}

// The source stays after an undo or a filter, if its layer is still the current one and has the same size.
// Other changes of the pixels reset it.
void TPXCloneToolInteraction::ImageChanged(int changeSource) {
    TPXCursorToolInteraction::ImageChanged(changeSource);
    // The tool's own changes are left out, or painting would forget the source.
    if (!IsOwnChange(changeSource) &&
        (changeSource == pxicReplaced || changeSource == pxicPixels || !HasItsSource()))
        Cancel();
}

// Strokes

TRect TPXCloneToolInteraction::BeginStroke(TPoint point, bool userAction) {
    if (fCloneState == pxclUnselected) {
        SetSourcePoint(point);
        // Nothing is painted yet, but the non-empty rectangle lets StartCloning report a change.
        return {0, 0, 1, 1};
    }
    if (fCloneState == pxclSourceSelected) {
        // The hand may slip while it chooses the source.
        if (!userAction)
            return {};
        // A source at (100, 50) and a first stroke at (130, 40) give the offset (-30, 10), so
        // (131, 40) copies from (101, 50). Later strokes keep this offset.
        SetSourceOffset({fCloneSourcePt.X - WithinReach(point.X), fCloneSourcePt.Y - WithinReach(point.Y)});
    }
    return TPXCursorToolInteraction::BeginStroke(point, userAction);
}

TRect TPXCloneToolInteraction::ContinueStroke(TPoint point) {
    const auto [width, height] = CurrentBrushSize();
    const TRect brush =
        Bounds(WithinReach(point.X) - width / 2, WithinReach(point.Y) - height / 2, width, height);
    if (fCloneState != pxclDestSelected ||
        Intersection(brush, {0, 0, Picture().Width(), Picture().Height()}).IsEmpty())
        return {};
    return TPXCursorToolInteraction::ContinueStroke(point);
}

bool TPXCloneToolInteraction::EndCloning(bool deselectAfter) {
    const bool changed = !EndStroke().IsEmpty();
    if (deselectAfter)
        Cancel();
    return changed;
}

TRect TPXCloneToolInteraction::OverlayAreaFor(const TRect& wanted) const {
    TRect source = wanted;
    source.Offset(fCloneSourceOffset.X, fCloneSourceOffset.Y);
    // Without ClipToBounds the background is painted there, so the area is still needed.
    const bool paintsNothing = ClipToBounds && Intersection(source, fStroke->PictureRect).IsEmpty();
    return paintsNothing ? TRect() : TPXCursorToolInteraction::OverlayAreaFor(wanted);
}

void TPXCloneToolInteraction::PaintDab(const TRect& dab) {
    TRect source = dab;
    source.Offset(fCloneSourceOffset.X, fCloneSourceOffset.Y);
    const TRect inside = Intersection(source, fStroke->PictureRect);
    // If the source lies wholly outside the picture, `known` is empty for every run below, so the
    // null pointer is never used.
    const std::unique_ptr<TPXBitmap> pixels = inside.IsEmpty() ? nullptr : PictureBefore(inside);
    const TRGB background = InPicture(fParent.Background());
    const int strength = RoundCoordinate(CurrentOpacity() * 255);
    std::vector<uint8_t> alpha(static_cast<size_t>(dab.Width()));
    ForEachRunOf(
        fStroke->Overlay, dab, EffectiveBrushShape() == pxcsCircle, [&](const TStrokeOverlay::TRun run) {
            const int left = run.Start.X + fCloneSourceOffset.X, y = run.Start.Y + fCloneSourceOffset.Y;
            const TRect known = Intersection(Bounds(left, y, run.Count, 1), inside);
            // The whole run is filled first, and the known part then overwrites it. If a run of 10
            // starts at -4 in the source, its first 4 pixels keep the filling and the other 6 are
            // copied. A fully known run overwrites both buffers and needs no filling.
            if (known.Width() < run.Count) {
                std::fill_n(alpha.begin(), run.Count, ClipToBounds ? 0 : 255);
                std::fill_n(run.Colors, run.Count, background);
            }
            if (!known.IsEmpty()) {
                const int column = known.Left - inside.Left, row = known.Top - inside.Top;
                std::copy_n(pixels->Row<TRGB>(row) + column, known.Width(), run.Colors + (known.Left - left));
                std::copy_n(pixels->AlphaChannel()->Scanline(row) + column, known.Width(),
                            alpha.data() + (known.Left - left));
            }
            // An alpha of 200 at a strength of 102 gives 80. The maximum keeps overlapping dabs
            // from adding up or weakening one another.
            for (int i = 0; i < run.Count; ++i)
                run.Alpha[i] = std::max(run.Alpha[i], uint8_t(alpha[size_t(i)] * strength / 255));
        });
}

// The marker on the source

TPoint TPXCloneToolInteraction::MarkerCenter() const {
    if (fCloneState == pxclSourceSelected)
        return fParent.CurrentLayer()->BitmapToScreen(fCloneSourcePt);
    // The offset is in pixels of the bitmap, so it is added before the conversion to the screen.
    const TDPoint mouse = ToBitmap(fMouse);
    return ToScreen({mouse.X + fCloneSourceOffset.X, mouse.Y + fCloneSourceOffset.Y}).ToPoint();
}

TSize TPXCloneToolInteraction::MarkerSize() const {
    const TDPoint stretch = fParent.CurrentLayer()->Stretch();
    return {TruncCoordinate(fBrushSize.Width * stretch.X * fParent.ZoomX() / 100),
            TruncCoordinate(fBrushSize.Height * stretch.Y * fParent.ZoomY() / 100)};
}

void TPXCloneToolInteraction::MoveMarker(TPoint mouse) {
    constexpr int CrossHair = 14;
    // MarkerCenter reads fMouse, so it is set first. The old marker's rectangle is forgotten once
    // it is invalidated, and PaintRect stores the next one.
    fMouse = mouse;
    fParent.InvalidateRect(std::exchange(fCloneLastSourceRect, {}));
    if (const TPoint center = MarkerCenter(); SourceSelected() && fParent.ClientRect().Contains(center))
        fParent.InvalidateRect(Inflated(Bounds(center.X, center.Y, 0, 0),
                                        std::max({MarkerSize().Width, MarkerSize().Height, CrossHair})));
}

void TPXCloneToolInteraction::MouseMove(TShiftState, int x, int y, bool) {
    MoveMarker({x, y});
}

void TPXCloneToolInteraction::PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift,
                                           int x, int y, int pressure) {
    // The event may choose the source or the offset, on which the marker's new place depends.
    TPXCursorToolInteraction::PointerEvent(event, button, shift, x, y, pressure);
    MoveMarker({x, y});
}

void TPXCloneToolInteraction::PaintRect(const TRect&) {
    // With an offset of zero the marker would lie right under the mouse, so it isn't drawn.
    if (SourceSelected() && fParent.AutoCursors && fParent.ZoneCursor() == pxcsDefault &&
        MarkerCenter() != fMouse)
        fCloneLastSourceRect = fParent.PaintZoneCursor(fParent.Canvas(), EffectiveBrushShape(),
                                                       MarkerCenter(), MarkerSize(), true, nullptr);
}

}
