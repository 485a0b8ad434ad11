// What a drag does to layers: editing them, or creating one kind.
#include "actions/commands/mouse_modes.h"
#include "actions/pxxActionsLayers.h"

namespace pixolan {

// Switches a view between editing layers with the mouse and creating one kind of layer by mouse.
// The constructor picks the extra modes that come with the command's own mode, namely the full
// transforming set for kinds drawn as a box and point editing for the rest. Run asks IsOn which
// way to toggle, then takes the modes away or puts them in place. SwitchedOn is called only on the
// way in, after both mode sets are stored, so overrides can adjust the layer options for the new
// mode.
TPixolanViewMouseInteractLayers::TPixolanViewMouseInteractLayers(const TRow& row, QObject* owner,
                                                                 bool allowEditing)
    // Text layers can always be edited, as a new one must be written and moved.
    : TBasePixolanViewAction(row, owner), AllowEditing(allowEditing || Item() == mlCreateTextLayers) {
    const bool makesBoxes =
        Item() == mlCreateImageLayers || Item() == mlCreateShapeLayers || Item() == mlCreateTextLayers;
    fExtraInteracts = makesBoxes ? TransformingModes : TPXMouseInteractLayers{mlEditLayerPoints};
}

// The edit command stands for a whole set of modes, so it is on only if the set matches exactly,
// drawing polylines aside. A creating command only needs its own mode to be present.
bool TPixolanViewMouseInteractLayers::IsOn(TPixolanView& view) {
    const TPXMouseInteractLayers modes = view.MouseInteractLayers();
    if (Item() != mlMoveLayers)
        return modes.Has(Item());
    return modes - TPXMouseInteractLayers{mlDrawCreatePolylineLayers} == TransformingModes;
}

bool TPixolanViewMouseInteractLayers::Run(TPixolanView& view) {
    const bool creates = Item() != mlMoveLayers, canRotate = view.LayerOptions().Has(loShowRotationGrip);
    if (!canRotate)
        fExtraInteracts.Exclude(mlRotateLayers);
    TPXMouseInteractLayers items = creates ? TPXMouseInteractLayers{Item()} : TransformingModes;
    if (AllowEditing)
        items = items + fExtraInteracts;

    if (IsOn(view)) {
        view.SetMouseInteractLayers(view.MouseInteractLayers() - items);
        // With no mode left in either set the mouse would do nothing, so scrolling and
        // double-click zoom come back.
        if (view.MouseInteractLayers().IsEmpty() && view.MouseInteractGeneral().IsEmpty())
            view.SetMouseInteractGeneral({miScroll, miDblClickZoom});
        return true;
    }
    TPXMouseInteractLayers kept;
    TPXMouseInteract general;
    // An exclusive command leaves both sets empty and so replaces everything. Otherwise the other
    // creating modes are dropped, so that one drag can't start two kinds of layer, and of the
    // general modes only the modifiers and miZoom stay.
    if (!Exclusive) {
        kept = view.MouseInteractLayers() - CreatingModes;
        general = view.MouseInteractGeneral() * (ModifierModes + TPXMouseInteract{miZoom});
    }
    // This comes after the sets are filled, as they may carry over modes from before. The second
    // branch removes a rotation mode left by an earlier command when the grip is hidden.
    if (!creates)
        general.Exclude(miDblClickZoom);
    else if (!canRotate)
        kept.Exclude(mlRotateLayers);
    view.SetMouseInteractGeneral(general);
    view.SetMouseInteractLayers(kept + items);
    SwitchedOn(view);
    return true;
}

// Both options are set or cleared together. TPixolanViewLayersAdd also reads loAutoPromptForImage,
// so this choice decides whether adding an image layer asks for a file.
void TPixolanViewMouseCreateImageLayers::SwitchedOn(TPixolanView& view) {
    const TPXLayerOptions prompting{loAutoPromptForImage, loAutoTextEditing};
    view.SetLayerOptions(PromptForImage ? view.LayerOptions() + prompting : view.LayerOptions() - prompting);
}

// The option is only added. Switching the command off returns from Run before this hook, so the
// option then stays set.
void TPixolanViewMouseCreateTextLayers::SwitchedOn(TPixolanView& view) {
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoTextEditing});
}

constinit const TViewCommand TPixolanViewMouseEditLayers::Row{
    .image = 188,
    .type = pxaRadioButton,
    .caption = PXMsg_EditLayers,
    .hint = PXMsg_UseTheMouseToMoveResizeAndRotateLayers,
    .value = mlMoveLayers,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseCreateImageLayers::Row{
    .image = 141,
    .type = pxaRadioButton,
    .caption = PXMsg_AddImageLayers,
    .hint = PXMsg_ClickAndDragToCreateAnImageLayer,
    .value = mlCreateImageLayers,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseCreateShapeLayers::Row{
    .image = 142,
    .type = pxaRadioButton,
    .caption = PXMsg_AddShapeLayers,
    .hint = PXMsg_ClickAndDragToCreateAShapeLayer,
    .value = mlCreateShapeLayers,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseCreateTextLayers::Row{.image = 145,
                                                                    .type = pxaRadioButton,
                                                                    .caption = PXMsg_AddTextLayers,
                                                                    .hint =
                                                                        PXMsg_ClickAndDragToCreateATextLayer,
                                                                    .value = mlCreateTextLayers,
                                                                    .checkRule = TCheckRule::Always};

// Lines, polylines and angles aren't among the box kinds tested in the constructor, so editing
// while creating them means moving their points.
constinit const TViewCommand TPixolanViewMouseClickCreateLineLayers::Row{
    .image = 143,
    .type = pxaRadioButton,
    .caption = PXMsg_AddLineLayers,
    .hint = PXMsg_ClickAndDragToCreateALineLayer,
    .value = mlClickCreateLineLayers,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseClickCreatePolylineLayers::Row{
    .image = 144,
    .type = pxaRadioButton,
    .caption = PXMsg_AddPolylineLayers,
    .hint = PXMsg_ClickMultiplePointsToCreateAPolylineLayer,
    .value = mlClickCreatePolylineLayers,
    .checkRule = TCheckRule::Always};

constinit const TViewCommand TPixolanViewMouseClickCreateAngleLayers::Row{
    .image = 82,
    .type = pxaRadioButton,
    .caption = PXMsg_AddAngleLayers,
    .hint = PXMsg_ClickThreePointsToCreateAnAngleLayer,
    .value = mlClickCreateAngleLayers,
    .checkRule = TCheckRule::Always};

}
