#include "viewer/layers/automatic_fixes.h"

#include <algorithm>

#include "foundation/pxwords.h"
#include "layers/model/layer_look.h"
#include "processing/component/undo.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

bool IsClear(const TPXBitmap& alpha, const TRect& area) {
    for (int y = area.Top; y < area.Bottom; ++y) {
        const uint8_t* row = alpha.Scanline(y);
        if (std::any_of(row + area.Left, row + area.Right, [](uint8_t level) { return level != 0; }))
            return false;
    }
    return true;
}

// Of a layer that was turned. Around a picture, such an edge is a part of it, and so it is within a drawn
// frame.
bool HasSpareBorder(TPXLayer& layer) {
    const bool isTurned = layer.Kind() == pxlkImage && layer.Rotate() != 0 && !IsBackground(layer) &&
                          layer.ScaledBorderWidth(1) < 1;
    const TPXBitmap* alpha = isTurned ? layer.Bitmap()->AlphaChannelOpt() : nullptr;
    const int width = alpha ? alpha->Width() : 0, height = alpha ? alpha->Height() : 0;
    if (width == 0 || IsClear(*alpha, {0, 0, width, height}))
        return false;
    return IsClear(*alpha, {0, 0, width, 1}) || IsClear(*alpha, {0, height - 1, width, height}) ||
           IsClear(*alpha, {0, 0, 1, height}) || IsClear(*alpha, {width - 1, 0, width, height});
}

bool HasRotation(TPXLayer& layer) {
    return (layer.Kind() == pxlkImage || layer.Kind() == pxlkPolyline) && layer.Rotate() != 0;
}

bool SaveStepFor(TPixolanView& view, bool (*needsFixing)(TPXLayer&), TMsgLanguageWords caption,
                 TPXOperation operation) {
    for (int i = 0; i < view.LayersCount(); ++i)
        if (needsFixing(view.GetLayer(i))) {
            view.SaveLayersUndo(loAutoUndoChangesByUser, caption, pxuObjectsAndLayers, operation);
            return true;
        }
    return false;
}

}

void FixRotationsByItself(TPixolanView& view) {
    if (SaveStepFor(view, HasRotation, PXMsg_RotateLayers, pxopRotateLayers))
        view.LayersFixRotations(pxliAll);
}

void FixBordersByItself(TPixolanView& view) {
    if (!SaveStepFor(view, HasSpareBorder, PXMsg_ResizeLayers, pxopResizeLayers))
        return;
    for (int i = 1; i < view.LayersCount(); ++i)
        if (HasSpareBorder(view.GetLayer(i)))
            view.LayersFixBorders(i);
}

}
