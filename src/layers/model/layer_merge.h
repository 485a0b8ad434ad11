// Merges layers into one bitmap, in pixels of the picture. No layer is changed.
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
    TRect Room = {};      // also covered by the result, if that contains the background
    TDocumentColors Colors = {};
    double Scale = 1; // pixels of the result for each pixel of the picture
    // The box of the thumbnail for which the layers are merged. The result then has fewer pixels than the
    // picture. Empty for the picture itself.
    TSize Thumbnail = {};
};

// The upper or the lower side of a merge.
struct TMergePart {
    TPlacedBitmap Look;
    int Transparency = 255;
    double Opacity = 1;
    TPXRenderOperation Operation = pxlNormal;
    double Scale = 1; // pixels of the look for each pixel of the picture
};
// Returns the layer with `scale` pixels for each pixel of the picture, and its place among them. Leaves out
// what a cropped layer has outside `background`.
TMergePart MergePartOf(const TMaskedLayer& layer, const TMergeSettings& settings, bool castsShadow,
                       const std::optional<TRect>& background, double scale = 1);

// Returns the place of `dest` in the picture. It covers both parts and `document`; pixels outside the parts
// get the colour `background` and are transparent.
TRect MergeParts(TMergePart lower, TMergePart upper, TColor background, TPXBitmap& dest,
                 const TRect& document = {});

// Returns all layers that aren't masks, each with its mask.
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

// Transfers the file's information about the background picture to the merged one: its turns and its colour
// profile. `covered` is the place of the merged picture.
void TakeWhatIsSaidOf(TPXLayer& lowest, const TRect& covered, TPXBitmap& merged);

// Returns a new layer that looks like all of `layers`, of which the first is the lowest. `firstIsBackground`:
// the first one is layer 0. `onProgress` gets percent.
std::unique_ptr<TPXImageLayer> MergedLayer(TPXLayerHost* owner, std::span<const TMaskedLayer> layers,
                                           bool firstIsBackground, const TMergeSettings& settings,
                                           const std::function<void(int)>& onProgress = {});

// Returns what the mask shows of `area`, in px8g. Null for a mask without a picture, which hides nothing.
std::unique_ptr<TPXBitmap> MaskOver(const TRect& area, TPXLayer& mask);

// Raised if the merged picture would be huge and almost empty, as a layer lies far away or is a figure of
// enormous size.
class ELayersTooLarge : public EPXException {
public:
    ELayersTooLarge();
};
// Raises ELayersTooLarge if `all` is huge and the layers have few pixels to fill it. `storedPixels` counts
// those of their bitmaps; figures have none.
void CheckMergedArea(const TRect& all, double storedPixels);
double StoredPixels(const TPXLayer& layer);

}
