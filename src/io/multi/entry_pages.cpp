/*
 * Traces the pictures of a list back to the stored pages they came from, so that a save can take
 * over a page instead of encoding pixels again. NameOf gives the file and index, PagesOf opens the
 * file, and InFile joins both into a maker of the picture; Original, Unchanged and Undone add
 * their own conditions. LackValuesOf and LackPlanesOf only ask whether a save would lose something
 * of a file. FreeFrom has to run while the old file is still there, since it may read pages or
 * pixels from it. Opened files and found pages are shared in fFiles and fFound until Close.
 */
#include "io/multi/entry_pages.h"

#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_imagej.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/multi/stored_dicom.h"
#include "io/multi/stored_tiff.h"
#include "io/picture/picture_metadata.h"
#include "io/pxmio.h"
#include "platform/files/disk_answers.h"
#include "platform/files/files.h"

namespace pixolan {

bool IsFileOfFrames(TIOFileType fileType) {
    return fileType == ioGIF || fileType == ioDICOM;
}

// Most entries of a long list come from the same file, and comparing two files takes long.
class TEntryPages::TFileToReplace {
public:
    explicit TFileToReplace(const QString& name) : fName(name) {}

    // Only a change of name costs a comparison of files. An empty name at the start equals the
    // initial fLastName and gives false without touching the disk.
    bool Is(const QString& name) {
        if (name != fLastName)
            fIsLast = IsSameFile(fName, fLastName = name);
        return fIsLast;
    }

private:
    const QString fName;
    QString fLastName;
    bool fIsLast = false;
};

// The entry's own file name counts only while the picture is still the one of that file. Otherwise
// the recorded source is used, and only if the file's stamp is the same as when it was recorded.
TIndexedFileName TEntryPages::NameOf(int idx) const {
    TPXCustomMultiBitmap& list = fIO.List();
    const TPXImageInfo& info = *list.GetImageInfo(idx);
    const bool hasItsName = !info.HasPixels() || (list.Owner() && list.Owner()->IsFromItsFile(idx));
    if (hasItsName && info.HasLoadableFile())
        return SplitFileNameAndIndex(info.Filename);
    if (info.Source && info.Source->File == StampOf(info.Source->File.Name))
        return {info.Source->File.Name, info.Source->Index};
    return {};
}

// The page is tried first because it gives an exact place. The file name in the parameters still
// matches after the file has changed, but then says nothing certain about the page.
TEntryPages::TOrigin TEntryPages::OriginOf(int idx, TFileToReplace& file) const {
    if (file.Is(NameOf(idx).Name))
        return PageOfFile;
    return file.Is(fIO.List().KnownParams(idx)->Filename) ? FromFile : Elsewhere;
}

const TPXPagesOfFile& TEntryPages::PagesOf(const QString& fileName, TIOFileType fileType) {
    // A failure is kept as an empty function too, so a file that can't be used isn't opened again
    // for each entry. References into a std::map stay valid when other files are added.
    const auto [file, isNew] = fFiles.try_emplace(fileName);
    const auto open = isNew ? MultiMethodsOf(fileType).PagesOf : nullptr;
    if (open && CheckFileExists(fileName) && DetectFileFormat(fileName, dmContentThenExtension) == fileType)
        file->second = open(fIO, fileName);
    return file->second;
}

// The key is only an address, which another entry may have later, and an entry may get another
// file. The stored name is therefore compared before the result is used.
const TEntryPages::TFound* TEntryPages::Found(const TPXImageInfo& info) const {
    const auto found = info.HasPixels() ? fFound.end() : fFound.find(&info);
    return found != fFound.end() && found->second.Name == info.Filename ? &found->second : nullptr;
}

bool TEntryPages::HasParamsOfPage(int idx) const {
    const TPXImageInfo* info = fIO.List().GetImageInfo(idx);
    const TFound* found = info ? Found(*info) : nullptr;
    return found && found->HasParamsOfPage;
}

TPXPictureMaker TEntryPages::InFile(int idx, TIOFileType fileType) {
    TPXCustomMultiBitmap& list = fIO.List();
    const TPXImageInfo* info = list.GetImageInfo(idx);
    if (!info || fIO.AutoAdjustDPI || (info->image && fileType == ioGIF))
        return nullptr;
    if (const TFound* found = Found(*info))
        return found->Make;
    const TIndexedFileName page = NameOf(idx);
    TPXPictureMaker make;
    TIOParams params;
    params.SetEnableAdjustOrientation(list.KnownParams(idx)->EnableAdjustOrientation()); // as it was loaded
    const TPXPagesOfFile& pages = PagesOf(page.Name, fileType);
    if (!pages)
        return nullptr;
    params.ReadFrom(page.Name, fileType, [&] {
        params.SetImageIndex(page.Index.value_or(0));
        make = pages(params);
    });
    // A handler that is asked for a password may have changed the list.
    if (!make || fIO.List().GetImageInfo(idx) != info)
        return nullptr;
    // Taken before the parameters are handed over, which may set ParamsAsRead. HasParamsOfPage
    // becomes true only if they were unread before and are read now.
    const bool wasRead = info->ParamsAsRead.has_value();
    if (IPXMultiBitmapOwner* view = list.Owner())
        view->TakeHeader(idx, params);
    else if (!info->HasPixels())
        list.TakeParamsOfFile(idx, params);
    if (!info->HasPixels())
        fFound[info] = {info->Filename, make, !wasRead && info->ParamsAsRead};
    return make;
}

TPXPictureMaker TEntryPages::Original(int idx, TIOFileType fileType) {
    const TPXImageInfo* info = fIO.List().GetImageInfo(idx);
    // MakeOriginal, which FreeFrom sets for entries it had to keep as pixels, goes first: the file
    // on disk may already be another one.
    return info && info->MakeOriginal ? info->MakeOriginal : InFile(idx, fileType);
}

// If entry idx is from a.tif, entries from a.tif with index 2, from b.tif, and from a.tif without
// an index give 2, -1 and 0. Pages held by a TStoredTIFF are matched by that object and not by
// name, so they never match an entry known only by name.
std::vector<int> TEntryPages::PlacesInFileOf(int idx, const std::vector<int>& entries) const {
    struct TPlace {
        const TStoredTIFF* File;
        QString Name; // used if `File` is null
        int Index;
    };
    const auto placeOf = [this](int entry) -> TPlace {
        const TPXImageInfo& info = *fIO.List().GetImageInfo(entry);
        if (const auto* page = (info.Make ? info.Make : info.MakeOriginal).target<TStoredTIFFPage>())
            return {page->File.get(), {}, page->Index};
        const TIndexedFileName page = NameOf(entry);
        // An entry without an origin has the place -1, so two of them give -1 although their empty
        // names are equal.
        return {nullptr, page.Name, page.Name.isEmpty() ? -1 : page.Index.value_or(0)};
    };
    const TPlace own = placeOf(idx);
    std::vector<int> places;
    for (const int entry : entries) {
        const TPlace place = placeOf(entry);
        places.push_back(place.File == own.File && place.Name == own.Name ? place.Index : -1);
    }
    return places;
}

bool TEntryPages::IsAsInFile(int idx) const {
    const TPXImageInfo& info = *fIO.List().GetImageInfo(idx);
    const IPXMultiBitmapOwner* view = fIO.List().Owner();
    return !info.image || (info.Source && !info.Source->IsChanged) || (view && !view->IsEdited(idx));
}

TPXPictureMaker TEntryPages::Unchanged(int idx, TIOFileType fileType) {
    const TPXImageInfo* info = fIO.List().GetImageInfo(idx);
    if (!info || fIO.List().IsLent(idx))
        return nullptr;
    // A changed picture without Make gets the empty Make, which is null; InFile is asked only for
    // unchanged ones.
    return info->Make || !IsAsInFile(idx) ? info->Make : InFile(idx, fileType);
}

// Whether a picture of the page loses something when it is saved as a new page
static bool IsFinerThanPicture(const TStoredTIFFPage& page) {
    TIOParams stored;
    stored.SetImageIndex(page.Index);
    stored.GetMetaData = false;
    // CanDecodeLater has to come first, as the depth and compression tested after it aren't set
    // here. A page with 16 bits is finer than its picture, one with 8 bits only if it is coded as
    // JPEG.
    return page.File->CanDecodeLater(stored) &&
           (stored.BitsPerSample > 8 || IsJpegCoding(stored.TIFF_Compression));
}

TPXPictureMaker TEntryPages::Undone(int idx, TIOFileType fileType) {
    TPXCustomMultiBitmap& list = fIO.List();
    const TPXImageInfo* info = list.GetImageInfo(idx);
    if (!info || !info->image || list.IsLent(idx))
        return nullptr;
    const TPXPictureMaker page = Original(idx, fileType);
    const auto* tiff = page.target<TStoredTIFFPage>();
    const bool isFiner =
        fileType == ioDICOM ? page.target<TStoredDICOMFrame>() != nullptr : tiff && IsFinerThanPicture(*tiff);
    if (!isFiner)
        return nullptr;
    const TPXLentImage picture(list, idx);
    // Decoding the page is the costly step, so the kind of page and the turns are tested before
    // it.
    if (!picture->Turns().IsAsLoaded())
        return nullptr;
    list.Params(idx)->FollowTurns(*picture); // the last turn may have swapped the sides of the pixels
    TIOParams read;
    const std::unique_ptr<TPXBitmap> original = page(read);
    // The user may have moved only the window of greys.
    const bool isSame = original && HashOfLook(*original) == HashOfLook(*picture) &&
                        original->BlackValue() == picture->BlackValue() &&
                        original->WhiteValue() == picture->WhiteValue();
    return isSame ? page : nullptr;
}

// Stops at the first entry that would lose something. For types other than DICOM and TIFF the loop
// condition is false at once.
bool TEntryPages::LackValuesOf(const QString& fileName) const {
    TPXCustomMultiBitmap& list = fIO.List();
    if (list.IsVirtual() || !CheckFileExists(fileName))
        return false;
    const TIOFileType fileType = DetectFileFormat(fileName, dmContent);
    TFileToReplace file(fileName);
    for (int idx = 0; idx < list.Count() && (fileType == ioDICOM || fileType == ioTIFF); ++idx) {
        const TOrigin origin = OriginOf(idx, file);
        if (origin == Elsewhere)
            continue;
        if (fileType == ioDICOM) {
            TFileStream dicom(fileName, fmOpenRead);
            // The answer depends on the file and not on the entry, so the first entry that comes
            // from it decides.
            return IsSeenThroughWindow(dicom);
        }
        const TPXImageInfo& info = *list.GetImageInfo(idx);
        // These can be copied from their stored page, so nothing of them gets lost.
        if (info.Make || IsAsInFile(idx))
            continue;
        const bool stretchesFloats = list.KnownParams(idx)->TIFF_Normalize32fImages;
        if (const auto* loaded = info.MakeOriginal.target<TStoredTIFFPage>()) {
            if (loaded->File->HoldsOtherSamples(loaded->Index, stretchesFloats))
                return true;
            continue;
        }
        // If the file has changed since the page was read, any of its pages may be the right one.
        const bool hasPlace = origin == PageOfFile;
        // With a known index 2 only page 2 is asked. Without a place, a file of five pages is
        // asked from 0 to 4.
        const int first = hasPlace ? NameOf(idx).Index.value_or(0) : 0;
        const int last = hasPlace ? first : GetFileImageCount(fileName) - 1;
        for (int place = first; place <= last; ++place)
            if (HoldsOtherSamples(fileName, place, stretchesFloats))
                return true;
        if (!hasPlace)
            return false; // all pages have been asked
    }
    return false;
}

bool TEntryPages::LackPlanesOf(const QString& fileName) const {
    TPXCustomMultiBitmap& list = fIO.List();
    if (list.IsVirtual() || !CheckFileExists(fileName))
        return false;
    // Shared, because HasImageJFigures takes the stream as a shared pointer. The file is examined
    // before the entries, as most of the work is needless if it holds nothing extra.
    const auto stream = std::make_shared<TFileStream>(fileName, fmOpenRead);
    if (!HasMoreThanTIFFPages(*stream) && !HasImageJFigures(stream))
        return false;
    TFileToReplace file(fileName);
    for (int idx = 0; idx < list.Count(); ++idx)
        if (OriginOf(idx, file) != Elsewhere)
            return true;
    return false;
}

// Each entry from the file gets either a maker of its stored page, set as a pending image, or its
// own copy of the pixels if no such maker is found.
void TEntryPages::FreeFrom(const QString& fileName) {
    TPXCustomMultiBitmap& list = fIO.List();
    if (!CheckFileExists(fileName) || list.IsVirtual())
        return;
    const TIOFileType fileType = DetectFileFormat(fileName, dmContentThenExtension);
    // Making entries independent isn't a change by the user, so a list that was unmodified is set
    // back to that at the end.
    const bool wasModified = list.Modified();
    TIOParams frame;
    TFileToReplace file(fileName);
    for (int idx = 0; idx < list.Count(); ++idx) {
        const TPXImageInfo& info = *list.GetImageInfo(idx);
        const QString source =
            info.image && info.Source ? info.Source->File.Name : SplitFileNameAndIndex(info.Filename).Name;
        if (info.Make || source.isEmpty() || !file.Is(source))
            continue;
        // Saving has read the parameters of all pages. Files that it hasn't opened may ask for their
        // password.
        const bool isFrame = !info.HasPixels() && (IsFileOfFrames(fileType) || fFiles.contains(source));
        const auto makeFrame = [&]() -> TPXPictureMaker {
            if (const TFound* found = Found(info))
                return found->Make;
            frame.SetImageIndex(NameOf(idx).Index.value_or(0));
            const TPXPagesOfFile& frames = PagesOf(source, fileType);
            return frames ? frames(frame) : nullptr;
        };
        // The stored page isn't used for a partial picture; its pixels are kept along with the
        // IsPartial mark.
        const TPXPictureMaker page = info.IsPartial ? nullptr
                                     : isFrame      ? makeFrame()
                                                    : Unchanged(idx, fileType);
        if (page) {
            const TIOParams& params = *list.Params(idx);
            list.SetPendingImage(idx, {params.Width, params.Height}, page);
            continue;
        }
        // Looked up before the pixels are accessed and stored, as both may change what the entry
        // says about its origin.
        const TPXPictureMaker original = Original(idx, fileType);
        if (const TPXBitmap* lent = fIO.AccessImageBitmap(idx, true)) {
            // The lent bitmap must not be used after its release, so the pixels are copied first.
            const TPXBitmap pixels(*lent);
            const bool isPartial = info.IsPartial;
            fIO.ReleaseImageBitmap(idx, false);
            if (fIO.AttachedMView())
                fIO.StoreImageBitmap(idx, pixels);
            // The entry is fetched anew and may be null, as storing the bitmap may have changed
            // the list.
            if (TPXImageInfo* kept = list.GetImageInfo(idx)) {
                kept->IsPartial = isPartial;
                kept->MakeOriginal = original;
            }
        }
    }
    if (!wasModified)
        list.SetModified(false);
}

}
