#pragma once

#include "viewer/view_types.h"

namespace pixolan {

class TPXTextLayer;

// Lets captions keep their lines when they are rotated, and rotates them about the middle of their text. To
// be called after every event.
void KeepLines(TPXTextLayer& caption, TPXLayerEvent event);

}
