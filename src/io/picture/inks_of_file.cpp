#include "io/picture/inks_of_file.h"

#include <cmath>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "foundation/desktop/file_names.h"
#include "io/pixolanio.h"
#include "params/io_params.h"

namespace pixolan {

static bool WantsInks(const TIOParams& params, TIOFileType fileType) {
    return fileType == ioTIFF ? params.TIFF_PhotometInterpret == ioTIFF_CMYK
                              : fileType == ioJPEG && HasInks(params.JPEG_ColorSpace);
}

// The number of pixels that have got theirs. `shown` and `inks` are the file's picture.
static int64_t TakeInks(const TPXBitmap& picture, const TPXBitmap& shown, const TPXBitmap& inks,
                        TPXICC& screen, TPXBitmap& result) {
    const QTransform back = picture.Turns().Place.inverted();
    int64_t count = 0;
    for (int y = 0; y < picture.Height(); ++y) {
        const TRGB* const color = picture.Row<TRGB>(y);
        TCMYK* const ink = result.Row<TCMYK>(y);
        // What is new looks as it was seen, too. Without a profile it has the usual inks.
        screen.Transform(result.ColorProfile(), pxcmsBGR, pxcmsCMYK, color, ink, picture.Width());
        for (int x = 0; x < picture.Width(); ++x) {
            const QPointF place = back.map(QPointF(x + 0.5, y + 0.5));
            const int column = int(std::floor(place.x())), row = int(std::floor(place.y()));
            if (column < 0 || row < 0 || column >= shown.Width() || row >= shown.Height() ||
                shown.Row<TRGB>(row)[column] != color[x])
                continue;
            ink[x] = inks.Row<TCMYK>(row)[column];
            ++count;
        }
    }
    return count;
}

std::unique_ptr<TPXBitmap> WithInksOfFile(const TPXBitmap& picture, TIOParams& params, TIOFileType fileType) {
    if (picture.PixelFormat() != px24RGB || !WantsInks(params, fileType))
        return nullptr;
    const TPixolanIO* const io = params.PixolanIO();
    const bool isKnown = io && !io->PictureSource.FileName.isEmpty(); // the parameters may name a later copy
    const QString name = isKnown ? io->PictureSource.FileName : params.Filename;
    TPXBitmap shown, inks;
    for (TPXBitmap* const read : {&shown, &inks}) {
        TIOParams options;
        options.SetEnableAdjustOrientation(params.EnableAdjustOrientation());
        options.SetImageIndex(isKnown ? io->PictureSource.ImageIndex : params.ImageIndex());
        options.NativePixelFormat = read == &inks;
        if (!CheckFileExists(name) || !read->Read(name, &options))
            return nullptr;
    }
    if (shown.PixelFormat() != px24RGB || inks.PixelFormat() != pxCMYK)
        return nullptr;
    auto result = std::make_unique<TPXBitmap>(picture);
    result->SetPixelFormat(pxCMYK);
    result->ColorProfile().Assign(inks.ColorProfile());
    const int64_t count = TakeInks(picture, shown, inks, params.OutputICCProfile(), *result);
    // A TIFF file can hold what is new as it was seen.
    return fileType == ioTIFF && count < int64_t(picture.Width()) * picture.Height() ? nullptr
                                                                                     : std::move(result);
}

}
