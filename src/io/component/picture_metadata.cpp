/*
 * Keeps EXIF and XMP data in step with the pixels they describe, and converts pixels to sRGB for
 * file formats without colour profiles. At loading, the picture is turned upright before its hash
 * goes into `EXIF_PixelHash`; in the opposite order a turned picture would look edited.
 * FitMetadataToPicture later compares that hash with the present pixels to decide whether the
 * metadata must be brought up to date.
 */
#include "io/component/picture_metadata.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_block.h"
#include "codecs/metadata_blocks.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"

namespace pixolan {

static constexpr int ThumbnailSide = 160;

static bool HasMetadata(const TIOParams& params) {
    return params.EXIF_HasEXIFData || !params.EXIF_Block.isEmpty() || !params.XMP_Info().isEmpty();
}

void TurnUprightAsWanted(TIOParams& params, TPXBitmap& picture) {
    if (!params.EnableAdjustOrientation() || params.EXIF_Orientation() <= 1 ||
        !FormatRow(params.FileType).Is(ftLiesAsStored) || picture.IsEmpty())
        return;
    ApplyExifOrientation(picture, params.EXIF_Orientation());
    params.SetEXIF_Orientation(1);
    params.Width = picture.Width();
    params.Height = picture.Height();
}

void TieMetadataToPicture(TIOParams& params, const TPXBitmap& picture) {
    // One that was reduced or turned for loading isn't the file's.
    constexpr size_t Another = 1;
    // 0 means that there is no metadata to tie. A 4000 x 3000 file that was turned to 3000 x 4000
    // gets 1, so that FitMetadataToPicture takes it for changed.
    params.EXIF_PixelHash = !HasMetadata(params) ? 0
                            : picture.IsSize(params.OriginalWidth, params.OriginalHeight)
                                ? HashOfPixels(picture)
                                : Another;
}

// Turns the thumbnail by the recorded orientation, which therefore has to be corrected before this
// is called.
static void RenewThumbnail(TIOParams& params, TPXBitmap& picture) {
    auto thumbnail = std::make_unique<TPXBitmap>();
    TPixolanProc(picture).ResampleTo(*thumbnail, ThumbnailSide, ThumbnailSide, rfTriangle, true);
    ApplyExifOrientation(*thumbnail, params.EXIF_Orientation());
    params.SetEXIF_Bitmap(std::move(thumbnail));
}

// Whether somebody has turned the picture by hand, after it was loaded as it lay in its file: its sides have
// changed places, or turned back it is the loaded one.
static bool WasTurnedByHand(const TIOParams& params, const TPXBitmap& picture, size_t loadedHash) {
    const int orientation = params.EXIF_Orientation();
    if (orientation <= 1 || loadedHash == 0)
        return false;
    constexpr double Tolerance = 0.01;
    // With 4000 x 3000 in the file, orientation 6 and 1500 x 2000 now, both products are
    // 6,000,000: the sides have changed places, although the picture was also reduced. A nearly
    // square original proves nothing this way and is left to the hash.
    const double across = double(picture.Width()) * params.OriginalWidth,
                 down = double(picture.Height()) * params.OriginalHeight;
    if (orientation >= 5 && std::abs(across - down) < Tolerance * down &&
        std::abs(params.OriginalWidth - params.OriginalHeight) > Tolerance * params.OriginalWidth)
        return true;
    TPXBitmap turnedBack(picture);
    UndoExifOrientation(turnedBack, orientation);
    return HashOfPixels(turnedBack) == loadedHash;
}

void FitMetadataToPicture(TIOParams& params, TPXBitmap& picture) {
    if (!HasMetadata(params) || picture.IsEmpty())
        return;
    const TExifPictureFacts facts = PictureFactsOfExif(params.EXIF_Block);
    const size_t hash = HashOfPixels(picture), oldHash = std::exchange(params.EXIF_PixelHash, hash);
    const bool hasBlock = !params.EXIF_Block.isEmpty();
    // Equal pixels aren't enough: a picture turned by 180 degrees at loading was hashed
    // afterwards, so its block may still say 3 while the parameters say 1.
    if (hash == oldHash && (!hasBlock || facts.Orientation == std::max(params.EXIF_Orientation(), 1)))
        return;

    // Comes before the thumbnail and the packet, which both use the orientation.
    if (WasTurnedByHand(params, picture, oldHash))
        params.SetEXIF_Orientation(1);
    if (params.EXIF_ExifImageWidth() > 0 || facts.HasSize) {
        params.SetEXIF_ExifImageWidth(picture.Width());
        params.SetEXIF_ExifImageHeight(picture.Height());
    }
    // One that the program has set for a picture of its own stays.
    if (oldHash != 0 && (params.EXIF_Bitmap() || facts.HasThumbnail))
        RenewThumbnail(params, picture);
    // Without EXIF data, others go by the packet.
    const std::optional<int> orientation =
        hasBlock ? std::optional(std::max(params.EXIF_Orientation(), 1)) : std::nullopt;
    params.SetXMP_Info(FitXmpPacket(params.XMP_Info(), {picture.Width(), picture.Height()}, orientation));
}

// Returns a converted copy, or null if there is nothing to convert or the conversion fails.
// `picture` itself stays as it is.
std::unique_ptr<TPXBitmap> PictureWithoutProfile(const TPXBitmap& picture, TIOParams& params,
                                                 TIOFileType fileType) {
    if (FormatRow(fileType).Is(ftColorProfile) || !params.InputICCProfile_Assigned())
        return nullptr;
    const TPXICC& profile = params.InputICCProfile();
    // The colour space is a four-character signature, hence the space after RGB.
    if (!profile.IsValid() || profile.IsApplied() || profile.InputColorSpace() != "RGB " ||
        profile.Description().contains("sRGB"))
        return nullptr;
    TPXICC from, sRGB;
    from.Assign(profile);
    sRGB.Assign_sRGBProfile();
    auto converted = std::make_unique<TPXBitmap>(picture);
    // Pixels with a palette are indices, so it is enough to convert the palette in place.
    if (converted->PixelFormat() == px8p)
        return from.Transform(sRGB, pxcmsBGR, pxcmsBGR, converted->PaletteBuffer(),
                              converted->PaletteBuffer(), converted->PaletteLength())
                   ? std::move(converted)
                   : nullptr;
    if (converted->PixelFormat() == px32RGB)
        converted->SetPixelFormat(px24RGB); // the alpha becomes a channel
    return from.ConvertBitmap(*converted, converted->PixelFormat(), sRGB) ? std::move(converted) : nullptr;
}

}
