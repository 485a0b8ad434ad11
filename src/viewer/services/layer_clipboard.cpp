// TPixolanProc: copying, cutting and pasting layers.
#include "viewer/services/layer_clipboard.h"

#include "foundation/desktop/clipboard_files.h"
#include "platform/not_built.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// The layers stream of the selected layers.
static constexpr QLatin1String LayerFormat("application/x-pixolan-layers");

bool HasLayersToCopy(TPixolanView* view) {
    return view && view->LayersCount() > 1;
}

bool ClipboardHasLayers() {
    return HasClipboardFormat(LayerFormat);
}

bool TPixolanProc::CopyOrCutLayers(TClipboardAction) {
    if (!HasLayersToCopy(dynamic_cast<TPixolanView*>(AttachedPixolan())))
        return false;
    NotBuilt("TPixolanProc::CopyOrCutLayers");
}

int TPixolanProc::PasteLayersFromClipboard() {
    NotBuilt("TPixolanProc::PasteLayersFromClipboard");
}

}
