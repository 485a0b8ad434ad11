// The pictures of a view's entries at full size.
#include <QScopeGuard>

#include "codecs/metadata_blocks.h"
#include "foundation/pxsettings.h"
#include "io/archives/archive_paths.h"
#include "io/formats/detection.h"
#include "io/formats/video_masks.h"
#include "io/picture/image_index.h"
#include "io/picture/picture_metadata.h"
#include "io/pxmio.h"
#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/loading/entry_reader.h"
#include "multiview/pxmview.h"

namespace pixolan {

using TParamsState = TPXCell::TParams;

bool TPXCustomMView::HasPixels(int idx) const {
    return fList->HasIndex(idx) && (fList->IsVirtual() || fList->GetImageInfo(idx)->HasPixels());
}

std::optional<TEntryRequest> TPXCustomMView::RequestFor(int idx, TSize box) {
    const TPXImageInfo* info = fList->GetImageInfo(idx);
    if (!info || info->SourceType != pxstDefault || !info->HasLoadableFile())
        return std::nullopt;
    // Once the true picture has been shown, an embedded thumbnail, which may be old, must not replace it
    // while a larger or newer one is made.
    const TPXCell& cell = *CellAt(idx);
    const bool showsTruth = cell.Thumbnail && !cell.ThumbnailIsStandIn;
    return TEntryRequest{.Serial = cell.Serial,
                         .FileName = info->Filename,
                         .Box = box,
                         .Filter = ThumbnailResampleFilter,
                         .TakeEmbedded = fStoreType == pxtFastThumb && fDisplayMode == mdGrid && !showsTruth,
                         .AdjustDPI = fMIO && fMIO->AutoAdjustDPI,
                         .FilteredAdjustDPI = fMIO && fMIO->FilteredAdjustDPI};
}

// Parameters that are final are never replaced: the program may have changed them.
void TPXCustomMView::TakeFacts(int idx, TEntryRead& read) {
    TPXCell& cell = *CellAt(idx);
    if (!read.Params)
        return;
    const TFileStamp file = StampOf(SplitFileNameAndIndex(fList->ImageFileName(idx)).Name);
    // Parameters that were read from or set for another file don't apply to this one.
    if (!cell.ReadFrom.Name.isEmpty() && cell.ReadFrom != file)
        cell.Params = TParamsState::Unread;
    if (cell.Params == TParamsState::Final)
        return;
    TPXImageInfo& info = *InfoWithFileFacts(idx);
    info.ImageOriginalWidth = read.Size.Width;
    info.ImageOriginalHeight = read.Size.Height;
    if (const double taken = read.Params->EXIF_DateTimeOriginal2();
        PXGlobalSettings().UseEXIFDateTime() && taken > 0)
        info.CreateDate = taken;
    const bool isUnread = cell.Params <= TParamsState::Facts;
    if (isUnread) {
        cell.ReadFrom = file;
        info.ParamsAsRead.reset();
    }
    // The camera data of ten thousand photographs would take a gigabyte. Parameters are only kept for frames,
    // which need their times, and for annotations.
    if (isUnread && read.IsForCell && read.Params->ImageCount() < 2 && !HasAnnotations(*read.Params)) {
        cell.Params = TParamsState::Facts;
    } else {
        if (isUnread || !read.WasReduced)
            fList->TakeParamsOfFile(idx, *read.Params);
        cell.Params = read.WasReduced ? TParamsState::Preliminary : TParamsState::Final;
    }
    // The name of a page must keep its number: otherwise the entry would be loaded from page 0, and saved
    // over all pages.
    if (const TIndexedFileName file = SplitFileNameAndIndex(info.Filename);
        read.Picture && file.Index == 0 && read.Params->ImageCount() <= 1) {
        info.Filename = file.Name;
        info.OnDemand = false;
    }
}

// `paramsOnly` without `fullResolution` only requests what a cell shows: size and date.
bool TPXCustomMView::ObtainImageNow(int idx, bool fullResolution, bool paramsOnly) {
    if (HasPixels(idx))
        return true;
    const std::optional<TEntryRequest> request = RequestFor(idx, {});
    if (!request)
        return false;
    const std::shared_ptr<TPXCell> cell = CellAt(idx);
    const bool isForCell = paramsOnly && !fullResolution;
    if (paramsOnly && cell->Params > (isForCell ? TParamsState::Unread : TParamsState::Facts))
        return true;
    if (paramsOnly && cell->IsUnreadable)
        return false;
    // While the user is asked for a password, anything may happen, including the destruction of the view.
    const QPointer<QObject> alive(this);
    const std::shared_ptr<TEntryReader> reader = fReader;
    const TFileStamp file = StampOf(SplitFileNameAndIndex(request->FileName).Name);
    TEntryRead read = isForCell    ? reader->ReadFacts(request->FileName)
                      : paramsOnly ? TEntryReader::ReadHeader(request->FileName)
                                   : reader->Read(*request);
    if (paramsOnly && fullResolution && !read.Params && !TEntryReader::HasHeader(request->FileName))
        read = reader->Read(*request);
    read.IsForCell = isForCell;
    if (!alive)
        throw EControlDestroyed();
    idx = IndexOf(cell);
    if (idx < 0 || !read.Params) {
        cell->IsUnreadable |= fullResolution || !paramsOnly;
        return false;
    }
    TakeFacts(idx, read);
    if (read.Picture) {
        fList->KeepLoadedImage(idx, *read.Picture, nullptr);
        fList->GetImageInfo(idx)->IsPartial = read.IsPartial;
        cell->File = file;
        cell->IsAsInFile = true;
        if (std::exchange(cell->IsUnreadable, false))
            InvalidateThumbnail(idx);
    }
    return true;
}

bool TPXCustomMView::IsEdited(int idx) const {
    return HasPixels(idx) && !CellAt(idx)->IsAsInFile;
}

bool TPXCustomMView::IsFromItsFile(int idx) {
    const TFileStamp& file = CellAt(idx)->File;
    return file.Modified.isValid() && file == StampOf(SplitFileNameAndIndex(ImageFileName(idx)).Name);
}

void TPXCustomMView::TakeHeader(int idx, const TIOParams& params) {
    auto copy = std::make_unique<TIOParams>();
    copy->AssignWithPicture(params);
    TEntryRead header = TEntryRead::OfHeader(std::move(copy));
    TakeFacts(idx, header);
    // The header of a frame describes only the part that it draws, and `params` the whole picture.
    if (CellAt(idx)->Params == TParamsState::Preliminary)
        fList->TakeParamsOfFile(idx, *header.Params);
}

// All pages of a document are saved together, including those that came from elsewhere or haven't been read
// yet.
bool TPXCustomMView::HasFileChanged(int idx) {
    if (!fList->HasIndex(idx))
        return false;
    const TIndexedFileName file = SplitFileNameAndIndex(ImageFileName(idx));
    const TFileStamp &document = fList->Document(), &read = CellAt(idx)->File;
    const bool isPage = file.Name.isEmpty() || file.Index;
    const bool isOfDocument = !document.Name.isEmpty() && (isPage || ImageCount() == 1);
    if (isOfDocument && (isPage || read.Name != document.Name))
        return HasChanged(document);
    // Either state may be the newer one, as the picture may have been read again, or the document saved.
    return read.Name == file.Name && HasChanged(read) && (document.Name != file.Name || HasChanged(document));
}

// Stores the file's new size and date, so that the next refresh of a folder sees no change.
void TPXCustomMView::ImageSaved(int idx) {
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(ImageFileName(idx));
    if (!file || !HasPixels(idx))
        return;
    CellAt(idx)->File = StampOf(ImageFileName(idx));
    TPXImageInfo& info = *fList->GetImageInfo(idx);
    info.FileSize = file->Size;
    info.EditDate = DateTimeToDays(file->Modified);
    info.ImageOriginalWidth = fList->ImageWidth(idx);
    info.ImageOriginalHeight = fList->ImageHeight(idx);
    info.IsPartial = false;
    CellAt(idx)->IsAsInFile = true;
    // The pixels are dropped when nobody borrows them any more, and are then read from the new file.
    if (fStoreType != pxtNormal)
        TakeSavedParams(idx);
    if (IsSpare(idx))
        fList->DropPixels(idx);
    Invalidate();
}

// Saving has adapted the metadata to the picture. Values that the file doesn't hold are kept.
void TPXCustomMView::TakeSavedParams(int idx) {
    CellAt(idx)->Params = TParamsState::Unread;
    const TIOParams& shown = *fList->Params(idx);
    TEntryRead saved = TEntryReader::ReadHeader(ImageFileName(idx), &shown);
    if (!saved.Params)
        return;
    const TPXLentImage picture(*fList, idx);
    if (saved.Params->FileType == ioJPEG && shown.JPEG_EnableAdjustOrientation)
        TellUpright(*saved.Params, {picture->Width(), picture->Height()});
    // Further editing starts from the picture in its current orientation, and may undo a turn.
    TieMetadataToPicture(*saved.Params, *picture);
    saved.Params->EXIF_OrientationBeforeTurn =
        std::max(shown.EXIF_OrientationBeforeTurn, shown.EXIF_Orientation());
    TakeFacts(idx, saved);
}

// Pages are kept, as reading one again may require reading all pages before it.
bool TPXCustomMView::IsSpare(int idx) {
    const TPXCell& cell = *CellAt(idx);
    return fStoreType != pxtNormal && cell.IsAsInFile && !fList->IsLent(idx) &&
           (CheckFileExists(ImageFileName(idx)) || IsArchivePath(ImageFileName(idx), true, true));
}

TPXBitmap* TPXCustomMView::GetTPXBitmap(int idx, bool fullResolution) {
    if (!fList->HasIndex(idx))
        return nullptr;
    const std::shared_ptr<TPXCell> cell = CellAt(idx);
    if (!fullResolution && fStoreType != pxtNormal && !HasPixels(idx)) {
        const TSize box{std::max(Layout().Cell.Width, ThumbWidth()),
                        std::max(Layout().Cell.Height, ThumbHeight())};
        // In the plain style, thumbnails are only a little smaller than the box. Accepting them avoids that
        // all files are read twice when a program requests each thumbnail as it arrives.
        if (cell->ThumbnailSerial != cell->Serial || (fStyle != pxmsFlat && NeedsThumbnail(idx, box)))
            MakeThumbnail(idx, box);
        if (!cell->Thumbnail)
            return nullptr;
        return cell->LentThumbnails.emplace_back(std::make_unique<TPXBitmap>(*cell->Thumbnail)).get();
    }
    TPXBitmap* bitmap = fList->GetTPXBitmap(idx);
    cell->Loans += bitmap != nullptr;
    return bitmap;
}

void TPXCustomMView::ReleaseBitmap(int idx, bool saveChanges) {
    if (!fList->HasIndex(idx))
        return;
    const std::shared_ptr<TPXCell> cell = CellAt(idx);
    if (cell->Loans == 0) {
        if (!cell->LentThumbnails.empty())
            cell->LentThumbnails.pop_back();
        return;
    }
    --cell->Loans;
    fList->ReleaseBitmap(idx, saveChanges);
    if (!saveChanges && IsSpare(idx))
        fList->DropPixels(idx);
}

void TPXCustomMView::CopyToPXBitmap(int idx, TPXBitmap& bitmap, bool fullResolution) {
    if (!fList->HasIndex(idx))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, idx));
    const TPXBitmap* lent = GetTPXBitmap(idx, fullResolution);
    if (!lent)
        fList->RaiseUnavailable();
    const QScopeGuard release([&] { ReleaseBitmap(idx, false); });
    bitmap.AssignEx(*lent, false);
}

void TPXCustomMView::SetPXBitmapEx(int idx, const TPXBitmap& bitmap) {
    fList->SetImage(idx, bitmap);
}

bool TPXCustomMView::SetImageFromFile(int idx, const QString& fileName, int sourceImageIndex,
                                      TIOFileType fileFormat) {
    if (!fList->HasIndex(idx))
        return false;
    const bool wasNamed = !ImageFileName(idx).isEmpty();
    const std::shared_ptr<TPXCell> cell = CellAt(idx);
    if (!fList->SetImage(idx, fileName, sourceImageIndex, fileFormat))
        return false;
    idx = IndexOf(cell);
    if (idx < 0 || wasNamed)
        return true;
    if (CheckFileExists(fileName) && (sourceImageIndex > 0 || fList->Params(idx)->ImageCount() > 1))
        fList->SetImageFileName(idx, fileName + "::" + QString::number(sourceImageIndex));
    cell->File = StampOf(ImageFileName(idx));
    cell->IsAsInFile = true;
    if (IsSpare(idx))
        fList->DropPixels(idx);
    return true;
}

bool TPXCustomMView::SetImageFromStream(int idx, TStream& stream, int sourceImageIndex,
                                        TIOFileType fileFormat) {
    return fList->SetImage(idx, stream, sourceImageIndex, fileFormat);
}

}
