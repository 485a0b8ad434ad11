// Saving the selection: to a stream or file, and on the view's own stack.
#include <algorithm>

#include "platform/files/files.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/stored_selection.h"

namespace pixolan {

// Writes the selection as polygons, mask, selected state and layer position, and reads it back in
// place of the current selection or merged into it. The streams do the work: the file methods open
// a file around them, and the stack keeps the bytes of memory streams in fSavedSelections. Loading
// passes through TakeSelection, which adapts the selection to a picture of another size; merging
// passes through SelectInMask and so ends as a mask without polygons.
void TPixolanView::SaveSelectionToStream(TStream& stream) {
    PrepareSelecting();
    WriteSelection(stream, *fVectorizedSelection, *fSelectionMask, fSelected,
                   {CurrentLayer()->PosX(), CurrentLayer()->PosY()});
}

// If nothing can be read, the result is false and TakeSelection is not called, so the current
// selection stays.
bool TPixolanView::LoadSelectionFromStream(TStream& stream, TPXRSOptions options) {
    const std::unique_ptr<TStoredSelection> stored = ReadSelection(stream);
    if (stored)
        TakeSelection(*stored, options);
    return stored != nullptr;
}

void TPixolanView::TakeSelection(TStoredSelection& stored, TPXRSOptions options) {
    PrepareSelecting();
    const TControlScope lock = LockedUpdate();
    Deselect();
    // If memory runs out, the next update makes the mask again.
    const TSize space = std::exchange(fBitmapSize, {});
    SetSelectionMaskDepth(stored.Mask.BitsPerPixel());
    TPXMask& mask = *fSelectionMask;
    mask.Assign(&stored.Mask);
    *fVectorizedSelection = stored.Polygons;
    if (options == pxrsSyncLayers) {
        SelectionFollowsLayer(stored.LayerPosition);
    } else if (space != TSize{mask.Width(), mask.Height()}) {
        if (options == pxrsMoveToAdapt && !mask.IsEmpty()) {
            // Moves only to the left and up, and only as far as needed. In a picture 100 wide, a
            // mask that ends at 120 moves by -21, so that its last column is 99; one that ends at
            // 80 stays. The polygons repeat the move that the mask reports.
            const TPoint moved = mask.TranslateBitmap(std::min(space.Width - 1 - mask.X2, 0),
                                                      std::min(space.Height - 1 - mask.Y2, 0), false);
            fVectorizedSelection->Move(moved.X, moved.Y, space, true);
        }
        // Comes after the move, as pixels beyond the new size are lost here.
        mask.Resize(space.Width, space.Height);
        mask.SyncFull();
        mask.SyncRect();
        // Polygons that reach beyond the picture no longer describe the mask.
        if (const TRect box = fVectorizedSelection->Box();
            box.Right > space.Width || box.Bottom > space.Height)
            fVectorizedSelection->Clear();
    }
    // From here on the mask fits the picture, so its size may be known again.
    fBitmapSize = space;
    // Asked only now, because the resizing may have cut away all that was selected.
    fSelected = !mask.IsEmpty();
    if (!fSelected)
        fVectorizedSelection->Clear();
}

bool TPixolanView::MergeSelectionFromStream(TStream& stream) {
    const std::unique_ptr<TStoredSelection> stored = ReadSelection(stream);
    if (!stored)
        return false;
    PrepareSelecting();
    // The stronger value wins: 90 merged over 200 leaves 200. A stored mask of one bit has no
    // strengths of its own and takes the current intensity.
    SelectInMask(pxspAdd, [&](int intensity) {
        const TPXMask& more = stored->Mask;
        for (int y = more.Y1; y <= more.Y2; ++y)
            for (int x = more.X1; x <= more.X2; ++x)
                if (const int value = more.GetPixel(x, y))
                    fSelectionMask->SetPixel(x, y,
                                             std::max(more.BitsPerPixel() == 1 ? intensity : value,
                                                      fSelectionMask->GetPixel(x, y)));
    });
    return true;
}

// Files

void TPixolanView::SaveSelectionToFile(const QString& fileName) {
    TFileReplacement file(fileName);
    SaveSelectionToStream(file.Stream());
    // Reached only if the whole selection was written; an exception on the way skips it.
    file.Commit();
}

bool TPixolanView::LoadSelectionFromFile(const QString& fileName, TPXRSOptions options) {
    TFileStream file(fileName, fmOpenRead);
    return LoadSelectionFromStream(file, options);
}

bool TPixolanView::MergeSelectionFromFile(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    return MergeSelectionFromStream(file);
}

// The stack

void TPixolanView::SaveSelection() {
    TMemoryStream stream;
    SaveSelectionToStream(stream);
    fSavedSelections.push_back(stream.Bytes());
}

bool TPixolanView::RestoreSelection(bool remove, TPXRSOptions options) {
    if (fSavedSelections.empty())
        return false;
    // The copy stays valid even if the stack changes during loading. For the same reason the entry
    // is removed only if the same bytes are still on top. With `remove` it goes even when it could
    // not be read.
    const QByteArray saved = fSavedSelections.back();
    TMemoryStream stream(saved);
    const bool isRestored = LoadSelectionFromStream(stream, options);
    if (remove && !fSavedSelections.empty() && fSavedSelections.back() == saved)
        fSavedSelections.pop_back();
    return isRestored;
}

bool TPixolanView::DiscardSavedSelection() {
    if (fSavedSelections.empty())
        return false;
    fSavedSelections.pop_back();
    return true;
}

int TPixolanView::SavedSelectionsCount() const {
    return int(fSavedSelections.size());
}

}
