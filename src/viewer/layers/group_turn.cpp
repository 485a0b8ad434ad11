#include "viewer/layers/group_turn.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "layers/kinds/point_runs.h"
#include "layers/kinds/text_layer.h"
#include "processing/component/processed_view.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Returns the middle of a box around the layer's figure that is turned by this angle.
static TDPoint MiddleOfFigure(TPXLayer& layer, double angle) {
    const TFigurePaths figure = PathsOf(layer.Outline());
    const QTransform upright = QTransform().rotate(angle);
    const QRectF box = upright.map(figure.Closed).boundingRect() | upright.map(figure.Open).boundingRect();
    return RotateDPointXY({box.center().x(), box.center().y()}, {}, angle);
}

// Returns the middle of the layer's visible part after the layer was turned to this angle and its box
// adapted.
static TDPoint MiddleAt(TPXLayer& layer, double angle) {
    if (HasPoints(layer))
        return MiddleOfFigure(layer, angle);
    const TDPoint middle = MiddleOfBox(layer);
    if (layer.Kind() == pxlkShape)
        return DAdd(middle, DSub(MiddleOfFigure(layer, angle), MiddleOfFigure(layer, 0)));
    const TDPoint pivot{layer.PosXD() + layer.WidthD() * layer.RotateCenterX(),
                        layer.PosYD() + layer.HeightD() * layer.RotateCenterY()};
    return layer.Kind() == pxlkImage ? RotateDPointXY(middle, pivot, layer.Rotate()) : middle;
}

// Returns the distance from the middle of the layer's box to the middle of its words when it is upright.
static TDPoint WayToWords(TPXLayer& layer) {
    if (layer.Kind() != pxlkText || static_cast<TPXTextLayer&>(layer).AutoSize())
        return {};
    TPXTextLayer upright(nullptr);
    upright.Assign(layer);
    upright.SetRotate(0);
    return DSub(MiddleOfCaption(upright), MiddleOfBox(upright));
}

// A mask belongs to the layer below it.
static int UnitOf(const TPXLayer& layer) {
    const int index = std::max(layer.LayerIndex() - layer.IsMask(), 0);
    const int group = layer.Owner()->GetLayer(index).GroupIndex();
    return group != 0 ? group : -index;
}

TGroupTurn::TGroupTurn(TPixolanView& view, bool selectedOnly) {
    std::vector<TPXLayer*> layers;
    for (int i = 0; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        if (!layer.Locked() && (!selectedOnly || layer.Selected()))
            layers.push_back(&layer);
    }
    // Layers with points come last, as files store where the points lie, and not the angle by which they were
    // turned.
    std::ranges::stable_partition(layers, [](const TPXLayer* layer) { return !HasPoints(*layer); });
    struct TGroup {
        double Angle; // of its first layer
        TPXDPointArray Upright;
    };
    std::map<int, TGroup> groups;
    for (TPXLayer* layer : layers) {
        const double angle = layer->GetRotationForInteraction(false);
        TGroup& group = groups.try_emplace(UnitOf(*layer), angle).first->second;
        const TDPoint middle =
            DAdd(MiddleAt(*layer, HasPoints(*layer) ? group.Angle : angle), WayToWords(*layer));
        group.Upright.push_back(RotateDPointXY(middle, {}, -group.Angle));
    }
    for (const auto& [index, group] : groups)
        if (group.Upright.size() > 1)
            fMiddles[index] = RotateDPointXY(MiddleOf(GetDPointsBounds(group.Upright)), {}, group.Angle);
}

std::optional<TDPoint> TGroupTurn::MiddleFor(const TPXLayer& layer) const {
    const auto middle = fMiddles.find(UnitOf(layer));
    return middle == fMiddles.end() ? std::nullopt : std::optional(middle->second);
}

void TGroupTurn::Turn(TPXLayer& layer, double degrees, const std::function<void()>& turn) const {
    const std::optional<TDPoint> middle = MiddleFor(layer);
    if (!middle || !std::isfinite(degrees))
        return turn();
    if (HasPoints(layer)) {
        const TDPoint pixel = DSub(*middle, {PixelMiddle, PixelMiddle});
        return TurnPoints(layer, [=](TDPoint p) { return RotateDPointXY(p, pixel, degrees); },
                          {.Angle = degrees});
    }
    const TDPoint words = WayToWords(layer);
    const TDPoint goal = RotateDPointXY(DAdd(MiddleAt(layer, -degrees), words), *middle, degrees);
    turn();
    const TDPoint now = DAdd(MiddleAt(layer, 0), words);
    layer.MoveTo(WithoutDust(layer.PosXD() + goal.X - now.X), WithoutDust(layer.PosYD() + goal.Y - now.Y));
}

}
