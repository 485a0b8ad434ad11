// Loads and saves TIFF files, and changes single pages.
#include <algorithm>

#include <QHashFunctions>

#include "codecs/guard.h"
#include "codecs/rewriting.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/picture/written_picture.h"

namespace pixolan {

// Whether the picture still comes from the file that it was read from
static bool IsOfSource(TPixolanIO& io) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const bool isAnother = source.HeldPicture / WaysToLie != io.ShownPicture() / WaysToLie;
    return !isAnother && CheckFileExists(source.FileName);
}

// What a saved page takes over from the page that the picture was read from
struct TPageBefore {
    std::vector<TDPoint> SmallerCopies;     // their scales
    std::vector<TTIFFPlaneForm> TiledForms; // from FormsOfTIFFPages, without strips
};

static TPageBefore PageBefore(TPixolanIO& io) try {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    if (!IsOfSource(io))
        return {};
    TFileStream file(source.FileName, fmOpenRead);
    if (IsTIFFCameraRaw(file)) // its smaller pictures are previews
        return {};
    TTIFFPageTable pages;
    std::vector<TTIFFPlaneForm> forms = FormsOfTIFFPages(file, source.ImageIndex, pages);
    std::erase_if(forms, [](const TTIFFPlaneForm& form) { return form.TileWidth == 0; });
    return {PicturesBelowTIFFPage(file, source.ImageIndex, &pages).SmallerCopies, std::move(forms)};
} catch (const EPlatformError&) {
    return {};
}

// Returns the description for a picture that becomes a file of its own. Only the first page of a stack tells
// the scale.
static QByteArray DescriptionFor(TPixolanIO& io, const TIOParams& params) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    TIOParams first;
    const bool isOfStack = source.ImageIndex > 0 && params.EXIF_ImageDescription.isEmpty() &&
                           params.FileTypeAsRead() == ioTIFF && IsOfSource(io) &&
                           first.Read(source.FileName, ioTIFF) && DescribesStack(first.EXIF_ImageDescription);
    return isOfStack ? first.EXIF_ImageDescription : params.EXIF_ImageDescription;
}

// After a stream header, offsets count from the beginning of the stream.
static const TCodecFormat TIFFFormat = {
    .FileType = ioTIFF,
    .Read =
        [](TCodecLoad& load) {
            TiffReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, load.PageCount,
                           &load.AlphaMask, {.OffsetsFromHere = !load.HasHeader});
            // Without an error, the parameters would suggest that the picture can be read.
            if (!load.Bitmap && load.Params.TIFF_Compression == ioTIFF_UNKNOWN && !load.IO.Aborting())
                throw EImageDataError("TIFF", "its compression is not known");
        },
    .Write =
        [](TCodecSave& save) {
            const TTemporarily description(save.Params.EXIF_ImageDescription,
                                           DescriptionFor(save.IO, save.Params));
            const TPageBefore before = PageBefore(save.IO);
            TTIFFWrittenParts written;
            written.Forms = before.TiledForms;
            TiffWriteStream(save.Stream, false, save.Bitmap, save.Params, save.Progress,
                            save.HasHeader ? toFromStream : toFromHeader, before.SmallerCopies, &written);
        },
    .HeaderUse = shWhenAsked,
    .HeaderTag = "TIFF",
};

PX_COUNTING_LOAD_METHODS(TIFF)
PX_SAVE_METHODS(TIFF)

void OpenTIFFDoor() {
    RegisterCodecFormat(TIFFFormat);
}

// Returns the number of pages afterwards, or 0 on failure.
static int InsertPicture(TPixolanIO& io, TStream& stream) {
    TWrittenPicture picture(*io.PXBitmap(), io.Params(), ioTIFF);
    TProgressRec progress = io.ProgressRecord();
    TTIFFWrittenParts written;
    // Without the labels of an ImageJ stack, which belong in the first page of a file
    written.OldPlaces = [] { return std::vector<int>(); };
    stream.SetPosition(0);
    const int pages = TiffWriteStream(stream, true, picture.Bitmap(), picture.Params(), progress,
                                      toFromHeader, PageBefore(io).SmallerCopies, &written);
    if (pages > 0) {
        stream.SetPosition(0);
        DivideUnlikeTIFFPages(stream);
    }
    return pages;
}

// Returns a file with the component's picture as its only page; null on failure. The page will be put into
// `document`.
static std::shared_ptr<TStream> PictureAlone(TPixolanIO& io, TStream& document) {
    const auto file = std::make_shared<TTemporaryFile>(PXGlobalSettings().TempPath());
    file->Unlink();
    TWrittenPicture picture(*io.PXBitmap(), io.Params(), ioTIFF);
    TProgressRec progress = io.ProgressRecord();
    TTIFFWrittenParts written;
    written.BytesToCome = document.Size();
    written.Forms = FormsOfTIFFPages(document, io.Params().TIFF_ImageIndex(), io.Params().TIFF_Pages);
    const bool isWritten = TiffWriteStream(*file, false, picture.Bitmap(), picture.Params(), progress,
                                           toFromHeader, PageBefore(io).SmallerCopies, &written) > 0;
    return isWritten ? file : nullptr;
}

// Returns the number of pages afterwards, or 0 on failure.
static int PutIntoCopy(TPixolanIO& io, TStream& source, TStream& target, const std::vector<int>& replaced) {
    const std::shared_ptr<TStream> picture = PictureAlone(io, source);
    io.Params().TIFF_Pages = {}; // they lie elsewhere now
    return picture ? CopyTIFFWithPage(source, target, replaced, picture, io.Params().TIFF_ImageIndex()) : 0;
}

// Whether the picture can be written at the end of the file, which stays as it is. ImageJ only reads
// pages that lie in their order, and counts those of its own stacks in the first one. A big-endian file and a
// BigTIFF must be converted.
static bool CanAppend(TPixolanIO& io, TStream& file) {
    return PeekStream(file, false, [&] {
        int pages = 0;
        TPXTIFFIFDReader first;
        return OpenTIFFPageIFD(file, pages, 0, first) && first.LittleEndian && !first.IsBigTIFF &&
               io.Params().TIFF_ImageIndex() >= pages &&
               !DescribesStackOfImageJ(first.ReadString(DescriptionTag, true));
    });
}

static int InsertIntoCopy(TPixolanIO& io, TStream& source, TStream& target) {
    if (!CanAppend(io, source))
        return PutIntoCopy(io, source, target, {});
    target.CopyFrom(source);
    return InsertPicture(io, target);
}

int TPixolanIO::InsertToFileTIFF(const QString& fileName) {
    CheckBitmapAvailable(true);
    if (QueuedSave([=, this] { InsertToFileTIFF(fileName); }))
        return -1;
    int pages = 0;
    const bool isDone = RunWork(pxftBeforeOther, [&] {
        SetAborting(!RewriteFile(fileName, [&](TStream& source, TStream& target) {
            pages = InsertIntoCopy(*this, source, target);
            return pages > 0;
        }));
    });
    return isDone ? pages : 0;
}

int TPixolanIO::InsertToStreamTIFF(TStream& stream) {
    CheckBitmapAvailable(true);
    if (QueuedSave([this, &stream] { InsertToStreamTIFF(stream); }))
        return -1;
    int pages = 0;
    const bool isDone = RunWork(pxftBeforeOther, [&] {
        stream.SetPosition(0);
        if (CanAppend(*this, stream))
            pages = InsertPicture(*this, stream);
        else if (!RewriteStream(stream, [&](TStream& source, TStream& target) {
                     pages = InsertIntoCopy(*this, source, target);
                     return pages > 0;
                 }))
            SetAborting(true);
    });
    return isDone ? pages : 0;
}

// Works in strips, as a large fax in colour would take 24 times its memory.
static size_t HashInColor(const TPXBitmap& picture, bool isDeep) {
    constexpr int StripHeight = 256;
    size_t hash = 0;
    for (int top = 0; top < picture.Height(); top += StripHeight) {
        TPXBitmap strip;
        strip.AssignRect(
            picture, {0, top, picture.Width() - 1, std::min(top + StripHeight, picture.Height()) - 1}, false);
        strip.SetPixelFormat(isDeep ? px48RGB : px24RGB);
        hash = qHashMulti(hash, HashOfLook(strip));
    }
    return hash;
}

// Whether page `index` of the file shows the component's picture
static bool HasPicture(TStream& file, int index, TPixolanIO& io) {
    return PeekStream(file, false, [&] {
        TPXBitmap page;
        TPixolanIO reader(page);
        reader.AssignParams(io);
        reader.Params().SetImageIndex(index);
        const TPXBitmap& picture = *io.PXBitmap();
        const TPXPixelFormat format = picture.PixelFormat();
        const bool isDeep = format == px16g || format == px48RGB;
        reader.SetNativePixelFormat(isDeep);
        reader.LoadFromStream(file, ioTIFF);
        if (reader.Aborting())
            return false;
        if (page.PixelFormat() == format)
            return HashOfLook(page) == HashOfLook(picture);
        // Compared in colour, since a page that is converted to grey would match a picture that was made
        // grey.
        return HashInColor(page, isDeep) == HashInColor(picture, isDeep);
    });
}

// Includes the reduced copies of the page if they would go on showing its old picture.
static std::vector<int> PagesToReplace(TStream& file, TPixolanIO& io) {
    const int index = io.Params().TIFF_ImageIndex();
    std::vector<int> pages = ReducedCopiesOfTIFFPage(file, index);
    if (!pages.empty() && HasPicture(file, index, io))
        pages.clear();
    pages.push_back(index);
    return pages;
}

// `rewrite` opens the file or stream to be changed. When the change is done, `pages` holds the number of
// pages. Returns this number, or -1 on failure.
static int ReplacePage(TPixolanIO& io,
                       const std::function<bool(const TRewrite&, const int& pages)>& rewrite) {
    int pages = 0;
    const bool isDone = io.RunWork(pxftBeforeOther, [&] {
        const TRewrite replace = [&](TStream& source, TStream& target) {
            pages = PutIntoCopy(io, source, target, PagesToReplace(source, io));
            return pages > 0;
        };
        io.SetAborting(!rewrite(replace, pages));
    });
    return isDone ? pages : -1;
}

int TPixolanIO::ReplaceFileTIFF(const QString& fileName, const QString& newName) {
    CheckBitmapAvailable(true);
    if (QueuedSave([=, this] { ReplaceFileTIFF(fileName, newName); }))
        return -1;
    const auto rewriteFile = [&](const TRewrite& rewrite, const int& pages) {
        const bool isDone = RewriteFile(fileName, rewrite, newName);
        if (isDone)
            NoteOwnChange(*this, fileName);
        if (isDone && IsFileOfPicture(*this, fileName)) {
            Params().SetImageCount(pages);
            Params().TieFramesToFile();
        }
        return isDone;
    };
    return ReplacePage(*this, rewriteFile);
}

int TPixolanIO::ReplaceStreamTIFF(TStream& stream) {
    CheckBitmapAvailable(true);
    if (QueuedSave([this, &stream] { ReplaceStreamTIFF(stream); }))
        return -1;
    return ReplacePage(*this, [&](const TRewrite& rewrite, const int&) {
        stream.SetPosition(0);
        return RewriteStream(stream, rewrite);
    });
}

bool DeleteTIFFPageFromFile(const QString& fileName, int index) {
    if (!HasOtherPictures(fileName, index))
        return false;
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        return CopyTIFFWithoutPages(source, target, {&index, 1}).has_value();
    });
}

}
