// While layers are dragged, only the parts of the window that they leave and reach are painted again.
#include <algorithm>

#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// During a drag only the dragged layers are drawn fast: the others keep their rendering.
bool TPixolanView::DrawsInHaste() {
    return LayersFastDrawingActive() && (LayersFastDrawing == pxfFast || !IsLayerTransforming());
}

bool TPixolanView::DrawsInHaste(int index) {
    const bool isReshaped = IsLayerTransforming() && InteractionState() != pxisMovingLayer &&
                            (LayerAt(index).Selected() || index == fLayersCurrent);
    return DrawsInHaste() || (isReshaped && LayersFastDrawingActive());
}

TShownLayers TPixolanView::ShownLayers() {
    TShownLayers shown;
    for (int i = 0; i < LayersCount(); ++i) {
        const TPXLayer& layer = LayerAt(i);
        shown.Layers.push_back(
            {layer.Guid(), layer.Changes(), layer.SoftShadow, layer.InnerGlow, MarkedArea(i).ToQt()});
    }
    const TSize client = ClientSize();
    shown.Place = {fZoomX,
                   fZoomY,
                   double(fOffX),
                   double(fOffY),
                   double(fViewX),
                   double(fViewY),
                   double(fRW),
                   double(fRH),
                   double(fScX),
                   double(fScY),
                   double(client.Width),
                   double(client.Height),
                   double(fLayersCurrent),
                   double(fActiveZoomFilter)};
    return shown;
}

// A handler may draw anywhere, and a magnifier shows pixels from elsewhere: then all must be painted.
bool TPixolanView::PaintsInParts() {
    return !ShownDocument() && !OnBeforeDrawLayer && !OnDrawLayer && !OnDrawLayerGrip && !OnDrawBackBuffer &&
           std::ranges::none_of(fLayers, [](const std::shared_ptr<TPXLayer>& layer) {
               const auto* image = dynamic_cast<const TPXImageLayer*>(layer.get());
               return image && image->Visible() && image->Magnify.Enabled;
           });
}

// Whether changed pixels of the current picture show nowhere but in their own place.
bool TPixolanView::PaintsPixelsInPlace() {
    const TPXLayer& layer = *CurrentLayer();
    return PaintsInParts() && ShowsPlainBitmap(layer) && !layer.IsMask() &&
           fBackgroundStyle != pxbsBlurredImage && !fPXBitmap->EnabledEffectsChain();
}

void TPixolanView::InvalidateChangedLayers() {
    fUpdateBackBuffer = true;
    const TShownLayers before = std::exchange(fShownLayers, ShownLayers());
    const auto& [layers, place] = fShownLayers;
    const bool isSameStack = std::ranges::equal(before.Layers, layers, {}, &TShownLayers::TLayer::Guid,
                                                &TShownLayers::TLayer::Guid);
    if (!isSameStack || before.Place != place || DrawsInHaste() != fIsPaintedInHaste || !PaintsInParts()) {
        fFullUpdateRequest = true;
        Invalidate();
        return;
    }
    for (size_t i = 0; i < layers.size(); ++i)
        if (layers[i] != before.Layers[i])
            for (const QRect& area : {before.Layers[i].Area, layers[i].Area})
                InvalidateRect(Bounds(area.x(), area.y(), area.width(), area.height()));
}

}
