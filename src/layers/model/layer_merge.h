// One bitmap of several layers, in pixels of the picture. No layer is changed.
#pragma once

#include <optional>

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

// The result is where `dest` lies in the picture. What neither covers gets the background's colour, and is
// transparent.
TRect MergeParts(TMergePart lower, TMergePart upper, TColor background, TPXBitmap& dest);

// Raises when a picture of this area would be next to empty, and larger than anybody could want: one layer lies
// far away, or a file gives it a damaged place.
void CheckMergedArea(const TRect& all, double coveredPixels);

}
