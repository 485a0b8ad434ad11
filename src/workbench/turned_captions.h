#pragma once

#include "viewer/view_types.h"

namespace pixolan {

class TPXTextLayer;

// Captions turn as they stand: around the middle of what is seen, and with the same lines. To be called after
// every event.
void KeepLines(TPXTextLayer& caption, TPXLayerEvent event);
// From now on the box of an upright caption is as large as its words, until the user makes it another. Its
// lines end where they did.
void FollowWords(TPXTextLayer& caption);
bool FollowsWords(const TPXTextLayer& caption);

}
