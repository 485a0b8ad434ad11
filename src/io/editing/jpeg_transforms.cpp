#include "io/editing/jpeg_transforms.h"

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_renewal.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/metadata_blocks.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"
#include "processing/pixolanproc.h"

namespace pixolan {

static constexpr int ThumbnailSide = 160;

static QByteArray ThumbnailOf(TPXBitmap& picture) {
    TPixolanIO io;
    TPixolanProc(picture).ResampleTo(*io.PXBitmap(), ThumbnailSide, ThumbnailSide, rfTriangle, true);
    TMemoryStream jpeg;
    io.SaveToStreamJpeg(jpeg);
    if (io.Aborting())
        throw EImageDataError("JPEG", "the thumbnail can't be made");
    return jpeg.Bytes();
}

// Empty where the marker can't be changed in its place.
static QByteArray RenewedMarker(TPixolanIO& io, TJpegTransform transform) {
    TIOParams& params = io.Params();
    for (const QByteArray& marker : params.JPEG_MarkerList().DataOfAll(jmAPP1))
        if (IsExifMarker(marker))
            return RenewExifMarker(marker, {params.OriginalWidth, params.OriginalHeight}, transform != jtCrop,
                                   ThumbnailOf(*io.PXBitmap()));
    return {};
}

// Programs that go by the XMP packet would turn the picture once more.
static void ResetXmpOrientation(TMemoryStream& jpeg, TIOParams& params) {
    for (const QByteArray& marker : params.JPEG_MarkerList().DataOfAll(jmAPP1))
        if (const QByteArray upright = UprightXmpMarker(marker); upright != marker) {
            jpeg.SetPosition(jpeg.Bytes().indexOf(marker));
            jpeg.WriteBytes(upright);
        }
}

static bool UpdateEXIF(TMemoryStream& jpeg, TJpegTransform transform) {
    TPixolanIO io;
    TIOParams& params = io.Params();
    params.OptimizeLoadingParams(ThumbnailSide, ThumbnailSide, false);
    params.SetEnableAdjustOrientation(false);
    jpeg.SetPosition(0);
    if (!io.LoadFromStreamJpeg(jpeg))
        return false;
    if (transform != jtCrop)
        ResetXmpOrientation(jpeg, params);
    jpeg.SetPosition(0);
    if (const QByteArray marker = RenewedMarker(io, transform); !marker.isEmpty()) {
        TProgressRec progress;
        return InjectExifMarkerIntoJpeg(jpeg, jpeg, marker, progress);
    }
    // A marker that is built anew has only what the parameters know.
    if (!params.EXIF_HasEXIFData)
        return true;
    if (transform != jtCrop)
        params.SetEXIF_Orientation(1);
    if (params.EXIF_ExifImageWidth() > 0) {
        params.SetEXIF_ExifImageWidth(params.OriginalWidth);
        params.SetEXIF_ExifImageHeight(params.OriginalHeight);
    }
    params.UpdateEXIFThumbnail(ThumbnailSide, ThumbnailSide, rfTriangle, true);
    return io.InjectJpegEXIF(jpeg, jpeg);
}

void CropJpegLossless(TStream& input, TStream& output, TProgressRec& progress,
                      const TJpegTransformOptions& options, bool updateEXIF) {
    RunCodec(progress, [&] {
        TMemoryStream result;
        if (!TransformJpegCoefficients(input, result, options, progress))
            return;
        if (updateEXIF && !UpdateEXIF(result, options.Transform))
            throw EImageDataError("JPEG", "the EXIF data can't be renewed");
        output.WriteBytes(result.Bytes());
    });
}

bool JpegTransformStream(TStream& input, TStream& output, const TJpegTransformOptions& options,
                         bool updateEXIF) {
    std::atomic<bool> aborting = false;
    TProgressRec progress = InitProgressRecNoEvent(aborting, true);
    CropJpegLossless(input, output, progress, options, updateEXIF);
    return !aborting;
}

static bool TransformFile(const QString& inFileName, const QString& outFileName,
                          const TJpegTransformOptions& options, bool updateEXIF,
                          TWriteProtection protection) {
    try {
        TFileStream input(inFileName, fmOpenRead);
        TFileReplacement output(outFileName, protection);
        if (!JpegTransformStream(input, output.Stream(), options, updateEXIF))
            return false;
        output.Commit();
        return true;
    } catch (const EStreamError&) {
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
