// Resizing layers by a grip. The grip follows the mouse, and the opposite one stays where it is.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "layers/model/layer_look.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/layers/layer_scaling.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Returns where the picture would show a corner of a turned layer, or the middle of a side, if the layer had
// this box. Mirroring leaves the layer's middle in its place.
TDPoint TurnedGrip(const TPXLayer& layer, const TDRect& box, TPoint sides) {
    const double width = box.Width(), height = box.Height();
    const TDPoint middle =
        RotateDPointXY({width / 2, height / 2},
                       {width * layer.RotateCenterX(), height * layer.RotateCenterY()}, layer.Rotate());
    const TDPoint grip = RotateDPointXY({sides.X * width / 2, sides.Y * height / 2}, {},
                                        layer.GetRotationForInteraction(false));
    return {box.Left + middle.X + grip.X, box.Top + middle.Y + grip.Y};
}

}

// The new size divided by the old one, and the edges that move (see GripSides).
struct TLayerMouse::TStretch {
    TDPoint Factor;
    TPoint Sides;

    // An edge that moves outwards stops at `limits`.
    TDRect Apply(TDRect box, const std::optional<TDRect>& limits) const {
        const auto stretch = [](double& first, double& last, double factor, int side, double low,
                                double high) {
            const double size = std::max((last - first) * factor, 1.0);
            if (side < 0)
                first = std::max(last - size, std::min(low, first));
            else
                last = std::min(first + size, std::max(high, last));
        };
        const TDRect room = limits.value_or(TDRect(-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL));
        stretch(box.Left, box.Right, Factor.X, Sides.X, room.Left, room.Right);
        stretch(box.Top, box.Bottom, Factor.Y, Sides.Y, room.Top, room.Bottom);
        return box;
    }

    // Returns the box that keeps the grip opposite the held one where it is drawn. A turned picture turns
    // about a centre that moves as the picture grows.
    TDRect ApplyTurned(const TDRect& box, const TPXLayer& layer) const {
        const TPoint opposite{-Sides.X, -Sides.Y};
        const double width = std::max(box.Width() * Factor.X, 1.0),
                     height = std::max(box.Height() * Factor.Y, 1.0);
        const TDPoint before = TurnedGrip(layer, box, opposite),
                      after = TurnedGrip(layer, {box.Left, box.Top, box.Left + width, box.Top + height},
                                         opposite);
        const double left = box.Left + before.X - after.X, top = box.Top + before.Y - after.Y;
        return {left, top, left + width, top + height};
    }
};

namespace {

// Returns the picture's pixels per unit of the layer's size, which may be stored in screen pixels.
TDPoint SizeUnit(const TPXLayer& layer, const TPixolanView& view) {
    return layer.ScaleLocking().Has(pxslSize) ? TDPoint(100 / view.ZoomX(), 100 / view.ZoomY())
                                              : TDPoint(1, 1);
}

TDRect BoxOf(const TPXLayer& layer, const TPixolanView& view) {
    const TDPoint unit = SizeUnit(layer, view);
    return {layer.PosXD(), layer.PosYD(), layer.PosXD() + std::max(layer.WidthD(), 1.0) * unit.X,
            layer.PosYD() + std::max(layer.HeightD(), 1.0) * unit.Y};
}

// Returns the visible box of a layer that is resized with others.
TDRect SeenBox(const TPXLayer& layer, const TPixolanView& view) {
    return layer.Kind() == pxlkImage && layer.Rotate() != 0 ? TDRect(CoveredRect(layer)) : BoxOf(layer, view);
}

// Returns the sides (see GripSides) of a grip that has turned with its picture.
TPoint SidesAt(TDPoint grip, const TDRect& seen) {
    const double x = (2 * grip.X - seen.Left - seen.Right) / seen.Width(),
                 y = (2 * grip.Y - seen.Top - seen.Bottom) / seen.Height(),
                 most = std::max(std::abs(x), std::abs(y));
    return {RoundCoordinate(x / most), RoundCoordinate(y / most)};
}

// Returns where `box` lies when `from` is stretched to `to`.
TDRect Carried(const TDRect& box, const TDRect& from, const TDRect& to) {
    const auto x = [&](double at) { return to.Left + (at - from.Left) * to.Width() / from.Width(); };
    const auto y = [&](double at) { return to.Top + (at - from.Top) * to.Height() / from.Height(); };
    return {x(box.Left), y(box.Top), x(box.Right), y(box.Bottom)};
}

}

bool TLayerMouse::KeepsAspect(const TPXLayer& layer, bool modifier) const {
    const bool corner = fLayerResizing <= pxBottomLeft;
    if (layer.Kind() == pxlkLine)
        return false;
    if (layer.AspectRatioLocked() && corner)
        return true;
    switch (fView.LayersResizeAspectRatio) {
    case pxarDisabled:
        return false;
    case pxarALTKey:
        return modifier;
    case pxarAlways:
        return true;
    case pxarAlwaysOnCornerGrip:
        return modifier || corner;
    case pxarLayerDefaultOnCornerGrip:
        return modifier || (corner && layer.PreferredAspectRatio() != 0);
    }
    return false;
}

std::shared_ptr<TPXLayer> TLayerMouse::BeforeResizing(TPXLayer& layer) {
    std::shared_ptr<TPXLayer>& before = fBeforeResizing[layer.Guid()];
    if (!before)
        before = CopyToScaleFrom(layer);
    return before;
}

TDPoint TLayerMouse::HeldGrip(const TPXLayer& placed) const {
    const TPXLayer& layer = *fView.CurrentLayer();
    const TPoint sides = GripSides(fLayerResizing);
    const TDRect box = BoxOf(placed, fView);
    if (layer.IsRotatedImageLayer())
        return TurnedGrip(layer, box, sides);
    return {sides.X < 0 ? box.Left : box.Right, sides.Y < 0 ? box.Top : box.Bottom};
}

// In a group, the part between the grip and the group's opposite side is stretched. This keeps the grip under
// the mouse, whichever layer it belongs to.
TLayerMouse::TStretch TLayerMouse::StretchOf(const TPXLayer& placed, TPoint point, bool keepAspect,
                                             const std::optional<TDRect>& group) const {
    const TPXLayer& layer = *fView.CurrentLayer();
    // The distance is measured from the grip's current place, so the grip returns to the mouse after a limit
    // has held it.
    const TDPoint grip = HeldGrip(placed);
    const bool turned = layer.IsRotatedImageLayer() && !group;
    TDRect box = group ? SeenBox(placed, fView) : BoxOf(placed, fView);
    TPoint sides = group && layer.IsRotatedImageLayer() ? SidesAt(grip, box) : GripSides(fLayerResizing);
    if (group)
        box = {sides.X > 0 ? group->Left : box.Left, sides.Y > 0 ? group->Top : box.Top,
               sides.X < 0 ? group->Right : box.Right, sides.Y < 0 ? group->Bottom : box.Bottom};
    const double aspect = group ? box.Height() / box.Width() : fLayersResizingAR;
    const bool corner = sides.X != 0 && sides.Y != 0;

    TDPoint move(fView.XScr2Bmp(point.X) - grip.X, fView.YScr2Bmp(point.Y) - grip.Y);
    // The grip keeps its distance to the mouse, so the layer gets its old size when the mouse comes back.
    // Only a corner that snaps goes to the mouse itself.
    if (!Wants(loSnapToPos) || !corner || layer.IsRotatedImageLayer() || layer.Kind() == pxlkLine)
        move.Offset(-fFromHeld.X, -fFromHeld.Y);
    if (turned)
        move = RotateDPointXY(move, {}, -layer.GetRotationForInteraction(false));
    double width = box.Width() + sides.X * move.X, height = box.Height() + sides.Y * move.Y;
    if (sides.X != 0)
        width = std::max<double>(width, layer.GetBoxMarginX());
    if (sides.Y != 0)
        height = std::max<double>(height, layer.GetBoxMarginY());

    if (keepAspect) {
        if (turned && corner)
            width = (width + height / aspect) / 2;
        else if (sides.X == 0)
            width = height / aspect;
        height = width * aspect;
        // To keep the aspect ratio, a grip at one side also moves an edge beside it.
        sides = {sides.X != 0 ? sides.X : sides.Y, sides.Y != 0 ? sides.Y : 1};
    }
    return {{width / box.Width(), height / box.Height()}, sides};
}

void TLayerMouse::ResizeLayersByGrip(TPoint point, bool modifier) {
    const std::vector<int> selected = fView.LayersOf(pxliSelected);
    const bool keepAspect = KeepsAspect(*fView.CurrentLayer(), modifier);
    std::optional<TDRect> group;
    if (Wants(loScaleMultipleLayersAsGroup) && selected.size() > 1) {
        group = {HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
        for (const int index : selected) {
            const TDRect box = SeenBox(*BeforeResizing(fView.GetLayer(index)), fView);
            group = {std::min(group->Left, box.Left), std::min(group->Top, box.Top),
                     std::max(group->Right, box.Right), std::max(group->Bottom, box.Bottom)};
        }
    }
    TPXLayer& current = *fView.CurrentLayer();
    const TStretch stretch = StretchOf(group ? *BeforeResizing(current) : current, point, keepAspect, group);
    const std::optional<TDRect> limits = Limits();
    fView.ChangeUnlockedLayers(true, [&](int index, TPXLayer& layer) {
        const std::shared_ptr<TPXLayer> before = group ? BeforeResizing(layer) : nullptr;
        const TDRect old = BoxOf(before ? *before : layer, fView);
        const TDRect box = group                         ? Carried(old, *group, stretch.Apply(*group, limits))
                           : layer.IsRotatedImageLayer() ? stretch.ApplyTurned(old, layer)
                                                         : stretch.Apply(old, limits);
        const TDPoint unit = SizeUnit(layer, fView);
        TPXLayer* resized = fView.SetLayerBounds(index, pxlResizing, box.Left, box.Top, box.Width() / unit.X,
                                                 box.Height() / unit.Y, before.get());
        if (resized && !keepAspect)
            resized->SetOriginalAspectRatio(double(resized->OriginalWidth()) /
                                            std::max(resized->OriginalHeight(), 1));
    });
    if (!keepAspect)
        fLayersResizingAR = double(fView.CurrentLayer()->Height()) / fView.CurrentLayer()->Width();
}

}
