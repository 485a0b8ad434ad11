// Merging layers, and flattening the whole stack.
#include <algorithm>

#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/occupancy.h"
#include "io/component/operation.h"
#include "io/pixolanio.h"
#include "processing/component/undo.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Thrown while the change is still uncommitted and the merge itself has not replaced any layer.
static EPXException LayersChangedMeanwhile() {
    return EPXException("The layers were changed while they were being merged");
}

TMergeSettings TPixolanView::MergeSettings() const {
    // Needs at least one layer, as the background colour is taken through the bottom one. Callers
    // adjust the copy they get, for example its scale or thumbnail size.
    return {InDocument(*fLayers.front(), fBackground), LayersMergeFilter, LayersRotationFilter,
            fLayersCropped};
}

// Keeps handlers from changing the pictures while they are being merged.
static std::vector<TPXUse> OccupyPictures(std::span<const TMaskedLayer> layers) {
    // The pictures stay occupied as long as the returned vector holds its entries, so a caller
    // must keep it during the merge.
    std::vector<TPXUse> uses;
    for (const TMaskedLayer& each : layers)
        for (TPXLayer* layer : {each.Layer, each.Mask})
            if (layer && layer->Kind() == pxlkImage)
                uses.push_back(Occupy(layer->Bitmap()));
    return uses;
}

// Merging. The new layer is complete before any old one goes.

// The merged layer takes the place of the first one. A mask in `indexes` is merged into its layer.
void TPixolanView::MergeLayers(const std::vector<int>& indexes, bool removeUpper, bool isAll) {
    WaitForImageReady();
    LayersCancelEditor(true);
    // Holds the layers themselves, not their indexes, because a handler may move them before the
    // merge begins. Masks are left out here, as each comes back through its layer, and a layer
    // named twice counts once.
    TLayers chosen;
    for (const int index : indexes)
        if (!GetLayer(index).IsMask() && !std::ranges::count(chosen, fLayers[size_t(index)]))
            chosen.push_back(fLayers[size_t(index)]);
    if (chosen.empty())
        return;
    TPixolanProc::TUnfinished merge =
        BeginLayersChange(*this, WantsLayersUndo(loAutoUndoChangesByCode), PXMsg_MergeLayers,
                          pxuObjectsAndLayers, pxopMergeLayers);
    // Handlers may have changed the stack.
    std::vector<int> merged;
    // Looks up where the chosen layers are now, in the order of `chosen`, so that the first one
    // still decides the place.
    for (const std::shared_ptr<TPXLayer>& layer : chosen) {
        const auto found = std::ranges::find(fLayers, layer);
        if (found == fLayers.end())
            throw LayersChangedMeanwhile();
        merged.push_back(int(found - fLayers.begin()));
    }
    std::vector<TMaskedLayer> sources;
    for (const int index : merged)
        sources.push_back({&LayerAt(index), LayerAt(index).GetLayerMask()});
    // When both layers have a mask, the result keeps a mask that is open wherever either was.
    std::unique_ptr<TPXLayer> jointMask;
    // The first layer is merged without its mask, which passes into the joint one, while the
    // second is still merged through its own. With more than two layers, or when merging all, no
    // mask is kept.
    if (!isAll && sources.size() == 2 && sources[0].Mask && sources[1].Mask) {
        jointMask = std::make_unique<TPXImageLayer>(this, *std::exchange(sources[0].Mask, nullptr), 1, false);
        MergeMaskBitmaps(*jointMask, *sources[1].Mask);
    }

    fProgressTask = pxtLayers;
    // Resets the task on an exception too.
    const TControlScope task = AtEnd([this] { fProgressTask = pxtUnknown; });
    const bool onBackground = std::find(merged.begin(), merged.end(), 0) != merged.end();
    // Keeps the layers alive for the plain pointers in `sources` while progress handlers run, and
    // shows afterwards whether they changed the stack.
    const TLayers stack = fLayers;
    std::vector<TPXUse> uses = OccupyPictures(sources);
    std::unique_ptr<TPXLayer> result = MergedLayer(this, sources, merged.front() == 0, MergeSettings(),
                                                   [&](int percent) { Fire(fOnProgress, this, percent); });
    uses.clear();
    if (fLayers != stack)
        throw LayersChangedMeanwhile();
    // Without removeUpper only the first layer goes, together with its mask, and the others stay
    // beside the result. The search below needs these indexes in ascending order.
    const std::vector<int> going = WithMasks(removeUpper ? merged : std::vector{merged.front()});
    // Counts the departing layers under the first one, since they shift its place. If 3 and 1 are
    // merged in this order and have no masks, one lies below, so the result goes to 3 - 1 = 2,
    // still right above the former layer 2.
    const int below = int(std::lower_bound(going.begin(), going.end(), merged.front()) - going.begin());
    // If the background goes, the result must become the new bottom, even when the background was
    // not named first.
    const int place = onBackground && removeUpper ? 0 : merged.front() - below;
    // What can call the merge off lies before this line; from here on the stack is changed.
    merge.Commit();
    // Keeps the removed layers alive until the function returns, beyond the notices about the
    // changed stack.
    const TLayers gone = TakeLayers(going);
    fLayers.insert(fLayers.begin() + place, std::move(result));
    if (jointMask)
        fLayers.insert(fLayers.begin() + place + 1, std::move(jointMask));
    StackChanged(place, false);
    UpdateChanged(pxicPixels);
    if (isAll)
        Fire(fOnFinishWork, this);
}

void TPixolanView::LayersMerge(int layer1, int layer2, bool removeUpperLayer) {
    // The same layer given twice is left alone. Sorting makes the lower one the first, so the
    // result takes its place.
    if (&GetLayer(layer1) != &GetLayer(layer2))
        MergeLayers({std::min(layer1, layer2), std::max(layer1, layer2)}, removeUpperLayer, false);
}

void TPixolanView::LayersMerge(const TPXArrayOfInteger& layers) {
    if (layers.empty())
        FinishEditing(); // removes a ruler, which must not be merged
    // An empty list means all layers. They are collected after the editing is finished, which may
    // have changed the stack.
    const std::vector<int> indexes = layers.empty() ? LayersOf(pxliAll) : layers;
    if (indexes.size() > 1)
        MergeLayers(indexes, true, layers.empty());
}

void TPixolanView::LayersMergeSelected(bool includeBackground) {
    FinishEditing();
    std::vector<int> indexes = LayersOf(pxliSelected);
    // Has to stop here, because LayersMerge would take an empty list for all layers.
    if (indexes.empty())
        return;
    // Put in front so that MergeLayers treats it as the first layer and merges onto the
    // background.
    if (includeBackground && indexes.front() != 0)
        indexes.insert(indexes.begin(), 0);
    LayersMerge(indexes);
}

void TPixolanView::LayersMergeTo(int layer1, int layer2, TPXBitmap& destination) {
    WaitForImageReady();
    TPXLayer &lower = GetLayer(std::min(layer1, layer2)), &upper = GetLayer(std::max(layer1, layer2));
    // An upper layer that is a mask is applied to the lower one as its mask, which leaves a single
    // source instead of two.
    const std::vector<TMaskedLayer> sources =
        upper.IsMask() ? std::vector<TMaskedLayer>{{&lower, &upper}}
                       : std::vector<TMaskedLayer>{{&lower}, {&upper, upper.GetLayerMask()}};
    const TLayers stack = fLayers; // keeps them alive: a handler may remove them
    const std::vector<TPXUse> uses = OccupyPictures(sources);
    TMergeSettings settings = MergeSettings();
    settings.Cropped = false;
    const auto merged = MergedLayer(nullptr, sources, std::min(layer1, layer2) == 0, settings);
    destination.AssignEx(*merged->Bitmap(), false);
}

// Flattening

void TPixolanView::LayersMergeAll(bool alphaCompositing) {
    // Comes before the count, as finishing may remove a ruler from the stack.
    FinishEditing();
    if (LayersCount() < 2)
        return;
    if (alphaCompositing) {
        LayersMerge({});
        return;
    }
    WaitForImageReady();
    const bool savesUndo = WantsLayersUndo(loAutoUndoChangesByCode);
    TPixolanProc::TUnfinished merge = BeginLayersChange(
        *this, savesUndo, PXMsg_MergeLayers, pxuObjectsAndLayers, pxopMergeLayers, TChanging::InSteps);
    {
        // Notices are held only within this block, so the update after it is sent once the
        // flattened picture is committed.
        const TControlScope silence = HeldNotices();
        DrawAllOnBackground();
        merge.Commit();
    }
    UpdateChanged(pxicPixels);
}

void TPixolanView::DrawAllOnBackground() {
    // Taken before the layers are cleared, as it depends on all of them and is needed again for
    // the final position.
    const TPXRectangle place = LayersRect(false, false);
    TPXBitmap flat;
    {
        // The inner block ends the occupation of the pictures before the background is
        // overwritten. Until then everything is drawn into `flat`, so a failure leaves the stack
        // untouched.
        const TLayers stack = fLayers;
        const std::vector<TPXUse> uses = OccupyPictures(PairWithMasks(stack));
        LayersDrawTo(flat, true);
        if (fLayers != stack)
            throw LayersChangedMeanwhile();
        TakeWhatIsSaidOf(LayerAt(0), RectangleToRect(place), flat);
    }
    LayersClear(false);
    ResetBackground(LayerAt(0));
    fPXBitmap->ResetSettings();
    fPXBitmap->AssignEx(flat, false);
    // If layers stick out beyond the left or upper edge, the corner is negative, and moving the
    // background there keeps its content in place.
    LayerAt(0).SetBounds(place.x, place.y, 0, 0);
}

void TPixolanView::LayersDrawTo(TPXBitmap& destination, bool adjustBitmap) {
    WaitForImageReady();
    Settle();
    const TPXRectangle all = LayersRect(false, false);
    if (adjustBitmap) {
        // Summed as double, since the pixels of many large layers could exceed an int. The check
        // comes before the destination is allocated or resized.
        double stored = 0;
        for (const std::shared_ptr<TPXLayer>& layer : fLayers)
            stored += StoredPixels(*layer);
        CheckMergedArea(RectangleToRect(all), stored);
    }
    const TColor background = ColorToRGB(InDocument(LayerAt(0), fBackground));
    if (destination.IsEmpty() && adjustBitmap)
        destination.Allocate(all.width, all.height, background);
    destination.SetPixelFormat(px24RGB);
    if (adjustBitmap)
        destination.Resize(all.width, all.height, background);
    // Without adjustBitmap an empty destination has no size to paint into, and the view's layout
    // is left alone.
    if (destination.IsEmpty())
        return;

    // For this one painting, the destination is the window of a view at 100 %.
    const TControlScope layout = AtEnd([this, zoomX = fZoomX, zoomY = fZoomY, view = TPoint{fViewX, fViewY}] {
        // Runs on an exception too, because the scope exists before the first change. The zooms
        // and the position come back first, since the updates after them compute from these
        // values.
        fDrawingToBitmap = false;
        StoreZoom(TAxis::X, zoomX);
        StoreZoom(TAxis::Y, zoomY);
        fViewX = view.X;
        fViewY = view.Y;
        UpdateLayersRect();
        UpdateExtents();
        UpdateSourceAndTables();
        RenderAgain();
    });
    // Declared after the layout scope and therefore undone before it: the layout is rebuilt with
    // the former lock count and edited layer already back.
    const TControlScope lock = Temporarily(fLockUpdate, fLockUpdate + 1);
    const TControlScope editor = Temporarily(fTextEditingLayer, -1);
    fDrawingToBitmap = true;
    StoreZoom(TAxis::X, 100);
    StoreZoom(TAxis::Y, 100); // pixel for pixel, whatever their shape
    fViewX = fViewY = 0;
    // Moves the corner of the joint rectangle to the destination's origin: if the leftmost layer
    // begins at -30, the offset is 30 and its first column lands in column 0.
    fOffX = -all.x;
    fOffY = -all.y;
    fZZWW = fExtX = LayerAt(0).Width();
    fZZHH = fExtY = LayerAt(0).Height();
    fLayersRect = {0, 0, fExtX, fExtY};
    PaintToEx(destination, nullptr, false, false);
}

// Saving what all layers show, without changing them

// A copy of the view's stack, as a handler may remove layers there.
using TStack = std::vector<std::shared_ptr<TPXLayer>>;

// Returns false to call the merge off, whose result is then null or false.
using TGoesOn = std::function<bool(int percent)>;

static std::unique_ptr<TPXImageLayer> Merged(const TStack& stack, const TMergeSettings& settings,
                                             const TGoesOn& goesOn) {
    const std::vector<TMaskedLayer> layers = PairWithMasks(stack);
    const std::vector<TPXUse> uses = OccupyPictures(layers);
    // An exception is the way out of MergedLayer, whose progress function returns nothing. The
    // type is local, so the handler below catches no real failure by mistake.
    struct TCalledOff {};
    try {
        return MergedLayer(nullptr, layers, true, settings, [&](int percent) {
            if (goesOn && !goesOn(percent))
                throw TCalledOff();
        });
    } catch (const TCalledOff&) {
        return nullptr;
    }
}

static bool MergeTo(TPXBitmap& destination, const TStack& stack, const TMergeSettings& settings,
                    const TGoesOn& goesOn) {
    // A single layer that looks like its bitmap is copied directly, without a merge and without
    // asking goesOn.
    if (stack.size() == 1 && LooksLikeItsBitmap(*stack.front())) {
        destination.AssignEx(*stack.front()->Bitmap(), false);
        return true;
    }
    const auto merged = Merged(stack, settings, goesOn);
    // A merge that was called off leaves the destination as it was.
    if (merged)
        destination.AssignEx(*merged->Bitmap(), false);
    return merged != nullptr;
}

std::unique_ptr<TPXImageLayer> TPixolanView::MergedStack(TColor background, const TGoesOn& goesOn,
                                                         double scale) {
    TMergeSettings settings = MergeSettings();
    settings.Background = background;
    settings.Scale = scale;
    return Merged(TStack(fLayers), settings, goesOn);
}

std::unique_ptr<TPXImageLayer> TPixolanView::MergedAlone(int layer, TSize thumbnail) {
    // Holds the layer and its mask alive during the merge. The mask is found by WithMasks, and an
    // index outside the stack makes at() throw.
    TStack stack;
    for (const int index : WithMasks({layer}))
        stack.push_back(fLayers.at(size_t(index)));
    const std::vector<TMaskedLayer> alone = PairWithMasks(stack);
    const std::vector<TPXUse> uses = OccupyPictures(alone);
    TMergeSettings settings = MergeSettings();
    settings.Thumbnail = thumbnail;
    return MergedLayer(nullptr, alone, false, settings);
}

bool TPixolanView::LayersSaveMergedTo(TPXBitmap& destination, bool fastOutput, const TGoesOn& goesOn,
                                      TSize thumbnail) {
    WaitForImageReady();
    const TControlScope fast = Temporarily(fLayersFastOutput, fastOutput);
    TMergeSettings settings = MergeSettings();
    settings.Thumbnail = thumbnail;
    // The temporary copy of the stack lasts until MergeTo has returned, so a handler may remove
    // layers meanwhile.
    return MergeTo(destination, TStack(fLayers), settings, goesOn);
}

bool TPixolanView::LayersSaveMerged(bool fastOutput, const std::function<void(TPixolanIO&)>& save) {
    WaitForImageReady();
    TPixolanIO& own = IO();
    return own.SaveView([&] {
        fProgressTask = pxtLayers;
        // A separate object takes over the parameters and receives the merged pixels, so the
        // view's own bitmap is not replaced by them.
        TPixolanIO io;
        io.AssignParams(own);
        io.SetBackground(fBackground);
        io.OnProgress = ProgressOfPart(own, io);
        const bool isMerged = LayersSaveMergedTo(*io.PXBitmap(), fastOutput, [&](int percent) {
            Fire(io.OnProgress, &io, percent);
            // Asked after each report, so a handler that aborts during the event ends the merge at
            // that step, and nothing is saved.
            return !io.Aborting();
        });
        // From here on the view may be destroyed, and the file is still written.
        if (isMerged)
            save(io);
        own.SetAborting(io.Aborting());
    });
}

bool TPixolanView::LayersSaveMergedTo(const QString& fileName, bool fastOutput) {
    return LayersSaveMerged(fastOutput, [&](TPixolanIO& io) { io.SaveToFile(fileName, 0); });
}

bool TPixolanView::LayersSaveMergedTo(TStream& stream, TIOFileType fileType, bool fastOutput) {
    return LayersSaveMerged(fastOutput, [&](TPixolanIO& io) { io.SaveToStream(stream, fileType); });
}

}
