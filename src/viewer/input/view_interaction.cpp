// The functions of the mouse that are switched on, and what the user is doing with them.
#include "foundation/pxvision.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/layers/automatic_fixes.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

void TPixolanView::SetMouseInteractGeneral(TPXMouseInteract interact) {
    interact = LimitedToDocument(interact);
    if (fMouseInteractGeneral != interact)
        ApplyMouseInteract(interact, fMouseInteractLayers);
}

void TPixolanView::SetMouseInteractLayers(TPXMouseInteractLayers interact) {
    if (ForbidsLayers())
        interact = {};
    // While the space bar scrolls, fMouseInteractGeneral holds just miScroll and the user's
    // functions are set aside in fCurrInteractGeneral. Those must be applied, or they would be
    // lost.
    if (fMouseInteractLayers != interact)
        ApplyMouseInteract(fCurrInteractGeneral.IsEmpty() ? fMouseInteractGeneral : fCurrInteractGeneral,
                           interact);
}

void TPixolanView::RestorePrevMouseInteract() {
    // Both are copied first, because the first setter can overwrite the stored pair through
    // ApplyMouseInteract.
    const TMouseMode previous{fPrevMsInteractGeneral, fPrevMsInteractLayers};
    SetMouseInteractGeneral(previous.General);
    SetMouseInteractLayers(previous.Layers);
}

void TPixolanView::ApplyMouseInteract(TPXMouseInteract general, TPXMouseInteractLayers layers) {
    const TMouseMode old{fMouseInteractGeneral, fMouseInteractLayers};
    const TMouseMode mode = ResolveMouseMode(old, {general, layers}, fLayerOptions.Has(loShowRotationGrip));
    // This may raise, so it comes before any change.
    if (mode.General.Has(miTransformTool))
        PXVisionAvailable(false, true);
    fInteractionList.LeaveTools();
    const TControlScope lock = LockedUpdate();
    // This rectangle marks an area to zoom to, so it is ended without making a selection mask.
    if (fSelectionMouse->State() == pxisSelectingRect && old.General.Has(miSelectZoom)) {
        fSelectionMouse->EndDrag();
    } else if (IsEditingSelection()) {
        if (fSelectionMouse->IsAddingCorners())
            fVectorizedSelection->RemoveLastPoint();
        fSelectionMouse->Forget();
        // The release that would make the mask won't be handled any more, so the mask is made
        // here.
        RebuildSelectionMask();
    }
    // Otherwise the next key released would let EndSpaceBarScrolling put the old functions back
    // over the new ones.
    fCurrInteractGeneral = {};
    ZoneCursorChanged();
    EnableTools(mode.General, mode.Layers);
    // The colour picker isn't remembered, so RestorePrevMouseInteract leads back to what was on
    // before it.
    if (!mode.General.Has(miColorPicker)) {
        fPrevMsInteractGeneral = mode.General;
        fPrevMsInteractLayers = mode.Layers;
    }
    if (old.Layers.Has(mlRotateLayers)) {
        // Borders are fixed when turning stays switched on, rotations when it is switched off.
        if (mode.Layers.Has(mlRotateLayers) && fLayerOptions.Has(loAutoFixBorders))
            FixBordersByItself(*this);
        if (!mode.Layers.Has(mlRotateLayers) && fLayerOptions.Has(loAutoFixRotation))
            FixRotationsByItself(*this);
    }
    // Set this late, the fields still show the old functions to the steps above.
    fMouseInteractGeneral = mode.General;
    fMouseInteractLayers = mode.Layers;
    // ZoneCursorChanged above dropped the circle of the wand, so it is set again for the new
    // functions.
    if (mode.General.Has(miSelectMagicWand) && MagicWandSize > 1)
        SetTempZoneCursor(pxcsCircle, MagicWandSize);
    if (mode.ExcludesSelection())
        Deselect();
    // Must follow Deselect, because the layer is turned back only once nothing is selected.
    fSelectionMouse->TurnLayerBack();
    // A drag beside a layer selects, so the layer can only be turned by a grip.
    if (IsLayerEditInteractOnly(mode.Layers) && mode.Layers.Has(mlRotateLayers) &&
        HasSelectionMouseInteract(mode.General))
        fLayerOptions.Include(loShowRotationGrip);
}

bool TPixolanView::IsEditingSelection() const {
    return fSelectionMouse->IsActive();
}

bool TPixolanView::IsLayerTransforming() const {
    return fLayerMouse->IsTransforming();
}

TPXInteractionState TPixolanView::InteractionState() {
    // The selection comes before the layers, and the tools are asked when neither is busy.
    return fSelectionMouse->IsActive()        ? fSelectionMouse->State()
           : fLayerMouse->State() != pxisNone ? fLayerMouse->State()
                                              : fInteractionList.InteractionState();
}

// Steps through layers, or through the pictures of a file

namespace {

bool LeadsBack(TPXIOSeekDestination destination) {
    return destination == pxioSeekFirst || destination == pxioSeekPrior;
}

// Returns the buttons when the program uses them to step through pictures of its own.
TPXButtonInteraction* SteeringButtons(const TPXUserInteractionList& tools) {
    auto* buttons = FindTool<TPXButtonInteraction>(tools);
    // Without a handler for the clicks, the buttons have no say and seeking goes on to layers or
    // files.
    return buttons && buttons->OnButtonClickEx ? buttons : nullptr;
}

}

bool TPixolanView::Seek(TPXIOSeekDestination destination, bool navigateLayers) {
    const bool back = LeadsBack(destination);
    if (TPXButtonInteraction* buttons = SteeringButtons(fInteractionList)) {
        // Shift tells the handler to go to the first or last picture instead of the neighbouring
        // one.
        const bool toTheEnd = destination == pxioSeekFirst || destination == pxioSeekLast;
        buttons->DoButtonClick(back ? pxbtPrevious : pxbtNext, mbLeft,
                               toTheEnd ? TShiftState{ssShift} : TShiftState{});
        // The handler reports nothing back, so true doesn't prove that another picture was shown.
        return true;
    }
    // In layer editing mode this holds even for a single layer, so the file's pictures aren't
    // stepped through. First and last move by one layer here, just like prior and next.
    if (navigateLayers && (LayersCount() > 1 || IsLayerEditingMode()))
        return SelectLayerByUser(back ? PreviousLayer : NextLayer, {}) >= 0;
    const TControlScope hourglass = WithHourglass();
    return IO().Seek(destination) >= 0;
}

bool TPixolanView::CanSeek(TPXIOSeekDestination destination, bool navigateLayers) {
    const bool back = LeadsBack(destination);
    // The order of buttons, layers and file must stay the same as in Seek, or the answer would be
    // about something else.
    if (TPXButtonInteraction* buttons = SteeringButtons(fInteractionList))
        return buttons->ButtonState(back ? pxbtPrevious : pxbtNext) == TButtonState::Enabled;
    if (navigateLayers && (LayersCount() > 1 || IsLayerEditingMode()))
        return LayersCount() > 1;
    const TIOParams& params = IO().Params();
    // The index counts from 0: with 3 pictures, index 2 is the last and allows no step forward.
    return params.ImageCount() > 1 &&
           (back ? params.ImageIndex() > 0 : params.ImageIndex() < params.ImageCount() - 1);
}

}
