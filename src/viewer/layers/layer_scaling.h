// Layers that get larger or smaller as a whole: with the picture that they lie on, or in a group.
#pragma once

#include <memory>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXLayer;

// Scales the layer's size, its distance from the point `about`, and its lines, fonts and effects, which keep
// their proportions. A picture keeps its pixels, and is only shown larger or smaller. With `isRounded`, the
// factors differ only because a picture has whole pixels, so measured angles keep their values.
void ScaleLayer(TPXLayer& layer, double across, double down, TDPoint about, bool isRounded = false);

// Copies a layer as it is now, without its pixels.
std::shared_ptr<TPXLayer> CopyToScaleFrom(TPXLayer& layer);
// Scales the layer to this place and size, starting from such a copy. So rounding errors don't add up,
// however often this is done.
void ScaleLayer(TPXLayer& layer, TPXLayer& before, const TDRect& box);

}
