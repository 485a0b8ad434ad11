#pragma once

#include "viewer/view_types.h"

namespace pixolan {

class TPXTextLayer;

// Captions turn as they stand: around the middle of what is seen, and with the same lines. To be called after
// every event.
void KeepLines(TPXTextLayer& caption, TPXLayerEvent event);

}
