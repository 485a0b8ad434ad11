// The view's tools, and which of them a mouse mode switches on.
#include "platform/not_built.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

namespace {

template <typename Tool>
Tool& ToolOf(TPixolanView& view) {
    if (Tool* tool = FindTool<Tool>(view.InteractionList()))
        return *tool;
    return static_cast<Tool&>(view.InteractionList().Add(std::make_unique<Tool>(view)));
}

template <typename Tool>
bool IsEnabled(const TPXUserInteractionList& tools) {
    const Tool* tool = FindTool<Tool>(tools);
    return tool && tool->Enabled();
}

// No tool is made just to be switched off.
template <typename Tool>
void Enable(TPixolanView& view, bool enabled) {
    if (enabled || IsEnabled<Tool>(view.InteractionList()))
        ToolOf<Tool>(view).SetEnabled(enabled);
}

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

TPXButtonInteraction& TPixolanView::ButtonParams() {
    return ToolOf<TPXButtonInteraction>(*this);
}

bool TPixolanView::IsAnyCursorToolEnabled() const {
    return IsEnabled<TPXBrushToolInteraction>(fInteractionList) ||
           IsEnabled<TPXRetouchToolInteraction>(fInteractionList) ||
           IsEnabled<TPXCloneToolInteraction>(fInteractionList);
}

TPXVButtons TPixolanView::ShowButtons() {
    const auto* buttons = FindTool<TPXButtonInteraction>(fInteractionList);
    return buttons ? buttons->Buttons : TPXVButtons{};
}

void TPixolanView::SetShowButtons(TPXVButtons buttons) {
    if (buttons == ShowButtons())
        return;
    ButtonParams().Buttons = buttons;
    ButtonParams().SetEnabled(!buttons.IsEmpty());
    SetInteractionHint({}, {});
    Update();
}

void TPixolanView::EnableTools(TPXMouseInteract general, TPXMouseInteractLayers layers) {
    constexpr TPXMouseInteract Missing{miCropTool,  miRotateTool, miTransformTool,
                                       miColorFill, miAlphaFill,  miColorPicker};
    if (!(general * Missing).IsEmpty() || IsMeasuringInteract(general) || !(layers - LayerHandling).IsEmpty())
        NotBuilt("TPixolanView::EnableTools");
    Enable<TPXBrushToolInteraction>(*this, general.Has(miBrushTool));
    Enable<TPXRetouchToolInteraction>(*this, general.Has(miRetouchTool));
    Enable<TPXCloneToolInteraction>(*this, general.Has(miCloneTool));
}

}
