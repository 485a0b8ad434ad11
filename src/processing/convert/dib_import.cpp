/*
 * Turns packed device-independent bitmaps and video frames into px1g or px24RGB bitmaps. ParseDIB
 * takes the header apart into a TDib, and IsReadable then compares the claimed size with the bytes
 * that are there. Only after both does CopyDIBToBitmap allocate the bitmap and pass the pixels to
 * a frame decoder, to DecodeRuns or, row by row, to ConvertRow. GammaCorrectDIB goes through the
 * same two checks, but changes the block itself. A TDib only refers to the caller's pixels, so it
 * must not outlive them.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <vector>

#include "bitmap/pixels/dib_bitmap.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/video/media.h"
#include "processing/convert/dib.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// These share the header field with the four-character codes of video frames, which FrameFormats
// lists.
enum TCompression : uint32_t {
    Uncompressed = 0,
    RunLength8 = 1,
    RunLength4 = 2,
    BitFields = 3,
    AlphaBitFields = 6
};

using TFrameDecoder = bool (*)(TFrameData, TPXBaseBitmap&, TFrameRows);

// Whether `length` bytes hold a frame of groups, with `Pixels` pixels in `Bytes` bytes each.
template <int Pixels, int Bytes>
bool HoldsGroups(int64_t length, int64_t width, int64_t height) {
    // Rounds up to whole groups. Dividing the length by the height avoids a product that could
    // overflow with claimed sizes.
    return (width + Pixels - 1) / Pixels * Bytes <= length / height;
}

// Whether `length` bytes hold a plane of lightness and two of colour, `Shrink` times smaller on both sides.
template <int Shrink>
bool HoldsPlanes(int64_t length, int64_t width, int64_t height) {
    // Calculates the same sizes as DecodePlanes. With both sides up to INT32_MAX, the sum below
    // stays under 2^63.
    const int64_t chromaSize = (width / Shrink) * (height / Shrink);
    return chromaSize > 0 && width * height + 2 * chromaSize <= length;
}

struct TFrameFormat {
    uint32_t Code;
    TFrameDecoder Decode;
    bool (*HoldsFrame)(int64_t length, int64_t width, int64_t height);
    // If false, a positive height puts the first row of the data at the top, and a negative one
    // puts it at the bottom. If true, it is the other way round.
    bool TopDownWhenNegative = false;
};

// The numbers of pixels and bytes must agree with the groups of the decoder, as they decide
// whether a frame is accepted before the bitmap is allocated.
constexpr TFrameFormat FrameFormats[] = {
    {FourCC("I420"), DecodeI420ToBitmap, HoldsPlanes<2>},
    {FourCC("IYUV"), DecodeI420ToBitmap, HoldsPlanes<2>},
    {FourCC("YV12"), DecodeYV12ToBitmap, HoldsPlanes<2>},
    {FourCC("YVU9"), DecodeYVU9ToBitmap, HoldsPlanes<4>},
    {FourCC("IYU1"), DecodeIYU1ToBitmap, HoldsGroups<4, 6>},
    {FourCC("IYU2"), DecodeIYU2ToBitmap, HoldsGroups<1, 3>},
    {FourCC("Y211"), DecodeY211ToBitmap, HoldsGroups<4, 4>},
    {FourCC("Y41P"), DecodeY41PToBitmap, HoldsGroups<8, 12>, true},
    {FourCC("CLJR"), DecodeCLJRToBitmap, HoldsGroups<4, 4>},
    {FourCC("YUY2"), DecodeYUY2ToBitmap, HoldsGroups<2, 4>},
    {FourCC("YUNV"), DecodeYUY2ToBitmap, HoldsGroups<2, 4>},
    {FourCC("UYVY"), DecodeUYVYToBitmap, HoldsGroups<2, 4>},
    {FourCC("UYNV"), DecodeUYVYToBitmap, HoldsGroups<2, 4>},
    {FourCC("YVYU"), DecodeYVYUToBitmap, HoldsGroups<2, 4>},
    {FourCC("cyuv"), DecodeUYVYToBitmap, HoldsGroups<2, 4>, true},
};

uint32_t Value32(std::span<const uint8_t> bytes, size_t offset) {
    uint32_t value;
    std::memcpy(&value, bytes.data() + offset, 4);
    return value;
}

// The contents of a checked block. `Pixels` lies inside the given memory.
struct TDib {
    int Width = 0;
    // ParseDIB lets no height below 1 through, so the checks can divide by it.
    int Height = 0;
    bool TopDown = false;
    int BitCount = 0;
    uint32_t Compression = 0;
    std::array<uint32_t, 3> Masks{}; // red, green, blue
    // Has 2^BitCount entries for up to 8 bits, so that each index is valid. Stays empty for video
    // frames and higher bit counts.
    std::vector<TRGB> Colors;
    std::span<const uint8_t> Pixels;
    TDpi PixelsPerMetre;

    int64_t RowLength() const { return CalcRowLength(Width, BitCount); }
    // This divides, as the product of a claimed row length and height may overflow.
    bool RowsFitInto(size_t length) const { return RowLength() <= int64_t(length) / Height; }
    const TFrameFormat* FrameFormat() const {
        for (const TFrameFormat& format : FrameFormats)
            if (format.Code == Compression)
                return &format;
        return nullptr;
    }
};

// Reads the header, the masks and the colours, and finds where the pixels begin. Whether there are
// enough of them is left to IsReadable.
std::optional<TDib> ParseDIB(std::span<const uint8_t> block, std::span<const uint8_t> pixels) {
    if (block.size() < 40)
        return {};
    uint32_t headerSize = Value32(block, 0);
    if ((headerSize != 40 && headerSize != 52 && headerSize != 56 && headerSize != 108 &&
         headerSize != 124) ||
        headerSize > block.size())
        return {};
    TDib dib;
    // In 64 bits, -2^31 has an absolute value, which the check below can then refuse.
    auto height = int64_t(int32_t(Value32(block, 8)));
    dib.Width = int32_t(Value32(block, 4));
    dib.TopDown = height < 0;
    height = std::abs(height);
    if (dib.Width < 1 || height < 1 || height > INT32_MAX)
        return {};
    dib.Height = int(height);
    dib.BitCount = block[14] | block[15] << 8;
    dib.Compression = Value32(block, 16);
    dib.PixelsPerMetre = {int32_t(Value32(block, 24)), int32_t(Value32(block, 28))};
    uint32_t usedColors = Value32(block, 32);

    size_t position = headerSize;
    bool masks = dib.Compression == BitFields || dib.Compression == AlphaBitFields;
    if (masks) {
        // After a 40-byte header come 12 or 16 bytes of masks, so what follows them begins at byte
        // 52 or 56. In either case, the red mask is at byte 40.
        size_t at = 40; // larger headers include the masks
        if (headerSize == 40)
            position += dib.Compression == AlphaBitFields ? 16 : 12;
        if (block.size() < std::max<size_t>(position, 52))
            return {};
        for (size_t i = 0; i < 3; ++i)
            dib.Masks[i] = Value32(block, at + i * 4);
    } else if (dib.BitCount == 16) {
        dib.Masks = {0x7C00, 0x03E0, 0x001F};
    } else {
        dib.Masks = {0xFF0000, 0x00FF00, 0x0000FF};
    }

    if (dib.BitCount <= 8) {
        uint32_t possible = 1u << dib.BitCount;
        // 0 and impossible numbers stand for a full table: 300 colours with 8 bits become 256.
        size_t colors = usedColors == 0 || usedColors > possible ? possible : usedColors;
        if (!dib.FrameFormat()) {
            if ((block.size() - position) / 4 < colors)
                return {};
            for (size_t i = 0; i < colors; ++i, position += 4)
                dib.Colors.push_back({block[position], block[position + 1], block[position + 2]});
            // Fills up a short table, so that a pixel with a higher index doesn't read past its
            // end.
            dib.Colors.resize(possible);
        }
    } else if (!dib.FrameFormat() && usedColors > 0 && usedColors <= (block.size() - position) / 4) {
        // This table only recommends colours. Some programs write the number without a table.
        size_t behind = position + usedColors * size_t(4);
        // The table is skipped only if the rows still fit behind it. Otherwise the pixels are
        // taken to begin where the table would have been.
        if (pixels.empty() && dib.RowsFitInto(block.size() - behind))
            position = behind;
    }
    dib.Pixels = pixels.empty() ? block.subspan(position) : pixels;
    return dib;
}

// Must be true before pixels are converted, as ConvertRow checks no lengths.
bool IsReadable(const TDib& dib) {
    if (const TFrameFormat* frame = dib.FrameFormat())
        return frame->HoldsFrame(int64_t(dib.Pixels.size()), dib.Width, dib.Height);
    bool plain = dib.Compression == Uncompressed;
    bool masks = dib.Compression == BitFields || dib.Compression == AlphaBitFields;
    switch (dib.BitCount) {
    case 1:
    case 24:
        if (!plain)
            return false;
        break;
    case 4:
    // Run-length data has no fixed size, so only the proportion is checked: 1000 bytes allow up to
    // 16,320,000 pixels. A negative height is refused, as DecodeRuns starts at the bottom.
    case 8:
        // Two bytes describe at most 255 pixels, four can skip 255 columns and rows.
        if (dib.Compression == (dib.BitCount == 4 ? RunLength4 : RunLength8))
            return !dib.TopDown && int64_t(dib.Width) * dib.Height <= int64_t(dib.Pixels.size()) * 255 * 64;
        if (!plain)
            return false;
        break;
    case 16:
    case 32:
        if (!plain && !masks)
            return false;
        break;
    default:
        return false;
    }
    return dib.RowsFitInto(dib.Pixels.size());
}

uint8_t MaskedByte(uint32_t pixel, uint32_t mask) {
    if (mask == 0)
        return 0;
    int width = MaskBitWidth(mask);
    // Brings the field down to bit 0, and the next step fits it to the top of a byte. With the
    // mask 0x03E0, a full field of 5 bits is 31 and becomes 31 << 3 = 248. Fields wider than 8
    // bits lose their lowest bits.
    uint32_t value = (pixel & mask) >> (LowestSetBitPos(mask) - 1);
    return uint8_t(width >= 8 ? value >> (width - 8) : value << (8 - width));
}

void ConvertRow(const TDib& dib, const uint8_t* in, uint8_t* out) {
    switch (dib.BitCount) {
    case 1: {
        // The px1g bitmap gets no colours from the table, only dark for clear and light for set
        // bits. A table of white and black has the sums 765 and 0, so its bits are inverted.
        bool inverted = dib.Colors[0].r + dib.Colors[0].g + dib.Colors[0].b >
                        dib.Colors[1].r + dib.Colors[1].g + dib.Colors[1].b;
        for (int i = 0; i < (dib.Width + 7) / 8; ++i)
            out[i] = uint8_t(inverted ? ~in[i] : in[i]);
        return;
    }
    case 24:
        std::memcpy(out, in, size_t(dib.Width) * 3);
        return;
    }
    auto* pixels = reinterpret_cast<TRGB*>(out);
    for (int x = 0; x < dib.Width; ++x) {
        if (dib.BitCount == 4) {
            // The upper half of a byte is the left pixel.
            pixels[x] = dib.Colors[size_t(x & 1 ? in[x >> 1] & 15 : in[x >> 1] >> 4)];
        } else if (dib.BitCount == 8) {
            pixels[x] = dib.Colors[in[x]];
        } else {
            // Cleared first, because a 16-bit pixel fills only two of the four bytes.
            uint32_t value = 0;
            std::memcpy(&value, in + int64_t(x) * dib.BitCount / 8, size_t(dib.BitCount) / 8);
            // The masks begin with red, but TRGB with blue.
            pixels[x] = {MaskedByte(value, dib.Masks[2]), MaskedByte(value, dib.Masks[1]),
                         MaskedByte(value, dib.Masks[0])};
        }
    }
}

// Run-length pictures begin at the bottom. Pixels that are skipped keep the first colour.
void DecodeRuns(const TDib& dib, TPXBaseBitmap& bitmap) {
    for (int y = 0; y < dib.Height; ++y)
        std::fill_n(WriteRow<TRGB>(bitmap, y), dib.Width, dib.Colors[0]);
    std::span<const uint8_t> in = dib.Pixels;
    bool nibbles = dib.BitCount == 4;
    int64_t x = 0, y = dib.Height - 1;
    // Pixels outside the picture are dropped, but still move x, so that later moves count from the
    // right place.
    auto put = [&](int index) {
        if (x < dib.Width && y >= 0)
            WriteRow<TRGB>(bitmap, int(y))[x] = dib.Colors[size_t(index)];
        ++x;
    };
    size_t at = 0;
    while (at + 1 < in.size() && y >= 0) {
        int count = in[at], value = in[at + 1];
        at += 2;
        if (count > 0) {
            // A 4-bit run alternates between two colours: 5 pixels of 0x12 are 1, 2, 1, 2, 1.
            for (int i = 0; i < count; ++i)
                put(!nibbles ? value : i & 1 ? value & 15 : value >> 4);
        } else if (value == 0) { // end of the row
            x = 0;
            --y;
        } else if (value == 1) { // end of the picture
            return;
        } else if (value == 2) { // move right and up
            if (at + 1 >= in.size())
                return;
            // Row 0 is the top, so moving up lowers y.
            x += in[at];
            y -= in[at + 1];
            at += 2;
        } else { // single pixels, padded to words
            // In 4-bit data, 5 pixels take 3 bytes, and `at` then advances by 4. If the bytes run
            // out, the picture keeps what has been drawn so far.
            size_t bytes = size_t(nibbles ? (value + 1) / 2 : value);
            if (bytes > in.size() - at)
                return;
            for (int i = 0; i < value; ++i)
                put(!nibbles ? in[at + size_t(i)]
                    : i & 1  ? in[at + size_t(i) / 2] & 15
                             : in[at + size_t(i) / 2] >> 4);
            at += (bytes + 1) & ~size_t(1);
        }
    }
}

}

int CopyDIBToBitmap(std::span<const uint8_t> block, TPXBaseBitmap& bitmap, std::span<const uint8_t> pixels) {
    std::optional<TDib> dib = ParseDIB(block, pixels);
    if (!dib || !IsReadable(*dib))
        return 0;
    const TFrameFormat* frame = dib->FrameFormat();
    // Frames become px24RGB whatever bit count their header names, as the decoders write TRGB
    // rows.
    if (!bitmap.Allocate(dib->Width, dib->Height, dib->BitCount == 1 && !frame ? px1g : px24RGB))
        return 0;
    if (auto* image = dynamic_cast<TPXBitmap*>(&bitmap); image && image->ParamsEnabled()) {
        // Rounding restores what the export cut off: 3779 per metre are 95.99 per inch, which
        // becomes 96.
        auto perInch = [](int perMetre) { return RoundToEven(perMetre / 100.0 * 2.54); };
        if (dib->PixelsPerMetre.X > 0)
            image->Params().SetDpiX(perInch(dib->PixelsPerMetre.X));
        if (dib->PixelsPerMetre.Y > 0)
            image->Params().SetDpiY(perInch(dib->PixelsPerMetre.Y));
    }
    if (frame) {
        // With the flag unset, a positive height compares false with false, which gives TopDown.
        bool topDown = frame->TopDownWhenNegative == dib->TopDown;
        return frame->Decode(dib->Pixels, bitmap, topDown ? TFrameRows::TopDown : TFrameRows::BottomUp)
                   ? dib->BitCount
                   : 0;
    }
    if (dib->Compression == RunLength8 || dib->Compression == RunLength4) {
        DecodeRuns(*dib, bitmap);
        return dib->BitCount;
    }
    for (int y = 0; y < dib->Height; ++y) {
        // With a positive height of 100, the first row of the data goes to row 99.
        int row = dib->TopDown ? y : dib->Height - 1 - y;
        ConvertRow(*dib, dib->Pixels.data() + y * dib->RowLength(), bitmap.GetScanline(row));
    }
    return dib->BitCount;
}

int CopyPackedDIBToDibBitmap(std::span<const uint8_t> dib, TPXDibbitmap& bitmap,
                             std::span<const uint8_t> pixels) {
    return CopyDIBToBitmap(dib, bitmap, pixels);
}

void GammaCorrectDIB(std::span<uint8_t> block, double gamma) {
    std::optional<TDib> dib = ParseDIB(block, {});
    if (!dib || gamma <= 0 || dib->BitCount != 24 || dib->Compression != Uncompressed || !IsReadable(*dib))
        return;
    // A table saves a power per byte. A gamma of 2 turns 64 into 255 * sqrt(64 / 255) = 127.75, so
    // 128.
    std::array<uint8_t, 256> table;
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = uint8_t(std::clamp(RoundToEven(255 * std::pow(double(i) / 255, 1 / gamma)), 0, 255));
    // TDib has only a constant view of the pixels, so their offset is applied to the writable
    // block.
    uint8_t* row = block.data() + (dib->Pixels.data() - block.data());
    // Covers the three bytes of each pixel, but not the padding at the end of a row.
    for (int y = 0; y < dib->Height; ++y, row += dib->RowLength())
        for (int64_t i = 0; i < int64_t(dib->Width) * 3; ++i)
            row[i] = table[row[i]];
}

}
