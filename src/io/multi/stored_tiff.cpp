/*
 * Holds a copy of a TIFF file and takes its pages from it when they are needed. TiffPagesOf gets
 * the copy and returns a function that reads the parameters of one page and, if the header is
 * enough, gives a TStoredTIFFPage that decodes the pixels later. To reuse a stored page in a new
 * file, ChangesFor compares it with the wanted parameters, PageToCopy gives its tags and
 * PutMetadataIntoPage replaces the metadata that differ. Reads of the copy move the position of
 * one stream, so they happen under `Lock`.
 */
#include "io/multi/stored_tiff.h"

#include "bitmap/mask/mask.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/tiff/tiff.h"
#include "foundation/definitions/orientation.h"
#include "foundation/tasks/progress.h"
#include "io/editing/way_back.h"
#include "io/multi/shared_copies.h"
#include "io/multi/shared_metadata.h"
#include "io/pxmio.h"
#include "params/buffered_streams.h"

namespace pixolan {

std::shared_ptr<TStoredTIFF> TStoredTIFF::CopyOf(TStream& stream) try {
    return std::make_shared<TStoredTIFF>(stream);
} catch (const EPlatformError&) {
    return nullptr;
}

int64_t WorkOfTIFFPage(const TPXBitmap& page) {
    // Each row may be a strip of its own, which takes the time of many pixels.
    constexpr int64_t PixelsOfRow = 400;
    // A page of 1000 x 10 pixels costs 1400 * 10 = 14,000, but one of 10 x 1000 costs 410 * 1000 =
    // 410,000.
    return (page.Width() + PixelsOfRow) * page.Height();
}

bool TStoredTIFF::Read(TIOParams& page, TPXBitmap* bitmap) {
    constexpr int ForPixels = 65536, ForTags = 4096;
    const std::lock_guard locked(Lock);
    fBytes->SetPosition(0);
    TPXBufferedReadStream bytes(*fBytes, bitmap ? ForPixels : ForTags, false);
    TSilentProgress progress;
    std::unique_ptr<TPXMask> alphaMask;
    int count = 0;
    // The parameters borrow the page table for this one call. The second swap takes it back with
    // what the reader may have added, and gives `page` its own table again.
    std::swap(page.TIFF_Pages, fPages);
    TiffReadStream(bytes, bitmap, page, progress, count, &alphaMask, {.OffsetsFromHere = true});
    std::swap(page.TIFF_Pages, fPages);
    if (alphaMask && bitmap && !bitmap->IsEmpty())
        bitmap->AlphaChannel()->CopyFromTPXMask(alphaMask.get());
    return !progress.HasFailed;
}

// Brings parameters that only the header has filled to the state in which decoding the page upright leaves
// them.
static void TellUprightFromHeader(TIOParams& page) {
    if (const int orientation = page.EXIF_Orientation(); orientation > 1)
        TellUpright(page, SizeTurnedUpright({page.Width, page.Height}, orientation));
}

bool TStoredTIFF::CanDecodeLater(TIOParams& page) {
    TIOParams read;
    read.Assign(page);
    if (!Read(read, nullptr) || read.TIFF_Compression == ioTIFF_UNKNOWN)
        return false;
    // The header gives the size as stored, while Decode will turn the pixels. With orientation 6,
    // a page stored as 300 x 200 must be told as 200 x 300 now.
    if (read.TIFF_EnableAdjustOrientation)
        TellUprightFromHeader(read);
    page.Assign(read);
    return true;
}

std::unique_ptr<TPXBitmap> TStoredTIFF::Decode(TIOParams& page, bool allowMalformed) {
    auto bitmap = std::make_unique<TPXBitmap>();
    const bool isWhole = Read(page, bitmap.get()) && !bitmap->IsEmpty();
    // With `allowMalformed`, a page without any readable pixels becomes a single white one, so the
    // caller doesn't get an empty bitmap.
    if (bitmap->IsEmpty())
        bitmap->Allocate(1, 1, clWhite);
    return isWhole || allowMalformed ? std::move(bitmap) : nullptr;
}

TPXPagesOfFile TiffPagesOf(TPixolanMIO& io, const QString& fileName) {
    static TSharedCopies<TStoredTIFF> copies;
    TFileStream stream(fileName, fmOpenRead);
    const std::shared_ptr<TStoredTIFF> file = copies.Of(stream, [&] { return TStoredTIFF::CopyOf(stream); });
    if (!file)
        return nullptr;
    // Shared by all calls of the function below, so that the metadata of the pages count together
    // against the size of the file.
    const auto metadata = std::make_shared<TSharedMetadata>(stream.Size());
    return [=, native = io.NativePixelFormat, malformed = io.AllowMalformedPages](TIOParams& page) {
        const bool canDecodeLater = file->CanDecodeLater(page);
        if (!metadata->Share(page))
            throw EPXException(QStringLiteral("Image %1: those before it have more metadata than a file of "
                                              "this size may")
                                   .arg(page.ImageIndex() + 1));
        return canDecodeLater ? TStoredTIFFPage{file, page.ImageIndex(), native, malformed,
                                                page.TIFF_EnableAdjustOrientation}
                              : TPXPictureMaker();
    };
}

TPXPictureMaker InNativeFormat(const TPXPictureMaker& maker) {
    const auto* stored = maker.target<TStoredTIFFPage>();
    if (!stored)
        return nullptr;
    TStoredTIFFPage page = *stored;
    page.NativePixelFormat = true;
    return page;
}

// Returns the values that a writer obeys, without the name of the file and the number of the page.
static TTIFFPageForm WantedForm(const TIOParams& params) {
    // Two forms are equal only if their serialized bytes are, so a value that may differ without
    // changing the written page has to be neutralised here. Otherwise ChangesFor would refuse a
    // page that could be copied.
    TIOParams form;
    form.Assign(params);
    form.SetImageIndex(0);
    form.SetEnableAdjustOrientation(false); // only readers obey it
    form.Filename.clear();
    form.FileType = 0;
    form.TGA_Date = 0;        // time at which the parameters were created
    form.PS_Title.clear();    // reading a file removes the default title
    form.SetXMP_Info({});     // returned separately, as it would be parsed
    form.IPTC_Info().Clear(); // the same, as thousands of records take long to write
    form.TakeTextsOfFile();   // keeps the texts as they are
    if (form.InputICCProfile_Assigned())
        form.InputICCProfile().SetApplied(false); // the profile still describes the page in the file
    TMemoryStream stream;
    form.SaveToStream(stream);
    return {stream.Bytes(), params.XMP_Info(), params.IPTC_Info(), HasDpiToWrite(params)};
}

void TakeMetadata(const TIOParams& source, TIOParams& page) {
    CopyExifFields(source, page, true);
    page.SetXMP_Info(source.XMP_Info());
    page.IPTC_Info().Assign(source.IPTC_Info());
}

std::optional<TStoredTIFF::TChanges> TStoredTIFF::ChangesFor(const TStoredTIFFPage& page,
                                                             const TIOParams& params) {
    TIOParams read;
    read.SetImageIndex(page.Index);
    read.NativePixelFormat = params.NativePixelFormat;
    if (params.IsDepthSetByCaller() || !Read(read, nullptr))
        return {};
    // Before the page is decoded, its parameters may still have the orientation of the file.
    const int turnedFrom = page.IsUpright && params.EXIF_Orientation() <= 1 ? read.EXIF_Orientation() : 1;
    // If the file says 6 and the list's picture was turned, `params` say 1 and `turnedFrom` is 6,
    // so `read` is turned too before the comparison. If `params` still say 6, `turnedFrom` is 1
    // and both sides stay as in the file.
    if (turnedFrom > 1)
        TellUprightFromHeader(read);
    const auto wanted = WantedForm(params);
    if (WantedForm(read) == wanted)
        return TChanges();
    // Has to be found out before TakeMetadata overwrites these values in `read`.
    const bool hasOtherXmp = read.XMP_Info() != params.XMP_Info(),
               hasOtherIptc = !read.IPTC_Info().HasItemsOf(params.IPTC_Info()) &&
                              IPTCForTIFF(read.IPTC_Info()) != IPTCForTIFF(params.IPTC_Info());
    TakeMetadata(params, read);
    // With the metadata made equal, a difference that is left concerns something else, which a
    // change of metadata can't bring about.
    if (WantedForm(read) != wanted)
        return {};
    return TChanges{
        .EXIF = true, .Beside = {.XMP = hasOtherXmp, .IPTC = hasOtherIptc}, .TurnedFrom = turnedFrom};
}

void PutMetadataIntoPage(TTIFFDirectory& page, const TIOParams& params,
                         const TStoredTIFF::TChanges& changes) {
    TIOParams written;
    written.Assign(params);
    if (changes.TurnedFrom > 1) {
        // The pixels stay as they lie in the file. All turns but these two undo themselves when repeated.
        constexpr int Right = 6, Left = 8;
        const int back = changes.TurnedFrom == Right  ? Left
                         : changes.TurnedFrom == Left ? Right
                                                      : changes.TurnedFrom;
        written.FollowOrientation(back,
                                  SizeTurnedUpright({params.OriginalWidth, params.OriginalHeight}, back));
        // The tag must name the stored orientation again, since readers turn the pixels by it. The
        // XMP packet can hold the same value, so it is changed as well.
        written.SetEXIF_Orientation(changes.TurnedFrom);
        QByteArray packet = written.XMP_Info();
        SetXmpOrientation(packet, changes.TurnedFrom);
        written.SetXMP_Info(packet);
    }
    PutMetadataIntoPage(page, written, changes.Beside, true);
}

const TTIFFDirectory* TStoredTIFF::Find(int page) {
    const std::lock_guard locked(Lock);
    // An unreadable file leaves an empty tree, so it isn't parsed again and its pages count as
    // damaged. Once set, the tree isn't replaced, and the returned pointer stays valid after the
    // lock is released.
    if (!fTree)
        fTree = ReadTIFFTree(fBytes).value_or(TTIFFTree());
    const bool isSound = page < std::ssize(fTree->Pages) && !fTree->Pages[size_t(page)].IsDamaged;
    return isSound ? &fTree->Pages[size_t(page)] : nullptr;
}

bool TStoredTIFF::AreSame(int page, int other) {
    const TTIFFDirectory *one = Find(page), *two = Find(other);
    return one && two && *one == *two;
}

TWantedTIFFPage::TWantedTIFFPage(const TStoredTIFFPage& stored, const TIOParams* params, double delayTime)
    : fStored(stored), fDelayTime(delayTime), fHasCallersDepth(params && params->IsDepthSetByCaller()) {
    // Without parameters `fForm` stays empty, which equals only another empty one. A page that is
    // kept as stored thus doesn't match one with wanted values.
    if (params)
        fForm = WantedForm(*params);
}

bool TWantedTIFFPage::IsSameAs(const TWantedTIFFPage& other) const {
    // AreSame looks up both indexes in one file, so the files have to be compared before it. It
    // may also have to read the tree of tags first, and therefore comes last.
    return fDelayTime == other.fDelayTime && fStored.File == other.fStored.File &&
           fStored.NativePixelFormat == other.fStored.NativePixelFormat &&
           fHasCallersDepth == other.fHasCallersDepth && fForm == other.fForm &&
           fStored.File->AreSame(fStored.Index, other.fStored.Index);
}

std::vector<TTIFFPlaneForm> TStoredTIFF::FormsBeside(int page) {
    const std::lock_guard locked(Lock);
    fBytes->SetPosition(0);
    return FormsOfTIFFPages(*fBytes, page, fPages);
}

std::vector<TDPoint> TStoredTIFF::SmallerCopiesOf(int page) {
    const std::lock_guard locked(Lock);
    fBytes->SetPosition(0);
    return PicturesBelowTIFFPage(*fBytes, page, &fPages).SmallerCopies;
}

bool TStoredTIFF::HoldsOtherSamples(int page, bool stretchesFloats) {
    const std::lock_guard locked(Lock);
    fBytes->SetPosition(0);
    // Without the namespace, the name would find this method and not the function.
    return pixolan::HoldsOtherSamples(*fBytes, page, stretchesFloats);
}

std::optional<TTIFFDirectory> TStoredTIFF::PageToCopy(int page) {
    const std::lock_guard locked(Lock);
    // Find takes `Lock` again, which works because the mutex is recursive.
    const TTIFFDirectory* found = Find(page);
    if (!found || fBytes->Size() > UINT32_MAX)
        return {};
    std::optional<TTIFFDirectory> copy = *found;
    // Only the copy is converted. The tree keeps the byte order of the file, so AreSame still
    // compares unchanged values.
    if (!fTree->LittleEndian && !MakeLittleEndian(*copy, fTurned))
        copy.reset();
    return copy;
}

}
