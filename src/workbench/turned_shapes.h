#pragma once

#include "viewer/view_types.h"

namespace pixolan {

class TPXShapeLayer;

// Shapes keep their size when they are turned. To be called after every event.
void KeepSize(TPXShapeLayer& shape, TPXLayerEvent event);

}
