// TPixolanProc: undo and redo.

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/files/files.h"
#include "processing/component/image_patch.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

// ---- Snapshots ----

// Where the settings want it, else in the other place; nullptr when neither has room.
std::unique_ptr<TPXBitmap> TPixolanProc::CopyForUndo(const TPXBitmap& bitmap) const {
    for (TPXLocation location : {fUndoLocation, fUndoLocation == pxFile ? pxMemory : pxFile}) {
        try {
            auto copy = std::make_unique<TPXBitmap>();
            copy->SetMinFileSize(location == pxFile ? 0 : INT64_MAX);
            copy->AssignEx(bitmap, false);
            if (copy->IsSize(bitmap.Width(), bitmap.Height(), bitmap.PixelFormat()))
                return copy;
        } catch (const std::exception&) {
            // No room here.
        }
    }
    return nullptr;
}

// The same for what the view writes of its selection or layers.
std::unique_ptr<TStream> TPixolanProc::StreamForUndo(TPXUndoSource source) const {
    const bool prefersFile = fUndoLocation == pxFile && source == pxuObjectsAndLayers;
    for (const bool isFile : {prefersFile, !prefersFile}) {
        try {
            std::unique_ptr<TStream> stream;
            if (isFile) {
                auto file = std::make_unique<TTemporaryFile>();
                file->Unlink();
                stream = std::move(file);
            } else {
                stream = std::make_unique<TMemoryStream>();
            }
            if (source == pxuSelection)
                fView->SaveSelection(*stream);
            else if (source == pxuObjectsAndLayers)
                fView->SaveLayers(*stream);
            else if (source == pxuLayer || source == pxuFullLayer)
                fView->SaveLayerRecords(*stream);
            return stream;
        } catch (const std::exception&) {
            // No room here.
        }
    }
    return nullptr;
}

// Nothing where there is nothing to keep, and an entry without a state where there is no room for one.
// `bitmap`: the image to keep in place of the present one. `parts`: those to keep in place of all of it.
std::optional<TPXUndoEntry> TPixolanProc::TakeSnapshot(TPXUndoInfo info, const TPXBitmap* bitmap,
                                                       std::shared_ptr<TImagePatch> parts) {
    TPXUndoEntry entry;
    try {
        if (!parts && (info.Source == pxuImage || info.Source == pxuFullLayer)) {
            if (!bitmap)
                bitmap = BitmapOf(info);
            // A text has no image to be kept.
            if (!bitmap && info.Source == pxuImage)
                return {};
            entry.Bitmap = bitmap ? CopyForUndo(*bitmap) : nullptr;
            if (bitmap && !entry.Bitmap)
                return TPXUndoEntry();
        }
        if (parts) {
            entry.Parts = std::move(parts);
        } else if (info.Source != pxuImage) {
            if (!fView || !fView->HasLayers())
                return {};
            entry.Stream = StreamForUndo(info.Source);
            if (!entry.Stream)
                return TPXUndoEntry();
            // A view that can't save this kind has nothing to bring back later.
            if (entry.Stream->Size() == 0)
                return {};
        }
        if (fView)
            entry.Selected = fView->SaveSelected();
    } catch (const std::exception&) {
        return TPXUndoEntry();
    }
    entry.Info = std::move(info);
    return entry;
}

std::shared_ptr<TImagePatch> TPixolanProc::PresentOf(const TPXUndoEntry& entry) const {
    const TPXBitmap* image = entry.Parts ? BitmapOf(entry.Info) : nullptr;
    return image ? entry.Parts->PresentIn(*image) : nullptr;
}

bool TPixolanProc::Store(TPXUndoStore& store, TPXUndoInfo info, const TPXBitmap* bitmap,
                         std::shared_ptr<TImagePatch> parts) {
    if (fUndoLimit == 0)
        return false;
    info.Id = ++fLastUndoId;
    std::optional<TPXUndoEntry> entry = TakeSnapshot(info, bitmap, parts);
    // Without it the step before would be taken back in its place. Those that are there make room for it, the
    // older half first, or all go.
    while (entry && !entry->HasState() && store.Count() + fRedoList.Count() > 0) {
        fDisplaced = {};
        ClearAllRedo();
        for (int going = (store.Count() + 1) / 2; going > 0; --going)
            store.ClearAt(0);
        entry = TakeSnapshot(info, bitmap, parts);
    }
    if (!entry || !entry->HasState())
        return false;
    // Most steps in a row have the same selection: they share its mask.
    if (store.Count() > 0 && store[store.Count() - 1].Selected == entry->Selected)
        entry->Selected = store[store.Count() - 1].Selected;
    fDisplaced = {.By = entry->Info.Id};
    fDisplaced.Undo = store.Add(std::move(*entry), fUndoLimit);
    return true;
}

TPXUndoInfo TPixolanProc::UndoInfo(TPXUndoSource source, int operation, const QString& caption) const {
    TPXUndoInfo info{source, operation, caption, fMViewIndex};
    if (fView && fView->HasLayers()) {
        info.LayerIndex = fView->LayersCurrent();
        info.Layer = fView->LayerIdentity(info.LayerIndex);
    }
    return info;
}

// ---- Saving ----

void TPixolanProc::SaveUndo(const QString& caption, TPXUndoSource source, bool clearRedo, int operation,
                            const TPXBitmap* undoBitmap) {
    // A view has something to keep also while its current layer has no bitmap.
    if (!(CurrentBitmap() || fView))
        return;
    const TPXUndoInfo info = UndoInfo(source, operation, caption);
    // There is nothing in a blank view that anybody would want back, unless steps lead on from there.
    const TPXBitmap* image = source != pxuImage ? nullptr : undoBitmap ? undoBitmap : BitmapOf(info);
    const bool isTiny = image && image->Width() < 2 && image->Height() < 2;
    if (isTiny && (!fView || (!CanUndo() && fView->LayerIdentity(1).isNull() && fView->IsBlank())))
        return;
    if (fView)
        fView->StepBegins();
    if (!Store(fUndoList, info, undoBitmap))
        return;
    if (clearRedo) {
        fDisplaced.Redo = std::exchange(fRedoList, {});
        ClearAllRedo();
    }
    Fire(OnSaveUndo, *this, source);
}

void TPixolanProc::SaveUndo(TPXUndoSource source, bool clearRedo) {
    SaveUndo(QString(), source, clearRedo);
}

void TPixolanProc::SaveImageUndo(const QString& caption, int operation) {
    if (fAutoUndo)
        SaveUndo(caption, pxuImage, true, operation);
    else
        PrepareChangeWithoutUndo();
}

void TPixolanProc::PrepareChangeWithoutUndo() {
    if (const TPXBitmap* image = CurrentBitmap())
        MakeLastStepWhole(*image);
}

void TPixolanProc::MakeLastStepWhole(const TPXBitmap& image) {
    const auto holdsImage = [&](const TPXUndoInfo& info) {
        return info.Source == pxuObjectsAndLayers ||
               ((info.Source == pxuImage || info.Source == pxuFullLayer) && BitmapOf(info) == &image);
    };
    for (TPXUndoStore* store : {&fUndoList, &fRedoList}) {
        int newest = store->Count() - 1;
        while (newest >= 0 && !holdsImage((*store)[newest].Info))
            --newest;
        if (newest < 0)
            continue;
        TPXUndoEntry& entry = (*store)[newest];
        if (!entry.Parts || !entry.Parts->Fits(image))
            continue;
        if (std::unique_ptr<TPXBitmap> whole = CopyForUndo(image)) {
            entry.Parts->PutBackAll(*whole);
            entry.Bitmap = std::move(whole);
            entry.Parts.reset();
        }
    }
}

void TPixolanProc::SaveUndoOfStroke(const QString& caption, int operation,
                                    std::shared_ptr<TImagePatch> before) {
    if (!CurrentBitmap())
        return;
    if (fView)
        fView->StepBegins();
    if (!Store(fUndoList, UndoInfo(pxuImage, operation, caption), nullptr, std::move(before)))
        return;
    fDisplaced.Redo = std::exchange(fRedoList, {});
    ClearAllRedo();
    Fire(OnSaveUndo, *this, pxuImage);
}

void TPixolanProc::SaveUndoCaptioned(const QString& caption, TPXUndoSource source) {
    SaveUndo(caption, source, false);
}

void TPixolanProc::SaveRedo(const QString& caption, TPXUndoSource source) {
    if (CurrentBitmap() || fView)
        Store(fRedoList, UndoInfo(source, 0, caption));
}

void TPixolanProc::SaveRedo(TPXUndoSource source) {
    SaveRedo(QString(), source);
}

void TPixolanProc::SaveRedoCaptioned(const QString& caption, TPXUndoSource source) {
    SaveRedo(caption, source);
}

// ---- Undoing and redoing ----

// Somebody has taken it away without a step that would bring it back.
bool TPixolanProc::LostItsLayer(const TPXUndoInfo& info) const {
    return info.Source == pxuImage && !info.Layer.isNull() && !(fView && fView->HasLayer(info.Layer));
}

TPXBitmap* TPixolanProc::BitmapOf(const TPXUndoInfo& info) const {
    return fView && !info.Layer.isNull() ? fView->LayerBitmap(info.Layer) : fPXBitmap;
}

// Has somebody else brought the state back, or is there nothing to bring it back to?
bool TPixolanProc::NeedsNoRestoring(TPXUndoEntry& entry, TUndoDirection direction) {
    const int timesForgotten = fTimesForgotten;
    bool handled = false;
    Fire(OnUndoRedo, *this, direction == TUndoDirection::Undo, entry, handled);
    return handled || fTimesForgotten != timesForgotten || LostItsLayer(entry.Info);
}

// False when the state could not be brought back; the entry still has it, and the picture is as it was.
bool TPixolanProc::Restore(const TPXUndoEntry& entry) {
    const int timesForgotten = fTimesForgotten;
    bool isBack = false; // then a listener may raise what it likes, or open another picture
    try {
        if (entry.Info.Source == pxuImage) {
            TPXBitmap* bitmap = BitmapOf(entry.Info);
            if (!bitmap)
                return false;
            if (entry.Parts && !entry.Parts->Fits(*bitmap))
                return false;
            if (entry.Parts)
                entry.Parts->PutBackAll(*bitmap);
            else
                bitmap->AssignEx(*entry.Bitmap, false);
            isBack = true;
            bitmap->Changed();
            Update();
        } else {
            if (!fView || !entry.Stream)
                return false;
            entry.Stream->SetPosition(0);
            if (entry.Info.Source == pxuSelection)
                fView->LoadSelection(*entry.Stream);
            else if (entry.Info.Source == pxuObjectsAndLayers)
                fView->LoadLayers(*entry.Stream);
            else
                fView->LoadLayerRecords(*entry.Stream, [&] {
                    TPXBitmap* bitmap = entry.Bitmap ? BitmapOf(entry.Info) : nullptr;
                    if (!bitmap)
                        return;
                    bitmap->AssignEx(*entry.Bitmap, false);
                    isBack = true;
                    bitmap->Changed();
                });
            isBack = true;
        }
        if (fView && fTimesForgotten == timesForgotten)
            fView->LoadSelected(entry.Selected);
    } catch (const std::exception&) {
        // `isBack` says it.
    }
    return isBack;
}

// Needs no room: the picture and the kept one change places.
bool TPixolanProc::ChangePlaces(TPXUndoEntry& entry) {
    TPXBitmap* picture = entry.Bitmap ? BitmapOf(entry.Info) : nullptr;
    const QByteArray selected = picture && fView ? fView->SaveSelected() : QByteArray();
    std::unique_ptr<TStream> records;
    if (picture && entry.Stream)
        records = StreamForUndo(entry.Info.Source);
    if (!picture || (entry.Stream && !records) || !picture->ExchangeImage(*entry.Bitmap))
        return false;
    const QByteArray formerlySelected = std::exchange(entry.Selected, selected);
    const int timesForgotten = fTimesForgotten;
    try {
        if (records) {
            entry.Stream->SetPosition(0);
            fView->LoadLayerRecords(*std::exchange(entry.Stream, std::move(records)), {});
        }
        picture->Changed();
        Update();
        if (fView && fTimesForgotten == timesForgotten)
            fView->LoadSelected(formerlySelected);
    } catch (const std::exception&) {
        // The picture is back, whatever a listener thinks of it.
    }
    return true;
}

// Brings the entry's state back, and leaves the one before in the entry: none when it could not be kept.
// False when nothing has changed.
bool TPixolanProc::Exchange(TPXUndoEntry& entry, TUndoDirection direction) {
    std::optional<TPXUndoEntry> present = TakeSnapshot(entry.Info, nullptr, PresentOf(entry));
    const int lastId = fLastUndoId;
    const bool hadView = bool(fView);
    if (!NeedsNoRestoring(entry, direction)) {
        // The handler's own step has gone on from the present state: what was to come back lies before that.
        if (fLastUndoId != lastId)
            return false;
        const bool hasRoom = (present && present->HasState()) || !entry.Bitmap;
        if (!(hasRoom && Restore(entry))) {
            if (hadView && !fView)
                return false; // a handler has ended it
            // The layers may have had room, but not the image of one.
            if (entry.Bitmap && present && present->Stream) {
                present->Stream->SetPosition(0);
                fView->LoadLayerRecords(*present->Stream, {});
            }
            return ChangePlaces(entry);
        }
    }
    if (const TPXBitmap* image = BitmapOf(entry.Info); present && present->Parts && image)
        present->Parts->Settle(*image);
    TPXUndoInfo info = entry.Info;
    entry = present ? std::move(*present) : TPXUndoEntry();
    entry.Info = std::move(info);
    return true;
}

// While a step is at work its state is out of the lists, but its place isn't: handlers find both lists as
// they will be, and what they clear there stays cleared.
static TPXUndoEntry PlaceFor(const TPXUndoInfo& info) {
    TPXUndoEntry place;
    place.Info = info;
    return place;
}

// `displaced`: what returns when the step of a handler that has cleared it is called off. Without a state the
// place goes.
static void FillPlace(TPXUndoStore& list, TPXUndoStore& displaced, TPXUndoEntry& entry) {
    for (TPXUndoStore* each : {&list, &displaced}) {
        int place = each->Count() - 1;
        while (place >= 0 && (*each)[place].Info.Id != entry.Info.Id)
            --place;
        if (place >= 0 && entry.HasState())
            (*each)[place] = std::move(entry);
        else
            each->ClearAt(place);
    }
}

// `taken`: the newest first. What handlers have added since `lastId` is newer, and may push out the oldest.
static void ReturnEntries(TPXUndoStore& list, std::vector<TPXUndoEntry>& taken, int lastId, int limit) {
    std::vector<TPXUndoEntry> added;
    while (list.Count() > 0 && list[list.Count() - 1].Info.Id > lastId)
        added.push_back(list.Take(list.Count() - 1));
    for (; !taken.empty(); taken.pop_back())
        list.Add(std::move(taken.back()), INT32_MAX);
    for (; !added.empty(); added.pop_back())
        list.Add(std::move(added.back()), limit);
}

void TPixolanProc::RestoreWithoutMoving(TUndoDirection direction, int index) {
    TPXUndoStore& store = direction == TUndoDirection::Undo ? fUndoList : fRedoList;
    for (int i = store.Count() - 1; i >= index; --i)
        if (const TPXBitmap* image = store[i].Parts ? BitmapOf(store[i].Info) : nullptr)
            MakeLastStepWhole(*image);
    const int timesForgotten = fTimesForgotten;
    std::vector<TPXUndoEntry> taken;
    const TControlScope putBack = TEventSource::AtEnd([&] {
        for (TPXUndoEntry& entry : taken)
            FillPlace(store, fDisplaced.Redo, entry);
    });
    for (int i = store.Count() - 1; i >= index; --i)
        taken.push_back(std::exchange(store[i], PlaceFor(store[i].Info)));
    // Parts belong on the image that the step after theirs leads back to.
    size_t next = taken.size() - 1;
    while (next > 0 && taken[next].Parts)
        --next;
    for (; next < taken.size() && fTimesForgotten == timesForgotten; ++next)
        if (!NeedsNoRestoring(taken[next], direction))
            Restore(taken[next]);
}

static bool AreOfSameThing(const TPXUndoEntry& one, const TPXUndoEntry& other) {
    return !one.Parts && !other.Parts && one.Info.Source == other.Info.Source &&
           one.Info.Layer == other.Info.Layer && one.Info.MViewIndex == other.Info.MViewIndex;
}

// Takes the newest entries of one kind and layer: they are states of the same thing, of which only the last
// has to be brought back. False when the steps end here: that can't be done, and they are where they were, or
// a handler has begun something new.
bool TPixolanProc::StepOverRun(TPXUndoStore& store, TPXUndoStore& other, int target, int limit,
                               TUndoDirection direction) {
    const int lastId = fLastUndoId, timesForgotten = fTimesForgotten;
    std::vector<TPXUndoEntry> run, displaced;
    do
        run.push_back(store.Take(store.Count() - 1));
    while (store.Count() > target && AreOfSameThing(run.back(), store[store.Count() - 1]));
    const int left = store.Count();
    for (const TPXUndoEntry& entry : run)
        std::ranges::move(other.Add(PlaceFor(entry.Info), limit), std::back_inserter(displaced));
    bool isUndone = false; // nor is it when a handler raises
    const TControlScope putBack = TEventSource::AtEnd([&] {
        if (isUndone || fTimesForgotten != timesForgotten)
            return;
        for (const TPXUndoEntry& entry : run) {
            TPXUndoEntry nothing = PlaceFor(entry.Info);
            FillPlace(other, fDisplaced.Redo, nothing);
        }
        const bool hasBegunAnew = fLastUndoId != lastId;
        if (!hasBegunAnew)
            other.AddOldest(std::move(displaced));
        if (!hasBegunAnew || direction == TUndoDirection::Undo)
            ReturnEntries(store, run, lastId, limit);
    });
    isUndone = Exchange(run.back(), direction);
    if (!isUndone || fTimesForgotten != timesForgotten)
        return false;
    // A step leads back to the state that was before it was undone: that of the entry before, and for the
    // first the one that Exchange has left.
    for (size_t i = run.size() - 1; i > 0; --i) {
        std::swap(run[i], run[i - 1]);
        std::swap(run[i].Info, run[i - 1].Info);
    }
    const bool hasWayBack = run.front().HasState();
    // Nothing would bring the steps before it back in their turn.
    if (!hasWayBack && direction == TUndoDirection::Redo)
        other.Clear([&](const TPXUndoInfo& info) { return info.Id < run.front().Info.Id; });
    for (TPXUndoEntry& entry : run)
        FillPlace(other, fDisplaced.Redo, entry);
    if (hasWayBack && direction == TUndoDirection::Redo)
        Fire(OnSaveUndo, *this, run.front().Info.Source);
    return store.Count() == left && fLastUndoId == lastId;
}

// In a handler, a step that is at work can't be taken again.
static bool HasStatesUpTo(const TPXUndoStore& store, int position) {
    if (position < 0 || position >= store.Count())
        return false;
    for (int i = store.Count() - 1 - position; i < store.Count(); ++i)
        if (!store[i].HasState())
            return false;
    return true;
}

void TPixolanProc::Step(TUndoDirection direction, int position, bool moveEntries) {
    CheckFree(this);
    CheckFree(fPXBitmap);
    // A view that goes in a handler leaves its component to the step.
    const TPXUse kept = Keep(this);
    if (!(CurrentBitmap() || fView))
        return;
    if (fView) {
        fView->EndEditing();
        fView->StepBegins();
    }
    fDisplaced = {};
    TPXUndoStore& store = direction == TUndoDirection::Undo ? fUndoList : fRedoList;
    TPXUndoStore& other = direction == TUndoDirection::Undo ? fRedoList : fUndoList;
    const auto leadsNowhere = [&](const TPXUndoEntry& entry) {
        const TPXBitmap* image = entry.Parts ? BitmapOf(entry.Info) : nullptr;
        return LostItsLayer(entry.Info) || (image && !entry.Parts->Fits(*image));
    };
    while (store.Count() > 0 && leadsNowhere(store[store.Count() - 1]))
        store.ClearAt(store.Count() - 1);
    if (!HasStatesUpTo(store, position))
        return;
    const int target = store.Count() - 1 - position, limit = std::max(fUndoLimit, position + 1);
    if (!moveEntries)
        RestoreWithoutMoving(direction, target);
    else
        while (store.Count() > target && StepOverRun(store, other, target, limit, direction)) {
        }
    if (fView)
        fView->UndoneOrRedone();
}

void TPixolanProc::UndoAt(int position, bool autoUndoRedo) {
    Step(TUndoDirection::Undo, position, autoUndoRedo);
}

void TPixolanProc::RedoAt(int position, bool autoUndoRedo) {
    Step(TUndoDirection::Redo, position, autoUndoRedo);
}

void TPixolanProc::UndoRect(int x1, int y1, int x2, int y2) {
    if (!CurrentBitmap() || UndoCount() == 0)
        return;
    const TPXUndoEntry& newest = fUndoList[UndoCount() - 1];
    if (newest.Info.Source != pxuImage || !newest.HasState())
        return;
    int left = std::min(x1, x2), top = std::min(y1, y2);
    int width = std::max(x1, x2) - left + 1, height = std::max(y1, y2) - top + 1;
    if (newest.Parts)
        newest.Parts->PutBack(*fPXBitmap, ClipToBitmap(Bounds(left, top, width, height), *fPXBitmap));
    else
        newest.Bitmap->CopyRectTo(*fPXBitmap, left, top, left, top, width, height,
                                  newest.Bitmap->HasAlphaChannel());
    Update();
}

// ---- The lists ----

void TPixolanProc::SetUndoLocation(TPXLocation value) {
    if (value == fUndoLocation)
        return;
    ClearUndo();
    fUndoLocation = value;
}

TPXUndoInfo TPixolanProc::GetUndoInfo(int position) const {
    return position >= 0 && position < UndoCount() ? fUndoList[UndoCount() - 1 - position].Info
                                                   : TPXUndoInfo();
}

TPXUndoInfo TPixolanProc::GetRedoInfo(int position) const {
    return position >= 0 && position < RedoCount() ? fRedoList[RedoCount() - 1 - position].Info
                                                   : TPXUndoInfo();
}

QString TPixolanProc::UndoCaptions(int position) const {
    return GetUndoInfo(position).Caption;
}

QString TPixolanProc::RedoCaptions(int position) const {
    return GetRedoInfo(position).Caption;
}

void TPixolanProc::SetUndoCaptions(int position, const QString& caption) {
    if (position >= 0 && position < UndoCount())
        fUndoList[UndoCount() - 1 - position].Info.Caption = caption;
}

void TPixolanProc::TakeBackUndo() {
    if (UndoCount() > 0 && GetUndoInfo(0).Id == fDisplaced.By) {
        fUndoList.AddOldest(std::move(fDisplaced.Undo));
        if (fDisplaced.Redo.Count() > 0)
            fRedoList = std::move(fDisplaced.Redo);
    }
    ClearUndo();
    fDisplaced = {};
}

bool TPixolanProc::CallOff(int undoStep) {
    if (UndoCount() == 0 || GetUndoInfo(0).Id != undoStep)
        return false;
    const TPXUse kept = Keep(this);
    TPXUndoEntry& place = fUndoList[fUndoList.Count() - 1];
    TPXUndoEntry entry = std::exchange(place, PlaceFor(place.Info));
    bool isBack = true; // also when a listener then ends the view
    const TControlScope settle = TEventSource::AtEnd([&] {
        if (isBack && GetUndoInfo(0).Id == undoStep)
            return TakeBackUndo();
        // Nothing has come back, or a handler has gone on from there.
        TPXUndoEntry left = isBack ? PlaceFor(entry.Info) : std::move(entry);
        FillPlace(fUndoList, fDisplaced.Redo, left);
    });
    try {
        isBack = ChangePlaces(entry) || Restore(entry);
    } catch (const std::exception&) {
        isBack = false; // an outer operation has the image
    }
    return isBack;
}

void TPixolanProc::CallOffFailed(int undoStep) noexcept {
    try {
        CallOff(undoStep);
    } catch (const EControlDestroyed&) {
        // Whoever waits for the operation hears why that has failed.
    }
}

void TPixolanProc::ClearUndoAt(int position) {
    fUndoList.ClearAt(fUndoList.Count() - 1 - position);
}

void TPixolanProc::ClearRedoAt(int position) {
    fRedoList.ClearAt(fRedoList.Count() - 1 - position);
}

void TPixolanProc::ClearUndoOfLayer(int layerIndex) {
    const QUuid layer = fView ? fView->LayerIdentity(layerIndex) : QUuid();
    const auto isOfLayer = [&](const TPXUndoInfo& info) {
        return info.Source == pxuImage &&
               (layer.isNull() ? info.LayerIndex == layerIndex : info.Layer == layer);
    };
    fUndoList.Clear(isOfLayer);
    fRedoList.Clear(isOfLayer);
}

}
