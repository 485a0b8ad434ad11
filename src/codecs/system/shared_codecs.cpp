/*
 * Serves the formats that the library's own codecs read and write on behalf of the system codecs.
 * SharedTypeOf recognises the data by its first bytes, and Decode hands it to the codec of that
 * type, which fills the bitmap or, without one, only the parameters. ReadShared then brings the
 * bitmap into the form that system codecs deliver, and SharedFrameCount uses the same path merely
 * to count. WriteShared works on copies of the bitmap and its parameters, so the caller's own stay
 * as they are.
 */
#include "codecs/system/shared_codecs.h"

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/icon.h"
#include "codecs/bridges/webp.h"
#include "codecs/camera_raw/camera_raw.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/picture_form.h"
#include "codecs/png/png.h"
#include "codecs/system/frame_pixels.h"
#include "codecs/tiff/tiff.h"
#include "foundation/tasks/progress.h"
#include "params/format_table.h"
#include "params/io_params.h"

namespace pixolan {

// A shared codec may be for reading only, so the row of the format table must carry both flags.
bool HasSharedWriter(TIOFileType fileType) {
    return IsSharedCodec(fileType) && FormatRow(fileType).Is(ftWrittenBySystem);
}

bool IsSharedCodec(TIOFileType fileType) {
    return FormatRow(fileType).Is(ftSharedCodec);
}

TIOFileType SharedTypeOf(TStream& stream) {
    // 18 bytes are just enough for BMP: a file header of 14 bytes and the 4-byte size of the
    // second header. That size is little-endian, so 40 is stored as 28 00 00 00 and the bytes from
    // 15 on are zero. Shorter data leaves fewer than three bytes there and doesn't match.
    const QByteArray head = PeekStream(stream, QByteArray(), [&] { return stream.ReadBytes(18); });
    if (head.startsWith("\xFF\xD8\xFF"))
        return ioJPEG;
    if (head.startsWith("GIF8"))
        return ioGIF;
    // The second header begins with its size, which is small.
    if (head.startsWith("BM") && head.mid(15) == QByteArray(3, 0))
        return ioBMP;
    // Camera files can have the structure of a TIFF file, so a TIFF match must be refined before
    // it is returned.
    if (IsTIFFStream(stream))
        return IsTIFFCameraRaw(stream) ? ioRAW : ioTIFF;
    return IsPNGStream(stream)    ? ioPNG
           : IsWebPStream(stream) ? ioWEBP
           : IsICOStream(stream)  ? ioICO
           : IsCURStream(stream)  ? ioCUR
                                  : ioOtherWIC;
}

// ---- Reading ----

// Returns the number of frames.
static int Decode(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                  TProgressRec& progress) {
    // Counted in advance, as the icon readers below don't receive `count`. Peeking leaves the
    // stream at its beginning for the codec that follows.
    const int icons = PeekStream(stream, 0, [&] {
        return fileType == ioICO   ? GetICOImageCount(stream)
               : fileType == ioCUR ? GetCURImageCount(stream)
                                   : 1;
    });
    int count = icons;
    std::unique_ptr<TPXMask> mask;
    switch (fileType) {
    case ioJPEG:
        JpegReadStreamEx(stream, bitmap, params, progress,
                         {.NativePixelFormat = params.NativePixelFormat,
                          .ReadICC = true,
                          .FinishCMS = true,
                          .ReadMetadata = true,
                          .WhateverEngine = true,
                          .MakesThumbnail = false});
        break;
    case ioPNG:
        PngReadWhateverEngine(stream, bitmap, params, progress);
        break;
    case ioTIFF:
        TiffReadStream(stream, bitmap, params, progress, count, &mask, {.OffsetsFromHere = true});
        break;
    case ioGIF:
        GifReadStream(stream, bitmap, params, progress, count, &mask);
        break;
    case ioBMP:
        BmpReadStream(stream, bitmap, params, progress, &mask);
        break;
    case ioICO:
        IcoReadStream(stream, bitmap, params, progress, &mask);
        break;
    case ioCUR:
        CurReadStream(stream, bitmap, params, progress, &mask);
        break;
    case ioWEBP:
        WebPReadStream(stream, bitmap, params, progress);
        break;
    // Takes ioRAW and every type without a case of its own, so callers must pass shared types
    // only.
    default:
        CameraRawReadStream(stream, bitmap, params, progress);
    }
    // Some codecs deliver transparency as a separate mask. It can only become the alpha channel
    // once the bitmap has pixels, which is not so when the caller just counts frames.
    if (mask && bitmap && !bitmap->IsEmpty())
        bitmap->AlphaChannel()->CopyFromTPXMask(mask.get());
    return count;
}

// Decodes without a bitmap and without metadata. A codec that fails reports it through `progress`,
// and the count is then 0, which WicTypeOf takes as "not this format". The stream's position
// moves, so callers peek or use a stream of their own.
int SharedFrameCount(TStream& stream, TIOFileType fileType) {
    TIOParams params;
    params.GetMetaData = false;
    TSilentProgress progress;
    const int count = Decode(stream, fileType, nullptr, params, progress);
    return progress.HasFailed ? 0 : count;
}

static void ToSystemFormat(TPXBitmap& bitmap, const TIOParams& params) {
    // Must be determined before the conversion below, after which a px8p bitmap can no longer be
    // told from a true colour one.
    const bool isIndexed = params.ColorMapCount() > 0 || bitmap.PixelFormat() == px8p;
    if (bitmap.PixelFormat() == px8p || bitmap.PixelFormat() == pxCIELab)
        bitmap.SetPixelFormat(px24RGB);
    // From here on only native pictures in px24RGB are changed; other pixel formats stay as the
    // codec delivered them.
    if (!params.NativePixelFormat || bitmap.PixelFormat() != px24RGB)
        return;
    // Pictures with exactly two colours are the exception to the rule that palettes are dissolved.
    if (params.ColorMapCount() == 2) {
        IndexTwoColors(bitmap, params.ColorMap()[0], params.ColorMap()[1]);
    } else if (!isIndexed && bitmap.HasAlphaChannel()) {
        // The alpha values must be in the pixels before the separate channel is dropped, or the
        // transparency would be lost.
        bitmap.SynchronizeRGBA(false, true);
        bitmap.ReplaceAlphaChannel(nullptr);
        bitmap.SetAlphaLocation(iaRGBA);
    }
}

void ReadShared(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                TProgressRec& progress) {
    // The parameters may come from an earlier picture. The scale and the palette are reset before
    // decoding, so that afterwards they tell only what this codec has set.
    params.JPEG_Scale_Used = 1;
    params.FreeColorMap();
    params.SetImageCount(Decode(stream, fileType, bitmap, params, progress));
    params.UpdateDpi(dpiCheckValidity);
    if (params.GetMetaData && !params.EXIF_Model.isEmpty())
        params.RAW_Camera = params.EXIF_Model.trimmed();
    // Without pixels, width and height remain as the codec has set them.
    if (!bitmap || bitmap->IsEmpty())
        return;
    ToSystemFormat(*bitmap, params);
    params.Width = bitmap->Width();
    params.Height = bitmap->Height();
}

// ---- Writing ----

static void WriteJpeg(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    // The JPEG is first written to memory, because the EXIF data is inserted by copying a finished
    // file into a second one.
    params.JPEG_Progressive = false;
    TMemoryStream plain;
    JpegWriteStream(plain, bitmap, params, progress);
    // After an abort, nothing at all reaches the caller's stream.
    if (progress.Aborting && *progress.Aborting)
        return;
    plain.SetPosition(0);
    // With a progress record of its own, a failure to insert the EXIF data doesn't count as a
    // failure to write. The plain JPEG is stored instead.
    TSilentProgress silent;
    TMemoryStream described;
    const bool isDescribed = HasExifToWrite(params) && InjectEXIFIntoJpeg(plain, described, params, silent);
    stream.WriteBytes(isDescribed ? described.Bytes() : plain.Bytes());
}

void WriteShared(TStream& stream, TIOFileType fileType, const TPXBitmap& source,
                 const TIOParams& sourceParams, TProgressRec& progress, bool append) {
    TIOParams params;
    params.Assign(sourceParams);
    params.BitsPerSample = 8;
    params.SamplesPerPixel = 3;
    params.TakeFormAsRead(); // only the bitmap determines the form
    if (!FormatRow(fileType).Is(ftColorProfile))
        params.ResetInfo({pxrICC}); // the picture comes in sRGB
    // Only px32RGB holds alpha in its pixels, so a BMP gets transparency in this case alone.
    params.BMP_HandleTransparency = source.PixelFormat() == px32RGB;
    TPXBitmap copy(source);
    // `picture` must live until the codec has returned, as `bitmap` refers to what it provides.
    TPictureForm picture(copy, params, fileType);
    TPXBitmap& bitmap = picture.Bitmap();
    switch (fileType) {
    case ioJPEG:
        return WriteJpeg(stream, bitmap, params, progress);
    case ioPNG:
        params.PNG_Interlaced = false;
        return PngWriteStream(stream, bitmap, params, progress);
    case ioGIF:
        return GifWriteStream(stream, bitmap, params, progress);
    case ioBMP:
        return BmpWriteStream(stream, bitmap, params, progress, params.BMP_HandleTransparency);
    // TIFF is the only format here that heeds `append`; the others write a single picture.
    default:
        TiffWriteStream(stream, append, bitmap, params, progress);
    }
}

}
