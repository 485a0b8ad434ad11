// The view's tools, and which of them a mouse mode switches on.
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/layer_creation.h"
#include "viewer/tools/layer_points.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/rotate_tool.h"
#include "viewer/tools/tool_support.h"
#include "viewer/tools/transform_tool.h"

namespace pixolan {

namespace {

// Makes the tool when it is first asked for and adds it to the view's list, where later calls find
// it by its type.
template <typename Tool>
Tool& ToolOf(TPixolanView& view) {
    if (Tool* tool = FindTool<Tool>(view.InteractionList()))
        return *tool;
    return static_cast<Tool&>(view.InteractionList().Add(std::make_unique<Tool>(view)));
}

// A tool that hasn't been made counts as switched off, and asking doesn't make it.
template <typename Tool>
bool IsEnabled(const TPXUserInteractionList& tools) {
    const Tool* tool = FindTool<Tool>(tools);
    return tool && tool->Enabled();
}

// A tool isn't made just to be switched off.
template <typename Tool>
void Enable(TPixolanView& view, bool enabled) {
    // A wanted tool gets SetEnabled(true) even if it is already on, so tools must cope with that.
    // The transform tool, for one, drops its frame then.
    if (enabled || IsEnabled<Tool>(view.InteractionList()))
        ToolOf<Tool>(view).SetEnabled(enabled);
}

// Returns the kind of layer that belongs to the first of the items that the set has.
template <typename Item, typename Bits>
std::optional<TPXLayerKind>
KindOf(TSet<Item, Bits> set,
       std::initializer_list<std::pair<std::type_identity_t<Item>, TPXLayerKind>> items) {
    // The order of `items` is the order of precedence, not the order of the set. If both
    // mlCreateShapeLayers and mlCreateTextLayers are set, SetUp gets pxlkShape, as it is listed
    // first.
    for (const auto& [item, kind] : items)
        if (set.Has(item))
            return kind;
    return {};
}

void SetUp(TPXLayerCreateInteraction& tool, TPXMouseInteract general, TPXMouseInteractLayers layers) {
    // Measuring takes precedence over creating layers: with either of these items the layer items
    // no longer decide the kind.
    const bool measures = general.Has(miMeasureRect) || general.Has(miMeasureEllipse);
    const auto kind = KindOf(layers, {{mlCreateImageLayers, pxlkImage},
                                      {mlCreateShapeLayers, pxlkShape},
                                      {mlCreateLineLayers, pxlkLine},
                                      {mlCreatePolylineLayers, pxlkPolyline},
                                      {mlCreateAngleLayers, pxlkAngle},
                                      {mlCreateTextLayers, pxlkText}});
    tool.SetEnabled(measures || kind);
    tool.IsRuler = measures;
    // If nothing is wanted the tool is switched off, and its last kind stays.
    tool.LayerKind = measures ? pxlkText : kind.value_or(tool.LayerKind);
}

void SetUp(TPXLayerPointsInteraction& tool, TPXMouseInteract general, TPXMouseInteractLayers layers) {
    // A ruler takes precedence over a layer kind, as in the other SetUp, but here each ruler item
    // has its own kind of layer.
    const auto ruler = KindOf(
        general, {{miMeasureLength, pxlkLine}, {miMeasurePath, pxlkPolyline}, {miMeasureAngle, pxlkAngle}});
    const auto kind = KindOf(layers, {{mlClickCreateLineLayers, pxlkLine},
                                      {mlClickCreatePolylineLayers, pxlkPolyline},
                                      {mlDrawCreatePolylineLayers, pxlkPolyline},
                                      {mlClickCreateAngleLayers, pxlkAngle}});
    // Editing points is reason enough to switch the tool on, even when it creates nothing.
    tool.SetEnabled(ruler || kind || layers.Has(mlEditLayerPoints));
    tool.IsRuler = ruler.has_value();
    // Stays false for a ruler alone, which is marked by IsRuler instead.
    tool.CanCreate = kind.has_value();
    tool.CanEdit = layers.Has(mlEditLayerPoints);
    // Clicking and drawing both give pxlkPolyline, so this flag is what tells them apart.
    tool.Continuous = layers.Has(mlDrawCreatePolylineLayers);
    tool.LayerKind = ruler.value_or(kind.value_or(tool.LayerKind));
}

}

// This and the other methods that hand out a tool make it if need be. To ask about a tool without
// making it, use FindTool or IsEnabled.
TPXCropToolInteraction& TPixolanView::CropTool() {
    return ToolOf<TPXCropToolInteraction>(*this);
}

TPXTransformToolInteraction& TPixolanView::TransformTool() {
    return ToolOf<TPXTransformToolInteraction>(*this);
}

TPXBrushToolInteraction& TPixolanView::BrushTool() {
    return ToolOf<TPXBrushToolInteraction>(*this);
}

TPXRetouchToolInteraction& TPixolanView::RetouchTool() {
    return ToolOf<TPXRetouchToolInteraction>(*this);
}

TPXCloneToolInteraction& TPixolanView::CloneTool() {
    return ToolOf<TPXCloneToolInteraction>(*this);
}

TPXRotateToolInteraction& TPixolanView::RotateTool() {
    return ToolOf<TPXRotateToolInteraction>(*this);
}

TPXFillToolInteraction& TPixolanView::FillTool() {
    return ToolOf<TPXFillToolInteraction>(*this);
}

TPXLayerCreateInteraction& TPixolanView::LayerCreateTool() {
    return ToolOf<TPXLayerCreateInteraction>(*this);
}

TPXLayerPointsInteraction& TPixolanView::LayerPointsTool() {
    return ToolOf<TPXLayerPointsInteraction>(*this);
}

// The create tool is asked before the points tool, and both are made if they don't exist yet. The
// pointer leads into the tool, so nothing is handed over to the caller.
const TDraftLayer* FindDraft(TPixolanView& view) {
    for (const TDraftLayer* draft : {&view.LayerCreateTool().Draft(), &view.LayerPointsTool().Draft()})
        if (draft->Index() > 0)
            return draft;
    return nullptr;
}

TPXButtonInteraction& TPixolanView::ButtonParams() {
    return ToolOf<TPXButtonInteraction>(*this);
}

// Looks the tools up instead of calling BrushTool and its like, which would make them and can't be
// called from a const method.
bool TPixolanView::IsAnyCursorToolEnabled() const {
    return IsEnabled<TPXBrushToolInteraction>(fInteractionList) ||
           IsEnabled<TPXRetouchToolInteraction>(fInteractionList) ||
           IsEnabled<TPXCloneToolInteraction>(fInteractionList);
}

TPXVButtons TPixolanView::ShowButtons() {
    const auto* buttons = FindTool<TPXButtonInteraction>(fInteractionList);
    // Before the button tool is made, this is the empty set.
    return buttons ? buttons->Buttons : TPXVButtons{};
}

void TPixolanView::SetShowButtons(TPXVButtons buttons) {
    // Also keeps an empty set from making the button tool just to hide buttons that were never
    // shown.
    if (buttons == ShowButtons())
        return;
    ButtonParams().Buttons = buttons;
    // The buttons are set first, so the tool already has the new ones when it is switched on. An
    // empty set switches it off.
    ButtonParams().SetEnabled(!buttons.IsEmpty());
    SetInteractionHint({}, {});
    Update();
}

void TPixolanView::EnableTools(TPXMouseInteract general, TPXMouseInteractLayers layers) {
    // Both sets describe the whole mode: an item that is missing switches its tool off.
    Enable<TPXCropToolInteraction>(*this, general.Has(miCropTool));
    Enable<TPXBrushToolInteraction>(*this, general.Has(miBrushTool));
    Enable<TPXRetouchToolInteraction>(*this, general.Has(miRetouchTool));
    Enable<TPXCloneToolInteraction>(*this, general.Has(miCloneTool));
    Enable<TPXRotateToolInteraction>(*this, general.Has(miRotateTool));
    Enable<TPXTransformToolInteraction>(*this, general.Has(miTransformTool));
    const bool fills = general.Has(miColorFill) || general.Has(miAlphaFill) || general.Has(miColorPicker);
    // The three fill items share one tool, so only one can act. Colour fill goes before alpha
    // fill, and that before the colour picker. The mode is set before the tool is switched on.
    if (fills)
        FillTool().SetMode(general.Has(miColorFill)   ? pxftmColorFill
                           : general.Has(miAlphaFill) ? pxftmAlphaFill
                                                      : pxftmColorPicker);
    Enable<TPXFillToolInteraction>(*this, fills);
    // Unlike the tools above, these two are made on the first call, whatever the mode.
    SetUp(LayerCreateTool(), general, layers);
    SetUp(LayerPointsTool(), general, layers);
}

}
