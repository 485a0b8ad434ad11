/*
 * Turns a file name into a thumbnail, a whole picture or just the facts of its header. A read
 * tries the desktop's thumbnail first if one is wanted, then decodes the file or the unpacked
 * member of an archive, works out the true size and reduces the pixels to the box. The codec
 * component and the archive reader outlive a call, so that the next frame or member can continue
 * from them, until Rest or a read of another kind lets them go. Failures end as a result without a
 * picture or parameters, which callers have to check.
 */
#include "multiview/loading/entry_reader.h"

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxShellThumbnails.h"
#include "codecs/color_conversion.h"
#include "codecs/decoding_turns.h"
#include "codecs/system/wic_formats.h"
#include "foundation/geometry/fitting.h"
#include "io/formats/detection.h"
#include "io/formats/format_methods.h"
#include "io/formats/video_masks.h"
#include "io/picture/image_index.h"
#include "io/picture/picture_metadata.h"

namespace pixolan {

namespace {

void AskForSize(TIOParams& params, const TEntryRequest& request) {
    params.OptimizeLoadingParams(request.Box.Width, request.Box.Height, false);
    if (request.TakeEmbedded && request.Box.Width > 0)
        params.SetGetThumbnail(true);
}

// The thumbnail of a JPEG file is in its metadata. If there is none, the picture was decoded at a smaller
// scale.
bool IsEmbeddedThumbnail(const TIOParams& params, TSize loaded) {
    return params.EXIF_Bitmap() ||
           (params.FileType != ioJPEG && TSize{params.OriginalWidth, params.OriginalHeight} != loaded);
}

// The size with the larger area wins, and the decoded one if they are equal. A photograph of 4000
// x 3000 decoded at 1000 x 750 yields 4000 x 3000; a header without a size yields the decoded one.
// For an embedded thumbnail, the header is always believed. The areas need 64 bits, as 50000 x
// 50000 exceeds an int.
TSize WholeSize(const TIOParams& params, TSize loaded, bool isEmbedded = false) {
    const TSize size = params.UprightSize();
    // The frame of an animation may be smaller than the whole picture. A photograph that was cropped to a few
    // pixels, however, may be smaller than its old thumbnail.
    const bool isWhole = int64_t(size.Width) * size.Height <= int64_t(loaded.Width) * loaded.Height;
    return isWhole && !isEmbedded ? loaded : size;
}

}

bool HasAnnotations(const TIOParams& params) {
    return params.ImagingAnnot().ObjectsCount() > 0 || !params.PixolanAnnot().IsEmpty();
}

TSize FitThumbnail(TSize picture, TSize box, bool canStretch) {
    const TSize size = CalcFitSize(picture, box, false, canStretch);
    // A line of 3000 x 2 pixels in a box of 100 x 100 would be 0.07 pixels high. A bitmap needs at
    // least 1.
    return {std::max(size.Width, 1), std::max(size.Height, 1)};
}

std::unique_ptr<TPXBitmap> ReduceToThumbnail(const TPXBitmap& picture, TSize box, TResampleFilter filter,
                                             TIOParams* params) {
    if (picture.IsEmpty())
        return nullptr;
    const TSize pixels{picture.Width(), picture.Height()};
    // Only the target takes the shape of the pixels into account; the source below is measured in
    // stored pixels, so the stretching itself corrects the shape. If 1700 x 1100 pixels appear as
    // 1700 x 2200, a box of 220 x 220 gives 170 x 220.
    const TSize size = FitThumbnail(params ? params->ShapeOnScreen(pixels) : pixels, box, false);
    auto thumbnail = std::make_unique<TPXBitmap>();
    thumbnail->SetLocation(pxMemory);
    // Allocate reports a failure by its result. Read catches the exception, but those who call
    // this function directly must expect it.
    if (!thumbnail->Allocate(size.Width, size.Height, px24RGB))
        throw std::bad_alloc();
    picture.StretchRectTo(*thumbnail, {0, 0, size.Width, size.Height},
                          {0, 0, picture.Width(), picture.Height()}, filter);
    const TPXICC* const profile = PXGlobalSettings().ApplyColorProfileOnRendering()
                                      ? ProfileForDocument(params, picture.ColorProfileOpt())
                                      : nullptr;
    // Colours are converted after the reduction, when few pixels are left. The copy first gets the
    // profile of the picture, which says what its values mean.
    if (profile) {
        thumbnail->ColorProfile().Assign(*profile);
        BringToProfile(*thumbnail, nullptr);
    }
    return thumbnail;
}

static bool LoadMember(TPixolanIO& io, const TArchivedPicture& member, const QString& path) {
    TMemoryStream bytes(member.Bytes);
    // A member of unknown type isn't decoded and counts as incomplete.
    const bool isComplete = member.FileType != 0 && io.LoadFromStream(bytes, member.FileType);
    io.Params().Filename = path;
    return isComplete;
}

// Returns the same component as long as the name, size and date of the file are unchanged, which
// keeps the position among its frames. Where no size and date can be had, the component is always
// new, since a change would go unnoticed.
TPixolanIO& TEntryReader::ComponentFor(const QString& fileName) {
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(fileName);
    if (fIO && fileName == fFileName && file && fFile && file->Size == fFile->Size &&
        file->Modified == fFile->Modified)
        return *fIO;
    fFileName = fileName;
    fFile = file;
    fIO = std::make_unique<TPixolanIO>();
    fIO->GIFFrameCaching = pxfcAlways;
    if (fStop)
        fIO->OnProgress = [this](void*, int) {
            if (*fStop)
                fIO->SetAborting(true);
        };
    return *fIO;
}

void TEntryReader::Load(const TEntryRequest& request, TEntryRead& read) {
    const TIndexedFileName file = SplitFileNameAndIndex(request.FileName);
    const bool isThumbnail = request.Box.Width > 0;
    // Stays in place until Load returns, and so covers the reduction as well as the decoding.
    std::optional<TDecodingBesideOthers> besideOthers;
    if (isThumbnail && fStop)
        besideOthers.emplace([this] { return !*fStop; });
    auto picture = std::make_unique<TPXBitmap>();
    // A numbered frame can't come from the desktop, which is asked for the file as a whole. This
    // way leaves Size and Params unset.
    if (isThumbnail && !file.Index && IsExplorerThumbnailFile(file.Name) &&
        GetShellThumbnail(file.Name, *picture, request.Box.Width, request.Box.Height)) {
        read.Picture = ReduceToThumbnail(*picture, request.Box, request.Filter);
        return;
    }

    std::optional<TArchivedPicture> member;
    if (IsArchivePath(file.Name, true, true))
        member = fMembers.Read(file.Name);
    TPixolanIO& io = ComponentFor(file.Name);
    if (!io.Params().FramesInTurn)
        io.Params().FramesInTurn = std::make_shared<TFramesInTurn>();
    TIOFileType type = member ? member->FileType : DetectFileFormat(file.Name, dmContentThenExtension);
    if (type == 0 && !member)
        type = MediaTypeOfFileName(file.Name);
    // The component may come from an earlier request, so its settings are written again for this
    // one.
    io.AutoAdjustDPI = request.AdjustDPI;
    io.FilteredAdjustDPI = request.FilteredAdjustDPI;
    AskForSize(io.Params(), request);
    // A member is loaded from a stream, which has no name to carry the frame number, so it is set
    // here. For a file, LoadFromFile gets the number within the name.
    io.Params().SetImageIndex(member ? file.Index.value_or(0) : 0);
    const bool isComplete =
        member ? LoadMember(io, *member, file.Name) : io.LoadFromFile(request.FileName, type);
    // The intact part of a damaged file is shown, too, unless it is blank.
    io.PXBitmap()->SwitchTo(*picture);
    io.PXBitmap()->SwapSettings(*picture);
    if (picture->IsEmpty() || (!isComplete && picture->IsBlank()))
        return;

    read.IsPartial = !isComplete;
    const TSize loaded{picture->Width(), picture->Height()};
    read.IsStandIn = isThumbnail && request.TakeEmbedded && IsEmbeddedThumbnail(io.Params(), loaded);
    read.Size = isThumbnail ? WholeSize(io.Params(), loaded, read.IsStandIn) : loaded;
    // Drawings and pages are rendered in the requested size, and pages don't report any other.
    if (read.Size == loaded && (loaded.Width == request.Box.Width || loaded.Height == request.Box.Height)) {
        // A drawing of 1000 x 1000 rendered at 200 x 200 seems to be 200 x 200. If the component
        // knows the original size of an SVG file, that is used; otherwise the header is read, and
        // without a width there, the size stays. A request for the whole picture has an empty box
        // and never gets here.
        const TSize told{io.Params().OriginalWidth, io.Params().OriginalHeight};
        const TSize own =
            io.Params().FileType == ioSVG && told != loaded ? told : ReadHeader(request.FileName).Size;
        if (own.Width > 0)
            read.Size = own;
    }
    // With TakeEmbedded, this is set even if the sizes agree, as the pixels may not be those of
    // the picture itself.
    read.WasReduced = isThumbnail && (read.Size != loaded || request.TakeEmbedded);
    // A copy, because the component keeps its own parameters for the next frame. The box of this
    // request is taken out of it again, so that it doesn't reduce a later load.
    read.Params = std::make_unique<TIOParams>();
    read.Params->AssignWithPicture(io.Params());
    read.Params->OptimizeLoadingParams(0, 0, false);
    read.IsForCell = isThumbnail && HasHeader(request.FileName);
    read.Params->Width = read.Size.Width;
    read.Params->Height = read.Size.Height;
    read.Picture = isThumbnail ? ReduceToThumbnail(*picture, request.Box, request.Filter, &io.Params())
                               : std::move(picture);
}

// The component itself stays. The next Load gives it new FramesInTurn.
void TEntryReader::Rest() {
    fMembers.Close();
    if (fIO)
        fIO->Params().FramesInTurn.reset();
}

TEntryRead TEntryReader::Read(const TEntryRequest& request) {
    // Serial and Box are set first, so that a failed read can still be matched to its request. If
    // only the reduction fails, the size and the parameters remain, without a picture.
    TEntryRead read{.Serial = request.Serial, .Box = request.Box};
    try {
        Load(request, read);
    } catch (const std::exception&) {
        // The cell shows an icon instead.
    }
    // To draw the next frame on top of this one, two pictures stay in memory. For all other files, this
    // memory is freed.
    if (!read.Params || read.Params->ImageCount() < 2 || !SplitFileNameAndIndex(request.FileName).Index)
        fIO.reset();
    return read;
}

bool TEntryReader::HasHeader(const QString& fileName) {
    const QString file = SplitFileNameAndIndex(fileName).Name;
    return CheckFileExists(file) && MediaTypeOfFileName(file) == 0 &&
           DetectFileFormat(file, dmContentThenExtension) != ioAVI;
}

TEntryRead TEntryReader::ReadHeader(const QString& fileName, const TIOParams* options) {
    auto params = std::make_unique<TIOParams>();
    // Assigned before the file is read, so that values from the file take precedence.
    if (options)
        params->Assign(*options);
    return ReadParamsOfPicture(fileName, *params) ? TEntryRead::OfHeader(std::move(params)) : TEntryRead();
}

// Platform errors, as from an archive that can't be opened, give an empty result; other exceptions
// reach the caller.
TEntryRead TEntryReader::ReadFacts(const QString& fileName) try {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    if (!IsArchivePath(file.Name, true, true))
        return ReadHeader(fileName);
    auto params = std::make_unique<TIOParams>();
    params->SetImageIndex(file.Index.value_or(0));
    return fMembers.ReadHeader(file.Name, *params) ? TEntryRead::OfHeader(std::move(params)) : TEntryRead();
} catch (const EPlatformError&) {
    return {};
}

int TEntryReader::PlaceToRead(const QString& fileName) try {
    const QString file = SplitFileNameAndIndex(fileName).Name;
    // Find also yields the archive, which isn't needed here. On a platform error, the member is
    // placed at 0, like an ordinary file.
    return IsArchivePath(file, true, true) ? fMembers.Find(file).second : 0;
} catch (const EPlatformError&) {
    return 0;
}

TEntryRead TEntryRead::OfHeader(std::unique_ptr<TIOParams> params) {
    // The picture may have been changed by the time it gets these parameters.
    TieMetadataToPicture(*params, TPXBitmap());
    // Calculated before the parameters are moved into the result. For a frame of 100 x 80 in an
    // animation of 400 x 300, it is 400 x 300. WasReduced marks the parameters as preliminary, as
    // no pixels were read.
    const TSize size = WholeSize(*params, {params->Width, params->Height});
    return {.Params = std::move(params), .Size = size, .WasReduced = true};
}

}
