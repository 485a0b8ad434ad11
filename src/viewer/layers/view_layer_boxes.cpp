// Boxes and grips around layers: where they are, what lies under the mouse, and how they are drawn.
#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/polyline_layer.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/layers/plain_text_editor.h"
#include "viewer/painting/dashed_lines.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// A grip's place in TGripRects is its TPXGrip value minus that of pxTopLeft. The grips on the
// box's corners and sides come before CenterGrip, and the loops below rely on this order.
constexpr size_t CenterGrip = pxRotationCenter - pxTopLeft;
constexpr size_t RotateGrip = pxRotate - pxTopLeft;
// Marks a grip that isn't offered. It has no width or height but still has a centre near the
// view's corner, so a search by distance could find it; compare with NoGrip before using a found
// rectangle.
constexpr TRect NoGrip{-1, 0, -1, 0};
// The distance from a layer's edge to its rotation grip, in grip sizes.
constexpr int RotateGripDistance = 6;

// Lines look equally wide on every screen.
TPen PenOnScreen(TPen pen, const QWidget& view) {
    // The pen is a copy, so the stored box pen keeps its unscaled width. Scaling the member itself
    // would widen it again at each painting.
    pen.SetWidth(pen.Width() * FrameThickness(view));
    return pen;
}

// The cast is unchecked. Call this only when IsRotatedImageLayer has returned true, as both
// callers do.
std::array<TPoint, 4> TurnedCorners(TPXLayer& layer) {
    return static_cast<TPXImageLayer&>(layer).RotatedClientAreaPts();
}

}

void TPixolanView::SetLayersBoxStyle(TPenStyle style, TPenMode mode, int width, TColor color) {
    fLayerBoxPen.SetStyle(style);
    fLayerBoxPen.SetMode(mode);
    fLayerBoxPen.SetWidth(width);
    fLayerBoxPen.SetColor(color);
    RenderAgain();
}

// The size counts for more than painting: the grips' hit areas, the reach of the box sides and the
// distance of the rotation grip all follow from it.
void TPixolanView::SetLayersGripStyle(const TPXGripStyle& style) {
    fLayersGripStyle = style;
    RenderAgain();
}

// Places

TPixolanView::TGripRects TPixolanView::GetLayerGripRects(int index) {
    // Painting and mouse search both take their places from here, so a grip is found where it is
    // drawn. Nothing is stored; each call measures the layer again.
    TPXLayer& layer = GetLayer(index);
    const int size = fLayersGripStyle.Size;
    // The direction from the layer to its rotation grip. An unturned layer has 0 - 90 = -90, which
    // points to the bottom side.
    const double down = layer.GetRotationForInteraction(fLayerMouse->RotatesAlternate) - 90;
    TRect box = layer.ClientAreaBox();
    // The rotation centre is a share of the box: with Left 10, width 200 and share 0.5 it lies at
    // 110. It is worked out before the text editor's box may replace the layer's, so an open
    // editor doesn't move it.
    const TPoint center{box.Left + RoundCoordinate(box.Width() * layer.RotateCenterX()),
                        box.Top + RoundCoordinate(box.Height() * layer.RotateCenterY())};
    if (index == fTextEditingLayer && LayersTextEditor() && LayersTextEditor()->isVisible()) {
        const QRect editor = LayersTextEditor()->geometry();
        // QRect's bottom right is the last point inside, while Right and Bottom of a TRect lie one
        // past it. An editor that starts at 10 and is 100 wide ends at 109 in Qt, and the added 1
        // makes this 110.
        const TPoint first = ToClient(editor.topLeft()), last = ToClient(editor.bottomRight() + QPoint(1, 1));
        box = {first.X, first.Y, last.X, last.Y};
    }
    const bool turned = layer.IsRotatedImageLayer();
    const std::array<TPoint, 8> points = turned ? GripPoints(TurnedCorners(layer)) : GripPoints(box);
    TGripRects rects;
    for (size_t i = 0; i < points.size(); ++i)
        rects[i] = GripRect(points[i], size);
    rects[CenterGrip] = GripRect(center, size);
    rects[RotateGrip] = NoGrip;
    // A path may be as flat as a line, and turning it may have this effect.
    const bool hasRoom = layer.Kind() == pxlkPolyline || (std::max(layer.Width(), box.Width()) > 9 &&
                                                          std::max(layer.Height(), box.Height()) > 9);
    // The larger of layer and box counts: 4 wide as a layer but 40 wide as a box is enough, 4 in
    // both is not. The grip then hangs 6 grip sizes from its foot, so 48 away for a size of 8.
    if (hasRoom && fLayerOptions.Has(loShowRotationGrip)) {
        const TPoint foot = turned ? points[pxBottomSide - pxTopLeft] : RectEdgePointAtAngle(box, down);
        rects[RotateGrip] = GripRect(PointAtAngle(foot, RotateGripDistance * size, down), size);
    }
    return rects;
}

// Under the mouse

TPXGrip TPixolanView::GripOfLayerAt(int layer, int x, int y) {
    const bool turns = fMouseInteractLayers.Has(mlRotateLayers),
               moves = fMouseInteractLayers.Has(mlMoveLayers);
    TGripRects rects = GetLayerGripRects(layer);
    if (!turns)
        rects[RotateGrip] = NoGrip;
    // The rotation centre can be dragged only when layers can be turned but not moved. When both
    // are on, a drag there is left to moving.
    if (!turns || moves)
        rects[CenterGrip] = NoGrip;
    // The middle between two opposite corners is the layer's middle even when it is turned.
    // INFINITY keeps the middle from ever being nearer than a grip when layers can't be moved.
    const TPoint first = CenterOf(rects[pxTopLeft - pxTopLeft]),
                 last = CenterOf(rects[pxBottomRight - pxTopLeft]);
    const double toMiddle =
        moves ? PointDistance({x, y}, CenterOf({first.X, first.Y, last.X, last.Y})) : INFINITY;
    const size_t hit = FindGripUnder({x, y}, rects, toMiddle);
    // The size of the array means that no grip was hit. Grips that were taken out above still have
    // a place, so a hit on one of them must count as none too.
    if (hit == rects.size() || rects[hit] == NoGrip)
        return pxNone;
    return TPXGrip(pxTopLeft + hit);
}

TPXGrip TPixolanView::GetCurrentLayerGripAt(int x, int y) {
    return CurrentLayer() ? GripOfLayerAt(fLayersCurrent, x, y) : pxNone;
}

TPXGrip TPixolanView::GetCurrentLayerSideAt(int x, int y) {
    if (!CurrentLayer())
        return pxNone;
    // Sides are measured as lines between the centres of the corner grips, which also fits turned
    // layers. The first side within one grip size wins: with size 8, a point 5 away from both the
    // top and the right side gives pxTopSide.
    const TGripRects rects = GetLayerGripRects(fLayersCurrent);
    const auto corner = [&](TPXGrip grip) { return CenterOf(rects[grip - pxTopLeft]); };
    constexpr std::array<TPXGrip, 3> Sides[] = {{pxTopSide, pxTopLeft, pxTopRight},
                                                {pxRightSide, pxTopRight, pxBottomRight},
                                                {pxLeftSide, pxTopLeft, pxBottomLeft},
                                                {pxBottomSide, pxBottomLeft, pxBottomRight}};
    for (const auto& [side, from, to] : Sides)
        if (PointToSegmentDistance({x, y}, corner(from), corner(to)) <= fLayersGripStyle.Size)
            return side;
    return pxNone;
}

TPixolanView::TFoundGrip TPixolanView::FindGripOfAnySelLayer(int x, int y, bool inclPointLayers) {
    // A current layer with editable points ends the search for all selected layers, not just for
    // itself, unless the caller includes such layers.
    if (!CurrentLayer() || (!inclPointLayers && CurrentLayer()->SupportsFeature(pxlfPointEditing)))
        return {};
    std::vector<int> layers = LayersOf(pxliSelected);
    // Puts the current layer first, so its grip wins where grips of several layers overlap. The
    // others keep their order.
    std::stable_partition(layers.begin(), layers.end(),
                          [this](int index) { return index == fLayersCurrent; });
    for (const int index : layers)
        if (const TPXGrip grip = LayerAt(index).Locked() ? pxNone : GripOfLayerAt(index, x, y);
            grip != pxNone)
            return {grip, index};
    return {};
}

TPixolanView::TNearestGrip TPixolanView::NearestLayerGrip(int layer, int x, int y) {
    TNearestGrip nearest;
    if (layer < 0)
        return nearest;
    // Only the grips of the box compete, not the rotation centre or the rotation grip. Of two
    // equally near grips the earlier one stays, because the comparison is strict.
    const TGripRects rects = GetLayerGripRects(layer);
    for (size_t i = 0; i < CenterGrip; ++i)
        if (const double distance = PointDistance({x, y}, CenterOf(rects[i])); distance < nearest.Distance)
            nearest = {TPXGrip(pxTopLeft + i), distance};
    return nearest;
}

// Returns where the layer shows, with its box, its grips and the marker of its group.
TRect TPixolanView::MarkedArea(int index) {
    TPXLayer& layer = LayerAt(index);
    QRect area = layer.PaintedArea().ToQt();
    // Neither the mouse mode nor a lock is asked here, so the area has room for the grips even
    // when PaintLayerGadgets leaves them out.
    if (layer.Selected() || index == fLayersCurrent)
        for (const TRect& grip : GetLayerGripRects(index))
            if (grip != NoGrip)
                area |= grip.ToQt();
    if (layer.GroupIndex() != 0)
        area |= GroupMarkerBox(layer.UpdateClientAreaBox(false)).ToQt();
    // The box line reaches past the box's edge. A pen that is 2 wide on this screen gives a margin
    // of 3 on each side.
    const int pen = PenOnScreen(fLayerBoxPen, *this).Width() + 1;
    area.adjust(-pen, -pen, pen, pen);
    return Bounds(area.x(), area.y(), area.width(), area.height());
}

// Drawing

void TPixolanView::PaintLayerGadgets(TPXBitmap& dest) {
    // Paints from the bottom layer up, and for each layer the box first, then its grips over it.
    // The mode is copied, so a handler that changes it doesn't affect this pass. After a handler
    // may have run, IsLayerIndex must confirm the index before it is used again.
    const TPXMouseInteractLayers mode = fMouseInteractLayers;
    const bool handled = !(mode * LayerHandling).IsEmpty();
    // The handlers that draw may change the stack.
    for (int i = 0; i < LayersCount(); ++i) {
        const bool selected = LayerAt(i).Selected();
        if (!LayerAt(i).VisibleBox())
            continue;
        // While points are edited, the grips of the box give way to those of the points, provided
        // that the current layer has any to edit.
        const bool hasGrips =
            selected && !LayerAt(i).Locked() &&
            !(mode.Has(mlEditLayerPoints) && CurrentLayer()->SupportsFeature(pxlfPointEditing));
        if (fLayersDrawBox || (selected && (handled || fInteractionList.NeedLayerBox(i))) ||
            (fLayerEditingMode && !handled && (selected || i == fLayersCurrent)))
            DrawLayerBox(dest.Canvas(), i);
        if (hasGrips && mode.Has(mlRotateLayers) && IsLayerIndex(i))
            DrawLayerRotateGrip(dest, i);
        if (hasGrips && mode.Has(mlResizeLayers) && IsLayerIndex(i))
            DrawLayerSizeGrips(dest, i);
        // The same condition as in GripOfLayerAt: the centre shows only in the mode in which it
        // can be dragged.
        if (selected && mode.Has(mlRotateLayers) && !mode.Has(mlMoveLayers) && IsLayerIndex(i) &&
            CurrentLayer()->SupportsFeature(pxlfMoveRotationCenter))
            DrawGripOnCanvas(dest.Canvas(), GetLayerGripRects(i)[CenterGrip], fLayersGripStyle, true);
    }
}

void TPixolanView::DrawLayerBox(TCanvas& canvas, int index) {
    if (OnDrawLayerBox) {
        // A handler replaces the whole drawing. It may change the stack, so the layer isn't
        // touched after it.
        Fire(OnDrawLayerBox, *this, canvas, index);
        return;
    }
    TPXLayer& layer = LayerAt(index);
    const TRect box = layer.ClientAreaBox();
    // Two inverting boxes in one place would cancel each other.
    if (layer.IsMask() && index > 0 && LayerAt(index - 1).Selected() &&
        LayerAt(index - 1).ClientAreaBox() == box)
        return;
    canvas.Pen() = PenOnScreen(fLayerBoxPen, *this);
    canvas.Brush().SetStyle(bsClear);
    if (layer.IsRotatedImageLayer())
        canvas.Polygon(TurnedCorners(layer));
    else
        canvas.Rectangle(box);
    // Gives the canvas a default pen and a solid brush again, so that later drawing doesn't
    // inherit the box's style.
    canvas.Pen() = {};
    canvas.Brush().SetStyle(bsSolid);
}

void TPixolanView::DrawLayerSizeGrips(TPXBitmap& dest, int layer) {
    const TGripRects rects = GetLayerGripRects(layer);
    // The loop includes the centre for the handler's sake; without a handler it is skipped here,
    // and PaintLayerGadgets draws it when needed. The handler gets the place in TGripRects, so 0
    // stands for pxTopLeft.
    for (size_t i = 0; i <= CenterGrip; ++i)
        if (OnDrawLayerGrip)
            Fire(OnDrawLayerGrip, *this, dest, layer, int(i), rects[i]);
        else if (i != CenterGrip)
            DrawGripOnCanvas(dest.Canvas(), rects[i], fLayersGripStyle, false);
}

void TPixolanView::DrawLayerRotateGrip(TPXBitmap& dest, int layer) {
    const TRect grip = GetLayerGripRects(layer)[RotateGrip];
    if (grip == NoGrip)
        return;
    if (OnDrawLayerGrip) {
        Fire(OnDrawLayerGrip, *this, dest, layer, int(RotateGrip), grip);
        return;
    }
    const TPoint from = CenterOf(grip);
    // Goes back the way GetLayerGripRects went from the foot: the same distance in the opposite
    // direction, as -270 is half a turn from -90. The line is drawn before the grip, which then
    // covers its end.
    const TPoint to =
        PointAtAngle(from, RotateGripDistance * fLayersGripStyle.Size,
                     LayerAt(layer).GetRotationForInteraction(fLayerMouse->RotatesAlternate) - 270);
    TCanvas& canvas = dest.Canvas();
    canvas.Pen() = PenOnScreen(fLayerBoxPen, *this);
    canvas.MoveTo(from.X, from.Y);
    canvas.LineTo(to.X, to.Y);
    canvas.Pen() = {};
    DrawGripOnCanvas(canvas, grip, fLayersGripStyle, true);
}

void TPixolanView::DrawLayerPoints(TCanvas& canvas, int index) {
    TPXLayer& layer = GetLayer(index);
    if (layer.Locked() || !layer.SupportsFeature(pxlfPointEditing))
        return;
    TPXCanvas smooth(canvas);
    // A polyline names the first point to be drawn; other kinds start at 0. These grips have their
    // own size, not the one in the grip style.
    const auto* polyline = dynamic_cast<const TPXPolylineLayer*>(&layer);
    for (int i = polyline ? polyline->FirstPoint() : 0; i < layer.DrawnPointCount(); ++i)
        DrawGrip(smooth, GripRect(layer.GetDrawnPoints(i), PointGripSize()), fLayersGripStyle, false);
}

void TPixolanView::DimOutsideLayer(TPXBitmap& dest, int layer) {
    const TRect box = LayerAt(layer).UpdateClientAreaBox(false);
    const TRect part = dest.Canvas().ClipRect();
    // Greys every second pixel like a chessboard, so the picture still shows between them. The
    // start makes x + y even whatever the clip is: with Left 5 and y 2, x starts at 5 + 1 = 6.
    // Parts painted at different times therefore fit together without a seam.
    for (int y = part.Top; y < part.Bottom; ++y)
        for (int x = part.Left + (part.Left + y) % 2; x < part.Right; x += 2)
            if (!PointInRectIncl(x, y, box))
                dest.Row<TRGB>(y)[x] = {97, 97, 97};
}

// Marks the layers that are in a group with the current one.
void TPixolanView::PaintGroupMarker(TPXBitmap& dest, int index) {
    constexpr auto Marker = TPXShape(118);
    TPXLayer& layer = LayerAt(index);
    const TRect box = layer.UpdateClientAreaBox(false);
    // Group 0 means no group, so it is ruled out first; otherwise all ungrouped layers would count
    // as one group.
    if (layer.GroupIndex() == 0 || layer.GroupIndex() != CurrentLayer()->GroupIndex() || box.Right < 171 ||
        box.Bottom < 171)
        return;
    TPXCanvas canvas(dest.Canvas());
    canvas.Pen().SetColor(clBlack);
    canvas.Pen().SetWidth(float(RoundCoordinate(fZoomD100X * 2)));
    canvas.Pen().SetTransparency(128);
    canvas.Brush().SetColor(clWhite);
    canvas.Brush().SetTransparency(128);
    canvas.DrawShape(GroupMarkerBox(box), Marker);
}

TRect TPixolanView::GroupMarkerBox(const TRect& layerBox) const {
    // The size follows the zoom, 24 at a factor of 1 and 12 at 0.5, but the distance of 10 from
    // the box's corner doesn't. MarkedArea uses this box too, so a change here reaches both the
    // drawing and the marked area.
    const int size = RoundCoordinate(fZoomD100X * 24);
    return Bounds(layerBox.Left + 10, layerBox.Top + 10, size, size);
}

}
