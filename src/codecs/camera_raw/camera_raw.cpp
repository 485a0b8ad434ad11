/*
 * Decodes camera files through the ICameraRawEngine and decides which picture the caller gets.
 * CameraRawReadStream runs a TRawReader inside RunCodec. Its Read method first gathers the
 * metadata and identifies the file, then tries the EXIF thumbnail, the embedded preview and the
 * development, as far as the parameters ask for them, and stops at the first that delivers.
 * Identify has to come before ReadPreview and Develop, which take the turn and the sizes from
 * fFacts. Previews reach the bitmap through CopyPicture or the JPEG reader, developed pictures
 * through TakeDeveloped.
 */
#include "codecs/camera_raw/camera_raw.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/camera_raw/raw_params.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/system/wic_formats.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/buffered_streams.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"
#include "processing/tone/levels.h"

namespace pixolan {

namespace {

constexpr int BufferSize = 16384;

// The source rows follow each other without padding, so a row starts at y * width * colors
// samples. The bitmap's rows are looked up one by one and may be laid out differently.
template <typename TSample>
void CopySamples(const TRawPicture& picture, TPXBitmap& bitmap) {
    const int width = picture.Width, colors = picture.Colors, channels = bitmap.ChannelCount();
    for (int y = 0; y < picture.Height; ++y) {
        const auto* source =
            reinterpret_cast<const TSample*>(picture.Data.data()) + int64_t(y) * width * colors;
        if (sizeof(TSample) == 1 && colors == 3) {
            CopySwapRedBlue24(reinterpret_cast<const uint8_t*>(source), bitmap.Scanline(y), width);
            continue;
        }
        // The last colour stands in for missing ones: a grey picture of 16 bits has colors = 1, so
        // all three channels of px48RGB read sample 0. With four colours and three channels, the
        // fourth colour is left out.
        for (int channel = 0; channel < channels; ++channel) {
            // Bitmaps store colours of 8 bits in the order blue, green, red.
            const TSample* from = source + std::min(channel, colors - 1);
            TSample* to = bitmap.Row<TSample>(y) + (sizeof(TSample) == 1 ? channels - 1 - channel : channel);
            for (int x = 0; x < width; ++x)
                to[x * channels] = from[x * colors];
        }
    }
}

int64_t RowSizeOf(const TRawPicture& picture) {
    // The size is in bytes and is computed in 64 bits: 100 pixels of 3 colours with 16 bits give
    // 100 * 3 * 16 / 8 = 600.
    return int64_t(picture.Width) * picture.Colors * picture.Bits / 8;
}

void AllocateFor(const TRawPicture& picture, TPXBitmap& bitmap) {
    // Every depth of 16 bits becomes px48RGB, even with one colour; px8g is left to grey pictures
    // of 8 bits.
    const TPXPixelFormat format = picture.Bits == 16 ? px48RGB : picture.Colors == 1 ? px8g : px24RGB;
    AllocateImage(bitmap, "Camera RAW", picture.Width, picture.Height, format,
                  {RowSizeOf(picture) * picture.Height, 0, ExpansionNone});
}

// Returns false for a picture whose data doesn't fit the size and depth that it claims.
bool CopyPicture(const TRawPicture& picture, TPXBitmap& bitmap) {
    // Data may be longer than the size computed here, but not shorter, because CopySamples reads
    // without further checks. Nothing is allocated before this test has passed, so a refused
    // picture leaves the bitmap as it was.
    const int64_t size = RowSizeOf(picture) * picture.Height;
    if ((picture.Bits != 8 && picture.Bits != 16) || size == 0 || size > picture.Data.size())
        return false;
    AllocateFor(picture, bitmap);
    if (picture.Bits == 16)
        CopySamples<uint16_t>(picture, bitmap);
    else
        CopySamples<uint8_t>(picture, bitmap);
    return true;
}

// Lets the engine write straight into the bitmap if there are three colours and the pixels lie in
// one piece. Otherwise the rows go through a buffer and CopyPicture. At least two rows are
// required because the step between rows is measured from rows 0 and 1.
void TakeDeveloped(TRawPicture picture, const TCopyRawRows& copyRows, TPXBitmap& bitmap) {
    // The library uses 32 bits for the position of a row.
    if (picture.Height < 2 || RowSizeOf(picture) + 4 > INT32_MAX / picture.Height)
        throw EImageDataError("Camera RAW", "a picture of this size is not supported");
    if (picture.Colors == 3) {
        AllocateFor(picture, bitmap);
        // The step is the distance from row 0 to row 1, so it includes the padding of the bitmap's
        // rows. The last argument is true for 8 bits, where the bitmap wants blue first; the
        // buffer below passes false, since CopySamples reverses the channels itself.
        if (uint8_t* top = bitmap.Scanline(0); bitmap.FragmentsCount() == 0)
            return copyRows(top, int(bitmap.Scanline(1) - top), picture.Bits == 8);
    }
    QByteArray samples(RowSizeOf(picture) * picture.Height, Qt::Uninitialized);
    copyRows(reinterpret_cast<uint8_t*>(samples.data()), int(RowSizeOf(picture)), false);
    // The picture was passed by value, so it can carry the buffer to CopyPicture without changing
    // the engine's own description.
    picture.Data = samples;
    if (!CopyPicture(picture, bitmap))
        throw EImageDataError("Camera RAW", FormatTextDot("%d colours of %d bits are not supported",
                                                          picture.Colors, picture.Bits));
}

// One engine serves as both pxenDLL and pxenLegacy, with different requests.
class TRawReader {
public:
    TRawReader(TStream& stream, TIOParams& params, TProgressRec& progress, TRawPreviewSize size,
               bool isLegacy)
        : fFile(stream, BufferSize, true), fParams(params), fProgress(progress), fPreviewSize(size),
          fIsLegacy(isLegacy), fRequest(isLegacy ? LegacyRawRequestOf(params) : RawRequestOf(params)) {}

    void Read(TPXBitmap* bitmap) {
        // This must come first: it puts the thumbnail into the parameters, and RawFactsToExif
        // later fills only the gaps in some fields that the file's own data has left.
        ReadRawMetadata(fFile, fParams);
        // A failure isn't reported at once, because a thumbnail found in the metadata can be
        // delivered even if the engine doesn't know the camera.
        const bool isIdentified = Identify();
        if (bitmap && fParams.RAW_GetExifThumbnail && fParams.EXIF_Bitmap())
            return TakeThumbnail(*bitmap);
        if (!isIdentified)
            throw EImageDataError("Camera RAW",
                                  "the camera isn't known, or the file doesn't have this picture");
        // Without a bitmap the caller wants only the metadata, which is complete here. A wanted
        // preview may have any size; if there is none, the picture is developed instead.
        if (!bitmap || (fRequest.WantsPreview && ReadPreview(*bitmap, {})))
            return;
        const TSize least{fParams.RAW_EmbeddedJpegMinWidth, fParams.RAW_EmbeddedJpegMinHeight};
        if (!fIsLegacy && fParams.RAW_GetEmbeddedJpeg && ReadPreview(*bitmap, least))
            return;
        if (Develop(*bitmap) && fParams.RAW_AutoAdjustColors && bitmap->PixelFormat() == px24RGB)
            MatchColors(*bitmap);
    }

private:
    bool Identify() {
        const std::optional<TRawFacts> facts = fEngine.Identify(fFile, fRequest.Settings);
        // A count of 0 is treated as 1, so index 0 is accepted even if the engine counts no
        // pictures.
        if (!facts || fRequest.Settings.ImageIndex >= std::max(facts->ImageCount, 1))
            return false;
        fFacts = *facts;
        // These sizes are provisional for a developed picture: Develop replaces Width and Height
        // with those of the result.
        fParams.Width = fFacts.Width;
        fParams.Height = fFacts.Height;
        fParams.OriginalWidth = fFacts.OriginalWidth;
        fParams.OriginalHeight = fFacts.OriginalHeight;
        fParams.SetImageCount(fIsLegacy ? 1 : fFacts.ImageCount);
        fParams.BitsPerSample = fRequest.Settings.Bits;
        fParams.SamplesPerPixel = 3;
        fParams.RAW_Camera = fFacts.Make + ' ' + fFacts.Model;
        fParams.FreeColorMap();
        if (!fIsLegacy)
            RawFactsToExif(fFacts, fParams);
        return true;
    }

    // The parameters hold the thumbnail upright. It is turned back unless the caller wants upright pictures.
    void TakeThumbnail(TPXBitmap& bitmap) {
        bitmap.AssignEx(*fParams.EXIF_Bitmap(), false);
        const int orientation = fParams.EXIF_Orientation();
        // Orientations 6 and 8 are quarter turns in opposite directions, so each undoes the other.
        // The remaining ones are their own inverse and are simply applied again.
        if (fIsLegacy || !fParams.EnableAdjustOrientation())
            ApplyExifOrientation(bitmap, orientation == 6 ? 8 : orientation == 8 ? 6 : orientation);
        else if (orientation > 1)
            MarkUpright();
    }

    // Without this, a file that is saved from the upright picture would be turned a second time.
    void MarkUpright() {
        // The old orientation has to be saved before the next line overwrites it with 1.
        fParams.EXIF_TurnedFrom = fParams.EXIF_Orientation();
        fParams.SetEXIF_Orientation(1);
    }

    // For a least size of 1500 by 1200, a preview of 1600 by 1000 passes with EnoughInOne, as it
    // is wide enough, but fails when both directions count.
    bool IsEnough(int width, int height, TSize least) const {
        const bool isWide = width >= least.Width, isHigh = height >= least.Height;
        return fPreviewSize == TRawPreviewSize::EnoughInOne ? isWide || isHigh : isWide && isHigh;
    }

    // Returns false when there is no preview that is large enough.
    bool ReadPreview(TPXBitmap& bitmap, TSize least) {
        // The preview is collected in a bitmap of its own, so the caller's stays untouched if
        // nothing usable is found.
        TPXBitmap preview;
        fEngine.Preview(fFile, [&](const TRawPicture& picture) {
            if (picture.IsJpeg)
                DecodePreview(picture.Data, least, preview);
            else if (IsEnough(picture.Width, picture.Height, least))
                CopyPicture(picture, preview);
        });
        if (preview.IsEmpty())
            return false;
        // Some cameras store an upright preview.
        const bool isLandscape = preview.Width() > preview.Height();
        // A half turn is always applied, but a quarter turn only to a landscape preview, as a
        // portrait one has been turned already. Flip 5 corresponds to EXIF orientation 8, while 3
        // and 6 are the same in both. So 1600 by 1200 with Flip 5 becomes 1200 by 1600.
        if (fFacts.Flip == 3 || (isLandscape && (fFacts.Flip == 5 || fFacts.Flip == 6)))
            ApplyExifOrientation(preview, fFacts.Flip == 5 ? 8 : fFacts.Flip);
        bitmap.TakePixels(preview);
        if (fFacts.Flip == 3 || fFacts.Flip == 5 || fFacts.Flip == 6)
            MarkUpright();
        return true;
    }

    // Leaves the bitmap empty when the preview is too small or damaged.
    void DecodePreview(QByteArrayView jpeg, TSize least, TPXBitmap& bitmap) {
        // fromRawData doesn't copy the bytes, so the stream may only be used while the engine's
        // picture exists, that is, within this call.
        TMemoryStream stream(QByteArray::fromRawData(jpeg.data(), jpeg.size()));
        TSilentProgress progress;
        // Separate parameters keep the preview's values from overwriting those of the camera file.
        // Turning is switched off because ReadPreview does it according to fFacts.Flip.
        TIOParams params;
        params.GetMetaData = false;
        params.SetEnableAdjustOrientation(false);
        // The first pass has no bitmap and only finds the size, so that a preview that is too
        // small isn't decoded.
        JpegReadStream(stream, nullptr, params, progress);
        if (progress.HasFailed || !IsEnough(params.OriginalWidth, params.OriginalHeight, least))
            return;
        const bool isScaled = fParams.RAW_EmbeddedJpegLoading == pxrlScaled;
        // With RAW_GetExifThumbnail this point is reached only when the metadata held no
        // thumbnail, and a small picture replaces it.
        if (isScaled && fParams.RAW_GetExifThumbnail)
            params.OptimizeLoadingParams(200, 150, false);
        else if (isScaled)
            params.OptimizeLoadingParams(fParams.RAW_EmbeddedJpegMinWidth, fParams.RAW_EmbeddedJpegMinHeight,
                                         false);
        stream.SetPosition(0);
        JpegReadStream(stream, &bitmap, params, progress);
        if (isScaled)
            fParams.JPEG_Scale_Used = params.JPEG_Scale_Used;
        if (progress.HasFailed)
            bitmap.Clear();
    }

    // Returns false when the caller has stopped the work.
    bool Develop(TPXBitmap& bitmap) {
        // The claimed size is checked before the whole file is loaded into memory.
        CheckImageSize("Camera RAW", fFacts.OriginalWidth, fFacts.OriginalHeight, px48RGB,
                       {fFile.Size(), 16, ExpansionNone});
        fFile.SetPosition(0);
        const QByteArray file = ReadExactly(fFile, fFile.Size(), "Camera RAW");
        constexpr int Stages = 15;
        int stage = 0;
        bool isDeveloped = false;
        fEngine.Develop(
            file, fRequest.Settings,
            [&] { return NotifyProgress(fProgress, std::min(stage++ * 100 / Stages, 100)); },
            [&](const TRawPicture& picture, const TCopyRawRows& copyRows) {
                TakeDeveloped(picture, copyRows, bitmap);
                // The flag stays false if the engine ends without handing over a picture.
                isDeveloped = true;
                fParams.Width = picture.Width;
                fParams.Height = picture.Height;
                if (fFacts.Flip != 0)
                    MarkUpright();
            });
        return isDeveloped;
    }

    // Adapts the colours to those that the camera chose for its own picture.
    void MatchColors(TPXBitmap& bitmap) {
        // The thumbnail is preferred as the reference. If GetThumbnail is set, Read has already
        // looked for a preview of any size in vain, so another search is pointless.
        TPXBitmap reference;
        if (fParams.EXIF_Bitmap())
            reference.AssignEx(*fParams.EXIF_Bitmap(), false);
        else if (fIsLegacy || fParams.GetThumbnail() || fParams.RAW_GetEmbeddedJpeg ||
                 !ReadPreview(reference, {}))
            return;
        reference.SetPixelFormat(px24RGB);
        MatchHistogramToReference(reference, bitmap);
    }

    ICameraRawEngine& fEngine = Engine<ICameraRawEngine>();
    TPXBufferedReadStream fFile;
    TIOParams& fParams;
    TProgressRec& fProgress;
    TRawPreviewSize fPreviewSize;
    bool fIsLegacy;
    TRawRequest fRequest;
    // Flip and the sizes are valid only after Identify has succeeded.
    TRawFacts fFacts = {};
};

}

bool IsCameraRawStream(TStream& stream) {
    if (PXGlobalSettings().ActiveCameraRawEngine(false) == pxenNone)
        return false;
    return PeekStream(stream, false, [&] {
        TPXBufferedReadStream file(stream, BufferSize, true);
        const std::optional<TRawFacts> facts = Engine<ICameraRawEngine>().Identify(file, {});
        // Being recognised isn't enough: the engine must also report a picture with a positive
        // size.
        return facts && facts->Width > 0 && facts->Height > 0;
    });
}

bool IsRefusedAsCameraRaw(TStream& stream) {
    // IsCameraRawStream also returns false when the engine is switched off, so the first two
    // conditions keep that case apart from a real refusal.
    return PXGlobalSettings().ActiveCameraRawEngine(false) != pxenNone &&
           IsEngineAvailable<ICameraRawEngine>() && !IsCameraRawStream(stream);
}

// The system has no codec for cameras, so pxenWIC reads as pxenDLL does.
TRawOutcome CameraRawReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                                TRawPreviewSize size) {
    // Set as the last step, so it stays false when an exception ends the work early. If RunCodec
    // reports failure although the end was reached, the caller has stopped the reading.
    bool hasEnded = false;
    const bool isRead = RunCodec(progress, [&] {
        const TPXImagingEngine engine = PXGlobalSettings().ActiveCameraRawEngine(false);
        if (engine == pxenNone)
            throw EImageDataError("Camera RAW", "its engine is switched off");
        TRawReader(stream, params, progress, size, engine == pxenLegacy).Read(bitmap);
        if (engine == pxenWIC)
            params.WIC_CodecInfo = WicCodecInfo(ioRAW);
        hasEnded = true;
    });
    return isRead ? roRead : hasEnded ? roStopped : roFailed;
}

}
