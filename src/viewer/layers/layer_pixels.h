// Writes what a layer shows into the pixels of its bitmap. Nothing here needs a view.
#pragma once

#include "layers/model/layer_merge.h"

namespace pixolan {

// Whether the layer shows nothing but the pixels of its bitmap.
bool LooksLikeItsBitmap(const TPXLayer& layer);

// Makes the layer the background of a new view, but leaves its bitmap.
void ResetBackground(TPXLayer& layer);

// These functions change the bitmap's pixels to what the layer shows, and return whether there was anything
// to do.
bool FixLayerSize(TPXImageLayer& layer, const TMergeSettings& settings);
bool FixLayerStretch(TPXImageLayer& layer); // the layer may still be shown larger or smaller
bool FixLayerBorders(TPXImageLayer& layer);
bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha);

}
