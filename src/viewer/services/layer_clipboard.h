// Whether layers can be copied or pasted.
#pragma once

namespace pixolan {

class TPixolanView;

// Whether a layer other than the background is selected. `view` may be null.
bool HasLayersToCopy(TPixolanView* view);
bool ClipboardHasLayers();

}
