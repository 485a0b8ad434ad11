// What the clipboard commands ask about layers.
#pragma once

namespace pixolan {

class TPixolanView;

// Whether a layer other than the background is selected. nullptr has none.
bool HasLayersToCopy(TPixolanView* view);
bool ClipboardHasLayers();

}
