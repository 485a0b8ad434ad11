// Removing and arranging layers, and setting their properties by name.
#include <algorithm>
#include <set>

#include "foundation/pxwords.h"
#include "foundation/tasks/occupancy.h"
#include "layers/model/layer_look.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

namespace {

// Removes and reorders layers and sets their properties. `LayersRemoveEx` and `LayersArrangeEx`
// both close the editor, work out the indexes, open an undo step and look at the stack again,
// because handlers may have altered it. They then commit, take the layers out, call `StackChanged`
// and update the view before they notify. A mask lies directly above its layer and goes with it.
// The lowest layer has to be a picture that isn't a mask. Changes of properties run through
// `ChangeLayers`, which updates the view once for all layers.
bool CanBeBackground(const TPXLayer& layer) {
    return layer.Kind() == pxlkImage && !layer.IsMask();
}

void SwapBackgroundProps(TPXLayer& a, TPXLayer& b) {
    const bool locked = a.Locked(), selectable = a.Selectable();
    a.SetLocked(b.Locked());
    a.SetSelectable(b.Selectable());
    b.SetLocked(locked);
    b.SetSelectable(selectable);
}

// Keeps the document's resolution when another picture takes the bottom.
void TakeBottomFrom(TPXLayer& former, TPXLayer& layer) {
    layer.Bitmap()->SetTurns(former.Bitmap()->Turns());
}

// The list must be sorted, as the results of `LayersOf` and `WithMasks` are; otherwise the search
// may miss an entry.
bool Holds(const std::vector<int>& ascending, int index) {
    return std::binary_search(ascending.begin(), ascending.end(), index);
}

}

std::vector<int> TPixolanView::WithMasks(std::vector<int> indexes) const {
    // The list grows while it is read, so a mask above a mask is found too: {1} with masks at 2
    // and 3 gives {1, 2, 3}. If the mask was asked for itself, it is in the list twice until
    // `unique` below.
    for (size_t i = 0; i < indexes.size(); ++i)
        if (IsLayerIndex(indexes[i] + 1) && LayerAt(indexes[i] + 1).IsMask())
            indexes.push_back(indexes[i] + 1);
    std::sort(indexes.begin(), indexes.end());
    indexes.erase(std::unique(indexes.begin(), indexes.end()), indexes.end());
    return indexes;
}

// Takes these layers out of the stack and returns them in the order of `indexes`. `StackChanged` must follow.
TPixolanView::TLayers TPixolanView::TakeLayers(const std::vector<int>& indexes) {
    TLayers taken;
    for (const int index : indexes)
        taken.push_back(std::move(fLayers[size_t(index)]));
    // Moving a pointer out leaves null in its place, so the positions stay valid during the loop
    // and the gaps close only here. An index must not occur twice, or a null would be returned as
    // a layer.
    std::erase(fLayers, nullptr);
    return taken;
}

// Removing

void TPixolanView::LayersRemove(int layer, bool swapBackgroundProps) {
    LayersRemoveEx(layer, fLayerOptions.Has(loAutoUndoChangesByCode), false, swapBackgroundProps, true);
}

void TPixolanView::LayersRemoveEx(int layer, bool saveUndo, bool callLayerNotify, bool swapBackgroundProps,
                                  bool, int operation) {
    if (layer == pxliAll) {
        LayersClear(true);
        return;
    }
    // The layers to remove are chosen here, as handlers may add, remove and select others.
    std::set<QUuid> chosen;
    // Ids are kept instead of indexes, since an index means another layer as soon as one below it
    // is gone.
    for (const int index : LayersOf(layer))
        chosen.insert(LayerAt(index).Guid());
    if (chosen.empty())
        return;
    if (callLayerNotify)
        DoLayerNotify(layer, pxlBeforeRemove);
    WaitForImageReady();
    // If the layer to remove is a ruler, `LayersCancelEditor` removes it and selects what was selected before
    // it.
    const int count = LayersCount();
    // Noted before the editor closes. If the top layer was asked for and the stack is shorter
    // afterwards, the editor has already removed it, and going on could take a layer nobody named.
    const bool reachesTop = Holds(LayersOf(layer), count - 1);
    LayersCancelEditor(true);
    if (reachesTop && LayersCount() < count)
        return;
    const auto leaving = [&] {
        std::vector<int> indexes = LayersOf(pxliAll);
        // Protects the background only from the removal of the selection. Naming index 0 still
        // removes it.
        const bool keepsBackground = layer == pxliSelected && fLayerOptions.Has(loProtectBackground);
        std::erase_if(indexes, [&](int index) {
            return (index == 0 && keepsBackground) || !chosen.contains(LayerAt(index).Guid());
        });
        return WithMasks(indexes);
    };
    // A lone empty background would only be replaced by another one, so no undo step is made.
    if (leaving().empty() || (LayersCount() == 1 && IsEmptyBackground(LayerAt(0))))
        return;
    // Removing a figure that is still being drawn only cancels the drawing.
    const TDraftLayer* draft = FindDraft(*this);
    saveUndo &= !draft || leaving() != std::vector{draft->Index()};
    TPixolanProc::TUnfinished removal = BeginLayersChange(
        *this, saveUndo && Proc().AutoUndo(), operation == pxopCutLayers ? PXMsg_Cut : PXMsg_RemoveLayer,
        pxuObjectsAndLayers, operation);
    // Handlers may have changed the stack.
    std::vector<int> going = leaving();
    if (going.empty())
        return;
    const int lowest = going.front();
    if (lowest == 0) {
        // Finds the lowest layer that stays: if 0, 1 and 3 are going, it is 2.
        int next = 1;
        while (Holds(going, next))
            ++next;
        // Without a successor that can be the background, layer 0 stays in the stack as a white
        // pixel and leaves the list.
        if (!IsLayerIndex(next) || !CanBeBackground(LayerAt(next))) {
            static_cast<TPXImageLayer&>(LayerAt(0)).Clear(clWhite, 1, 1);
            ResetBackground(LayerAt(0));
            fImageHasContent = false;
            going.erase(going.begin());
        } else {
            TakeBottomFrom(LayerAt(0), LayerAt(next));
            if (swapBackgroundProps)
                SwapBackgroundProps(LayerAt(0), LayerAt(next));
        }
    }
    removal.Commit();
    // Counts the removed layers below the current one: if 1 and 2 go and 4 is current, it becomes
    // 2. If the current layer goes itself, the next one above takes its place, or the top one
    // after clamping.
    const auto below = std::lower_bound(going.begin(), going.end(), fLayersCurrent) - going.begin();
    const int current = fLayersCurrent - int(below);
    const TLayers gone = TakeLayers(going);
    StackChanged(current, false);
    // Noted before the update, as `DoLayerNotify` expects for `pxlRemoved`. Without that call, the
    // change is told here directly.
    const bool isHeard = NoteChange(pxicLayers, true);
    Update();
    if (callLayerNotify && !gone.empty())
        DoLayerNotify(lowest, pxlRemoved);
    else if (isHeard)
        TellImageChange(pxicLayers);
}

void TPixolanView::LayersClear(bool clearLayer0) {
    WaitForImageReady();
    if (clearLayer0) {
        // Both checks stand before the first change to the stack.
        CheckFree(&Proc()); // a running filter would go on with what is left
        CheckNotWritten(fPixolanIO.get(), LayerAt(0).Bitmap());
    }
    LayersCancelEditor(false);
    std::vector<int> upper = LayersOf(pxliAll);
    // The lowest layer always stays in the stack; it is only reset if `clearLayer0` is set.
    upper.erase(upper.begin());
    const TLayers gone = TakeLayers(upper);
    fModified |= !gone.empty();
    if (clearLayer0)
        ResetBackground(*fLayers.front());
    StackChanged(0, false);
    clearLayer0 ? Clear() : Update();
}

// Arranging

void TPixolanView::LayersArrange(int layer, int newIndex, bool swapBackgroundProps) {
    LayersArrangeEx(layer, newIndex, fLayerOptions.Has(loAutoUndoChangesByCode), false, swapBackgroundProps);
}

// For a view that crops all layers to the background: keeps the edge in its place when another layer becomes
// the lowest. `StackChanged` must follow.
void TPixolanView::PutBlankBackgroundBelow() {
    TPXLayer& old = LayerAt(0);
    std::unique_ptr<TPXLayer> blank = CreateBackgroundLayer();
    // Copied for the size and format only; the next line makes each pixel transparent.
    blank->Bitmap()->Assign(*old.Bitmap());
    blank->Bitmap()->Fill(TRGBA{255, 255, 255, 0});
    blank->SetBounds(old.PosXD(), old.PosYD(), old.WidthD(), old.HeightD());
    blank->SetLocked(false);
    SwapBackgroundProps(*blank, old);
    old.SetVisibleBox(true);
    fLayers.insert(fLayers.begin(), std::move(blank));
    // The layers have moved up by one, so the index must follow to mean the same layer.
    ++fLayersCurrent;
}

// Moves the layers and their masks as one block. Upwards its last layer lands at the index, downwards its
// first.
void TPixolanView::LayersArrangeEx(int layer, int newIndex, bool saveUndo, bool callLayerNotify,
                                   bool swapBackgroundProps) {
    if (layer == pxliAll || LayersOf(layer).empty())
        return;
    WaitForImageReady();
    LayersCancelEditor(true);
    const std::vector<int> block = WithMasks(LayersOf(layer));
    if (block.empty())
        return;
    const int count = LayersCount();
    // The steps count from the ends of the block: for {2, 3}, `OneDown` is 1 and `OneUp` is 4,
    // limited to the stack.
    if (newIndex == ToBottom || newIndex == OneDown)
        newIndex = newIndex == ToBottom ? 0 : std::max(block.front() - 1, 0);
    else if (newIndex == ToTop || newIndex == OneUp)
        newIndex = newIndex == ToTop ? count - 1 : std::min(block.back() + 1, count - 1);
    if (!IsLayerIndex(newIndex))
        return;

    // From here on `order` lists the old indexes in their new sequence. The stack itself isn't
    // touched until the result is known to be possible.
    std::vector<int> order = LayersOf(pxliAll);
    std::erase_if(order, [&](int index) { return Holds(block, index); });
    const bool upwards = newIndex > block.front();
    // A place among the layers that remain. Of six layers, moving {1, 2} to 4 leaves {0, 3, 4, 5}
    // and gives place 3, so the order is 0, 3, 4, 1, 2, 5. The inner maximum makes sure that a
    // block moves up at least one place, even if the index lies within it.
    int place = std::clamp(upwards ? std::max(newIndex - int(block.size()) + 1, block.front() + 1) : newIndex,
                           0, int(order.size()));
    const auto splitsMask = [&] {
        return place > 0 && place < int(order.size()) && LayerAt(order[size_t(place)]).IsMask();
    };
    // A block must not come between a layer and its mask. Downwards it goes below both; the later
    // loop moves it above instead.
    while (!upwards && splitsMask())
        --place;
    if (place == 0 && !order.empty() && !CanBeBackground(LayerAt(block.front())))
        place = 1;
    while (splitsMask())
        ++place;
    order.insert(order.begin() + place, block.begin(), block.end());
    // A sorted list means that nothing would move. This returns before an undo step is begun.
    if (std::is_sorted(order.begin(), order.end()) || !CanBeBackground(LayerAt(order.front())))
        return;

    TPixolanProc::TUnfinished arrangement = BeginLayersChange(
        *this, saveUndo && Proc().AutoUndo(), PXMsg_ArrangeLayers, pxuObjectsAndLayers, pxopArrangeLayers);
    // The indexes in `order` would no longer fit the stack.
    if (LayersCount() != count)
        return;
    const bool changesBackground = swapBackgroundProps && order.front() != 0;
    if (changesBackground && fLayersCropped && !IsEmptyBackground(LayerAt(0)) &&
        LayerAt(order.front()).LayerRect() != LayerAt(0).LayerRect()) {
        PutBlankBackgroundBelow();
        // The blank layer has pushed the others up: {2, 0, 1} becomes {3, 1, 2}, and then {0, 3,
        // 1, 2}.
        for (int& index : order)
            ++index;
        order.insert(order.begin(), 0);
    } else if (changesBackground) {
        SwapBackgroundProps(LayerAt(0), LayerAt(order.front()));
    }
    TakeBottomFrom(LayerAt(0), LayerAt(order.front()));
    arrangement.Commit();
    // The place of the old index in `order` is the new index: in {0, 3, 1, 2} the layer 3 becomes
    // 1.
    const int current = int(std::find(order.begin(), order.end(), fLayersCurrent) - order.begin());
    // Read with the old indexes, before `StackChanged` can mark the current layer. The loop below
    // puts the marks back through `order`.
    const std::vector<int> selected = LayersOf(pxliSelected);
    fLayers = TakeLayers(order);
    StackChanged(current, false);
    for (int i = 0; i < LayersCount(); ++i)
        MarkLayer(i, Holds(selected, order[size_t(i)]), false);
    const bool isHeard = NoteChange(pxicLayers, true);
    Update();
    if (callLayerNotify)
        DoLayerNotify(fLayersCurrent, pxlArranged);
    else if (isHeard)
        TellImageChange(pxicLayers);
}

// Properties by name

void TPixolanView::LayersSetPropertiesEx(int layer, const QStringList& lines, bool saveUndo,
                                         const QString& undoText) {
    if (LayersOf(layer).empty())
        return;
    // The undo step is complete before the first layer is changed.
    BeginLayersChange(*this, saveUndo && Proc().AutoUndo(),
                      undoText.isEmpty() ? LookupMsgWord(PXMsg_SetLayerProperties) : undoText, pxuLayer,
                      pxopLayerProperties)
        .Commit();
    ChangeLayers(layer, [&](int, TPXLayer& each) {
        each.SetProperties(lines);
        return true;
    });
}

void TPixolanView::LayersSetProperties(int layer, const QStringList& lines) {
    LayersSetPropertiesEx(layer, lines, fLayerOptions.Has(loAutoUndoChangesByCode), {});
}

void TPixolanView::LayersSetProperties(int layer, const QString& name, const QString& value) {
    if (LayersOf(layer).empty())
        return;
    SaveLayersUndo(loAutoUndoChangesByCode, PXMsg_SetLayerProperties, pxuLayer, pxopLayerProperties);
    ChangeLayers(layer, [&](int, TPXLayer& each) {
        each.SetProperties(name, value);
        return true;
    });
}

// `change` returns whether it has changed the layer. It may run handlers, which may remove layers.
void TPixolanView::ChangeLayers(int layer, const std::function<bool(int index, TPXLayer&)>& change) {
    WaitForImageReady();
    bool changed = false;
    // The indexes are chosen once, before the first change, and each is tested again because
    // handlers may have shortened the stack.
    for (const int index : LayersOf(layer))
        if (IsLayerIndex(index)) {
            const std::shared_ptr<TPXLayer> held = fLayers[size_t(index)]; // a handler may remove it
            changed |= change(index, *held);
        }
    if (changed) {
        // Holds during this update only, and only while a layer is being dragged or turned.
        const TControlScope onlyLayers = Temporarily(fOnlyLayersChange, IsLayerTransforming());
        Update();
    }
}

void TPixolanView::ChangeUnlockedLayers(bool selectedOnly,
                                        const std::function<void(int index, TPXLayer&)>& change) {
    ChangeLayers(selectedOnly ? pxliSelected : pxliAll, [&](int index, TPXLayer& layer) {
        // Locked layers count as unchanged, so nothing is updated if all of them are locked.
        if (layer.Locked())
            return false;
        change(index, layer);
        return true;
    });
}

}
