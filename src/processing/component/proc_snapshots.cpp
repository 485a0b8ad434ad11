// TPixolanProc: what undo steps keep, and how it is exchanged with the present state.

#include <QScopedValueRollback>

#include "platform/files/files.h"
#include "processing/component/image_patch.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Keeping ----

// Copies the bitmap to the place that the settings ask for, or to the other one if there is no room. Returns
// nullptr if neither has room.
std::unique_ptr<TPXBitmap> TPixolanProc::CopyForUndo(const TPXBitmap& bitmap) const {
    for (TPXLocation location : {fUndoLocation, fUndoLocation == pxFile ? pxMemory : pxFile}) {
        try {
            auto copy = std::make_unique<TPXBitmap>();
            copy->SetMinFileSize(location == pxFile ? 0 : INT64_MAX);
            copy->AssignEx(bitmap, false);
            if (copy->IsSize(bitmap.Width(), bitmap.Height(), bitmap.PixelFormat()))
                return copy;
        } catch (const std::exception&) {
            // There is no room in this place.
        }
    }
    return nullptr;
}

// Returns what the view writes of its selection or layers, in a file or in memory. Returns nullptr if neither
// has room.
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
            // There is no room in this place.
        }
    }
    return nullptr;
}

// Returns an empty array if there is no room.
static QByteArray SelectedIn(TPXProcessedView* view) try {
    return view ? view->SaveSelected() : QByteArray();
} catch (const std::exception&) {
    return {};
}

// Returns nothing if there is nothing to keep, and an entry without a state if there is no room for it.
// `bitmap` is kept in place of the present image, and `parts` in place of the whole image.
std::optional<TPXUndoEntry> TPixolanProc::TakeSnapshot(TPXUndoInfo info, const TPXBitmap* bitmap,
                                                       std::shared_ptr<TImagePatch> parts) {
    TPXUndoEntry entry;
    try {
        if (!parts && (info.Source == pxuImage || info.Source == pxuFullLayer)) {
            if (!bitmap)
                bitmap = BitmapOf(info);
            // A text layer has no image.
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
            // The view can't save this kind of state.
            if (entry.Stream->Size() == 0)
                return {};
        }
        entry.Selected = SelectedIn(fView.get());
    } catch (const std::exception&) {
        return TPXUndoEntry();
    }
    entry.Info = std::move(info);
    return entry;
}

// Keeps the state outside the undo lists, for an operation that can't be undone but may end early.
TPXUndoStep TPixolanProc::KeepBeside(TPXUndoInfo info) {
    const QScopedValueRollback location(fUndoLocation, pxMemory);
    info.Id = fLastUndoId; // this is no new step
    std::optional<TPXUndoEntry> entry = TakeSnapshot(info);
    return entry && entry->HasState() ? std::make_shared<TPXUndoEntry>(std::move(*entry)) : nullptr;
}

// Returns the present state of what the entry holds.
TPXUndoEntry TPixolanProc::PresentOf(const TPXUndoEntry& entry) {
    const TPXBitmap* image = entry.Parts ? BitmapOf(entry.Info) : nullptr;
    return TakeSnapshot(entry.Info, nullptr, image ? entry.Parts->PresentIn(*image) : nullptr)
        .value_or(TPXUndoEntry());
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

// ---- Restoring, without notifying anybody ----

TPXBitmap* TPixolanProc::BitmapOf(const TPXUndoInfo& info) const {
    return fView && !info.Layer.isNull() ? fView->LayerBitmap(info.Layer) : fPXBitmap;
}

// Whether the layer was removed without a step that would bring it back.
bool TPixolanProc::LostItsLayer(const TPXUndoInfo& info) const {
    return info.Source == pxuImage && !info.Layer.isNull() && !(fView && fView->HasLayer(info.Layer));
}

bool TPixolanProc::RestoreImage(const TPXUndoEntry& entry) {
    TPXBitmap* const image = entry.Bitmap || entry.Parts ? BitmapOf(entry.Info) : nullptr;
    if (!image || (entry.Parts && !entry.Parts->Fits(*image)))
        return false;
    const QScopedValueRollback silent(image->OnChanged, {});
    if (entry.Parts)
        entry.Parts->PutBackAll(*image);
    else
        image->AssignEx(*entry.Bitmap, false);
    return true;
}

// Returns false if the state can't be restored. The entry then still has it, and nothing has changed.
bool TPixolanProc::Restore(const TPXUndoEntry& entry) {
    const TPXUndoSource source = entry.Info.Source;
    try {
        if (source == pxuImage) {
            if (!RestoreImage(entry))
                return false;
        } else {
            if (!fView || !entry.Stream)
                return false;
            entry.Stream->SetPosition(0);
            if (source == pxuSelection)
                fView->LoadSelection(*entry.Stream);
            else if (source == pxuObjectsAndLayers)
                fView->LoadLayers(*entry.Stream, entry.Info.Operation);
            else
                fView->LoadLayerRecords(*entry.Stream, [&] { RestoreImage(entry); });
        }
    } catch (const std::exception&) {
        return false;
    }
    SelectAgain(entry.Selected);
    return true;
}

// Restores the entry's state and puts the present one in its place, or none if there was no room to keep it.
// Returns false if nothing has changed.
bool TPixolanProc::Exchange(TPXUndoEntry& entry, TPXUndoEntry present) {
    const bool hasRoom = present.HasState() || !entry.Bitmap;
    if (hasRoom && Restore(entry)) {
        KeepInstead(entry, std::move(present));
        return true;
    }
    // Restore may have loaded the layers' properties before it failed at the image.
    if (entry.Bitmap)
        LoadRecordsAgain(present.Stream.get());
    return ChangePlaces(entry);
}

void TPixolanProc::KeepInstead(TPXUndoEntry& entry, TPXUndoEntry present) const {
    if (const TPXBitmap* image = present.Parts ? BitmapOf(entry.Info) : nullptr)
        present.Parts->Settle(*image);
    present.Info = std::move(entry.Info);
    entry = std::move(present);
}

// Exchanges the picture with the kept one, which needs no room.
bool TPixolanProc::ChangePlaces(TPXUndoEntry& entry) {
    TPXBitmap* picture = entry.Bitmap ? BitmapOf(entry.Info) : nullptr;
    if (!picture || IsRefused(picture)) // an outer operation uses it
        return false;
    QByteArray selected = SelectedIn(fView.get());
    std::unique_ptr<TStream> records = entry.Stream ? StreamForUndo(entry.Info.Source) : nullptr;
    if ((entry.Stream && !records) || !picture->ExchangeImage(*entry.Bitmap))
        return false;
    entry.Selected.swap(selected);
    entry.Stream.swap(records);
    LoadRecordsAgain(records.get());
    SelectAgain(selected);
    return true;
}

// This function and SelectAgain ignore errors: if there is no room, only the picture is restored.
void TPixolanProc::LoadRecordsAgain(TStream* records) try {
    if (!records)
        return;
    records->SetPosition(0);
    fView->LoadLayerRecords(*records, {});
} catch (const std::exception&) {
}

void TPixolanProc::SelectAgain(const QByteArray& selected) try {
    if (fView)
        fView->LoadSelected(selected);
} catch (const std::exception&) {
}

}
