/*
 * Writes and reads the start of a layers stream, and reads the layer records behind it.
 * ReadLayersStreamHeader has to run first, as it stops at the first record and its result tells
 * ReadLayerRecords how many layers follow and in which version. The version also decides which
 * parts the header has and how the thumbnail is coded. Resolution and other metadata travel inside
 * the thumbnail, so a header read without one has none. Damage raises an exception, except inside
 * a thumbnail of known length, which costs no more than the thumbnail.
 */
#include "viewer/layers/layers_file.h"

#include <algorithm>
#include <cmath>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/stored_text.h"
#include "foundation/tasks/progress.h"
#include "io/doors/jpeg_metadata.h"
#include "layers/records/layer_record.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr QByteArrayView Magic = "PIXOLANLAYERS";
constexpr QLatin1String ScaleKey("scale");

// The first versions that have these parts.
constexpr int RecordsSince = 6400;
constexpr int DescriptionSince = 7000;
constexpr int ThumbnailLengthSince = 7003;
constexpr int Layer0FlagSince = 8002;
constexpr int JPEGThumbnailSince = 9030;

[[noreturn]] void Corrupt() {
    throw EPXException(FormatPXError(pxerStreamCorrupt));
}

// Writer and reader both ask here, so they agree on the coding: version 9029 has a PNG, version
// 9030 a JPEG.
TIOFileType ThumbnailType(int version) {
    return version >= JPEGThumbnailSince ? ioJPEG : ioPNG;
}

// The unit is copied too, as a picture may have no resolution, or only the shape of its pixels.
void CopyResolution(const TIOParams& source, TIOParams& target) {
    target.SetFileDpi(source.ExactDpiX(), source.ExactDpiY());
    target.EXIF_ResolutionUnit = source.EXIF_ResolutionUnit;
}

// The resolution is copied last, so the source's values win over anything the steps before have
// set in `target`.
void CopyMetadata(TIOParams& source, TIOParams& target) {
    constexpr char NoColors[] = "";
    TakeMetadata(MetadataToWrite(source, NoColors), target);
    target.IPTC_Info().Assign(source.IPTC_Info());
    CopyResolution(source, target);
}

// Returns false when a JPEG marker has no room for the metadata.
bool WriteWithMetadata(TStream& stream, TPXBitmap& thumbnail, TIOParams& params, TIOParams& metadata) try {
    // The `try` covers the whole function: metadata that can't be stored gives false, while other
    // exceptions go on to the caller. The stream may then hold half a file, which is why
    // WriteThumbnail passes one in memory.
    CopyMetadata(metadata, params);
    params.IPTC_Info().SetUserChanged(true);
    UpdateJpegMarkers(params);
    TSilentProgress progress;
    JpegWriteStream(stream, thumbnail, params, progress);
    return !progress.HasFailed;
} catch (const EImageDataError&) {
    return false;
}

bool WriteThumbnail(TStream& stream, const TLayersHeader& header, const TPXBitmap& picture) {
    const int side = PXGlobalSettings().ThumbnailSize();
    // A picture of 4 x 1000 pixels gets no thumbnail, and thus its metadata isn't written either.
    if (side < 1 || picture.Width() < 5 || picture.Height() < 5)
        return false;
    TPXBitmap thumbnail;
    picture.AssignTo(thumbnail, side, side, PXGlobalSettings().DefaultResampleFilter());
    BringToProfile(thumbnail, nullptr); // to sRGB, as a profile may be larger than the thumbnail
    const TIOFileType type = ThumbnailType(header.Version);
    if (type == ioJPEG)
        thumbnail.RemoveAlphaChannel(true);
    TIOParams params;
    params.EXIF_ResolutionUnit = ruNone;
    if (header.Metadata)
        CopyResolution(*header.Metadata, params);
    if (type == ioJPEG && header.Metadata) {
        // The metadata goes into a copy, so that `params` still has nothing but the resolution if
        // this attempt fails and the plain thumbnail below is written instead.
        TIOParams described;
        described.Assign(params);
        TMemoryStream file;
        if (WriteWithMetadata(file, thumbnail, described, *header.Metadata)) {
            stream.WriteBytes(file.Bytes());
            return true;
        }
    }
    return thumbnail.Write(stream, type, &params);
}

// A damaged thumbnail does no harm: the metadata stays unknown.
void ReadFacts(TStream& thumbnail, TLayersHeader& header) {
    TSilentProgress progress;
    auto params = std::make_shared<TIOParams>();
    (ThumbnailType(header.Version) == ioJPEG ? JpegReadStream : PngReadStream)(thumbnail, nullptr, *params,
                                                                               progress);
    if (!progress.HasFailed)
        header.Metadata = std::move(params);
}

void ReadThumbnail(TStream& stream, TLayersHeader& header, TPXBitmap* thumbnail) {
    // These versions store no length, so the picture must be decoded even if nobody wants it: that
    // is the way to find its end. A failure therefore has to raise, as the place of the first
    // record is unknown.
    if (header.Version < ThumbnailLengthSince) {
        TPXBitmap unwanted;
        if (!(thumbnail ? *thumbnail : unwanted).Read(stream, ioPNG))
            Corrupt();
        return;
    }
    // A thumbnail of 1000 bytes is stored as 1004. The subtraction is done in 64 bits, as the
    // smallest 32-bit value would overflow.
    const int64_t length = int64_t(stream.ReadValue<int32_t>()) - 4; // the length includes itself
    if (length < 0 || length > BytesLeft(stream))
        Corrupt();
    // Taking all bytes out at once puts the stream at the first record, whatever the decoders make
    // of them.
    TMemoryStream file(stream.ReadBytes(length));
    ReadFacts(file, header);
    // ReadFacts has moved the position, and the picture is decoded from the same bytes.
    file.SetPosition(0);
    if (thumbnail && !thumbnail->Read(file, ThumbnailType(header.Version)))
        thumbnail->FreeImage();
}

}

void TLayersHeader::CopyTo(TIOParams& params) const {
    params.QZN_Compression = Compression;
    params.QZN_Description = Description;
    params.SetLayersFileInfo(Version, LayerCount);
    params.SetImageCount(1);
    if (Metadata) {
        // Clears what `params` has of these kinds, so that nothing of another picture is mixed in.
        // Without Metadata the old information stays.
        params.ResetInfo({pxrEXIF, pxrIPTC, pxrJPEGMarkers, pxrXMP});
        CopyMetadata(*Metadata, params);
    }
    if (Version < DescriptionSince)
        return;
    params.Width = params.OriginalWidth = PictureSize.Width;
    params.Height = params.OriginalHeight = PictureSize.Height;
}

// Splits at single spaces: "scale 96 96" gives 96 and 96, but a doubled space makes a fourth,
// empty word and so no scale. Words that aren't numbers become 0, which `isScale` refuses along
// with negative, infinite and undefined values.
std::optional<TDPoint> ScaleInDescription(const QString& description) {
    const QStringList words = description.split(' ');
    if (words.size() != 3 || words[0] != ScaleKey)
        return {};
    const TDPoint perInch(words[1].toDouble(), words[2].toDouble());
    const auto isScale = [](double value) { return std::isnormal(value) && value > 0; };
    return isScale(perInch.X) && isScale(perInch.Y) ? std::optional(perInch) : std::nullopt;
}

// 17 significant digits are enough to get the same double back when ScaleInDescription reads the
// text.
QString DescribeScale(TDPoint perInch) {
    constexpr int ExactDigits = 17;
    return QStringLiteral("%1 %2 %3")
        .arg(ScaleKey)
        .arg(perInch.X, 0, 'g', ExactDigits)
        .arg(perInch.Y, 0, 'g', ExactDigits);
}

// Writes all parts without looking at the version, so that must be 8002 or later. With 7500, the
// reader would take the byte of Layer0Included for the thumbnail's flag.
void WriteLayersStreamHeader(TStream& stream, const TLayersHeader& header, const TPXBitmap* picture) {
    stream.WriteBytes(Magic.toByteArray());
    for (const int32_t value : {header.Version, header.Compression, header.LayerCount,
                                header.PictureSize.Width, header.PictureSize.Height})
        stream.WriteValue(value);
    StreamWriteString(stream, header.Description);
    stream.WriteValue<uint8_t>(header.Layer0Included);
    // The thumbnail is made in memory first, because its flag and length stand before its bytes.
    TMemoryStream file;
    const bool hasThumbnail = picture && WriteThumbnail(file, header, *picture);
    stream.WriteValue<uint8_t>(hasThumbnail);
    if (!hasThumbnail)
        return;
    stream.WriteValue(int32_t(file.Size() + 4));
    stream.WriteBytes(file.Bytes());
}

// Reads 25 bytes, 13 for the magic word and 12 for three numbers. When it returns nothing, the
// stream isn't put back and `thumbnail` keeps its picture. LayerCount is not checked before
// ReadLayerRecords.
std::optional<TLayersHeader> ReadLayersStreamHeader(TStream& stream, TPXBitmap* thumbnail) {
    TMemoryStream block(stream.ReadBytes(Magic.size() + 12));
    if (block.ReadBytes(Magic.size()) != Magic || BytesLeft(block) < 12)
        return {};
    TLayersHeader header;
    header.Version = block.ReadValue<int32_t>();
    header.Compression = block.ReadValue<int32_t>();
    header.LayerCount = block.ReadValue<int32_t>();
    if (header.Version <= 0)
        return {};
    if (thumbnail)
        thumbnail->FreeImage();
    if (header.Version >= DescriptionSince) {
        header.PictureSize = stream.ReadValue<TSize>();
        header.Description = StreamReadString(stream);
        if (header.Version >= Layer0FlagSince)
            header.Layer0Included = stream.ReadValue<uint8_t>() != 0;
        if (stream.ReadValue<uint8_t>() != 0)
            ReadThumbnail(stream, header, thumbnail);
    }
    return header;
}

static bool IsPicture(const std::unique_ptr<TPXLayer>& layer) {
    return layer->Kind() == pxlkImage && !layer->IsMask();
}

// Gives all pictures one profile, as a merged picture has only one: that of the lowest picture, or sRGB when
// colours are managed.
static void MatchColors(const std::vector<std::unique_ptr<TPXLayer>>& layers) {
    auto layer = std::ranges::find_if(layers, IsPicture);
    if (layer == layers.end())
        return;
    const bool isManaged = PXGlobalSettings().EnableCMS();
    const TPXICC* const profile =
        isManaged ? nullptr : ProfileForDocument((*layer)->Bitmap()->ColorProfileOpt());
    // Without colour management the lowest picture gives the profile, so the loop starts one above
    // it. With it, the lowest is converted to sRGB like the others.
    for (layer += !isManaged; layer != layers.end(); ++layer)
        if (IsPicture(*layer))
            BringToProfile(*(*layer)->Bitmap(), profile);
}

std::vector<std::unique_ptr<TPXLayer>> ReadLayerRecords(TStream& stream, const TLayersHeader& header,
                                                        TPXLayerHost* owner,
                                                        const std::function<void(int)>& onProgress) {
    // A record takes at least one byte, so a larger count must be damage. This refuses it before
    // the loop starts.
    if (header.LayerCount < 0 || header.LayerCount > BytesLeft(stream))
        Corrupt();
    std::vector<std::unique_ptr<TPXLayer>> layers;
    for (int i = 0; i < header.LayerCount; ++i) {
        // Reported before each layer is read: four layers give 20, 40, 60 and 80. 100 is never
        // reached here.
        if (onProgress)
            onProgress(int((i + 1) * int64_t(100) / (header.LayerCount + int64_t(1))));
        const int64_t start = stream.Position();
        if (header.Version >= RecordsSince) {
            // The kind is needed before the layer exists, so the record's header is read ahead and
            // LoadFromStream then reads the record from its start.
            layers.push_back(CreateLayer(TPXLayerKind(ReadLayerHeader(stream, true).Kind), owner));
            layers.back()->LoadFromStream(stream);
        } else {
            auto layer = std::make_unique<TPXImageLayer>(owner);
            layer->LoadFromStreamLegacy(stream, header.Version, header.Compression);
            layers.push_back(std::move(layer));
        }
        // Each record must move the stream forward.
        if (stream.Position() <= start)
            Corrupt();
    }
    if (!IsMemoryVersion(header.Version))
        MatchColors(layers);
    return layers;
}

}
