/*
 * Finds the codec for a file by its content and reads frames and facts through it. The types
 * recognised here are tried first, then the shared ones, and the remainder is left to Qt's
 * plug-ins. Shared types go to ReadShared, while the others are opened as an IFrameDecoder over
 * the whole file, which ReadFrame asks first for the facts and then for the pixels. A reader of
 * many frames can keep that decoder in TFramesInTurn. Functions that only inquire do so through
 * PeekStream, so the caller can still read from the same position.
 */
#include "codecs/system/wic_formats.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bridges/webp.h"
#include "codecs/color_conversion.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/system/dds.h"
#include "codecs/system/frame_pixels.h"
#include "codecs/system/qt_readers.h"
#include "codecs/system/shared_codecs.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

// ---- Codecs ----

// The first box lists the brands that the file follows, one of which means "still pictures".
static bool IsHEIF(const QByteArray& head) {
    static const QByteArrayList Brands = {"mif1", "msf1", "heic", "heix", "heim",
                                          "heis", "hevc", "avif", "avis"};
    // Passing this test also proves that there are at least 8 bytes, so the size in the first four
    // can be read below.
    if (head.mid(4, 4) != "ftyp")
        return false;
    // The box may claim to be longer than the bytes at hand, so the smaller length counts. With a
    // size of 24, the loop compares the four bytes at 8, 12, 16 and 20. The main brand is at 8 and
    // the compatible ones begin at 16; the version number at 12 is compared too, which does no
    // harm.
    const qsizetype end = std::min<qsizetype>(qFromBigEndian<uint32_t>(head.constData()), head.size());
    for (qsizetype at = 8; at + 4 <= end; at += 4)
        if (Brands.contains(head.mid(at, 4)))
            return true;
    return false;
}

// Returns the type of the formats that are read only here; 0 for all others.
static TIOFileType OwnTypeOf(TStream& stream) {
    const QByteArray head = PeekStream(stream, QByteArray(), [&] { return stream.ReadBytes(256); });
    // The name is followed by the header's size, 124, in little-endian order. The length 8 is
    // given explicitly, because the literal contains zeros at which it would otherwise end.
    if (head.startsWith(QByteArrayView("DDS \x7C\0\0\0", 8)))
        return ioDDS;
    return IsHEIF(head) ? ioHEIF : IsHDPhotoStream(stream) ? ioHDP : 0;
}

// Works without loading any library. Returns ioOtherWIC for all that is left to Qt.
static TIOFileType TypeBySignature(TStream& stream) {
    const TIOFileType own = OwnTypeOf(stream);
    // The order can't be reversed: SharedTypeOf never returns 0, so it can't say that the other
    // function should be asked.
    return own != 0 ? own : SharedTypeOf(stream);
}

// Every type but ioHEIF gets the JPEG XR engine, so callers must first sort out those that have no
// engine.
IFrameEngine& WicEngine(TIOFileType fileType) {
    if (fileType == ioHEIF)
        return Engine<IHeifEngine>();
    return Engine<IJpegXrEngine>();
}

static std::shared_ptr<IFrameDecoder> OpenDecoder(TStream& stream, TIOFileType fileType) {
    // Takes all from the current position to the end, so the stream must stand at the beginning of
    // the file. The decoder gets the bytes and not the stream, which lets it be kept for later
    // frames.
    const QByteArray file = ReadExactly(stream, BytesLeft(stream), "System codec");
    if (fileType == ioDDS)
        return OpenDDS(file);
    return fileType == ioOtherWIC ? OpenWithQt(file) : WicEngine(fileType).Open(file);
}

TPXWicCodecInfo WicCodecInfo(TIOFileType fileType) {
    switch (fileType) {
    case ioHEIF:
        return {"libheif", "struktur AG", WicEngine(fileType).Version()};
    case ioHDP:
        return {"jxrlib", "Microsoft", WicEngine(fileType).Version()};
    case ioWEBP:
        return {"LibWebP", "Google Inc.", GetWebPLibVersion()};
    case ioOtherWIC:
        return {"Qt image plug-ins", "The Qt Project", qVersion()};
    default:
        // The library's own codecs are named after their first extension: ".tiff,.tif" gives
        // ".tiff", then "tiff" and "TIFF". The order within the lists of WicExtensions therefore
        // matters.
        return {WicExtensions(fileType).section(',', 0, 0).mid(1).toUpper(), "Pixolan",
                PXGlobalSettings().PixolanVersion().VersionStr()};
    }
}

QString WicExtensions(TIOFileType fileType) {
    static constexpr std::pair<TIOFileType, const char*> Lists[] = {
        {ioJPEG, ".jpeg,.jpg,.jpe,.jfif"},
        {ioPNG, ".png"},
        {ioTIFF, ".tiff,.tif"},
        {ioGIF, ".gif"},
        {ioBMP, ".bmp,.dib"},
        {ioICO, ".ico"},
        {ioCUR, ".cur"},
        {ioWEBP, ".webp"},
        {ioRAW, ".raw,.dng,.cr2,.cr3,.crw,.nef,.arw,.orf,.pef,.raf,.rw2"},
        {ioHDP, ".jxr,.wdp,.hdp"},
        {ioDDS, ".dds"},
        {ioHEIF, ".heic,.heif,.avif,.avifs"}};
    for (const auto& [type, list] : Lists)
        if (type == fileType)
            return list;
    return {};
}

std::optional<TWicCodec> FindWicCodec(TIOFileType fileType) {
    // ioOtherWIC has no extensions of its own and yet a codec. Any other type without extensions,
    // such as 0, has none.
    if (fileType != ioOtherWIC && WicExtensions(fileType).isEmpty())
        return std::nullopt;
    // Asking an engine for its version needs its library, and a missing one shows itself here as
    // EPlatformError.
    try {
        return TWicCodec{WicCodecInfo(fileType), fileType, WicExtensions(fileType)};
    } catch (const EPlatformError&) {
        return std::nullopt;
    }
}

TIOFileType WicTypeOf(TStream& stream) {
    const TIOFileType found = TypeBySignature(stream);
    // A signature isn't enough for the shared types; their codec must also find a frame. The types
    // of OwnTypeOf are taken at their word, so no library is loaded for them. For the rest, Qt's
    // plug-ins get the first 1,048,576 bytes to judge by.
    const bool isKnown = PeekStream(stream, false, [&] {
        if (IsSharedCodec(found))
            return SharedFrameCount(stream, found) > 0;
        return found != ioOtherWIC || !QtFormatOf(stream.ReadBytes(1 << 20)).isEmpty();
    });
    return isKnown ? found : 0;
}

bool IsWICFormatStream(TStream& stream, TIOFileType fileType) {
    return fileType == ioOtherWIC ? WicTypeOf(stream) != 0 : OwnTypeOf(stream) == fileType;
}

int GetWICFrameCount(TStream& stream) {
    return PeekStream(stream, 0, [&] {
        const TIOFileType found = TypeBySignature(stream);
        return IsSharedCodec(found) ? SharedFrameCount(stream, found)
                                    : OpenDecoder(stream, found)->FrameCount();
    });
}

QByteArray WicExifBlock(TStream& stream, int index) {
    return PeekStream(stream, QByteArray(), [&] {
        const TIOFileType found = TypeBySignature(stream);
        if (!IsSharedCodec(found)) {
            const std::shared_ptr<IFrameDecoder> decoder = OpenDecoder(stream, found);
            // The index is checked here because the decoder is asked directly, without the checks
            // of ReadFrame.
            return index >= 0 && index < decoder->FrameCount() ? decoder->Facts(index).Exif : QByteArray();
        }
        // A TIFF file is itself the structure that is sought, so it is returned whole, with the
        // directories of all its frames. In other files the block is searched for, and a negative
        // position means that there is none.
        const int64_t start = IsTIFFStream(stream) ? stream.Position() : FindExifInStream(stream);
        if (start < 0)
            return QByteArray();
        stream.SetPosition(start);
        // Offsets in a TIFF structure count from its beginning, so the block must start exactly
        // there. Its end isn't determined; what follows it in the file is returned as well.
        return stream.ReadBytes(BytesLeft(stream));
    });
}

// ---- Reading ----

static void ReadMetadata(const TFrameFacts& facts, TIOParams& params) {
    // The resolution is settled in steps: first the default, then a reset after the EXIF data is
    // parsed, and last the values of the decoder, if both are positive. Changing the order would
    // let a weaker source win.
    params.UpdateDpi(dpiResetToDefault);
    TMetadataBlocks blocks{facts.Exif, facts.Xmp};
    // For HD Photo, both blocks are extracted from the structure that the decoder delivers as
    // Exif.
    if (params.GetMetaData && params.FileType == ioHDP)
        blocks = MetadataOfFile(facts.Exif);
    if (params.GetMetaData && !blocks.Xmp.isEmpty())
        params.SetXMP_Info(blocks.Xmp);
    if (params.GetMetaData && !blocks.Exif.isEmpty() && ParseExifBlock(blocks.Exif, params, false)) {
        params.SetFileDpi(0, 0);
        params.RAW_Camera = params.EXIF_Model.trimmed();
        // The decoder has already turned this picture. The orientation must end up as 1, or
        // whoever follows it later would turn the picture a second time.
        if (facts.IsUpright) {
            const int orientation = params.EXIF_Orientation();
            params.FollowOrientation(orientation,
                                     SizeTurnedUpright({params.Width, params.Height}, orientation));
            params.SetEXIF_Orientation(1);
        }
    }
    if (facts.DpiX > 0 && facts.DpiY > 0)
        params.SetFileDpi(facts.DpiX, facts.DpiY);
    if (!facts.Profile.isEmpty())
        params.InputICCProfile().LoadFromBuffer(facts.Profile);
}

static void ReadPixels(IFrameDecoder& decoder, const TFrameFacts& facts, TPXBitmap& bitmap,
                       TIOParams& params) {
    const int index = params.ImageIndex();
    // Not every frame has a thumbnail. A null image leads to the full frame below.
    QImage frame = params.GetThumbnail() ? decoder.Thumbnail(index) : QImage();
    if (frame.isNull()) {
        // Checked before Decode, so that an excessive size is refused before memory is needed for
        // the pixels.
        CheckImageSize("System codec", params.Width, params.Height, px32RGB, {0, 0, ExpansionUnlimited});
        const int divisor = params.FileType == ioHDP ? JpegScaleDivisor(params) : 1;
        frame = decoder.Decode(index, divisor);
        // A decoder may ignore the divisor, so it is only recorded when the frame really is
        // smaller. If 4000 pixels are expected with a divisor of 4, a frame of 1000 sets the scale
        // to 4, and one of 4000 leaves it at 1.
        if (frame.width() < params.Width)
            params.JPEG_Scale_Used = divisor;
    }
    CopyFrameToBitmap(frame, facts.IsCMYK, params.NativePixelFormat, bitmap);
    ApplyInputProfile(bitmap, params);
    // The bitmap can be a thumbnail or scaled down. OriginalWidth and OriginalHeight keep the full
    // size.
    params.Width = bitmap.Width();
    params.Height = bitmap.Height();
}

// Returns the pixel format that the frame has as a bitmap.
static TPXPixelFormat ReadFrame(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                                TProgressRec& progress) {
    TFramesInTurn* const others = params.FramesInTurn.get();
    // Given back after success only, as a decoder that has failed may be unable to go on.
    std::shared_ptr<IFrameDecoder> decoder = others ? std::move(others->Decoder) : nullptr;
    // Moving the decoder out has left `others` empty. If anything below throws, it stays empty,
    // and the next frame opens the file anew.
    if (!decoder)
        decoder = OpenDecoder(stream, fileType);
    const int index = params.ImageIndex(), count = decoder->FrameCount();
    params.SetImageCount(count);
    // The count is stored before this check, so the caller learns it even when the index is wrong.
    // The message counts from one: index 5 of 5 frames gives "no frame 6". Adding 1LL keeps the
    // largest int from overflowing.
    if (index < 0 || index >= count)
        throw EImageDataError(
            "System codec",
            QStringLiteral("there is no frame %1, the file has %2").arg(index + 1LL).arg(count));
    const TFrameFacts facts = decoder->Facts(index);
    params.FileType = fileType;
    params.Width = params.OriginalWidth = facts.Size.width();
    params.Height = params.OriginalHeight = facts.Size.height();
    params.JPEG_Scale_Used = 1;
    params.FreeColorMap();
    ReadMetadata(facts, params);
    // The function refers to `progress`, which belongs to this call, while the decoder may outlive
    // it in TFramesInTurn. It must therefore be removed before the decoder is given back.
    decoder->SetGoesOn([&] { return NotifyProgress(progress, 0); });
    // When the user has aborted, the facts and metadata are already in place and just the pixels
    // are left out.
    if (bitmap && NotifyProgress(progress, 0))
        ReadPixels(*decoder, facts, *bitmap, params);
    decoder->SetGoesOn({});
    if (others)
        others->Decoder = std::move(decoder);
    // Derived from the facts, so the caller learns the format even when it passed no bitmap.
    return PixelFormatOfFrame(facts.Format, facts.IsCMYK, params.NativePixelFormat);
}

bool WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress) {
    const bool isRead = RunCodec(progress, [&] {
        // The shared codecs know their data better than its first bytes can tell.
        const TIOFileType found = IsSharedCodec(fileType) ? fileType : TypeBySignature(stream);
        const bool needsSignature = fileType == ioHDP || fileType == ioDDS || fileType == ioHEIF;
        // With 0 or ioOtherWIC, whatever the signature says is accepted.
        if (needsSignature && found != fileType)
            throw EImageDataError("System codec", "the data is of another format");
        // Stays pxNull when a shared codec has run without a bitmap; the samples and bits that it
        // has set itself are then kept.
        TPXPixelFormat format = pxNull;
        if (IsSharedCodec(found))
            ReadShared(stream, found, bitmap, params, progress);
        else
            format = ReadFrame(stream, found, bitmap, params, progress);
        params.FileType = found;
        params.WIC_CodecInfo = WicCodecInfo(found);
        if (bitmap && !bitmap->IsEmpty())
            format = bitmap->PixelFormat();
        if (format != pxNull) {
            params.SamplesPerPixel = PixelFormatChannelCount(format);
            // Bits per pixel become bits per sample: px24RGB has 24 bits in 3 channels, which
            // gives 8.
            params.BitsPerSample = PixelFormatBitCount(format) / params.SamplesPerPixel;
        }
    });
    NotifyProgress(progress, 100);
    return isRead;
}

}
