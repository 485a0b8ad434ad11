// TPixolanProc: undo and redo.

#include <algorithm>

#include "platform/files/files.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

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

std::unique_ptr<TStream> TPixolanProc::StreamForUndo(TPXUndoSource source) const {
    if (fUndoLocation != pxFile || (source != pxuFullLayer && source != pxuObjectsAndLayers))
        return std::make_unique<TMemoryStream>();
    auto file = std::make_unique<TTemporaryFile>();
    file->Unlink();
    return file;
}

// `bitmap`: the image to keep in place of the present one.
std::optional<TPXUndoEntry> TPixolanProc::TakeSnapshot(TPXUndoInfo info, const TPXBitmap* bitmap) {
    TPXUndoEntry entry;
    if (info.Source == pxuImage) {
        if (!bitmap)
            bitmap = BitmapOfLayer(info.LayerIndex);
        if (!bitmap || bitmap->Width() < 2 || bitmap->Height() < 2)
            return {};
        entry.Bitmap = CopyForUndo(*bitmap);
        if (!entry.Bitmap)
            return {};
    } else {
        if (!fView || !fView->HasLayers())
            return {};
        try {
            entry.Stream = StreamForUndo(info.Source);
            switch (info.Source) {
            case pxuSelection:
                fView->SaveSelection(*entry.Stream);
                break;
            case pxuLayer:
            case pxuFullLayer:
                fView->SaveLayerRecords(*entry.Stream, info.Source == pxuFullLayer);
                break;
            case pxuObjectsAndLayers:
                fView->SaveLayers(*entry.Stream);
                break;
            default:
                return {};
            }
        } catch (const std::exception&) {
            return {};
        }
        // A view that can't save this kind has nothing to bring back later.
        if (entry.Stream->Size() == 0)
            return {};
    }
    entry.Info = std::move(info);
    return entry;
}

bool TPixolanProc::Store(TPXUndoStore& store, const TPXUndoInfo& info, const TPXBitmap* bitmap) {
    // A view has something to keep also while its current layer has no bitmap.
    if (fUndoLimit == 0 || !(CurrentBitmap() || fView))
        return false;
    std::optional<TPXUndoEntry> entry = TakeSnapshot(info, bitmap);
    if (entry)
        store.Add(std::move(*entry), fUndoLimit);
    return entry.has_value();
}

// ---- Saving ----

void TPixolanProc::SaveUndo(const QString& caption, TPXUndoSource source, bool clearRedo, int operation,
                            const TPXBitmap* undoBitmap) {
    int layer = fView && fView->HasLayers() ? fView->LayersCurrent() : -1;
    if (!Store(fUndoList, {source, operation, caption, fMViewIndex, layer}, undoBitmap))
        return;
    if (clearRedo)
        ClearAllRedo();
    if (OnSaveUndo)
        OnSaveUndo(*this, source);
}

void TPixolanProc::SaveUndo(TPXUndoSource source, bool clearRedo) {
    SaveUndo(QString(), source, clearRedo);
}

void TPixolanProc::SaveImageUndo(const QString& caption, int operation) {
    if (fAutoUndo)
        SaveUndo(caption, pxuImage, true, operation);
}

void TPixolanProc::SaveUndoCaptioned(const QString& caption, TPXUndoSource source) {
    SaveUndo(caption, source, false);
}

void TPixolanProc::SaveRedo(const QString& caption, TPXUndoSource source) {
    int layer = fView && fView->HasLayers() ? fView->LayersCurrent() : -1;
    Store(fRedoList, {source, 0, caption, fMViewIndex, layer});
}

void TPixolanProc::SaveRedo(TPXUndoSource source) {
    SaveRedo(QString(), source);
}

void TPixolanProc::SaveRedoCaptioned(const QString& caption, TPXUndoSource source) {
    SaveRedo(caption, source);
}

// ---- Undoing and redoing ----

TPXBitmap* TPixolanProc::BitmapOfLayer(int layerIndex) {
    if (!fView || !fView->HasLayers() || layerIndex < 0)
        return fPXBitmap;
    return fView->LayerBitmap(std::clamp(layerIndex, 0, std::max(0, fView->LayersCount() - 1)));
}

// False when the state could not be brought back; the entry still has it.
bool TPixolanProc::Restore(TPXUndoEntry& entry, TUndoDirection direction) {
    bool handled = false;
    if (OnUndoRedo)
        OnUndoRedo(*this, direction == TUndoDirection::Undo, entry, handled);
    if (handled)
        return true;
    try {
        if (entry.Info.Source == pxuImage) {
            TPXBitmap* bitmap = BitmapOfLayer(entry.Info.LayerIndex);
            if (!bitmap)
                return false;
            bitmap->AssignEx(*entry.Bitmap, false);
            bool restored = bitmap->IsSize(entry.Bitmap->Width(), entry.Bitmap->Height());
            Update();
            return restored;
        }
        if (!fView || !entry.Stream)
            return false;
        entry.Stream->SetPosition(0);
        if (entry.Info.Source == pxuSelection)
            fView->LoadSelection(*entry.Stream);
        else if (entry.Info.Source == pxuObjectsAndLayers)
            fView->LoadLayers(*entry.Stream);
        else
            fView->LoadLayerRecords(*entry.Stream);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// Entries of one kind and layer are states of the same thing: the one that step i leads back from is the
// snapshot of step i + 1, and only the last has to be restored. Where the kind or the layer changes, the
// steps are gone one by one.
void TPixolanProc::Step(TUndoDirection direction, int position, bool moveEntries) {
    TPXUndoStore& store = direction == TUndoDirection::Undo ? fUndoList : fRedoList;
    TPXUndoStore& other = direction == TUndoDirection::Undo ? fRedoList : fUndoList;
    if (!(CurrentBitmap() || fView) || position < 0 || position >= store.Count())
        return;
    int target = store.Count() - 1 - position;
    if (!moveEntries) {
        Restore(store[target], direction);
    } else {
        int limit = std::max(fUndoLimit, position + 1);
        std::optional<TPXUndoEntry> state; // the one to restore next
        while (store.Count() > target) {
            TPXUndoEntry entry = store.Take(store.Count() - 1);
            TPXUndoInfo info = entry.Info;
            bool sameThing = state && state->Info.Source == info.Source &&
                             state->Info.LayerIndex == info.LayerIndex &&
                             state->Info.MViewIndex == info.MViewIndex;
            if (state && !sameThing && !Restore(*state, direction)) {
                store.Add(std::move(entry), INT32_MAX);
                break;
            }
            if (sameThing) {
                state->Info = info;
                other.Add(std::move(*state), limit);
            } else if (std::optional<TPXUndoEntry> present = TakeSnapshot(info)) {
                other.Add(std::move(*present), limit);
                if (direction == TUndoDirection::Redo && OnSaveUndo)
                    OnSaveUndo(*this, info.Source);
            }
            state = std::move(entry);
        }
        if (state && !Restore(*state, direction)) {
            // Nothing was gained: the step can be tried again.
            other.ClearAt(other.Count() - 1);
            store.Add(std::move(*state), INT32_MAX);
        }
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
    if (newest.Info.Source != pxuImage)
        return;
    int left = std::min(x1, x2), top = std::min(y1, y2);
    newest.Bitmap->CopyRectTo(*fPXBitmap, left, top, left, top, std::max(x1, x2) - left + 1,
                              std::max(y1, y2) - top + 1, newest.Bitmap->HasAlphaChannel());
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

void TPixolanProc::ClearUndoAt(int position) {
    fUndoList.ClearAt(fUndoList.Count() - 1 - position);
}

void TPixolanProc::ClearRedoAt(int position) {
    fRedoList.ClearAt(fRedoList.Count() - 1 - position);
}

void TPixolanProc::ClearUndoOfLayer(int layerIndex) {
    fUndoList.ClearOfLayer(layerIndex);
    fRedoList.ClearOfLayer(layerIndex);
}

}
