/*
 * Decodes DirectDraw surfaces into QImages and encodes a QImage as an uncompressed one. The
 * decoder's constructor reads the header, turns either kind of format description into a
 * TDDSPixels, and counts the frames that the file has room for. After that, Frame finds the size
 * and place of a frame by arithmetic alone, and Decode unpacks it from the bytes kept in `fFile`,
 * either by masks or in blocks of 4 by 4 pixels.
 */
#include "codecs/system/dds.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "codecs/guard.h"
#include "codecs/system/dds_blocks.h"

namespace pixolan {

namespace {

using TFourCC = std::array<char, 4>;
using TMasks = std::array<uint32_t, 4>; // red, green, blue, alpha

enum : uint32_t {
    // Flags of the header
    HasCapsSizeAndFormat = 0x1007,
    HasPitch = 0x8,
    // Flags of the pixel format
    HasAlphaPixels = 0x1,
    IsAlphaOnly = 0x2,
    HasFourCC = 0x4,
    IsRGB = 0x40,
    IsLuminance = 0x20000,
    // Flags of the capabilities
    IsTexture = 0x1000,
    // Six bits, one for each face that the file holds.
    CubeFaces = 0xFC00,
    IsVolume = 0x200000,
    // Flags of the extension
    IsCube = 0x4,
    // A value rather than a bit: it is compared with the lowest three bits of AlphaMode.
    PremultipliedAlpha = 2,
};

// Read and written as raw memory, so the members must keep the file's order and widths, and the
// machine must be little-endian.
struct TDDSHeader {
    TFourCC Magic;
    uint32_t Size, Flags, Height, Width, Pitch, Depth, MipMapCount;
    std::array<uint32_t, 11> Reserved;
    uint32_t FormatSize, FormatFlags;
    TFourCC FourCC;
    uint32_t BitCount;
    TMasks Masks;
    uint32_t Caps, Caps2;
    std::array<uint32_t, 3> Unused;
};
static_assert(sizeof(TDDSHeader) == 128);

// Follows the header when its code is "DX10".
struct TDDSExtension {
    uint32_t Format, Dimension, Flags, ArraySize, AlphaMode;
};

// BitCount and Masks count only without compression; for compressed pixels the masks stay zero,
// which Format relies on.
struct TDDSPixels {
    TDDSCompression Compression = dcNone;
    uint32_t BitCount = 0;
    TMasks Masks = {};
    bool IsPremultiplied = false;
};

// Masks apply to a pixel read as a little-endian number, so blue in the lowest byte is the first
// byte in the file.
constexpr TMasks BGRA = {0xFF0000, 0xFF00, 0xFF, 0xFF000000}, BGRX = {0xFF0000, 0xFF00, 0xFF, 0};

[[noreturn]] void Refuse(const QString& reason) {
    throw EImageDataError("DDS", reason);
}

// Looks the format up in a table of ranges that don't overlap. Equal masks for red, green and blue
// make a grey pixel, and a mask of zero makes the channel 0, or opaque in the case of alpha.
// Format 28, for instance, falls into 27 to 29: 32 bits with red in the lowest byte.
TDDSPixels PixelsOf(const TDDSExtension& extension) {
    static constexpr struct {
        uint32_t First, Last;
        TDDSPixels Pixels;
    } Formats[] = {
        {23, 24, {dcNone, 32, {0x3FF, 0xFFC00, 0x3FF00000, 0xC0000000}}},
        {27, 29, {dcNone, 32, {0xFF, 0xFF00, 0xFF0000, 0xFF000000}}},
        {35, 35, {dcNone, 32, {0xFFFF, 0xFFFF0000, 0, 0}}},
        {48, 49, {dcNone, 16, {0xFF, 0xFF00, 0, 0}}},
        {56, 56, {dcNone, 16, {0xFFFF, 0xFFFF, 0xFFFF, 0}}},
        {60, 61, {dcNone, 8, {0xFF, 0xFF, 0xFF, 0}}},
        {65, 65, {dcNone, 8, {0, 0, 0, 0xFF}}},
        {70, 72, {dcBC1}},
        {73, 75, {dcBC2}},
        {76, 78, {dcBC3}},
        {79, 80, {dcBC4}},
        {81, 81, {dcBC4Signed}},
        {82, 83, {dcBC5}},
        {84, 84, {dcBC5Signed}},
        {85, 85, {dcNone, 16, {0xF800, 0x7E0, 0x1F, 0}}},
        {86, 86, {dcNone, 16, {0x7C00, 0x3E0, 0x1F, 0x8000}}},
        {87, 87, {dcNone, 32, BGRA}},
        {88, 88, {dcNone, 32, BGRX}},
        {90, 91, {dcNone, 32, BGRA}},
        {92, 93, {dcNone, 32, BGRX}},
        {97, 99, {dcBC7}},
        {115, 115, {dcNone, 16, {0xF00, 0xF0, 0xF, 0xF000}}},
    };
    for (auto [first, last, pixels] : Formats)
        if (extension.Format >= first && extension.Format <= last) {
            // `pixels` is a copy, so the table itself stays constant.
            pixels.IsPremultiplied = (extension.AlphaMode & 7) == PremultipliedAlpha;
            return pixels;
        }
    Refuse(QStringLiteral("pixels of the format %1 are not read").arg(extension.Format));
}

TDDSPixels PixelsOf(const TDDSHeader& header) {
    if (header.FormatFlags & HasFourCC) {
        static constexpr std::pair<const char*, TDDSCompression> Codes[] = {
            {"DXT1", dcBC1}, {"DXT2", dcBC2}, {"DXT3", dcBC2},      {"DXT4", dcBC3},
            {"DXT5", dcBC3}, {"ATI1", dcBC4}, {"BC4U", dcBC4},      {"BC4S", dcBC4Signed},
            {"ATI2", dcBC5}, {"BC5U", dcBC5}, {"BC5S", dcBC5Signed}};
        // The code has no closing zero, so its length must be given.
        const QByteArray code(header.FourCC.data(), 4);
        for (const auto& [known, compression] : Codes)
            if (code == known)
                return {.Compression = compression, .IsPremultiplied = code == "DXT2" || code == "DXT4"};
        // The encoding keeps the message readable if the code consists of arbitrary bytes.
        Refuse("pixels with the code " + code.toPercentEncoding() + " are not read");
    }
    // DecodePlain gathers whole bytes into 32 bits, so only 8, 16, 24 and 32 bits per pixel can
    // pass. The shifts by BitCount - 1 below need this range too.
    if (!(header.FormatFlags & (IsRGB | IsLuminance | IsAlphaOnly)) || header.BitCount % 8 != 0 ||
        header.BitCount == 0 || header.BitCount > 32)
        Refuse("the pixel format isn't known");
    TMasks masks = header.Masks;
    // Without the flags the mask may hold anything. Zero stands for opaque pixels.
    if (!(header.FormatFlags & (HasAlphaPixels | IsAlphaOnly)))
        masks[3] = 0;
    // Some programs write the masks of 32-bit pixels even for grey ones.
    if (header.FormatFlags & IsLuminance) {
        // A result above 1 means that the mask reaches beyond the pixel. With 16 bits, 0xFF000000
        // >> 15 is far above 1 and is replaced, while 0xFF00 >> 15 is 1 and stays.
        if (masks[3] >> (header.BitCount - 1) > 1)
            masks[3] = 0xFF00;
        // The same test for grey: with 8 bits, 0xFF0000 becomes 0xFF, and 0xFF is kept. All three
        // colours then read the same bits.
        masks[2] = masks[1] = masks[0] = masks[0] >> (header.BitCount - 1) > 1 ? 0xFF : masks[0];
    }
    return {dcNone, header.BitCount, masks};
}

class TDDSDecoder final : public IFrameDecoder {
public:
    explicit TDDSDecoder(const QByteArray& file);

    int FrameCount() override { return fFrameCount; }
    TFrameFacts Facts(int index) override { return {.Size = Frame(index).Size, .Format = Format()}; }
    QImage Decode(int index, int) override;

private:
    // A place in the file, counted from its first byte.
    struct TFrame {
        QSize Size;
        int64_t Offset;
    };
    // All frames of one size in a layer, one after the other
    struct TLevel {
        QSize Size;
        int64_t Frames;
    };

    QImage::Format Format() const;
    int64_t BytesOf(QSize size) const;
    void CountFrames(const TDDSHeader& header, int64_t layers);
    TFrame Frame(int index) const;
    void DecodeBlocks(const uint8_t* data, QImage& image) const;
    void DecodePlain(const uint8_t* data, QImage& image) const;

    // Kept for as long as the decoder lives, since frames are decoded on demand.
    const QByteArray fFile;
    TDDSPixels fPixels;
    std::vector<TLevel> fLevels; // of each layer; all layers are alike
    // The sums over `fLevels`.
    struct {
        int64_t Frames = 0;
        int64_t Bytes = 0;
    } fLayer;
    int64_t fStart = 0; // of the first layer
    int fFrameCount = 0;
};

TDDSDecoder::TDDSDecoder(const QByteArray& file) : fFile(file) {
    TMemoryStream stream(file);
    TDDSHeader header;
    ReadExactly(stream, &header, sizeof header, "DDS");
    CheckImageSize("DDS", header.Width, header.Height, px1g, file.size());
    // A cube without the extension has a layer for each face it declares; anything else has one.
    int64_t layers = std::max(std::popcount(header.Caps2 & CubeFaces), 1);
    if ((header.FormatFlags & HasFourCC) && header.FourCC == TFourCC{'D', 'X', '1', '0'}) {
        TDDSExtension extension;
        ReadExactly(stream, &extension, sizeof extension, "DDS");
        fPixels = PixelsOf(extension);
        // The extension replaces the count from the header. An array size of 0 is taken as 1, and
        // two cubes make 12 layers.
        layers = int64_t(std::max(extension.ArraySize, 1u)) * (extension.Flags & IsCube ? 6 : 1);
    } else {
        fPixels = PixelsOf(header);
    }
    // CountFrames needs both the start and `fPixels`, so it can't be called earlier.
    fStart = stream.Position();
    CountFrames(header, layers);
    if (fFrameCount == 0)
        Refuse("the file is cut off");
}

// Counts only the frames that the file really holds.
void TDDSDecoder::CountFrames(const TDDSHeader& header, int64_t layers) {
    constexpr int64_t MostFrames = 32768; // more than any graphics card takes
    // With no more than 32 levels, the shifts below stay under 32 bits, as the language demands. A
    // count of 0 means just the full size.
    const uint32_t levels = std::clamp(header.MipMapCount, 1u, 32u),
                   depth = header.Caps2 & IsVolume ? header.Depth : 1;
    for (uint32_t level = 0; level < levels; ++level) {
        const QSize size(int(std::max(header.Width >> level, 1u)), int(std::max(header.Height >> level, 1u)));
        // The depth is halved along with the sides: a volume of 8 by 8 by 4 with three levels has
        // 4, 2 and 1 slices, so 7 frames.
        fLevels.push_back({size, std::clamp<int64_t>(depth >> level, 1, MostFrames)});
        fLayer.Frames += fLevels.back().Frames;
        fLayer.Bytes += fLevels.back().Frames * BytesOf(size);
    }
    int64_t left = fFile.size() - fStart;
    // First the layers that fit as a whole; the loop below then adds the frames of a layer that is
    // cut off.
    const int64_t whole = std::min(layers, left / fLayer.Bytes);
    int64_t count = whole * fLayer.Frames;
    left -= whole * fLayer.Bytes;
    for (const TLevel& level : fLevels) {
        // Take one layer with levels of 4, 2 and 1 pixels in BC1, at 8 bytes each. If 20 bytes are
        // left, two frames fit and the third, with 4 bytes remaining, ends the loop.
        const int64_t frames = whole < layers ? std::min(level.Frames, left / BytesOf(level.Size)) : 0;
        count += frames;
        left -= frames * BytesOf(level.Size);
        if (frames < level.Frames)
            break;
    }
    fFrameCount = int(std::min(count, MostFrames));
}

// The index must be below `fFrameCount`.
TDDSDecoder::TFrame TDDSDecoder::Frame(int index) const {
    int64_t offset = fStart + index / fLayer.Frames * fLayer.Bytes, before = index % fLayer.Frames;
    const TLevel* level = fLevels.data();
    // Skips whole levels within the layer. With 4, 2 and 1 slices, index 5 leaves 1 after the
    // first level and so means the second slice of the second level. The remainder is below the
    // layer's frames, so the loop ends inside `fLevels`.
    for (; before >= level->Frames; ++level) {
        before -= level->Frames;
        offset += level->Frames * BytesOf(level->Size);
    }
    return {level->Size, offset + before * BytesOf(level->Size)};
}

// Plain rows are taken as packed, without padding. Blocks at the edges are stored in full, so 5 by
// 3 pixels take two blocks.
int64_t TDDSDecoder::BytesOf(QSize size) const {
    if (fPixels.Compression == dcNone)
        return int64_t(size.width()) * size.height() * (fPixels.BitCount / 8);
    return int64_t((size.width() + 3) / 4) * ((size.height() + 3) / 4) * DDSBlockSize(fPixels.Compression);
}

QImage::Format TDDSDecoder::Format() const {
    // Channels of more than 8 bits need 16 in the image. Compressed pixels have no masks, so they
    // always get 32 bits per pixel, which DecodeBlocks takes for granted.
    const bool isDeep =
        std::ranges::any_of(fPixels.Masks, [](uint32_t mask) { return std::popcount(mask) > 8; });
    // The comparison depends on the order of the TDDSCompression values: those after dcBC3, apart
    // from dcBC7, carry no alpha.
    if (fPixels.Compression == dcNone ? fPixels.Masks[3] == 0
                                      : fPixels.Compression > dcBC3 && fPixels.Compression != dcBC7)
        return isDeep ? QImage::Format_RGBX64 : QImage::Format_RGB32;
    if (fPixels.IsPremultiplied)
        return isDeep ? QImage::Format_RGBA64_Premultiplied : QImage::Format_ARGB32_Premultiplied;
    return isDeep ? QImage::Format_RGBA64 : QImage::Format_ARGB32;
}

QImage TDDSDecoder::Decode(int index, int) {
    const TFrame frame = Frame(index);
    const auto* data = reinterpret_cast<const uint8_t*>(fFile.constData()) + frame.Offset;
    // If the memory can't be had, the image is null with a height of 0, so the loops do nothing
    // and the null image is returned.
    QImage image(frame.Size, Format());
    fPixels.Compression == dcNone ? DecodePlain(data, image) : DecodeBlocks(data, image);
    return image;
}

void TDDSDecoder::DecodeBlocks(const uint8_t* data, QImage& image) const {
    const int width = image.width(), height = image.height();
    for (int top = 0; top < height; top += 4) {
        // Rows below the image stay null, and copying a block stops at the first of them. At a
        // height of 6, the second line of blocks fills two rows.
        QRgb* rows[4] = {};
        for (int y = top; y < std::min(top + 4, height); ++y)
            rows[y - top] = reinterpret_cast<QRgb*>(image.scanLine(y));
        // The data advances by a full block even where the image ends within it.
        for (int left = 0; left < width; left += 4, data += DDSBlockSize(fPixels.Compression)) {
            const std::array<QRgb, 16> block = DecodeDDSBlock(fPixels.Compression, data);
            for (size_t y = 0; y < 4 && rows[y]; ++y)
                std::copy_n(&block[y * 4], std::min(width - left, 4), rows[y] + left);
        }
    }
}

void TDDSDecoder::DecodePlain(const uint8_t* data, QImage& image) const {
    struct TChannel {
        uint32_t Mask;
        int Shift;
        uint64_t Factor; // to 0..most, in 32.32 fixed point
        uint16_t Of(uint32_t pixel) const {
            // Adding half a unit rounds to the nearest value: 16 of 31 becomes 132 of 255. It also
            // makes up for the truncated factor, so 31 still gives 255.
            return uint16_t((((pixel & Mask) >> Shift) * Factor + (1u << 31)) >> 32);
        }
    } channels[4];
    const bool isDeep = image.depth() == 64;
    const uint16_t most = isDeep ? 0xFFFF : 0xFF;
    for (size_t i = 0; i < 4; ++i) {
        const uint32_t mask = fPixels.Masks[i];
        // An empty mask gets a factor of 0, as there is nothing to divide by.
        const int shift = mask ? std::countr_zero(mask) : 0;
        channels[i] = {mask, shift, mask ? (uint64_t(most) << 32) / (mask >> shift) : 0};
    }
    const size_t bytes = fPixels.BitCount / 8;
    for (int y = 0; y < image.height(); ++y) {
        uint8_t* const row = image.scanLine(y);
        for (int x = 0, width = image.width(); x < width; ++x) {
            uint32_t pixel = 0;
            // The lowest byte comes first, whatever the machine's byte order.
            for (size_t i = 0; i < bytes; ++i)
                pixel |= uint32_t(*data++) << 8 * i;
            // Without a mask, alpha is at its highest value rather than 0.
            const uint16_t red = channels[0].Of(pixel), green = channels[1].Of(pixel),
                           blue = channels[2].Of(pixel),
                           alpha = channels[3].Mask ? channels[3].Of(pixel) : most;
            if (isDeep)
                reinterpret_cast<QRgba64*>(row)[x] = qRgba64(red, green, blue, alpha);
            else
                reinterpret_cast<QRgb*>(row)[x] = qRgba(red, green, blue, alpha);
        }
    }
}

}

std::unique_ptr<IFrameDecoder> OpenDDS(const QByteArray& file) {
    return std::make_unique<TDDSDecoder>(file);
}

QByteArray EncodeDDS(const QImage& source) {
    const bool hasAlpha = source.hasAlphaChannel();
    // Both formats put blue first in memory on a little-endian machine, as the masks below
    // declare.
    const QImage pixels = source.convertToFormat(hasAlpha ? QImage::Format_ARGB32 : QImage::Format_BGR888);
    TDDSHeader header{};
    header.Magic = {'D', 'D', 'S', ' '};
    // The size leaves out the four bytes of the signature: 128 - 4 = 124.
    header.Size = sizeof header - sizeof header.Magic;
    header.Flags = HasCapsSizeAndFormat | HasPitch;
    header.Width = uint32_t(pixels.width());
    header.Height = uint32_t(pixels.height());
    header.BitCount = hasAlpha ? 32 : 24;
    header.Pitch = header.Width * header.BitCount / 8;
    // The bytes from FormatSize to the end of Masks.
    header.FormatSize = 32;
    header.FormatFlags = hasAlpha ? IsRGB | HasAlphaPixels : IsRGB;
    header.Masks = hasAlpha ? BGRA : BGRX;
    header.Caps = IsTexture;
    QByteArray file(reinterpret_cast<const char*>(&header), sizeof header);
    file.reserve(file.size() + qsizetype(header.Pitch) * pixels.height());
    // QImage pads its rows to multiples of four bytes, so only the pitch is copied: 15 of 16 bytes
    // for five pixels of 24 bits.
    for (int y = 0; y < pixels.height(); ++y)
        file.append(reinterpret_cast<const char*>(pixels.constScanLine(y)), header.Pitch);
    return file;
}

}
