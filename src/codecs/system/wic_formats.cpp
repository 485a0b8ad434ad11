#include "codecs/system/wic_formats.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/system/dds.h"
#include "codecs/system/frame_pixels.h"
#include "codecs/system/qt_readers.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/work/progress.h"
#include "params/io_params.h"

namespace pixolan {

// ---- Codecs ----

// The first box lists the brands that the file follows: one of them says "still pictures".
static bool IsHEIF(const QByteArray& head) {
    static const QByteArrayList Brands = {"mif1", "msf1", "heic", "heix", "heim",
                                          "heis", "hevc", "avif", "avis"};
    if (head.mid(4, 4) != "ftyp")
        return false;
    const qsizetype end = std::min<qsizetype>(qFromBigEndian<uint32_t>(head.constData()), head.size());
    for (qsizetype at = 8; at + 4 <= end; at += 4)
        if (Brands.contains(head.mid(at, 4)))
            return true;
    return false;
}

// Without loading any library; ioOtherWIC for all that is none of the three.
static TIOFileType TypeBySignature(TStream& stream) {
    const QByteArray head = PeekStream(stream, QByteArray(), [&] { return stream.ReadBytes(256); });
    if (head.startsWith(QByteArrayView("DDS \x7C\0\0\0", 8)))
        return ioDDS;
    return IsHEIF(head) ? ioHEIF : IsHDPhotoStream(stream) ? ioHDP : ioOtherWIC;
}

static IFrameEngine& EngineOf(TIOFileType fileType) {
    if (fileType == ioHEIF)
        return Engine<IHeifEngine>();
    return Engine<IJpegXrEngine>();
}

static std::unique_ptr<IFrameDecoder> OpenDecoder(TStream& stream, TIOFileType fileType) {
    const QByteArray file = ReadExactly(stream, BytesLeft(stream), "System codec");
    return fileType == ioDDS        ? OpenDDS(file)
           : fileType == ioOtherWIC ? OpenWithQt(file)
                                    : EngineOf(fileType).Open(file);
}

static TPXWicCodecInfo CodecInfo(TIOFileType fileType) {
    switch (fileType) {
    case ioHEIF:
        return {"libheif", "struktur AG", EngineOf(fileType).Version()};
    case ioHDP:
        return {"jxrlib", "Microsoft", EngineOf(fileType).Version()};
    case ioDDS:
        return {"DDS", "Pixolan", PXGlobalSettings().PixolanVersion().VersionStr()};
    default:
        return {"Qt image plug-ins", "The Qt Project", qVersion()};
    }
}

bool IsWICFormatStream(TStream& stream, TIOFileType fileType) {
    const TIOFileType found = TypeBySignature(stream);
    if (fileType != ioOtherWIC || found != ioOtherWIC)
        return fileType == found || fileType == ioOtherWIC;
    return PeekStream(stream, false, [&] { return !QtFormatOf(stream.ReadBytes(1 << 20)).isEmpty(); });
}

int GetWICFrameCount(TStream& stream) {
    return PeekStream(stream, 0, [&] { return OpenDecoder(stream, TypeBySignature(stream))->FrameCount(); });
}

// ---- Reading ----

static void ReadMetadata(const TFrameFacts& facts, TIOParams& params) {
    params.UpdateDpi(dpiResetToDefault);
    if (params.GetMetaData && !facts.Exif.isEmpty() && ParseExifBlock(facts.Exif, params, false)) {
        // An HD Photo file is such a structure also when it holds none of the fields.
        params.EXIF_HasEXIFData =
            !params.EXIF_Tags().empty() ||
            !(params.EXIF_ExifVersion + params.EXIF_Make + params.EXIF_Artist + params.EXIF_Copyright +
              params.EXIF_ImageDescription + params.EXIF_GPSLatitudeRef)
                 .isEmpty();
        params.UpdateDpi(params.EXIF_XResolution(), params.EXIF_YResolution());
        params.RAW_Camera = params.EXIF_Model.trimmed();
        if (facts.IsUpright)
            params.SetEXIF_Orientation(1);
    }
    if (facts.DpiX > 0 && facts.DpiY > 0)
        params.UpdateDpi(facts.DpiX, facts.DpiY);
    if (!facts.Profile.isEmpty())
        params.InputICCProfile().LoadFromBuffer(facts.Profile);
}

static void ApplyProfile(TPXBitmap& bitmap, TIOParams& params) {
    if (!params.InputICCProfile_Assigned())
        return;
    TPXICC& profile = params.InputICCProfile();
    if (PXGlobalSettings().EnableCMS() && bitmap.PixelFormat() == px24RGB && profile.CheckTransform(pxcmsBGR))
        for (int y = 0; y < bitmap.Height(); ++y)
            ConvertColorRow(bitmap.Scanline(y), pxcmsBGR, bitmap.Scanline(y), pxcmsBGR, bitmap.Width(),
                            &params);
    if (profile.IsTransforming())
        profile.FreeTransform();
    else
        bitmap.ColorProfile().Assign(profile);
}

static void ReadPixels(IFrameDecoder& decoder, const TFrameFacts& facts, TPXBitmap& bitmap,
                       TIOParams& params) {
    const int index = params.ImageIndex();
    QImage frame = params.GetThumbnail() ? decoder.Thumbnail(index) : QImage();
    if (frame.isNull()) {
        CheckImageSize("System codec", params.Width, params.Height, px32RGB, {0, 0, ExpansionUnlimited});
        const int divisor = params.FileType == ioHDP ? JpegScaleDivisor(params) : 1;
        frame = decoder.Decode(index, divisor);
        if (frame.width() < params.Width)
            params.JPEG_Scale_Used = divisor;
    }
    CopyFrameToBitmap(frame, facts.IsCMYK, params.NativePixelFormat, bitmap);
    ApplyProfile(bitmap, params);
    params.Width = bitmap.Width();
    params.Height = bitmap.Height();
}

void WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress) {
    RunCodec(progress, [&] {
        const TIOFileType found = TypeBySignature(stream);
        const bool needsSignature = fileType == ioHDP || fileType == ioDDS || fileType == ioHEIF;
        if (needsSignature && found != fileType)
            throw EImageDataError("System codec", "the data is of another format");
        const std::unique_ptr<IFrameDecoder> decoder = OpenDecoder(stream, found);
        const int index = params.ImageIndex(), count = decoder->FrameCount();
        if (index < 0 || index >= count)
            throw EImageDataError(
                "System codec", QStringLiteral("there is no frame %1 among %2").arg(index + 1LL).arg(count));
        const TFrameFacts facts = decoder->Facts(index);
        params.FileType = found;
        params.SetImageCount(count);
        params.WIC_CodecInfo = CodecInfo(found);
        params.Width = params.OriginalWidth = facts.Size.width();
        params.Height = params.OriginalHeight = facts.Size.height();
        params.JPEG_Scale_Used = 1;
        params.FreeColorMap();
        ReadMetadata(facts, params);
        if (bitmap && NotifyProgress(progress, 0))
            ReadPixels(*decoder, facts, *bitmap, params);
        const TPXPixelFormat format =
            bitmap && !bitmap->IsEmpty()
                ? bitmap->PixelFormat()
                : PixelFormatOfFrame(facts.Format, facts.IsCMYK, params.NativePixelFormat);
        params.SamplesPerPixel = PixelFormatChannelCount(format);
        params.BitsPerSample = PixelFormatBitCount(format) / params.SamplesPerPixel;
    });
    NotifyProgress(progress, 100);
}

// ---- Writing ----

static QByteArray ProfileToWrite(TIOParams& params, const QImage& frame, bool isCMYK) {
    if (!params.InputICCProfile_Assigned())
        return {};
    const TPXICC& profile = params.InputICCProfile();
    const bool isColour = frame.depth() > 16;
    const bool fits = profile.IsValid() && !profile.IsApplied() && isColour &&
                      profile.InputColorSpace() == (isCMYK ? "CMYK" : "RGB ");
    return fits ? profile.Raw() : QByteArray();
}

void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, THEIFCoding coding) {
    RunCodec(progress, [&] {
        if (fileType != ioHDP && fileType != ioDDS && fileType != ioHEIF)
            throw EImageDataError("System codec", "none writes this format");
        if (bitmap.IsEmpty())
            throw EImageDataError("System codec", "there is no picture to write");
        std::optional<TPXBitmap> withoutInk;
        if (bitmap.PixelFormat() == pxCMYK && fileType != ioHDP)
            withoutInk.emplace(bitmap).SetPixelFormat(px24RGB);
        const QImage frame = FrameOfBitmap(withoutInk ? *withoutInk : bitmap,
                                           fileType == ioHEIF || bitmap.PixelFormat() == px32RGB);
        const bool isCMYK = frame.format() == QImage::Format_RGBX8888;
        const TFrameFacts facts{.Size = frame.size(),
                                .IsCMYK = isCMYK,
                                .DpiX = double(params.DpiX()),
                                .DpiY = double(params.DpiY()),
                                .Profile = ProfileToWrite(params, frame, isCMYK)};
        const double quality =
            params.ImageQuality() <= 1 ? params.ImageQuality() : params.ImageQuality() / 100;
        const TFrameEncoding encoding{quality > 0 ? std::min(quality, 1.0) : 0, params.Lossless,
                                      coding == hcAV1};
        if (!NotifyProgress(progress, 0))
            return;
        stream.WriteBytes(fileType == ioDDS ? EncodeDDS(frame)
                                            : EngineOf(fileType).Encode(frame, facts, encoding));
        params.WIC_CodecInfo = CodecInfo(fileType);
    });
    NotifyProgress(progress, 100);
}

}
