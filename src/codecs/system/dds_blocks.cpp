/*
 * Expands one compressed texture block into 16 pixels. DecodeDDSBlock chooses the decoders:
 * DecodeColors for pairs of colours, DecodeChannel for single channels, and two independent halves
 * of 8 bytes for the 16-byte blocks other than BC7. The helpers share no state. A block carries no
 * length, so the caller must provide DDSBlockSize(compression) bytes.
 */
#include "codecs/system/dds_blocks.h"

#include <QtEndian>

namespace pixolan {

using TBlockPixels = std::array<QRgb, 16>;
using TBlockChannel = std::array<uint8_t, 16>;

static QRgb From565(uint16_t color) {
    // The top bits are repeated below so that the full range is reached: red 31 becomes 248 | 7 =
    // 255.
    const int red = color >> 11, green = color >> 5 & 63, blue = color & 31;
    return qRgb(red << 3 | red >> 2, green << 2 | green >> 4, blue << 3 | blue >> 2);
}

static QRgb Mix(QRgb a, int partsA, QRgb b, int partsB) {
    auto mix = [=](int (*channel)(QRgb)) {
        return (channel(a) * partsA + channel(b) * partsB) / (partsA + partsB);
    };
    return qRgb(mix(qRed), mix(qGreen), mix(qBlue));
}

// A block has two colours and two bits per pixel. In BC1, the order of the colours tells whether one of the
// four values is transparent.
static TBlockPixels DecodeColors(const uint8_t* block, bool mayBeTransparent) {
    const auto first = qFromLittleEndian<uint16_t>(block), second = qFromLittleEndian<uint16_t>(block + 2);
    const QRgb a = From565(first), b = From565(second);
    const bool hasFour = first > second || !mayBeTransparent;
    // Without four colours, the third is the midpoint and index 3 gives 0, which is transparent
    // black.
    const QRgb colors[] = {a, b, hasFour ? Mix(a, 2, b, 1) : Mix(a, 1, b, 1), hasFour ? Mix(a, 1, b, 2) : 0};
    const auto indexes = qFromLittleEndian<uint32_t>(block + 4);
    TBlockPixels pixels;
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = colors[indexes >> 2 * i & 3];
    return pixels;
}

// A block has two values and three bits per pixel. The bits select one of the two values or one between them:
// there are six of these, or four and both extremes.
static TBlockChannel DecodeChannel(const uint8_t* block, bool isSigned) {
    // Flipping the top bit maps signed values to 0..255 in the same order (-128 to 0, 0 to 128),
    // so the comparison of a and b works for both kinds.
    const int a = block[0] ^ (isSigned ? 0x80 : 0), b = block[1] ^ (isSigned ? 0x80 : 0);
    int values[8] = {a, b, 0, 0, 0, 0, 0, 255};
    const int steps = a > b ? 7 : 5;
    // 70 and 0 give 60, 50 and so on down to 10, which also replaces the 255. If a <= b, the loop
    // ends at entry 5, and entries 6 and 7 keep the extremes.
    for (int step = 1; step < steps; ++step)
        values[step + 1] = (a * (steps - step) + b * step) / steps;
    const uint64_t indexes = qFromLittleEndian<uint64_t>(block) >> 16;
    TBlockChannel channel;
    for (size_t i = 0; i < channel.size(); ++i)
        channel[i] = uint8_t(values[indexes >> 3 * i & 7]);
    return channel;
}

static TBlockChannel DecodePlainAlpha(const uint8_t* block) {
    TBlockChannel alpha;
    // Even pixels use the low half of a byte. The factor 17 stretches 0..15 to 0..255.
    for (size_t i = 0; i < alpha.size(); ++i)
        alpha[i] = uint8_t((block[i / 2] >> i % 2 * 4 & 15) * 17);
    return alpha;
}

TBlockPixels DecodeDDSBlock(TDDSCompression compression, const uint8_t* block) {
    if (compression == dcBC7)
        return DecodeBC7Block(block);
    if (compression == dcBC1)
        return DecodeColors(block, true);
    const bool isSigned = compression == dcBC4Signed || compression == dcBC5Signed;
    const TBlockChannel first =
        compression == dcBC2 ? DecodePlainAlpha(block) : DecodeChannel(block, isSigned);
    TBlockPixels pixels;
    if (compression == dcBC2 || compression == dcBC3) {
        // Alpha has its own half here, so the order of the colours means nothing and there are
        // always four.
        pixels = DecodeColors(block + 8, false);
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = (pixels[i] & RGB_MASK) | QRgb(first[i]) << 24;
    } else if (DDSBlockSize(compression) == 8) {
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = qRgb(first[i], first[i], first[i]);
    } else {
        const TBlockChannel second = DecodeChannel(block + 8, isSigned);
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = qRgb(first[i], second[i], isSigned ? 128 : 0);
    }
    return pixels;
}

}
