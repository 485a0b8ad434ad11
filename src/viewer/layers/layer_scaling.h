// Layers that get larger or smaller as a whole: with the picture that they lie on, or in a group.
#pragma once

#include <memory>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXLayer;

// Its size, its distance from the point `about`, and all else that it measures in pixels of the picture:
// lines, fonts and effects, which keep their proportions. A picture is shown larger or smaller, and keeps its
// pixels. With `isRounded`, the factors differ only because a picture has whole pixels: measured angles keep
// their figures.
void ScaleLayer(TPXLayer& layer, double across, double down, TDPoint about, bool isRounded = false);

// A layer as it is now, without its pixels.
std::shared_ptr<TPXLayer> CopyToScaleFrom(TPXLayer& layer);
// To this place and size from those of such a copy. Nothing creeps, however often that is done.
void ScaleLayer(TPXLayer& layer, TPXLayer& before, const TDRect& box);

}
