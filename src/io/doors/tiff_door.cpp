// TIFF files: loading, saving, and changing single pages.
#include <algorithm>

#include <QHashFunctions>

#include "codecs/guard.h"
#include "codecs/rewriting.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "io/doors/door.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/picture/written_picture.h"

namespace pixolan {

// Who turns or changes a picture with smaller copies below its page gets them anew.
static std::vector<double> SmallerCopiesFor(TPixolanIO& io) try {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const bool isAnother = source.HeldPicture / WaysToLie != io.ShownPicture() / WaysToLie;
    if (isAnother || !CheckFileExists(source.FileName))
        return {};
    TFileStream file(source.FileName, fmOpenRead);
    if (IsTIFFCameraRaw(file)) // its previews
        return {};
    return PicturesBelowTIFFPage(file, source.ImageIndex).SmallerCopies;
} catch (const EPlatformError&) {
    return {};
}

// Behind a stream header, offsets count from the beginning of the stream.
static const TCodecFormat TIFFFormat = {
    .FileType = ioTIFF,
    .Read =
        [](TCodecLoad& load) {
            TiffReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, load.PageCount,
                           &load.AlphaMask, {.OffsetsFromHere = !load.HasHeader});
            // Nobody is to take it for a picture that can be had.
            if (!load.Bitmap && load.Params.TIFF_Compression == ioTIFF_UNKNOWN && !load.IO.Aborting())
                throw EImageDataError("TIFF", "its compression is not known");
        },
    .Write =
        [](TCodecSave& save) {
            TiffWriteStream(save.Stream, false, save.Bitmap, save.Params, save.Progress,
                            save.HasHeader ? toFromStream : toFromHeader, SmallerCopiesFor(save.IO));
        },
    .HeaderUse = shWhenAsked,
    .HeaderTag = "TIFF",
};

PX_COUNTING_LOAD_METHODS(TIFF)
PX_SAVE_METHODS(TIFF)

void OpenTIFFDoor() {
    RegisterCodecFormat(TIFFFormat);
}

// The number of pages afterwards, 0 when it failed.
static int InsertPicture(TPixolanIO& io, TStream& stream) {
    TWrittenPicture picture(*io.PXBitmap(), io.Params(), ioTIFF);
    TProgressRec progress = io.ProgressRecord();
    stream.SetPosition(0);
    return TiffWriteStream(stream, true, picture.Bitmap(), picture.Params(), progress, toFromHeader,
                           SmallerCopiesFor(io));
}

static bool IsBigEndian(TStream& stream) {
    return PeekStream(stream, false, [&] { return stream.ReadBytes(2) == "MM"; });
}

// Only a little-endian file gets more pages. Others are copied as one.
static int InsertIntoCopy(TPixolanIO& io, TStream& source, TStream& target) {
    if (!IsBigEndian(source))
        target.CopyFrom(source);
    else if (!CopyTIFFWithoutPages(source, target, {}, tcoLittleEndian))
        return 0;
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
        if (!IsBigEndian(stream))
            pages = InsertPicture(*this, stream);
        else if (!RewriteStream(stream, [&](TStream& source, TStream& target) {
                     pages = InsertIntoCopy(*this, source, target);
                     return pages > 0;
                 }))
            SetAborting(true);
    });
    return isDone ? pages : 0;
}

// Made in strips: in colour, a large fax would take 24 times its room.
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

// Whether that page of the file has the component's picture.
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
        // In the format of a picture that was made grey, the page would look the same.
        return HashInColor(page, isDeep) == HashInColor(picture, isDeep);
    });
}

// With the smaller copies that would go on showing what the page has shown so far.
static std::vector<int> PagesToReplace(TStream& file, TPixolanIO& io) {
    const int index = io.Params().TIFF_ImageIndex();
    std::vector<int> pages = ReducedCopiesOfTIFFPage(file, index);
    if (!pages.empty() && HasPicture(file, index, io))
        pages.clear();
    pages.push_back(index);
    return pages;
}

// `rewrite` opens what is to be changed. The number of pages afterwards, -1 when it failed.
static int ReplacePage(TPixolanIO& io, const std::function<bool(const TRewrite&)>& rewrite) {
    int pages = 0;
    const bool isDone = io.RunWork(pxftBeforeOther, [&] {
        io.SetAborting(!rewrite([&](TStream& source, TStream& target) {
            if (CopyTIFFWithoutPages(source, target, PagesToReplace(source, io), tcoLittleEndian))
                pages = InsertPicture(io, target);
            return pages > 0;
        }));
    });
    return isDone ? pages : -1;
}

int TPixolanIO::ReplaceFileTIFF(const QString& fileName, const QString& newName) {
    CheckBitmapAvailable(true);
    if (QueuedSave([=, this] { ReplaceFileTIFF(fileName, newName); }))
        return -1;
    const auto rewriteFile = [&](const TRewrite& rewrite) {
        const bool isDone = RewriteFile(fileName, rewrite, newName);
        if (isDone)
            NoteOwnChange(*this, fileName);
        if (isDone && IsFileOfPicture(*this, fileName)) {
            Params().SetImageCount(int(Params().TIFF_Pages.Offsets.size()));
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
    return ReplacePage(*this, [&](const TRewrite& rewrite) {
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
