// The stack of layers, the current one, and the notifications about them.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "layers/model/layer_look.h"
#include "processing/pixolanproc.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/mapped_mask.h"
#include "viewer/services/view_document.h"

namespace pixolan {

// Answers which layers an index means, which one is current and what box they cover, and passes
// changes on to the view and its handlers. Code that alters the stack ends in `StackChanged`,
// which forgets the current index and calls `SetLayersCurrentEx`. That sets `fLayersCurrent`, lets
// `UseCurrentLayerBitmap` point `fPXBitmap` at the right picture and carries the selection over.
// `LayersOf` turns an index or a constant for several layers into a list. Much of the code reads
// `fLayers.front()` unchecked, so the stack must hold at least one layer.
TPXLayer& TPixolanView::GetLayer(int index) {
    if (!IsLayerIndex(index))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return LayerAt(index);
}

// Null while no layer is current, as in the middle of `StackChanged`. `SetLayersCurrentEx` uses
// that to skip the steps that concern the layer being left.
TPXLayer* TPixolanView::CurrentLayer() {
    return IsLayerIndex(fLayersCurrent) ? &LayerAt(fLayersCurrent) : nullptr;
}

// The list is ascending, and callers such as `LayersRemoveEx` run a binary search on it. With
// layers 1 and 2 of four marked, `pxliSelected` gives {1, 2}; an index outside the stack gives an
// empty list. Without multi-select the marks aren't read, and the current layer stands for the
// selection.
std::vector<int> TPixolanView::LayersOf(int index) {
    if (index == pxliSelected && !fLayerOptions.Has(loAllowMultiSelect))
        index = fLayersCurrent;
    std::vector<int> indexes;
    for (int i = 0; i < LayersCount(); ++i)
        if (index == pxliAll || index == i || (index == pxliSelected && LayerAt(i).Selected()))
            indexes.push_back(i);
    return indexes;
}

std::unique_ptr<TPXLayer> TPixolanView::CreateBackgroundLayer() {
    auto background = std::make_unique<TPXImageLayer>(this, 1, 1);
    background->SetVisibleBox(false);
    background->SetLocked(true);
    // A new placeholder of one pixel must not count as a change by the user.
    background->Bitmap()->SetModified(false);
    return background;
}

TIOParams& TPixolanView::LayersIOParams() {
    return IO().Params();
}

// The current layer

void TPixolanView::UseCurrentLayerBitmap() {
    // With no current layer, where the index is -1, the lowest layer takes its place.
    TPXLayer& current = LayerAt(std::max(fLayersCurrent, 0));
    // Tells whether `fPXBitmap` belongs to the current layer. While a line or polyline is current,
    // `fPXBitmap` points at the picture of the lowest layer instead, so code that means the
    // current layer has to test this flag first.
    fPXBitmapValid = current.Kind() == pxlkImage;
    fPXBitmap = fPXBitmapValid ? current.Bitmap() : fLayers.front()->Bitmap();
    if (!fIsNavigator)
        fPXBitmap->SetOwner(this);
    ShareBitmapWithNavigator();
    CallBitmapChangeEvents(pxctGeneral);
}

// The new bitmap isn't used, because `UseCurrentLayerBitmap` fetches it from the layer. The layer
// must therefore hold it before this is called.
void TPixolanView::ReplaceCurrentBitmap(TPXBitmap& oldBitmap, TPXBitmap&) {
    if (fPXBitmap == &oldBitmap)
        UseCurrentLayerBitmap();
    else if (fLayersCurrent >= 0)
        ShareBitmapWithNavigator();
}

void TPixolanView::StackChanged(int current, bool deselectOthers) {
    const TControlScope silence = HeldNotices();
    if (fLegacyBitmap)
        fLayers.front()->Bitmap()->SetLocation(pxTBitmap);
    // The same number may now stand for another layer. With -1 here, `SetLayersCurrentEx` takes
    // the index as new and sets up bitmap and selection again, even if the number is unchanged.
    fLayersCurrent = -1;
    // When the top one of four layers was current and is gone, 3 becomes 2.
    SetLayersCurrentEx(std::clamp(current, 0, LayersCount() - 1), false, deselectOthers, true);
}

// Returns whether the current layer or a mark has changed. `doUpdate` holds back only the
// redrawing; the selection handlers are called in either case.
bool TPixolanView::SetLayersCurrentEx(int index, bool userAction, bool deselectOthers, bool doUpdate) {
    if (CurrentLayer() && index != fLayersCurrent)
        fInteractionList.MakeWay();
    const bool multiSelect = fLayerOptions.Has(loAllowMultiSelect);
    bool changed = false;
    for (int i = 0; deselectOthers && multiSelect && i < LayersCount(); ++i)
        if (i != index)
            changed |= MarkLayer(i, false, userAction);
    if (IsLayerIndex(index) && index != fLayersCurrent) {
        if (CurrentLayer())
            WaitForImageReady();
        // Goes down to the nearest selectable layer: if 3 and 2 can't be selected but 1 can,
        // asking for 3 gives 1. Layer 0 ends the search even if it isn't selectable.
        while (LayersSelectConstrains && index > 0 && !LayerAt(index).Selectable())
            --index;
        fLayersCurrent = index;
        fNudgeStep = 0;
        // The selection counts from the corner of the current layer, but stays where it is on the screen.
        const std::shared_ptr<TPXLayer> old = fSelectionLayer.lock();
        // `fSelectionLayer` doesn't keep its layer alive, so `old` is null once that layer is
        // gone. If the stack has only been reordered, `old` is the same layer and the mask can
        // stay as it is.
        const bool isOther = old && old != fLayers[size_t(index)];
        const TPoint oldPosition = isOther ? TPoint{old->PosX(), old->PosY()} : TPoint();
        fSelectionLayer = fLayers[size_t(index)];
        UseCurrentLayerBitmap();
        if (fSelected && isOther)
            try {
                // Qt applies the left factor first: from a pixel of the new layer to the picture,
                // then back to a pixel of the old one. With the old layer at x = 4 and the new one
                // at x = 10, both unscaled, the new pixel 0 comes from the old pixel 6.
                const QTransform toOldPixels =
                    ToPicture(*CurrentLayer(), SelectionSpace()) *
                    ToPicture(*old, {fSelectionMask->Width(), fSelectionMask->Height()}).inverted();
                // A mere shift needs no resampling of the mask, so the selection is only moved.
                if (ShownDocument() || toOldPixels.type() <= QTransform::TxTranslate) {
                    SelectionFollowsLayer(oldPosition);
                } else {
                    // `MapMask` reads the old mask while it writes the new one, so it needs a copy
                    // to read from.
                    TPXMask selected;
                    selected.Assign(fSelectionMask.get());
                    PrepareSelecting();
                    SelectInMask(pxspReplace, [&](int) { MapMask(selected, toOldPixels, *fSelectionMask); });
                }
            } catch (const std::bad_alloc&) { // there is no room for the selection
                // The change of layer goes on without a selection.
                Deselect();
            }
        changed = true;
    }
    // The group and the mask follow only if this layer wasn't marked before. `index` may be lower
    // here than the one asked for, because of the search above.
    if (multiSelect && IsLayerIndex(index) && LayerAt(index).Selectable() && MarkLayer(index, true, false)) {
        LayersSelectByGroupIndex(LayerAt(index).GroupIndex(), true, userAction);
        LayersSelectMaskOfLayer(index, true, userAction);
        changed = true;
    }
    if (changed && doUpdate) {
        if (userAction)
            DrawLayersFastForAWhile();
        Update();
    }
    if (changed)
        DoLayerSelectionChange();
    return changed;
}

// Geometry

TDRect TPixolanView::LayersRectD(bool selectedOnly, bool excludeLayer0) {
    return BoxOfLayers(selectedOnly, excludeLayer0, CroppingRect(*fLayers.front()));
}

// Joins the boxes of the layers: (10, 10, 50, 50) and (40, 0, 90, 30) give (10, 0, 90, 50). A
// shown document overrides this with its own rectangle, whatever the arguments.
TDRect TPixolanView::BoxOfLayers(bool selectedOnly, bool excludeLayer0, const std::optional<TRect>& edge) {
    if (const TPXViewDocument* document = ShownDocument())
        return document->DocumentRect();
    // Starts without a value instead of with an empty rectangle, which would pull the origin into
    // the result: a layer from 100 to 200 would then give 0 to 200.
    std::optional<TDRect> all;
    for (const int i : LayersOf(selectedOnly ? pxliSelected : pxliAll)) {
        TPXLayer& layer = LayerAt(i);
        const TRect box = i == 0 ? CoveredRect(layer)
                          : edge ? CroppedRect(layer, *edge, fLayersCropped)
                                 : DrawnRect(layer);
        if ((i == 0 && excludeLayer0) || (layer.IsMask() && !selectedOnly) || box.IsEmpty())
            continue;
        const TDRect before = all.value_or(box);
        all = {std::min<double>(before.Left, box.Left), std::min<double>(before.Top, box.Top),
               std::max<double>(before.Right, box.Right), std::max<double>(before.Bottom, box.Bottom)};
    }
    return all.value_or(TDRect());
}

TPXRectangle TPixolanView::LayersRect(bool selectedOnly, bool excludeLayer0) {
    return DRectToRectangle(LayersRectD(selectedOnly, excludeLayer0));
}

// This is the width of the box around all layers, not that of the widest one. Layers from 0 to 100
// and from 150 to 250 give 250.
int TPixolanView::MaxLayerWidth() {
    return ShownDocument() ? ShownDocument()->PageRect().Width() : LayersRect(false, false).width;
}

int TPixolanView::MaxLayerHeight() {
    return ShownDocument() ? ShownDocument()->PageRect().Height() : LayersRect(false, false).height;
}

bool TPixolanView::UpdateLayersRect() {
    // The rectangle stays during a drag. Otherwise a centred picture would slide away under a layer that is
    // dragged, and any picture under one that is turned.
    if (fDrawingToBitmap || (IsLayerTransforming() && (Center() || InteractionState() == pxisRotatingLayer)))
        return false;
    const TPXRectangle old = fLayersRect;
    // A dynamic canvas grows with the layers. Otherwise the size of the lowest layer counts,
    // measured from the origin, wherever that layer lies.
    if (fLayerOptions.Has(loDynamicCanvas) || ShownDocument())
        fLayersRect = LayersRect(false, false);
    else
        fLayersRect = {0, 0, fLayers.front()->Width(), fLayers.front()->Height()};
    return old != fLayersRect;
}

int TPixolanView::LayerSnapPos(double position) {
    const int rounded = RoundCoordinate(position);
    // A step below 6 turns snapping off, as does a missing `loSnapToPos`; the position is then
    // only rounded.
    if (LayersSnapDist < 6 || !fLayerOptions.Has(loSnapToPos))
        return rounded;
    const TPXLayer& background = *fLayers.front();
    return SnapToStep(rounded, LayersSnapDist,
                      background.BorderColor() == clNone ? 0 : background.BorderWidth(), 0);
}

// Editing

bool TPixolanView::IsLayerEditingMode() {
    if (fLayerEditingMode)
        return true;
    const TPXLayer& picture = *fLayers.front();
    // While measuring, a single layer above the picture doesn't count as editing, even if the
    // picture is moved or turned.
    if (LayersCount() == 2 && IsMeasuringInteract(fMouseInteractGeneral))
        return false;
    return LayersCount() > 1 || picture.PosX() != 0 || picture.PosY() != 0 || picture.Rotate() != 0 ||
           !picture.IsOriginalSize();
}

void TPixolanView::SetLayerEditingMode(bool editing) {
    if (std::exchange(fLayerEditingMode, editing) != editing)
        Update();
}

// `pxfFast` holds for as long as layers are edited. `pxfDelayed` holds only while the view is
// unsettled, or during a drag or the drawing of a line if the settings ask for it, and not while
// measuring.
bool TPixolanView::LayersFastDrawingActive() {
    if (!IsLayerEditingMode() || LayersFastDrawing != pxfDelayed)
        return IsLayerEditingMode() && LayersFastDrawing == pxfFast;
    const TPXInteractionState state = InteractionState();
    const bool sizing = MouseCapture() && (state == pxisMovingLayer || state == pxisResizingLayer) &&
                        PXGlobalSettings().LayerFastDrawingEffects().Has(pxleNoUpdateWhileSizing);
    const bool drawing = (state == pxisCreatingLineLayer || state == pxisEditingLineLayer) &&
                         PXGlobalSettings().LayerFastDrawingEffects().Has(pxleNoAntiAlias);
    return (fViewStable != 0 || sizing || drawing) && !IsMeasuringInteract(fMouseInteractGeneral);
}

bool TPixolanView::WantsLayersUndo(TPXLayerOption who) {
    return fLayerOptions.Has(who) && Proc().AutoUndo() && Proc().UndoLimit() > 0;
}

// Commits at once, so it suits callers that are sure to make their change. Those that may still
// give up, such as `LayersRemoveEx`, keep the unfinished change and commit it later.
void TPixolanView::SaveLayersUndo(TPXLayerOption who, TMsgLanguageWords caption, TPXUndoSource source,
                                  TPXOperation operation) {
    BeginLayersChange(*this, WantsLayersUndo(who), caption, source, operation).Commit();
}

// Settings

void TPixolanView::SetLayerOptions(TPXLayerOptions options) {
    // Taken out before the comparison below, so a difference in this option alone causes no
    // update.
    options.Exclude(loKeyboardShortcuts);
    // The marks are cleared while the old options still hold. Without multi-select,
    // `SetLayersCurrentEx` no longer changes them.
    if (fLayerOptions.Has(loAllowMultiSelect) && !options.Has(loAllowMultiSelect))
        LayersDeselectAll();
    if (std::exchange(fLayerOptions, options) != options)
        Update();
}

QStringList& TPixolanView::LayerDefaults() {
    return fLayerDefaults;
}

void TPixolanView::SetLayersCropped(bool cropped) {
    if (std::exchange(fLayersCropped, cropped) != cropped)
        Update();
}

void TPixolanView::SetLayersDrawBox(bool draw) {
    if (std::exchange(fLayersDrawBox, draw) != draw)
        ComponentStuffChanged();
}

// A change to -1 keeps what is cached; a change to another value drops it.
void TPixolanView::SetLayersCaching(int caching) {
    if (std::exchange(fLayersCaching, caching) != caching && caching != -1)
        LayersCacheReset(pxliAll);
}

void TPixolanView::LayersCacheReset(int) {
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        layer->InvalidateCache();
}

// Notification

void TPixolanView::DoLayerNotify(int layer, TPXLayerEvent event) {
    // Relies on the order of the enum: each event from `pxlLeftClicked` to `pxlMouseOver` is
    // dropped if it hit no layer. A value inserted between the two falls under this rule as well.
    if (layer < 0 && event >= pxlLeftClicked && event <= pxlMouseOver)
        return;
    constexpr TSet<TPXLayerEvent> Changes{pxlMoved,  pxlResized,     pxlRotated, pxlEdited, pxlCreated,
                                          pxlAction, pxlEditedProps, pxlMerged,  pxlGrouped};
    // The callers have noted these changes before they updated the view.
    constexpr TSet<TPXLayerEvent> Noted{pxlArranged, pxlRemoved};
    // `NoteChange` runs only for the events in `Changes`. For removed and arranged layers this
    // merely asks whether the change may be told, since a second note would count it twice.
    const bool isChange = Noted.Has(event)
                              ? !fDestroying && !fInteractionList.ImageChangedExclusive(pxicLayers)
                              : Changes.Has(event) && NoteChange(pxicLayers, true);
    {
        constexpr TSet<TPXLayerEvent> ExOnly{pxlBeginResizing, pxlBeginRotating, pxlBeginMoving,
                                             pxlBeginCreating, pxlBeforeRemove,  pxlRemoved};
        const TControlScope base = InOwnersBase();
        // `OnLayerNotify` gets only indexes that are in the stack. `OnLayerNotifyEx` also gets the
        // constants for several layers, and the events that announce something.
        if (IsLayerIndex(layer) && !ExOnly.Has(event))
            Fire(OnLayerNotify, *this, layer, event);
        Fire(OnLayerNotifyEx, *this, layer, event);
    }
    if (isChange)
        TellImageChange(pxicLayers);
    else if (event == pxlSelected || event == pxlDeselected)
        CallBitmapChangeEvents(pxctLayerSelection);
}

void TPixolanView::DoNewLayer(int layer, TPXLayerKind kind) {
    Fire(OnNewLayer, *this, layer, kind);
}

// While layers are being inserted or restored, the change isn't reported: the next `Update` does that.
void TPixolanView::DoLayerSelectionChange() {
    // Also clears a notice left over from a locked time, as the handler is called right here.
    fPendingSelectionChange = fLockUpdate > 0;
    if (!fPendingSelectionChange)
        Fire(OnLayerSelectionChange, *this, CurrentLayer());
}

void TPixolanView::LayerSelectionChanged(TPXLayer& layer) {
    CallBitmapChangeEvents(pxctLayerSelection);
    Update();
    Fire(OnLayerSelectionChange, *this, &layer);
}

}
