/*
 * Converts the image resources section of a PSD document to parameters and back. Reading walks the
 * blocks up to the section's end and hands the first filled one of each wanted number to a
 * dispatcher, which stores it in the parameters or in the returned facts. Writing builds the
 * blocks as bytes, and an empty result means that the block is left out. EXIF data is handled in
 * view of what was read before it, so the resolution and the thumbnail are written ahead of it.
 * The last block ends in eight zero bytes, which the document writer turns into a length field.
 */
#include "codecs/psd/psd_resources.h"

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/psd/psd_format.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

enum TResourceId : uint16_t {
    ridResolution = 1005,
    ridIPTC = 1028,
    ridIsProtected = 1034, // by copyright
    ridWebAddress = 1035,
    ridThumbnail = 1036,
    ridProfile = 1039,
    ridTransparentIndex = 1047,
    ridVersion = 1057,
    ridEXIF = 1058,
    ridXMP = 1060,
    // Other programs may use 4000 as well, so TakeResource checks GroundMark first. ridRest
    // becomes 4001, which ReadPsdResources doesn't look for.
    ridGround = 4000, // the first number for what a program stores for itself
    ridRest,
};

// Six 32-bit and two 16-bit numbers, as ThumbnailBlock writes them: 6 * 4 + 2 * 2 = 28. The JPEG
// data follows.
constexpr int ThumbnailHeaderSize = 28;
constexpr QByteArrayView GroundMark = "PixolanGround";

}

// The length field holds the size without padding, though the data is filled up to an even size. A
// ground block has 13 + 8 = 21 bytes, so its length is 21, but it takes up 22.
static void WriteResource(TStream& stream, TResourceId id, const QByteArray& data) {
    if (data.isEmpty())
        return;
    stream.WriteBytes("8BIM");
    WriteBigEndian<uint16_t>(stream, id);
    WriteBigEndian<uint16_t>(stream, 0); // no name
    WritePsdLength(stream, 4, data.size());
    stream.WriteBytes(data);
    if (data.size() % 2 == 1)
        stream.WriteValue(uint8_t(0));
}

// ---- Reading ----

// Returns false for a damaged thumbnail, which is no reason to refuse the picture.
static bool ReadThumbnail(const QByteArray& jpeg, TIOParams& params) {
    constexpr int LongestSide = 4096;
    TIOParams jpegParams;
    jpegParams.GetMetaData = false;
    // Runs twice, each time on a new stream from the start. The pass without a bitmap is there for
    // the size, so that an oversized thumbnail is refused before the pass that fills a bitmap.
    // Both use jpegParams, which keeps the thumbnail's size out of the document's parameters.
    auto read = [&](TPXBitmap* bitmap) {
        TMemoryStream stream(jpeg);
        TSilentProgress progress;
        JpegReadStream(stream, bitmap, jpegParams, progress);
        return !progress.HasFailed;
    };
    auto thumbnail = std::make_unique<TPXBitmap>();
    if (!read(nullptr) || std::max(jpegParams.Width, jpegParams.Height) > LongestSide ||
        !read(thumbnail.get()))
        return false;
    params.SetEXIF_Bitmap(std::move(thumbnail));
    return true;
}

// A resolution and a thumbnail from earlier resources take precedence over those in the EXIF data.
// Parsing may replace both in the parameters, so they are saved before it and set again
// afterwards. If their resources come later, TakeResource overwrites the values then.
static void ReadEXIF(const QByteArray& data, TIOParams& params, const TPsdResources& found) {
    const double dpiX = params.ExactDpiX(), dpiY = params.ExactDpiY();
    std::unique_ptr<TPXBitmap> thumbnail;
    if (found.HasThumbnail)
        thumbnail = std::make_unique<TPXBitmap>(*params.EXIF_Bitmap());
    if (ParseExifBlock(data, params, IsExifMarker(data)))
        params.SetFileDpi(found.HasResolution ? dpiX : 0, found.HasResolution ? dpiY : 0);
    // Documents are shown without regard to this orientation. If it stayed, a photograph that is saved from
    // the picture would be turned.
    if (params.EnableAdjustOrientation())
        params.SetEXIF_Orientation(1);
    if (thumbnail)
        params.SetEXIF_Bitmap(std::move(thumbnail));
}

static void TakeResource(int id, const QByteArray& data, TIOParams& params, TPsdResources& found) {
    auto wordAt = [&](int offset) { return qFromBigEndian<uint16_t>(data.constData() + offset); };
    // Without GetMetaData, IPTC, EXIF, XMP and the two rights resources are skipped. The others
    // affect how the picture is shown or read, and are taken regardless.
    switch (id) {
    case ridResolution: // each number has 16 bits before and 16 after the point
        found.HasResolution = data.size() >= 16;
        // For 299.5 dpi the words are 299 and 32768, and 32768 / 65536 gives the half. The
        // vertical number starts at 8, because two words for units follow the horizontal one.
        if (found.HasResolution)
            params.SetFileDpi(wordAt(0) + wordAt(2) / 65536.0, wordAt(8) + wordAt(10) / 65536.0);
        break;
    case ridIPTC:
        if (params.GetMetaData)
            params.IPTC_Info().LoadFromStandardBuffer(data);
        break;
    case ridThumbnail:
        if (data.size() > ThumbnailHeaderSize)
            found.HasThumbnail = ReadThumbnail(data.mid(ThumbnailHeaderSize), params);
        break;
    case ridProfile:
        params.InputICCProfile().LoadFromBuffer(data);
        found.HasProfile = true;
        break;
    case ridTransparentIndex:
        if (data.size() >= 2)
            found.TransparentIndex = wordAt(0);
        break;
    case ridVersion:
        if (data.size() > 4)
            params.PSD_HasMergedImage = data[4] != 0;
        break;
    case ridEXIF:
        if (params.GetMetaData)
            ReadEXIF(data, params, found);
        break;
    case ridXMP:
        if (params.GetMetaData)
            params.SetXMP_Info(data);
        break;
    case ridIsProtected:
    case ridWebAddress:
        // Wrapped in its header again, so that the parameter collects complete resources, each
        // with its number and padding.
        if (TMemoryStream resource; params.GetMetaData) {
            WriteResource(resource, TResourceId(id), data);
            params.TIFF_PhotoshopImageResources += resource.Bytes();
        }
        break;
    case ridGround:
        if (data.startsWith(GroundMark) && data.size() == GroundMark.size() + 8) {
            const char* numbers = data.constData() + GroundMark.size();
            found.Ground = {qFromBigEndian<int32_t>(numbers), qFromBigEndian<int32_t>(numbers + 4)};
        }
        break;
    }
}

TPsdResources ReadPsdResources(TStream& stream, TIOParams& params) {
    // Four bytes for the letters, two for the number, two for an empty name with its padding, and
    // four for the length.
    constexpr int SmallestBlock = 12;
    const int64_t length = ReadPsdLength(stream, 4), end = stream.Position() + length;
    std::vector<int> wanted = {ridResolution,       ridIPTC,        ridThumbnail, ridProfile,
                               ridTransparentIndex, ridVersion,     ridEXIF,      ridXMP,
                               ridGround,           ridIsProtected, ridWebAddress};
    // TakeResource appends to this, so resources from an earlier reading would otherwise remain.
    params.TIFF_PhotoshopImageResources.clear();
    // Other programs mark their resources with other letters, and have numbers of their own.
    const QByteArrayList known = {"8BIM", "PHUT", "AgHg", "DCSR", "MeSa"};
    TPsdResources found;
    while (std::min(end - stream.Position(), BytesLeft(stream)) >= SmallestBlock) {
        const qsizetype owner = known.indexOf(stream.ReadBytes(4));
        if (owner < 0)
            break;
        const int id = ReadBigEndian<uint16_t>(stream);
        // The name is padded to an even size with its length byte.
        stream.ReadBytes(stream.ReadValue<uint8_t>() | 1);
        const int64_t size = ReadPsdLength(stream, 4), next = stream.Position() + size + size % 2;
        if (size > BytesLeft(stream))
            break;
        // Erasing the number makes a second resource with the same number count for nothing. An
        // empty one is passed over before that, and leaves the number wanted.
        if (size > 0 && owner == 0 && std::erase(wanted, id) > 0)
            TakeResource(id, stream.ReadBytes(size), params, found);
        stream.SetPosition(std::min(next, stream.Size()));
    }
    // However the loop ended, the next section is read from the right place.
    stream.SetPosition(std::min(end, stream.Size()));
    return found;
}

// ---- Writing ----

// Empty when no resolution was set, and when it is too high for the block, as with microscopes. The EXIF data
// contains it then.
static QByteArray ResolutionBlock(const TIOParams& params) {
    // At this limit the number is 32767 * 65536 = 2147418112, which still fits into 31 bits.
    constexpr double Most = 32767;
    if (!HasDpiToWrite(params) || std::max(params.ExactDpiX(), params.ExactDpiY()) > Most)
        return {};
    TMemoryStream block;
    for (const double dpi : {params.ExactDpiX(), params.ExactDpiY()}) {
        // 72 dpi becomes 4718592. With its two words each number takes 8 bytes, which makes up the
        // 16 that TakeResource asks for.
        WriteBigEndian<uint32_t>(block, uint32_t(dpi * 65536));
        for (int word : {1, 1}) // to be displayed in inches
            WriteBigEndian<uint16_t>(block, uint16_t(word));
    }
    return block.Bytes();
}

// Declares the last entry of the palette transparent, unless the picture uses it.
static QByteArray TransparentIndexBlock(const TPXBitmap& merged) {
    constexpr uint8_t Index = 255;
    if (merged.PixelFormat() != px8p)
        return {};
    for (int y = 0; y < merged.Height(); ++y)
        if (std::count(merged.Scanline(y), merged.Scanline(y) + merged.Width(), Index) > 0)
            return {};
    // The high byte comes first, so this is read as the 16-bit number 255.
    return QByteArray(1, '\0') + char(Index);
}

static QByteArray ThumbnailBlock(const TPXBitmap* thumbnail) {
    if (!thumbnail || thumbnail->IsEmpty())
        return {};
    const QByteArray jpeg = ThumbnailAsJpeg(*thumbnail);
    const int64_t width = thumbnail->Width(), height = thumbnail->Height();
    TMemoryStream block;
    for (int64_t number : {int64_t(1), width, height, width * 3, width * height * 3, int64_t(jpeg.size())})
        WriteBigEndian<uint32_t>(block, uint32_t(number));
    WriteBigEndian<uint16_t>(block, 24); // bits per pixel
    WriteBigEndian<uint16_t>(block, 1);  // planes
    return block.Bytes() + jpeg;
}

static QByteArray VersionBlock(const TIOParams& params) {
    TMemoryStream block;
    WriteBigEndian<uint32_t>(block, 1);
    // The flag must be final by now. TPsdWriter sets it when there are no layers, and later
    // chooses by it between the merged picture and a white one.
    block.WriteValue(uint8_t(params.PSD_HasMergedImage));
    const QString writer = "Pixolan " + TPXVersion().VersionStr();
    for (const QString& name : {writer, QString(writer + " 2025")}) {
        WriteBigEndian<uint32_t>(block, uint32_t(name.size()));
        for (QChar character : name)
            WriteBigEndian<uint16_t>(block, character.unicode());
    }
    WriteBigEndian<uint32_t>(block, 1);
    return block.Bytes();
}

static QByteArray GroundBlock(TPoint ground) {
    if (ground == TPoint{0, 0})
        return {};
    TMemoryStream block;
    block.WriteBytes(GroundMark.toByteArray());
    for (const int number : {ground.X, ground.Y})
        WriteBigEndian<int32_t>(block, number);
    return block.Bytes();
}

void WritePsdResources(TStream& stream, TIOParams& params, const TPXBitmap& merged, TPoint ground) {
    TPsdLengthField length(stream, 4);
    const char* colors = ProfileColorsOf(merged.PixelFormat());
    const QByteArray resolution = ResolutionBlock(params);
    const TMetadataBlocks metadata =
        resolution.isEmpty() ? MetadataWithDpi(params, colors) : MetadataToWrite(params, colors);
    WriteResource(stream, ridResolution, resolution);
    WriteResource(stream, ridTransparentIndex, TransparentIndexBlock(merged));
    if (params.IPTC_Info().Count() > 0)
        WriteResource(stream, ridIPTC, params.IPTC_Info().SaveToStandardBuffer(false));
    // These bytes go out without WriteResource, so they must already be complete resources.
    stream.WriteBytes(RightsToWrite(params));
    WriteResource(stream, ridProfile, metadata.Profile);
    WriteResource(stream, ridThumbnail, ThumbnailBlock(params.EXIF_Bitmap()));
    WriteResource(stream, ridVersion, VersionBlock(params));
    WriteResource(stream, ridXMP, metadata.Xmp);
    WriteResource(stream, ridGround, GroundBlock(ground));
    WriteResource(stream, ridEXIF, metadata.Exif);
    // This has to stay the last resource. TPsdWriter::Write steps back 8 bytes from the section's
    // end and puts the length of the rest of the document over the zeros, so a padding byte or
    // another block after them would shift that field.
    WriteResource(stream, ridRest, PsdOwnMark.toByteArray() + QByteArray(8, '\0'));
    length.Fill();
}

}
