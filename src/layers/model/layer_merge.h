// One bitmap of several layers, in pixels of the picture. No layer is changed.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"

namespace pixolan {

struct TMaskedLayer {
    TPXLayer* Layer;
    TPXLayer* Mask = nullptr;
};

struct TMergeSettings {
    TColor Background = clWhite;
    TResampleFilter Filter = rfLanczos3;
    TPXAntialiasMode RotationFilter = pxrFast;
    bool Cropped = false; // to the background layer
    TRect Room = {};      // is covered by the result as well, when that has the background
};

// What is laid over something else, or under it.
struct TMergePart {
    TPlacedBitmap Look;
    int Transparency = 255;
    double Opacity = 1;
    TPXRenderOperation Operation = pxlNormal;
};
// Of a cropped layer, only what lies on `background` takes part.
TMergePart MergePartOf(const TMaskedLayer& layer, const TMergeSettings& settings, bool castsShadow,
                       const std::optional<TRect>& background);

// The result is where `dest` lies in the picture: it covers both, and `document`. What neither covers gets
// the background's colour, and is transparent.
TRect MergeParts(TMergePart lower, TMergePart upper, TColor background, TPXBitmap& dest,
                 const TRect& document = {});

// All layers that are no masks, each with its own.
template <typename Pointer>
std::vector<TMaskedLayer> PairWithMasks(const std::vector<Pointer>& layers) {
    std::vector<TMaskedLayer> pairs;
    for (const Pointer& layer : layers)
        if (!layer->IsMask() || pairs.empty())
            pairs.push_back({&*layer});
        else if (!pairs.back().Mask)
            pairs.back().Mask = &*layer;
    return pairs;
}

// What the file says of the background picture is said of the merged one now, whose corner lies there.
void TakeWhatIsSaidOf(TPXLayer& lowest, TPoint corner, TPXBitmap& merged);

// A new layer that shows what these show, the first one at the bottom; none of them is changed.
// `firstIsBackground`: it is layer 0. `onProgress` gets percent.
std::unique_ptr<TPXImageLayer> MergedLayer(TPXLayerHost* owner, std::span<const TMaskedLayer> layers,
                                           bool firstIsBackground, const TMergeSettings& settings,
                                           const std::function<void(int)>& onProgress = {});

// What can be seen of `area` through the mask, in px8g. Null for a mask without a picture, which hides
// nothing.
std::unique_ptr<TPXBitmap> MaskOver(const TRect& area, TPXLayer& mask);

// The layers can't be one picture: it would be next to empty, and larger than anybody could want. One lies
// far away, or is a figure whose size is all that there is of it.
class ELayersTooLarge : public EPXException {
public:
    ELayersTooLarge();
};
// Raises it for a picture of this area. `storedPixels` is what there is to fill it with: a figure has none.
void CheckMergedArea(const TRect& all, double storedPixels);
double StoredPixels(const TPXLayer& layer);

}
