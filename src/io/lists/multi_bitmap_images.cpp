// Loads and saves single images of a list, copies them to the clipboard, and fills a list from a folder.
#include "bitmap/lists/multi_bitmap.h"
#include "foundation/desktop/folder_walk.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/image_index.h"
#include "io/pixolanio.h"

namespace pixolan {

// Returns a function that tells whether the entry still exists. While a file is being read, a handler that is
// asked for a password may empty, refill or destroy the list. `images` is the list's store, which is replaced
// when the list is emptied.
static auto WatchEntry(TPXCustomMultiBitmap& list, int idx,
                       const std::shared_ptr<TPXVirtualImageList>& images) {
    // `images` is captured by reference and so follows the list, while `before` is a shared copy.
    // The copy keeps the old store alive, so a new one can't turn up at the same address and be
    // taken for it.
    return [&, life = list.Life(), before = images, idx, entry = list.GetImageInfo(idx),
            name = list.ImageFileName(idx)] {
        // life comes first, since the other tests read the list. The name is compared too, because
        // a handler may have given the same entry another file.
        return !life.expired() && images == before && list.HasIndex(idx) && list.GetImageInfo(idx) == entry &&
               entry->Filename == name;
    };
}

static TPXPixelSource SourceOf(const QString& fileName, int index = 0) {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    // An index in the name wins over the argument: a.tif::3 gives 3 even if `index` is 0. The
    // stamp is taken of the file without that suffix.
    return {.File = StampOf(file.Name), .Index = file.Index.value_or(index)};
}

std::optional<TPXPixelSource> TPXCustomMultiBitmap::SourceOfPixels(int idx) {
    const TPXImageInfo* info = fIsVirtual ? nullptr : GetImageInfo(idx);
    // The owner is asked first: if it says that the entry is from its file, the source is made
    // anew from the file name below. Otherwise the source recorded at loading applies, if there is
    // one.
    if (!info || !fOwner || !fOwner->IsFromItsFile(idx))
        return info ? info->Source : std::nullopt;
    TPXPixelSource source = SourceOf(info->Filename);
    source.IsChanged = fOwner->IsEdited(idx);
    return source;
}

// ---- Loading on demand ----

std::unique_ptr<TPXBitmap> TPXCustomMultiBitmap::FetchImageByID(int, TIOParams*, int) {
    // There is nothing to fetch here, and LoadOnDemand stores nothing when it gets null.
    return nullptr;
}

// If the file has no header that can be read alone, the whole picture is loaded.
void TPXCustomMultiBitmap::ReadHeader(int idx) {
    if (!GetImageInfo(idx)->HasLoadableFile())
        return;
    TIOParams params;
    const auto isThere = WatchEntry(*this, idx, fImageList);
    const std::weak_ptr<const void> life = Life();
    const bool isRead = ReadParamsOfPicture(ImageFileName(idx), params);
    // A destroyed list raises an exception, but an entry that was merely replaced ends the call
    // quietly: what was read no longer belongs to it.
    if (life.expired())
        throw EControlDestroyed();
    if (!isThere())
        return;
    // Loading the whole picture can run handlers as well, so the entry is checked a second time
    // before it is written to.
    if (isRead)
        TakeParamsOfFile(idx, params);
    else if (!EnsureImageLoaded(idx) && isThere())
        GetImageInfo(idx)->ParamsAsRead.emplace(); // an address that doesn't answer is only asked once
}

void TPXCustomMultiBitmap::LoadOnDemand(int idx) {
    TPXImageInfo& info = *GetImageInfo(idx);
    // An entry with an ID is left to FetchImageByID alone: if that gives nothing, its file isn't
    // tried.
    if (info.ID >= 0 && FetchesImagesByID()) {
        const auto params = fParamsEnabled ? std::make_unique<TIOParams>() : nullptr;
        if (const std::unique_ptr<TPXBitmap> bitmap = FetchImageByID(idx, params.get(), info.ID))
            KeepLoadedImage(idx, *bitmap, params.get());
        return;
    }
    if (!info.HasLoadableFile())
        return;
    TPXBitmap bitmap;
    TPixolanIO io(bitmap);
    io.SetBackground(info.Background);
    // The load below is given a copy of the name, since the entry that holds it may vanish during
    // the read. `info` is used again only once isThere has confirmed the entry.
    const auto isThere = WatchEntry(*this, idx, fImageList);
    // Taken before the read, so that a file replaced in the meantime isn't recorded with its newer
    // stamp. It also has to happen while the name still has its index.
    const TPXPixelSource source = SourceOf(info.Filename);
    // A partial picture would be saved as if it were complete.
    if (!io.LoadFromFileAuto(QString(info.Filename)) || bitmap.IsEmpty() || !isThere())
        return;
    KeepLoadedImage(idx, bitmap, &io.Params());
    info.Background = io.Background();
    // Only done after success: otherwise a second try would load the first image of the file.
    info.Filename = SplitFileNameAndIndex(info.Filename).Name;
    info.OnDemand = false;
    info.Source = source;
}

// ---- Loading at once ----

bool TPXCustomMultiBitmap::SetImageFromFile(int idx, TStream* stream, TIOFileType fileFormat,
                                            int sourceImageIndex, const QString& fileName) {
    if (fIsVirtual || !HasIndex(idx))
        return false;
    TPXImageInfo& info = *GetImageInfo(idx);
    TPXBitmap bitmap;
    TPixolanIO io(bitmap);
    io.SetBackground(info.Background);
    io.Params().SetImageIndex(sourceImageIndex);
    io.SetNativePixelFormat(KnownParams(idx)->NativePixelFormat);
    // The frames are moved out of the entry, so they serve this one load and the entry is left
    // with null.
    io.Params().FramesInTurn = std::exchange(KnownParams(idx)->FramesInTurn, nullptr);
    const auto isThere = WatchEntry(*this, idx, fImageList);
    const TPXPixelSource source = SourceOf(fileName, sourceImageIndex);
    // A stream takes precedence over the file name, and type 0 means that the type of the file has
    // to be detected.
    try {
        if (stream)
            io.LoadFromStream(*stream, fileFormat);
        else if (fileFormat == 0)
            io.LoadFromFileAuto(fileName);
        else
            io.LoadFromFile(fileName, fileFormat);
    } catch (const std::exception&) {
        // The pixels of the entry are still the old ones, as nothing is stored until the read has
        // succeeded.
        return false;
    }
    // `info` refers to the entry, so it may not be used below unless the entry still exists.
    if (io.Aborting() || !isThere())
        return false;

    StorePixels(info, bitmap);
    // What was read from a header earlier belongs to the previous picture.
    info.ParamsAsRead.reset();
    KeepParams(idx, io.Params());
    // A name that the entry already has is kept. A new one is stored without its login.
    if (!stream && info.Filename.isEmpty())
        SetImageFileName(idx, WithoutLogin(fileName));
    info.Background = io.Background();
    info.ImageOriginalWidth = io.Params().OriginalWidth;
    info.ImageOriginalHeight = io.Params().OriginalHeight;
    // A second watch is needed because the name may just have been set: the first one compares
    // with the old name and would report the entry as gone.
    const auto isStillThere = WatchEntry(*this, idx, fImageList);
    DoImageChanged(idx);
    // DoImageChanged may run handlers that delete the entry. A picture from a stream has no file
    // that could be recorded as its source.
    if (!stream && isStillThere())
        info.Source = source;
    return true;
}

bool TPXCustomMultiBitmap::SetImage(int idx, const QString& fileName, int sourceImageIndex,
                                    TIOFileType fileFormat) {
    return SetImageFromFile(idx, nullptr, fileFormat, sourceImageIndex, fileName);
}

bool TPXCustomMultiBitmap::SetImage(int idx, TStream& stream, int sourceImageIndex, TIOFileType fileFormat) {
    return SetImageFromFile(idx, &stream, fileFormat, sourceImageIndex, {});
}

bool TPXCustomMultiBitmap::InsertImage(int idx, const QString& fileName) {
    // If the file can't be loaded, InsertAndFill takes the new entry back.
    return InsertAndFill(idx, [&](int at) { return SetImage(at, fileName); });
}

bool TPXCustomMultiBitmap::InsertImage(int idx, const QString& fileName, int frameIndex) {
    // The frame is passed as part of the name: frame 4 of a.gif becomes a.gif::4.
    return InsertImage(idx, fileName + "::" + QString::number(frameIndex));
}

bool TPXCustomMultiBitmap::InsertImage(int idx, TStream& stream, TIOFileType fileFormat) {
    return InsertAndFill(idx, [&](int at) { return SetImage(at, stream, 0, fileFormat); });
}

bool TPXCustomMultiBitmap::InsertImage(int idx, const void* buffer, int64_t bufferSize, TIOFileType fileType,
                                       bool isResource) {
    TPXBitmap bitmap;
    bitmap.Params().IsResource = isResource;
    // The buffer is decoded before anything is inserted, so a failure leaves the list unchanged.
    if (fIsVirtual || !bitmap.Read(buffer, bufferSize, fileType))
        return false;
    bitmap.Params().IsResource = false; // otherwise the image would be saved without its header
    InsertImage(idx, bitmap);
    return true;
}

// ---- Filling ----

void TPXCustomMultiBitmap::FillFromList(const QStringList& files, const QString& directory) {
    UpdateOnceAfter([&] {
        for (int i = 0; i < files.size(); ++i) {
            DoProgress(i, int(files.size()));
            // The result isn't looked at, so a file that can't be added doesn't stop the rest.
            AppendImage(AddTrailingPathDelimiter(directory) + files[i]);
        }
    });
}

void TPXCustomMultiBitmap::FillFromDirectory(const QString& directory) {
    FillFromDirectory(directory, {});
}

void TPXCustomMultiBitmap::FillFromDirectory(const QString& directory, const TDirectoryOptions& options) {
    const auto listOf = [](const QString& text) {
        // Case, spaces and empty parts don't matter: "JPG, png," gives jpg and png.
        return text.toLower().remove(' ').split(',', Qt::SkipEmptyParts);
    };
    const QStringList excluded = listOf(options.ExcludeExtensions), wanted = listOf(options.FilterMask);
    const auto isTaken = [&](const QString& path) {
        const QString extension = GetFileExtLower(path, false);
        // Exclusion wins over the filter, and an empty filter lets all extensions through. Opening
        // the file to detect its format comes last, because it costs the most.
        return !excluded.contains(extension) && (wanted.isEmpty() || wanted.contains(extension)) &&
               (options.AllowUnknownFormats || CanReadFileExtension(path, false) ||
                (options.DetectFileFormat && DetectFileFormat(path, dmContent) != 0));
    };
    const QString folder = AddTrailingPathDelimiter(directory);
    const TPXDirItems kinds =
        options.GetHiddenFiles ? TPXDirItems{pxdiFiles, pxdiHidden} : TPXDirItems{pxdiFiles};
    UpdateOnceAfter([&] {
        TPXDirContent content(folder + "*.*");
        // The limit counts images added, not files looked at. 0 adds none, and a negative limit is
        // never met, so the whole folder is read.
        for (int added = 0; added != options.Limit;) {
            const std::optional<QString> name = content.GetItem(kinds);
            if (!name)
                break;
            // A file that isn't taken gives -1, for which there is no entry, so it is skipped
            // without being counted.
            if (TPXImageInfo* info =
                    GetImageInfo(isTaken(folder + *name) ? AppendImage(folder + *name) : -1)) {
                // The size and the dates are those of the item found last, so they must be read
                // before the next GetItem.
                info->FileSize = content.FileSizeBytes();
                info->CreateDate = content.CreateDate();
                info->EditDate = content.EditDate();
                ++added;
            }
        }
    });
}

// ---- Saving ----

static bool Export(TPXCustomMultiBitmap& list, int idx, const TIOParams* params,
                   const std::function<void(TPixolanIO&)>& save) {
    // The loan lasts until the end of this function, so the picture stays available while it is
    // being saved.
    const TPXLentImage image(list, idx);
    TPixolanIO io(*image);
    io.OnProgress = list.Firing(list.OnProgress);
    // Without `params`, the image is saved with the parameters it came with.
    if (params)
        io.AssignParams(*params);
    save(io);
    return !io.Aborting();
}

bool TPXCustomMultiBitmap::GetImageToFile(int idx, const QString& fileName, const TIOParams* params) {
    return Export(*this, idx, params, [&](TPixolanIO& io) { io.SaveToFile(fileName, 0); });
}

bool TPXCustomMultiBitmap::GetImageToStream(int idx, TStream& stream, TIOFileType imageFormat,
                                            const TIOParams* params) {
    return Export(*this, idx, params, [&](TPixolanIO& io) { io.SaveToStream(stream, imageFormat); });
}

bool TPXCustomMultiBitmap::CopyToClipboard(int idx, bool includePNGFormat, int dpiX, int dpiY) {
    // A virtual list has nothing to load in advance, so its picture is asked for by the loan
    // below.
    if (!HasIndex(idx) || (!fIsVirtual && !EnsureImageLoaded(idx)))
        return false;
    return TPXLentImage(*this, idx)->CopyToClipboard(true, includePNGFormat, dpiX, dpiY);
}

}
