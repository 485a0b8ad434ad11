#include "io/picture/picture_metadata.h"

#include <algorithm>
#include <optional>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_block.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/metadata_blocks.h"
#include "codecs/repeated_texts.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "processing/geometry/mixing.h"
#include "processing/pixolanproc.h"

namespace pixolan {

static constexpr int ThumbnailSide = 160;

static bool HasMetadata(const TIOParams& params) {
    return params.EXIF_HasEXIFData || !params.EXIF_Block.isEmpty() || !params.XMP_Info().isEmpty() ||
           params.EXIF_Orientation() > 1 || params.TIFF_PhotoshopImageSourceData() ||
           !params.TIFF_PhotoshopImageResources.isEmpty() || params.JPEG_MarkerList().IndexOf(jmAPP13) >= 0;
}

void TurnUprightAsWanted(TIOParams& params, TPXBitmap& picture) {
    if (!params.EnableAdjustOrientation() || params.EXIF_Orientation() <= 1 ||
        !FormatRow(params.FileType).Is(ftLiesAsStored) || picture.IsEmpty())
        return;
    TurnUpright(picture, params.EXIF_Orientation(), params);
}

size_t HashOfLook(const TPXBitmap& picture) {
    return IsTranslucent(picture) ? HashOfPicture(picture) : HashOfPixels(picture);
}

size_t TieMetadataToPicture(TIOParams& params, const TPXBitmap& picture) {
    params.TieResolutions(picture);
    params.TieFramesToFile();
    const size_t hash = HashOfLook(picture);
    // A picture that was reduced or turned while loading isn't the one in the file.
    constexpr size_t Another = 1;
    params.EXIF_PixelHash = picture.IsSize(params.OriginalWidth, params.OriginalHeight) ? hash : Another;
    return hash;
}

static void RenewThumbnail(TIOParams& params, TPXBitmap& picture) {
    auto thumbnail = std::make_unique<TPXBitmap>();
    TPixolanProc(picture).ResampleTo(*thumbnail, ThumbnailSide, ThumbnailSide, rfTriangle, true);
    ApplyExifOrientation(*thumbnail, params.EXIF_Orientation());
    params.SetEXIF_Bitmap(std::move(thumbnail));
}

// When the user turns a picture that was loaded as it is stored in its file, the orientation in the metadata
// is reset, so that other programs don't turn the picture once more. Undoing the turn restores the file's
// orientation.
static void FollowTurns(TIOParams& params, bool isTurned) {
    if (const int found = params.EXIF_Orientation(); isTurned && found > 1) {
        params.SetEXIF_Orientation(1);
        params.EXIF_OrientationBeforeTurn = found;
        params.EXIF_OrientationIsOpen = true;
    } else if (const int before = params.EXIF_OrientationBeforeTurn; !isTurned && before > 1) {
        params.SetEXIF_Orientation(before);
    }
}

void FitMetadataToPicture(TIOParams& params, TPXBitmap& picture) {
    FitMetadataToPicture(params, picture, {picture.Width(), picture.Height()});
}

void FitMetadataToPicture(TIOParams& params, TPXBitmap& picture, TSize size) {
    if (picture.IsEmpty())
        return;
    params.FollowTurns(picture.Turns(), size);
    RepeatTexts(params);
    // A picture that the program has created may have no metadata.
    if (params.EXIF_PixelHash == 0 && !HasMetadata(params))
        return;
    if (const QByteArray packet = XmpOfPictureAlone(params.XMP_Info()); packet != params.XMP_Info())
        params.SetXMP_Info(packet);
    const TExifPictureFacts facts = PictureFactsOfExif(params.EXIF_Block);
    const size_t hash = HashOfLook(picture), oldHash = std::exchange(params.EXIF_PixelHash, hash);
    const bool hasBlock = !params.EXIF_Block.isEmpty();
    // Metadata that were set for a picture without a file describe it as it lies now.
    if (oldHash == 0) {
        TPXTurns turns = picture.Turns();
        turns.IsMirrored = false;
        turns.Quarters = 0;
        picture.SetTurns(turns);
        params.TieResolutions(turns, size);
    }
    const bool isTurned = !picture.Turns().IsAsLoaded();
    FollowTurns(params, isTurned);
    params.EXIF_IsOffMap = isTurned || size != TSize{params.OriginalWidth, params.OriginalHeight};
    params.EXIF_IsOffScale = picture.Turns().Growth != TDPoint(1, 1);
    if (hash != oldHash && oldHash != 0)
        DropOldPictures(params);
    if (hash == oldHash && (!hasBlock || facts.Orientation == std::max(params.EXIF_Orientation(), 1)))
        return;

    if (params.EXIF_ExifImageWidth() > 0 || facts.HasSize) {
        params.SetEXIF_ExifImageWidth(size.Width);
        params.SetEXIF_ExifImageHeight(size.Height);
    }
    // A thumbnail that was set for a picture without a file stays.
    if (oldHash != 0 && (params.EXIF_Bitmap() || facts.HasThumbnail))
        RenewThumbnail(params, picture);
    // Without EXIF data, other programs use the orientation of the packet.
    const std::optional<int> orientation =
        hasBlock || isTurned ? std::optional(std::max(params.EXIF_Orientation(), 1)) : std::nullopt;
    params.SetXMP_Info(FitXmpPacket(params.XMP_Info(), size, orientation));
}

}
