// TPixolanProc: what undo steps keep, and how that and the present state change places.

#include <QScopedValueRollback>

#include "platform/files/files.h"
#include "processing/component/image_patch.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Keeping ----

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

// Empty where there is no room for it.
static QByteArray SelectedIn(TPXProcessedView* view) try {
    return view ? view->SaveSelected() : QByteArray();
} catch (const std::exception&) {
    return {};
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
        entry.Selected = SelectedIn(fView.get());
    } catch (const std::exception&) {
        return TPXUndoEntry();
    }
    entry.Info = std::move(info);
    return entry;
}

// For an operation that nobody can undo, but that may end early.
TPXUndoStep TPixolanProc::KeepBeside(TPXUndoInfo info) {
    const QScopedValueRollback location(fUndoLocation, pxMemory);
    info.Id = fLastUndoId; // no step of its own
    std::optional<TPXUndoEntry> entry = TakeSnapshot(info);
    return entry && entry->HasState() ? std::make_shared<TPXUndoEntry>(std::move(*entry)) : nullptr;
}

// The present state of what the entry holds.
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

// ---- Bringing back: nobody hears of it here ----

TPXBitmap* TPixolanProc::BitmapOf(const TPXUndoInfo& info) const {
    return fView && !info.Layer.isNull() ? fView->LayerBitmap(info.Layer) : fPXBitmap;
}

// Somebody has taken it away without a step that would bring it back.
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

// False when the state can't come back. The entry still has it, and all is as it was.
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

// The entry's state comes back, and the present one takes its place: none where there was no room for it.
// False when nothing has changed.
bool TPixolanProc::Exchange(TPXUndoEntry& entry, TPXUndoEntry present) {
    const bool hasRoom = present.HasState() || !entry.Bitmap;
    if (hasRoom && Restore(entry)) {
        KeepInstead(entry, std::move(present));
        return true;
    }
    // The layers may have had room, but not the image of one.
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

// Needs no room: the picture and the kept one change places.
bool TPixolanProc::ChangePlaces(TPXUndoEntry& entry) {
    TPXBitmap* picture = entry.Bitmap ? BitmapOf(entry.Info) : nullptr;
    if (!picture || IsRefused(picture)) // an outer operation has it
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

// Two that the picture is back without, where there is no room for them.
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
