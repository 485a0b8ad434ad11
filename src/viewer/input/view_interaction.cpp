// What the mouse is meant to do, and what it is doing.
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/not_built.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

void TPixolanView::SetMouseInteractGeneral(TPXMouseInteract interact) {
    if (fMouseInteractGeneral != interact)
        ApplyMouseInteract(interact, fMouseInteractLayers);
}

void TPixolanView::SetMouseInteractLayers(TPXMouseInteractLayers interact) {
    if (fMouseInteractLayers != interact)
        ApplyMouseInteract(fCurrInteractGeneral.IsEmpty() ? fMouseInteractGeneral : fCurrInteractGeneral,
                           interact);
}

void TPixolanView::RestorePrevMouseInteract() {
    const TMouseMode previous{fPrevMsInteractGeneral, fPrevMsInteractLayers};
    SetMouseInteractGeneral(previous.General);
    SetMouseInteractLayers(previous.Layers);
}

void TPixolanView::ApplyMouseInteract(TPXMouseInteract general, TPXMouseInteractLayers layers) {
    const TMouseMode old{fMouseInteractGeneral, fMouseInteractLayers};
    const TMouseMode mode = ResolveMouseMode(old, {general, layers}, fLayerOptions.Has(loShowRotationGrip));
    if (mode.NeedsTool())
        NotBuilt("TPixolanView::EnableTools");
    const TControlScope lock = LockedUpdate();
    CancelTools();
    if (fRectSelecting && old.General.Has(miSelectZoom)) {
        EndSelectionDrag();
    } else if (IsEditingSelection()) {
        if (fPolySelecting && !fLassoSelecting)
            fVectorizedSelection->RemoveLastPoint();
        ResetSelectingStates();
        RebuildSelectionMask();
    }
    fCurrInteractGeneral = {};
    ZoneCursorChanged();
    if (!mode.General.Has(miColorPicker)) {
        fPrevMsInteractGeneral = mode.General;
        fPrevMsInteractLayers = mode.Layers;
    }
    if (old.Layers.Has(mlRotateLayers)) {
        if (mode.Layers.Has(mlRotateLayers) && fLayerOptions.Has(loAutoFixBorders))
            LayersFixBorders(pxliAll);
        if (!mode.Layers.Has(mlRotateLayers) && fLayerOptions.Has(loAutoFixRotation))
            LayersFixRotations(pxliAll);
    }
    fMouseInteractGeneral = mode.General;
    fMouseInteractLayers = mode.Layers;
    if (mode.General.Has(miSelectMagicWand) && MagicWandSize > 1)
        SetTempZoneCursor(pxcsCircle, MagicWandSize);
    // A drag beside a layer selects, so only a grip can turn it.
    if (IsLayerEditInteractOnly(mode.Layers) && mode.Layers.Has(mlRotateLayers) &&
        HasSelectionMouseInteract(mode.General))
        fLayerOptions.Include(loShowRotationGrip);
}

bool TPixolanView::IsEditingSelection() const {
    return fRectSelecting || fCircSelecting || fPolySelecting || fSelectMoving || fSelectResizing != pxNone;
}

bool TPixolanView::IsLayerTransforming() const {
    return fLayerMouse->IsTransforming();
}

TPXInteractionState TPixolanView::InteractionState() {
    return fSelectResizing != pxNone ? pxisResizingSelection
           : fSelectMoving           ? pxisMovingSelection
           : fRectSelecting          ? pxisSelectingRect
           : fPolySelecting          ? pxisSelectingPolygon
           : fCircSelecting          ? pxisSelectingEllipse
                                     : fLayerMouse->State();
}

// Steps through layers, or through the pictures of a file

bool TPixolanView::Seek(TPXIOSeekDestination destination, bool navigateLayers) {
    if (navigateLayers && (LayersCount() > 1 || IsLayerEditingMode())) {
        const bool back = destination == pxioSeekFirst || destination == pxioSeekPrior;
        return SelectLayerByUser(back ? PreviousLayer : NextLayer, {}) >= 0;
    }
    IO().Seek(destination);
    return !IO().Aborting();
}

bool TPixolanView::CanSeek(TPXIOSeekDestination destination, bool navigateLayers) {
    if (navigateLayers && (LayersCount() > 1 || IsLayerEditingMode()))
        return LayersCount() > 1;
    const TIOParams& params = IO().Params();
    const bool back = destination == pxioSeekFirst || destination == pxioSeekPrior;
    return params.ImageCount() > 1 &&
           (back ? params.ImageIndex() > 0 : params.ImageIndex() < params.ImageCount() - 1);
}

}
