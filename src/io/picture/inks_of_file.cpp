/*
 * Finds the CMYK values that a TIFF or JPEG file holds for a picture kept as 24-bit RGB.
 * WithInksOfFile reads the file's picture again, converts it to screen colours and compares these
 * with the current pixels, following the turns made since. Equal pixels take the file's inks, and
 * the others are converted. FileOfInks keeps the file open for this second reading, and
 * KeepsInksOfFile tells whether every pixel would keep its inks.
 */
#include "io/picture/inks_of_file.h"

#include <atomic>
#include <cmath>
#include <cstring>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pixels/turns.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/thread_pool.h"
#include "io/archives/archive_paths.h"
#include "io/editing/lossless_turns.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/files/files.h"

namespace pixolan {

static bool HasInks(const TIOParams& params, TIOFileType fileType) {
    return fileType == ioTIFF ? params.TIFF_PhotometInterpret == ioTIFF_CMYK
                              : fileType == ioJPEG && HasInks(params.JPEG_ColorSpace);
}

std::shared_ptr<TFileOfInks> FileOfInks(const QString& fileName, const TPXBitmap& picture,
                                        const TIOParams& params) try {
    if (picture.PixelFormat() != px24RGB || !HasInks(params, params.FileType) || !CheckFileExists(fileName))
        return nullptr;
    auto file = std::make_shared<TFileOfInks>(fileName);
    // A file whose handle lies above the limit isn't kept: the pointer is dropped here, and
    // ReadInks then has to open the file by its name.
    return file->Stream.Handle() <= MostKeptHandle ? file : nullptr;
} catch (const EFileError&) {
    return nullptr;
}

// Reads the picture once more as it was read before, but with its inks.
static bool ReadInks(TIOParams& params, const TPXPictureMaker& page, TPXBitmap& inks, TIOParams& options) {
    // The inks must be oriented like the first reading, or the pixels compared later wouldn't
    // belong together.
    options.SetEnableAdjustOrientation(params.EnableAdjustOrientation());
    if (page) {
        const std::unique_ptr<TPXBitmap> made = page(options);
        if (made)
            made->SwitchTo(inks);
        return made != nullptr;
    }
    const TPixolanIO* const io = params.PixolanIO();
    const bool isKnown = io && !io->PictureSource.FileName.isEmpty(); // the parameters may name a later copy
    const int known = isKnown ? io->PictureSource.ImageIndex : -1;    // a list may have moved the picture
    const QString name = isKnown ? io->PictureSource.FileName : params.Filename;
    const int listed = params.ImageCount() > 1 ? params.ImageIndex() : 0; // the index in the list
    // The index in the source goes before the one in the list. If the picture came from index 2
    // and now stands at 0, index 2 is read.
    options.SetImageIndex(known < 0 ? listed : known);
    options.NativePixelFormat = true;
    if (const std::shared_ptr<TFileOfInks> file = isKnown ? io->PictureSource.Inks : nullptr) {
        // The open stream has a single position, so moving it and reading must happen under one
        // lock.
        const std::lock_guard lock(file->InUse);
        file->Stream.SetPosition(0);
        return inks.Read(file->Stream, 0, &options);
    }
    return (CheckFileExists(name) || IsArchivePath(name, true, true)) && inks.Read(name, &options);
}

// Fills a row of the result. Returns how many pixels have got the inks of the file. `shown` is the file's
// picture in screen colours.
static int TakeInks(const TPXBitmap& picture, int y, const TPXBitmap& shown, const TPXBitmap& inks,
                    TPXICC& screen, TPXBitmap& result) {
    const QTransform back = picture.Turns().Place.inverted();
    const TRGB* const color = picture.Row<TRGB>(y);
    TCMYK* const ink = result.Row<TCMYK>(y);
    const int width = picture.Width();
    std::vector<const TCMYK*> found(static_cast<size_t>(width));
    for (int x = 0; x < width; ++x) {
        // Maps the centre of the pixel. In a picture of width 100 that was mirrored, x = 0 gives
        // 99.5 and so column 99, while its edge would give 100, which lies outside.
        const QPointF place = back.map(QPointF(x + 0.5, y + 0.5));
        const int column = int(std::floor(place.x())), row = int(std::floor(place.y()));
        if (column >= 0 && row >= 0 && column < shown.Width() && row < shown.Height() &&
            shown.Row<TRGB>(row)[column] == color[x])
            found[size_t(x)] = inks.Row<TCMYK>(row) + column;
    }
    // New pixels are converted so that they look as on the screen. Without a profile they get the usual inks.
    const int missing = int(std::ranges::count(found, nullptr));
    // Converts the whole row, including pixels whose inks were found. The loop below must
    // therefore come afterwards to put those back.
    if (missing > 0 && !screen.Transform(*inks.ColorProfileOpt(), pxcmsBGR, pxcmsCMYK, color, ink, width))
        ConvertColorRow(color, pxcmsBGR, ink, pxcmsCMYK, width, nullptr);
    for (int x = 0; x < width; ++x)
        if (found[size_t(x)])
            ink[x] = *found[size_t(x)];
    return width - missing;
}

TPictureInInks WithInksOfFile(const TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                              const TPXPictureMaker& page) {
    TPXBitmap inks;
    TIOParams options;
    // The cheap tests come first, so the picture is read again only when it can have inks. An
    // empty result means that there are none to keep.
    if (picture.PixelFormat() != px24RGB || !HasInks(params, fileType) ||
        !ReadInks(params, page, inks, options) || inks.PixelFormat() != pxCMYK)
        return {};
    const auto run = [](const TPXBitmap& bitmap, const TPXBandWork& work) {
        IsColorConversionOurs() ? RunInBands(bitmap.Width(), bitmap.Height(), work)
                                : work(0, 0, bitmap.Height());
    };
    TPXBitmap shown(inks.Width(), inks.Height(), px24RGB);
    // A row equal to the one above copies its converted colours. The first row of a band can't do
    // this, as the row above it belongs to another band that may not be finished.
    run(inks, [&](int, int first, int end) {
        const size_t width = size_t(inks.Width());
        for (int y = first; y < end; ++y)
            if (y > first && std::memcmp(inks.Scanline(y), inks.Scanline(y - 1), width * sizeof(TCMYK)) == 0)
                std::memcpy(shown.Scanline(y), shown.Scanline(y - 1), width * sizeof(TRGB)); // often blank
            else
                ConvertColorRow(inks.Scanline(y), pxcmsCMYK, shown.Scanline(y), pxcmsBGR, inks.Width(),
                                &options);
    });
    auto result = std::make_unique<TPXBitmap>(picture.Width(), picture.Height(), pxCMYK);
    if (const TPXBitmap* const alpha = picture.AlphaChannelOpt())
        result->ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*alpha));
    // The inks copied from the file have their meaning in its profile, so the result takes it. It
    // also has to be set before TakeInks converts new pixels.
    result->ColorProfile().Assign(inks.ColorProfile());
    TPXICC& screen = params.OutputICCProfile();
    // Atomic, because several bands may add their rows at the same time.
    std::atomic<int64_t> count = 0;
    run(picture, [&](int, int first, int end) {
        for (int y = first; y < end; ++y)
            count += TakeInks(picture, y, shown, inks, screen, *result);
    });
    // With 100 x 100 pixels, one changed pixel gives 9,999 of 10,000. A JPEG file then still gets
    // the mixed inks, with IsWhole false, but a TIFF file gets an empty result.
    const bool isWhole = count == int64_t(picture.Width()) * picture.Height();
    // A TIFF file can keep screen colours instead, in which new pixels look as they did.
    return isWhole || fileType == ioJPEG ? TPictureInInks{std::move(result), isWhole} : TPictureInInks();
}

// The quick test needs the kept file and its former look. If it fails, the full comparison
// decides, which reads and converts the whole picture.
bool KeepsInksOfFile(TPixolanIO& io, TIOFileType fileType) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const TPXBitmap& picture = *io.PXBitmap();
    // A picture that was at most turned has all its inks, and needn't be compared with them.
    return (source.Inks && picture.PixelFormat() == px24RGB && HasInks(io.Params(), fileType) &&
            DiffersByTurn(picture, TurnBetween(source.HeldPicture, io.ShownPicture()), source.HeldLook)) ||
           WithInksOfFile(picture, io.Params(), fileType).IsWhole;
}

}
