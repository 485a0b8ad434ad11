// Whether a layer is what the pixels of its bitmap say, and how it becomes that. Nothing here needs a view.
#pragma once

#include "layers/model/layer_merge.h"

namespace pixolan {

// The layer shows nothing but the pixels of its bitmap.
bool LooksLikeItsBitmap(const TPXLayer& layer);

// The background of a new view, but for its bitmap.
void ResetBackground(TPXLayer& layer);

// What is only shown becomes the bitmap's pixels. Each answers whether there was anything to do.
bool FixLayerSize(TPXImageLayer& layer, const TMergeSettings& settings);
bool FixLayerStretch(TPXImageLayer& layer); // it may still be resized evenly
bool FixLayerBorders(TPXImageLayer& layer);
bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha);

}
