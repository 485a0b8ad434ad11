/*
 * Turns, mirrors or crops a JPEG by moving its coded blocks, then makes the rest of the file agree
 * with the new picture. The stream and file functions all lead to `CropJpegLossless`, which works
 * in memory: it transforms the photograph, then the pictures stored behind it, then renews the
 * metadata. The output gets its bytes in one last step, so a failure on the way leaves it
 * unwritten. Pictures behind the photograph are decoded and coded again where moving their blocks
 * isn't possible or takes too much space.
 */
#include "io/editing/jpeg_transforms.h"

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_block.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/metadata_blocks.h"
#include "foundation/tasks/progress.h"
#include "io/doors/jpeg_metadata.h"
#include "io/formats/detection.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

static constexpr int ThumbnailSide = 160;

// `picture` is the size of a smaller version of the photograph. Returns the part of it that the cut leaves.
static TRect ScaledCut(const TRect& cut, TSize photo, TSize picture) {
    // The product is computed in 64 bits, as two large sides would overflow an int. `from` counts
    // as at least 1, so an empty size can't cause a division by zero.
    auto scale = [](int value, int from, int to) { return int(int64_t(value) * to / std::max(from, 1)); };
    const int left = scale(cut.Left, photo.Width, picture.Width),
              top = scale(cut.Top, photo.Height, picture.Height);
    // `Right` and `Bottom` belong to the cut, so the edge behind them is scaled and then moved
    // back by one. With `Right` = 1999, a photograph 4000 wide and a picture 160 wide, that is
    // 2000 * 160 / 4000 - 1 = 79. The maximum keeps at least one pixel when a narrow cut shrinks
    // to nothing.
    return {left, top, std::max(scale(cut.Right + 1, photo.Width, picture.Width) - 1, left),
            std::max(scale(cut.Bottom + 1, photo.Height, picture.Height) - 1, top)};
}

// A cut is extended to whole blocks of 8 to 32 pixels. Returns where the extended cut begins, if `left`
// pixels of the side remain.
static int BeginOfCut(int first, int last, int side, int left) {
    // The block size isn't known here, so it is found from the size that remained. A cut from 20
    // to 99 in a side of 200 becomes 16 to 104 with blocks of 8, which leaves 88 pixels, but 16 to
    // 112 with blocks of 16, which leaves 96. The last block may be incomplete, hence the limit to
    // `side`.
    for (const int block : {8, 16, 32})
        if (const int begin = first / block * block;
            std::min((last / block + 1) * block, side) - begin == left)
            return begin;
    // No block size explains the remaining pixels, so the cut is taken to begin where it was asked
    // for.
    return first;
}

// Updates what the metadata say about the picture itself.
static void FitMetadata(TIOParams& params, TSize size, TJpegTransform transform) {
    std::optional<int> orientation;
    // After a crop `orientation` stays empty, and the tag keeps its value.
    if (transform != jtCrop) {
        const int turn = OrientationOf(transform);
        // `size` is that of the turned picture, but the frames still refer to the one before.
        // Swapping the sides again gives its size, such as 4000 x 3000 for a result of 3000 x
        // 4000.
        params.FollowOrientation(turn, SizeTurnedUpright(size, turn));
        params.SetEXIF_Orientation(orientation.emplace(1));
    }
    params.SetXMP_Info(FitXmpPacket(params.XMP_Info(), size, orientation));
    // The size is only renewed where the EXIF data already state one.
    if (params.EXIF_ExifImageWidth() > 0 || PictureFactsOfExif(params.EXIF_Block).HasSize) {
        params.SetEXIF_ExifImageWidth(size.Width);
        params.SetEXIF_ExifImageHeight(size.Height);
    }
}

// `photo` is the size that the photograph had. It is nullopt for a preview or a gain map, which need no
// thumbnail and may have no room for one.
static bool UpdateMetadata(TMemoryStream& jpeg, const TJpegTransformOptions& options,
                           std::optional<TSize> photo) {
    TPixolanIO io;
    TIOParams& params = io.Params();
    params.OptimizeLoadingParams(ThumbnailSide, ThumbnailSide, false);
    // The pixels have been turned already, while the orientation tag is renewed further down.
    // Obeying it here would turn the new thumbnail once more.
    params.SetEnableAdjustOrientation(false);
    jpeg.SetPosition(0);
    if (!io.LoadFromStreamJpeg(jpeg))
        return false;
    TProgressRec progress;
    // A turn may also cut off the outermost blocks.
    const TSize size{params.OriginalWidth, params.OriginalHeight},
        left = SizeTurnedUpright(size, OrientationOf(options.Transform)), before = photo.value_or(left);
    QTransform toWhatIsLeft;
    if (options.Transform == jtCrop) {
        DropOldPictures(params);
        // The stream is input and output of each rewriting step, so it has to be rewound before
        // every one of them.
        jpeg.SetPosition(0);
        if (!DropPreviews(jpeg, jpeg, progress))
            return false;
        const TRect& cut = options.CutRect;
        toWhatIsLeft.translate(-BeginOfCut(cut.Left, cut.Right, before.Width, size.Width),
                               -BeginOfCut(cut.Top, cut.Bottom, before.Height, size.Height));
    }
    // This has to come before `FitMetadata`, as `before` and `left` are both sizes in the position
    // before the turn. If a photograph of 4000 x 3010 was turned into 3008 x 4000, the frames
    // first move from 4000 x 3010 to 4000 x 3008, and are turned after that.
    params.MoveFrames({{{}, before}}, {{toWhatIsLeft, left}});
    FitMetadata(params, size, options.Transform);
    if (params.JPEG_MarkerList().IndexOf(jmAPP13) >= 0) {
        jpeg.SetPosition(0);
        if (!DropEditorsThumbnail(jpeg, jpeg, progress))
            return false;
    }
    if (!params.XMP_Info().isEmpty()) {
        jpeg.SetPosition(0);
        if (!InjectXMPIntoJpeg(jpeg, jpeg, params, progress))
            return false;
    }
    if (!params.EXIF_HasEXIFData)
        return true;
    if (photo)
        params.UpdateEXIFThumbnail(ThumbnailSide, ThumbnailSide, rfTriangle, true);
    else
        params.SetEXIF_Bitmap(nullptr);
    jpeg.SetPosition(0);
    return InjectEXIFIntoJpeg(jpeg, jpeg, params, progress);
}

// Turns the picture without coding it again. Returns nothing when that isn't possible, or would take more
// space.
static QByteArray TurnedLossless(const QByteArray& picture, TJpegTransform transform, bool updateEXIF) {
    for (const TJpegPacking packing : {TJpegPacking::Optimal, TJpegPacking::Progressive}) {
        TSilentProgress progress;
        TMemoryStream input(picture), turned;
        const TJpegTransformOptions options{
            .Transform = transform, .KeepsWholePicture = true, .Packing = packing};
        // The metadata are renewed before the sizes are compared, so their growth counts as well.
        if (TransformJpegCoefficients(input, turned, options, progress) &&
            (!updateEXIF || UpdateMetadata(turned, options, std::nullopt)) && turned.Size() <= picture.size())
            return turned.Bytes();
    }
    return {};
}

// Turns or crops a preview or a gain map like its photograph. It takes no more space than before.
static QByteArray Transformed(const QByteArray& picture, const TJpegTransformOptions& options, TSize photo,
                              bool updateEXIF) {
    // `TurnedLossless` passes on the transform but no `CutRect`, so a crop goes straight to
    // decoding.
    if (options.Transform != jtCrop)
        if (const QByteArray turned = TurnedLossless(picture, options.Transform, updateEXIF);
            !turned.isEmpty())
            return turned;
    TSilentProgress progress;
    TMemoryStream stream(picture);
    TPXBitmap bitmap;
    TIOParams params;
    params.SetEnableAdjustOrientation(false);
    JpegReadStream(stream, &bitmap, params, progress);
    if (progress.HasFailed)
        return picture; // not a picture of the photograph
    if (options.Transform == jtCrop)
        bitmap.Crop(ScaledCut(options.CutRect, photo, {bitmap.Width(), bitmap.Height()}));
    ApplyExifOrientation(bitmap, OrientationOf(options.Transform));
    if (updateEXIF) {
        FitMetadata(params, {bitmap.Width(), bitmap.Height()}, options.Transform);
        params.SetEXIF_Bitmap(nullptr); // the picture is small enough without one
        UpdateJpegMarkers(params);
    }
    params.JPEG_OptimalHuffman = true;
    QByteArray result;
    // The first quality that fits is taken. If the old picture had 50,000 bytes and the new one
    // has 70,000 at 95, 55,000 at 90 and 48,000 at 80, the loop ends at 80.
    for (int quality : {95, 90, 80, 65, 45, 25, 10}) {
        TMemoryStream jpeg;
        params.JPEG_Quality = quality;
        JpegWriteStream(jpeg, bitmap, params, progress);
        result = jpeg.Bytes();
        if (progress.HasFailed || result.size() <= picture.size())
            break;
    }
    return progress.HasFailed ? QByteArray() : result;
}

void CropJpegLossless(TStream& input, TStream& output, TProgressRec& progress,
                      const TJpegTransformOptions& options, bool updateEXIF) {
    RunCodec(progress, [&] {
        // Kept because the transform moves the position of `input`, which is read a second time
        // from here.
        const int64_t start = FindJpegStart(input);
        TMemoryStream result;
        TSize photoSize;
        if (!TransformJpegCoefficients(input, result, options, progress))
            return;
        if (options.CopyMarkers == jcAll) {
            input.SetPosition(start);
            const QByteArray original = ReadExactly(input, BytesLeft(input), "JPEG");
            TIOParams params;
            TMemoryStream photo(original);
            // Reads the size from before the transform. The cut refers to it, so it's needed to
            // scale the cut for smaller pictures and to move the frames.
            params.Read(photo, ioJPEG);
            photoSize = {params.OriginalWidth, params.OriginalHeight};
            const QByteArray whole =
                WithWhatFollowsJpeg(original, result.Bytes(), [&](const QByteArray& picture) {
                    return Transformed(picture, options, photoSize, updateEXIF);
                });
            result.Clear();
            result.WriteBytes(whole);
        }
        if (updateEXIF && !UpdateMetadata(result, options, photoSize))
            throw EImageDataError("JPEG", "the metadata can't be renewed");
        output.WriteBytes(result.Bytes());
    });
}

bool JpegTransformStream(TStream& input, TStream& output, const TJpegTransformOptions& options,
                         bool updateEXIF) {
    TSilentProgress progress;
    CropJpegLossless(input, output, progress, options, updateEXIF);
    return !progress.HasFailed;
}

static bool TransformFile(const QString& inFileName, const QString& outFileName,
                          const TJpegTransformOptions& options, bool updateEXIF,
                          TWriteProtection protection) {
    try {
        TFileStream input(inFileName, fmOpenRead);
        // `CropJpegLossless` searches for the start of a JPEG, and would write only what it finds
        // from there on. A file of another kind that merely contains a JPEG is therefore refused.
        if (!IsJpegItself(input))
            return false;
        TFileReplacement output(outFileName, protection);
        if (!JpegTransformStream(input, output.Stream(), options, updateEXIF))
            return false;
        // Each return before this line leaves the destination file as it was.
        output.Commit();
        return true;
    } catch (const EStreamError& error) {
        ReportFailureReason(error.Text());
        return false;
    }
}

bool JpegTransformFile(const QString& inFileName, const QString& outFileName,
                       const TJpegTransformOptions& options, bool updateEXIF) {
    return TransformFile(inFileName, outFileName, options, updateEXIF, TWriteProtection::Obey);
}

bool JpegTransformFileInPlace(const QString& fileName, const TJpegTransformOptions& options, bool updateEXIF,
                              bool force) {
    return TransformFile(fileName, fileName, options, updateEXIF,
                         force ? TWriteProtection::Ignore : TWriteProtection::Obey);
}

}
