/*
 * Finds the layers whose rotation or transparent edge should go into their pixels and lets the
 * view fix them. Both public functions hand FixWhere a test, a caption with its operation for
 * undo, and the view's method that does the work. FixWhere runs all fixes of one call inside a
 * single ChangeInSteps.
 */
#include "viewer/layers/automatic_fixes.h"

#include <algorithm>

#include "foundation/pxwords.h"
#include "layers/model/layer_look.h"
#include "viewer/layers/layers_undo.h"

namespace pixolan {

namespace {

// Right and Bottom are exclusive, and `area` must lie within the bitmap.
bool IsClear(const TPXBitmap& alpha, const TRect& area) {
    for (int y = area.Top; y < area.Bottom; ++y) {
        const uint8_t* row = alpha.Scanline(y);
        if (std::any_of(row + area.Left, row + area.Right, [](uint8_t level) { return level != 0; }))
            return false;
    }
    return true;
}

// Whether a turned layer has an edge that consists only of transparent pixels. If the layer isn't turned, or
// has a drawn frame, such an edge belongs to its picture.
bool HasSpareBorder(TPXLayer& layer) {
    const bool isTurned = layer.Kind() == pxlkImage && layer.Rotate() != 0 && !IsBackground(layer) &&
                          layer.ScaledBorderWidth(1) < 1;
    // Without an alpha channel the width stays 0, which ends the function below.
    const TPXBitmap* alpha = isTurned ? layer.Bitmap()->AlphaChannelOpt() : nullptr;
    const int width = alpha ? alpha->Width() : 0, height = alpha ? alpha->Height() : 0;
    // A picture that is transparent throughout doesn't count, since cropping it would leave
    // nothing.
    if (width == 0 || IsClear(*alpha, {0, 0, width, height}))
        return false;
    return IsClear(*alpha, {0, 0, width, 1}) || IsClear(*alpha, {0, height - 1, width, height}) ||
           IsClear(*alpha, {0, 0, 1, height}) || IsClear(*alpha, {width - 1, 0, width, height});
}

bool HasRotation(TPXLayer& layer) {
    return (layer.Kind() == pxlkImage || layer.Kind() == pxlkPolyline) && layer.Rotate() != 0;
}

void FixWhere(TPixolanView& view, bool (*needsFixing)(TPXLayer&), TMsgLanguageWords caption,
              TPXOperation operation, void (TPixolanView::*fix)(int layer)) {
    // Searches before anything is recorded, so a view with nothing to fix gets no undo step.
    int first = 0;
    while (first < view.LayersCount() && !needsFixing(view.GetLayer(first)))
        ++first;
    if (first == view.LayersCount())
        return;
    const bool savesUndo = view.WantsLayersUndo(loAutoUndoChangesByUser);
    ChangeInSteps(view, savesUndo, caption, pxuObjectsAndLayers, operation, [&] {
        // Layers before `first` have already failed the test. The later ones are tested one by
        // one, just before their own fix.
        for (int i = first; i < view.LayersCount(); ++i)
            if (needsFixing(view.GetLayer(i)))
                (view.*fix)(i);
    });
}

}

void FixRotationsByItself(TPixolanView& view) {
    FixWhere(view, HasRotation, PXMsg_RotateLayers, pxopRotateLayers, &TPixolanView::LayersFixRotations);
}

void FixBordersByItself(TPixolanView& view) {
    FixWhere(view, HasSpareBorder, PXMsg_ResizeLayers, pxopResizeLayers, &TPixolanView::LayersFixBorders);
}

}
