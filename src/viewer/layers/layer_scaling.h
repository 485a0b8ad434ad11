// Layers that get larger or smaller with the picture that they lie on.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXLayer;

// Its size, its distance from the point `about`, and all else that it measures in pixels of the picture:
// lines, fonts and effects, which keep their proportions. A picture is shown larger or smaller, and keeps its
// pixels.
void ScaleLayer(TPXLayer& layer, double across, double down, TDPoint about);

}
