// Saves the images of a list into a TIFF file. Pages that haven't changed are copied as they are stored.
#include <map>

#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_imagej.h"
#include "io/multi/entry_pages.h"
#include "io/multi/stored_tiff.h"
#include "io/picture/written_picture.h"
#include "io/pxmio.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

class TTiffOfList {
public:
    TTiffOfList(TPixolanMIO& io, TStream& stream, const std::vector<int>& images)
        : fIO(io), fStream(stream), fStart(stream.Position()), fImages(images) {
        fWritten.PagesInAll = fCopied.PagesInAll = int(images.size());
        fWritten.OldPlaces =
            fCopied.OldPlaces = [this] { return fIO.Pages().PlacesInFileOf(fCurrent, fImages); };
    }
    TTiffOfList(const TTiffOfList&) = delete;

    void Write(TPXImageWrite& page);
    // Returns False for a page that must be written like any other.
    bool Copy(const TPXImageCopy& page);
    void Repeat(const TPXImageCopy& page);
    void Finish();

private:
    // Calls `write`, which appends the image to the file. Its argument is False for the first one.
    template <typename F>
    void Append(int index, TIOParams& params, F&& write);
    void TakeFromFirstPage(TTIFFDirectory& page, const TStoredTIFFPage& stored, bool isFirst);
    bool CodeAnew(const TStoredTIFFPage& stored, const TPXImageCopy& page);

    TPixolanMIO& fIO;
    TStream& fStream;
    const int64_t fStart;
    const std::vector<int> fImages;
    int fCurrent = 0; // the image that is being written
    TTIFFPageTable fPages;
    TTIFFWrittenParts fWritten, fCopied;
    std::shared_ptr<TStoredTIFF> fLikeThoseOf; // the file whose page forms `fWritten` has
    std::map<const TStoredTIFF*, std::optional<TTIFFDirectory>> fFirstPages; // of files with copied pages
    std::map<std::shared_ptr<TStoredTIFF>, TBudget> fCodedAnew;              // in pixels of each file
};

template <typename F>
void TTiffOfList::Append(int index, TIOParams& params, F&& write) {
    fStream.SetPosition(fStart);
    fCurrent = fImages[size_t(index)];
    params.SetImageIndex(index);
    params.TIFF_Pages = std::move(fPages);
    write(index > 0);
    fPages = std::exchange(params.TIFF_Pages, {});
}

void TTiffOfList::Write(TPXImageWrite& page) {
    const TPXPictureMaker original = fIO.Pages().Original(page.Source, ioTIFF);
    const auto* const stored = original.target<TStoredTIFFPage>();
    if (stored && std::exchange(fLikeThoseOf, stored->File) != stored->File)
        fWritten.Forms = stored->File->FormsBeside(stored->Index);
    const std::vector<TDPoint> smallerCopies =
        stored ? stored->File->SmallerCopiesOf(stored->Index) : std::vector<TDPoint>();
    Append(page.Index, page.Params, [&](bool insert) {
        TiffWriteStream(fStream, insert, page.Bitmap, page.Params, page.Progress, toFromHeader, smallerCopies,
                        &fWritten);
    });
}

bool TTiffOfList::Copy(const TPXImageCopy& page) {
    const auto* stored = page.Pending.target<TStoredTIFFPage>();
    // The readable part of a malformed page is written as a valid page.
    if (!stored || stored->AllowMalformed)
        return false;
    const std::optional<TStoredTIFF::TChanges> changes =
        fIO.Pages().HasParamsOfPage(fImages[size_t(page.Index)])
            ? TStoredTIFF::TChanges()
            : stored->File->ChangesFor(*stored, page.Params);
    if (!changes)
        return false;
    const std::lock_guard locked(stored->File->Lock);
    std::optional<TTIFFDirectory> found = stored->File->PageToCopy(stored->Index);
    if (!found)
        return CodeAnew(*stored, page);
    TakeFromFirstPage(*found, *stored, page.Index == 0);
    if (changes->EXIF)
        PutMetadataIntoPage(*found, page.Params, *changes);
    Append(page.Index, page.Params,
           [&](bool insert) { TiffCopyPage(fStream, insert, *found, fCopied, page.Params, page.Progress); });
    return true;
}

// Gives a page what only the first page of its old file tells of all pages. `isFirst` tells whether it is the
// first one of the new file.
void TTiffOfList::TakeFromFirstPage(TTIFFDirectory& page, const TStoredTIFFPage& stored, bool isFirst) {
    const auto [begun, isFirstOfFile] = fFirstPages.try_emplace(stored.File.get());
    if (isFirstOfFile)
        begun->second = stored.Index > 0 ? stored.File->PageToCopy(0) : page;
    const std::optional<TTIFFDirectory>& first = begun->second;
    if (!first)
        return;
    TakeDescriptionOfStack(page, *first, isFirst);
    if (isFirstOfFile && (isFirst || IsOfStackOfImageJ(*first)))
        TakeImageJItems(page, *first);
}

// Writes a page that can't be copied, in its own depth and colours.
bool TTiffOfList::CodeAnew(const TStoredTIFFPage& stored, const TPXImageCopy& page) {
    TIOParams own;
    own.SetImageIndex(stored.Index);
    own.NativePixelFormat = true;
    own.TIFF_Normalize32fImages = false;
    own.TIFF_EnableAdjustOrientation = stored.IsUpright;
    const std::unique_ptr<TPXBitmap> bitmap = stored.File->Decode(own, false);
    if (!bitmap)
        return false;
    // Pages that share their strips can be thousands in a small file.
    constexpr TDocumentCost inOneSave{DecodedPixels.AlwaysFree, 2000};
    TBudget& work = fCodedAnew.try_emplace(stored.File, inOneSave, stored.File->Size()).first->second;
    if (!work.Take(WorkOfTIFFPage(*bitmap)))
        throw EPXException(
            QStringLiteral("Image %1: those before it take more work than a file of this size may")
                .arg(page.Index + 1));
    TakeMetadata(page.Params, own);
    TWrittenPicture picture(*bitmap, own, ioTIFF);
    Append(page.Index, own, [&](bool insert) {
        TiffWriteStream(fStream, insert, picture.Bitmap(), own, page.Progress, toFromHeader, {}, &fWritten);
    });
    return true;
}

void TTiffOfList::Repeat(const TPXImageCopy& page) {
    Append(page.Index, page.Params, [&](bool) { TiffRepeatPage(fStream, page.Params, page.Progress); });
}

void TTiffOfList::Finish() {
    if (fImages.size() == 1)
        return;
    fStream.SetPosition(fStart);
    FinishTIFFPages(fStream);
    fStream.SetPosition(fStream.Size());
}

}

void TPixolanMIO::SaveToStreamTIFF(TStream& stream, bool selectedOnly) {
    TTiffOfList file(*this, stream, ImagesToWrite(selectedOnly));
    SaveImages(
        ioTIFF, selectedOnly, [&](TPXImageWrite& page) { file.Write(page); }, [&] { file.Finish(); },
        [&](const TPXImageCopy& page) { return file.Copy(page); },
        [&](const TPXImageCopy& page) {
            file.Repeat(page);
            return true;
        });
}

void TPixolanMIO::SaveToFileTIFF(const QString& fileName, bool selectedOnly) {
    SaveFile(fileName, [&](TStream& file) {
        if (fPages->LackPlanesOf(fileName))
            throw EPXException("The file holds more than its pages. Save them under another name");
        SaveToStreamTIFF(file, selectedOnly);
    });
}

}
