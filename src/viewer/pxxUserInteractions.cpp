/*
 * Gives the tools of a view their shared behaviour and hands the view's events on to them. The
 * list goes through the tools in the order in which they were added and skips disabled ones:
 * `ForEach` calls the rest, while `Any` stops at the first that returns true. When the picture
 * changes, a tool resets itself unless `IsOwnChange` finds that it is making the change. For that,
 * a tool opens an `OwnChanges` or `JointChanges` scope around its work, which sets `fOwnDepth`.
 */
#include "viewer/pxxUserInteractions.h"

#include <climits>

#include "viewer/pixolanview.h"

namespace pixolan {

// Tools

void TPXUserInteraction::VirtualKey(uint32_t key, uint32_t, bool keyDown, bool& handled) {
    if (!keyDown || !fParent.KeyInteract().Has(vkiInteractiveTools))
        return;
    if (key == VK_RETURN) {
        Enact();
        // Enter counts as handled even when `Enact` had nothing to do, so the tools after this one
        // don't get the key.
        handled = true;
    } else if (key == VK_ESCAPE) {
        Cancel();
        handled = true;
    }
}

void TPXUserInteraction::Leave() {
    if (fCancelOnModeChange)
        Cancel();
}

void TPXUserInteraction::ImageChanged(int changeSource) {
    // The scope of the tool must still be open here. A change that is reported after its end
    // counts as foreign and resets the tool.
    if (!IsOwnChange(changeSource))
        Reset();
}

void TPXUserInteraction::Refresh() {
    fParent.Invalidate();
}

void TPXUserInteraction::DoUserInteraction(TPXUserInteractionEvent event, int info) {
    fParent.Fire(fParent.OnUserInteraction, fParent, event, info);
}

void TPXUserInteraction::SetTempCursor(TCursor cursor) {
    fParent.SetTempCursor(cursor, false);
}

void TPXUserInteraction::RestoreCursor() {
    fParent.RestoreCursor();
}

TControlScope TPXUserInteraction::OwnChanges() {
    // Takes the depth of the moment, so a tool that works inside a handler still owns its changes.
    // With the scope opened at depth 1, a change at depth 1 is its own, and one from a handler at
    // depth 2 isn't.
    return fParent.Temporarily(fOwnDepth, HandlerDepth());
}

TControlScope TPXUserInteraction::JointChanges() {
    // No depth exceeds INT_MAX, so the first test in `IsOwnChange` holds however deeply handlers
    // are nested.
    return fParent.Temporarily(fOwnDepth, INT_MAX);
}

bool TPXUserInteraction::IsOwnChange(int changeSource) const {
    // Outside a scope `fOwnDepth` is -1 and both halves fail. With 0, a change of pixels at depth
    // 1 is foreign, but a change of layers at depth 1 is still the tool's own.
    return HandlerDepth() <= fOwnDepth || (fOwnDepth >= 0 && changeSource == pxicLayers);
}

TDPoint TPXUserInteraction::ToBitmap(TDPoint point) const {
    // The layer is looked up at each call, so a stored bitmap point fits only the layer that was
    // current when it was converted. There must be a current layer.
    return fParent.CurrentLayer()->ExactScreenToBitmap(point);
}

TDPoint TPXUserInteraction::ToScreen(TDPoint point) const {
    return fParent.CurrentLayer()->ExactBitmapToScreen(point);
}

// The list. A tool that is added by a handler gets events from the next one on.

template <typename Call>
void TPXUserInteractionList::ForEach(Call&& call) {
    // Uses an index and a count taken beforehand, because `Add` may move the vector's storage
    // during a call. The tools themselves stay in place on the heap. `Enabled` is read just before
    // each call, so a tool that an earlier one has switched off is skipped.
    for (size_t i = 0, count = fItems.size(); i < count; ++i)
        if (fItems[i]->Enabled())
            call(*fItems[i]);
}

template <typename Call>
bool TPXUserInteractionList::Any(Call&& call) {
    for (size_t i = 0, count = fItems.size(); i < count; ++i)
        if (fItems[i]->Enabled() && call(*fItems[i]))
            return true;
    return false;
}

TPXUserInteraction& TPXUserInteractionList::Add(std::unique_ptr<TPXUserInteraction> tool) {
    // The list owns the tool. The reference stays valid while the list grows, since only the
    // pointers move.
    return *fItems.emplace_back(std::move(tool));
}

TPXUserInteraction* TPXUserInteractionList::FindInteraction(const std::type_info& type) const {
    // `typeid` of the reference gives the object's real class, so a derived tool isn't found under
    // its base class. Disabled tools are found too.
    for (const auto& item : fItems)
        if (const TPXUserInteraction& tool = *item; typeid(tool) == type)
            return item.get();
    return nullptr;
}

void TPXUserInteractionList::CancelTools() {
    ForEach([](auto& tool) {
        if (tool.CancelOnModeChange())
            tool.Cancel();
    });
}

void TPXUserInteractionList::LeaveTools() {
    ForEach([](auto& tool) { tool.Leave(); });
}

void TPXUserInteractionList::MakeWay() {
    ForEach([](auto& tool) { tool.MakeWay(); });
}

bool TPXUserInteractionList::EnactCurrentTool() {
    bool enacted = false;
    // `|=` doesn't short-circuit, so later tools are enacted even after one has returned true.
    ForEach([&](auto& tool) { enacted |= tool.Enact(); });
    return enacted;
}

TPXInteractionState TPXUserInteractionList::InteractionState() {
    TPXInteractionState state = pxisNone;
    // The lambda carries the state out, as `Any` itself returns only a bool. Stopping at the first
    // tool in use keeps later idle tools from overwriting it.
    Any([&](auto& tool) { return (state = tool.InteractionState()) != pxisNone; });
    return state;
}

bool TPXUserInteractionList::MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    return Any([&](auto& tool) { return tool.MouseDownExclusive(button, shift, x, y); });
}

void TPXUserInteractionList::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    ForEach([&](auto& tool) { tool.MouseDown(button, shift, x, y); });
}

bool TPXUserInteractionList::MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) {
    return Any([&](auto& tool) { return tool.MouseMoveExclusive(shift, x, y, captured); });
}

void TPXUserInteractionList::MouseMove(TShiftState shift, int x, int y, bool captured) {
    ForEach([&](auto& tool) { tool.MouseMove(shift, x, y, captured); });
}

bool TPXUserInteractionList::MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    return Any([&](auto& tool) { return tool.MouseUpExclusive(button, shift, x, y); });
}

void TPXUserInteractionList::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    ForEach([&](auto& tool) { tool.MouseUp(button, shift, x, y); });
}

void TPXUserInteractionList::MouseLeave() {
    ForEach([](auto& tool) { tool.MouseLeave(); });
}

void TPXUserInteractionList::VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) {
    // `Any` stops on this flag, so a true left by the caller would end the round after the first
    // tool, even if that tool ignored the key.
    handled = false;
    Any([&](auto& tool) {
        tool.VirtualKey(key, keyData, keyDown, handled);
        return handled;
    });
}

bool TPXUserInteractionList::DoubleClickExclusive(int x, int y) {
    return Any([&](auto& tool) { return tool.DoubleClickExclusive(x, y); });
}

bool TPXUserInteractionList::PopupMenuExclusive(TPoint mousePos) {
    return Any([&](auto& tool) { return tool.PopupMenuExclusive(mousePos); });
}

void TPXUserInteractionList::PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift,
                                          int x, int y, int pressure) {
    ForEach([&](auto& tool) { tool.PointerEvent(event, button, shift, x, y, pressure); });
}

bool TPXUserInteractionList::NeedBackBufferUpdate() {
    // Later tools aren't asked after the first yes. Preparations for a paint belong in
    // `BeforePaintBackBuffer`, which reaches each enabled tool.
    return Any([](auto& tool) { return tool.NeedBackBufferUpdate(); });
}

void TPXUserInteractionList::BeforePaintBackBuffer(TPXBitmap& backBuffer) {
    ForEach([&](auto& tool) { tool.BeforePaintBackBuffer(backBuffer); });
}

bool TPXUserInteractionList::PaintBackgroundExclusive(TPXBitmap& dest) {
    return Any([&](auto& tool) { return tool.PaintBackgroundExclusive(dest); });
}

bool TPXUserInteractionList::PaintLayerExclusive(TPXBitmap& dest, int layer) {
    return Any([&](auto& tool) { return tool.PaintLayerExclusive(dest, layer); });
}

bool TPXUserInteractionList::NeedLayerBox(int layer) {
    return Any([&](auto& tool) { return tool.NeedLayerBox(layer); });
}

void TPXUserInteractionList::PaintBackBuffer(TPXBitmap& backBuffer) {
    ForEach([&](auto& tool) { tool.PaintBackBuffer(backBuffer); });
}

bool TPXUserInteractionList::PaintRectExclusive(const TRect& updateRect) {
    return Any([&](auto& tool) { return tool.PaintRectExclusive(updateRect); });
}

void TPXUserInteractionList::PaintRect(const TRect& updateRect) {
    ForEach([&](auto& tool) { tool.PaintRect(updateRect); });
}

void TPXUserInteractionList::ImageChanged(int changeSource) {
    ForEach([&](auto& tool) { tool.ImageChanged(changeSource); });
}

bool TPXUserInteractionList::ImageChangedExclusive(int changeSource) {
    // This only reports that a tool has taken the change. Keeping `ImageChanged` from the others
    // is up to the caller.
    return Any([&](auto& tool) { return tool.ImageChangedExclusive(changeSource); });
}

void TPXUserInteractionList::ImageZoomed(bool resetViewY) {
    ForEach([&](auto& tool) { tool.ImageZoomed(resetViewY); });
}

void TPXUserInteractionList::ImageScrolled(bool horizontal, bool forward) {
    ForEach([&](auto& tool) { tool.ImageScrolled(horizontal, forward); });
}

void TPXUserInteractionList::ControlUpdated() {
    ForEach([](auto& tool) { tool.ControlUpdated(); });
}

void TPXUserInteractionList::SelectionChanged(bool sized) {
    ForEach([&](auto& tool) { tool.SelectionChanged(sized); });
}

void TPXUserInteractionList::ViewChanged(int change) {
    ForEach([&](auto& tool) { tool.ViewChanged(change); });
}

void TPXUserInteractionList::WaitForImageReady() {
    ForEach([](auto& tool) { tool.WaitForImageReady(); });
}

}
