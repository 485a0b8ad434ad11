// Making one picture of layers. Nothing here needs a view.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "layers/model/layer_merge.h"

namespace pixolan {

// The layer shows nothing but the pixels of its bitmap.
bool LooksLikeItsBitmap(const TPXLayer& layer);

// What is only shown becomes the bitmap's pixels. Each answers whether there was anything to do.
bool FixLayerSize(TPXImageLayer& layer, const TMergeSettings& settings);
bool FixLayerBorders(TPXImageLayer& layer);
bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha);

// All layers that are no masks, each with its own.
template <typename Pointer>
std::vector<TMaskedLayer> PairWithMasks(const std::vector<Pointer>& layers) {
    std::vector<TMaskedLayer> pairs;
    for (const Pointer& layer : layers)
        if (!layer->IsMask() || pairs.empty())
            pairs.push_back({layer.get()});
        else if (!pairs.back().Mask)
            pairs.back().Mask = layer.get();
    return pairs;
}

// A new layer that shows what these show, the first one at the bottom; none of them is changed.
// `firstIsBackground`: it is layer 0. `onProgress` gets percent.
std::unique_ptr<TPXImageLayer> MergedLayer(TPXLayerHost* owner, std::span<const TMaskedLayer> layers,
                                           bool firstIsBackground, const TMergeSettings& settings,
                                           const std::function<void(int)>& onProgress = {});

}
