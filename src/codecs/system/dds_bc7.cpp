// BC7: each block names one of eight modes, which divides its 128 bits among up to three pairs of colours,
// the shape of their regions, and for each pixel a place between the colours of its region.
#include <bit>
#include <utility>

#include <QtEndian>

#include "codecs/system/dds_blocks.h"

namespace pixolan {

namespace {

// All members but the first are numbers of bits.
struct TMode {
    int Regions, Shape, Rotation, IndexChoice, Color, Alpha;
    int LowBitOfEnd, LowBitOfPair; // one more bit below all channels
    int Index, SecondIndex;
};

// The position is the mode's number. Each row must use up exactly 128 bits; the first takes 1 for
// the mode, 4 for the shape, 6 * 3 * 4 = 72 for colours, 6 low bits and 16 * 3 - 3 = 45 for
// indices.
constexpr TMode Modes[] = {{3, 4, 0, 0, 4, 0, 1, 0, 3, 0}, {2, 6, 0, 0, 6, 0, 0, 1, 3, 0},
                           {3, 6, 0, 0, 5, 0, 0, 0, 2, 0}, {2, 6, 0, 0, 7, 0, 1, 0, 2, 0},
                           {1, 0, 2, 1, 5, 6, 0, 0, 2, 3}, {1, 0, 2, 0, 7, 8, 0, 0, 2, 2},
                           {1, 0, 0, 0, 7, 7, 1, 0, 4, 0}, {2, 6, 0, 0, 5, 5, 1, 0, 2, 0}};

// The region of each pixel, beginning with the lowest bits.
constexpr uint16_t ShapesOfTwo[64] = {
    0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80, 0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8,
    0xFF00, 0xFFF0, 0xF000, 0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE, 0x088C, 0x3110,
    0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C, 0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696,
    0xA55A, 0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660, 0x0272, 0x04E4, 0x4E40, 0x2720,
    0xC936, 0x936C, 0x39C6, 0x639C, 0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22};
// Two bits for each pixel, where the table above has one.
constexpr uint32_t ShapesOfThree[64] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254};

// In each region, the index of one pixel lacks its highest bit: that of pixel 0, and of these (a hexadecimal
// digit for each shape).
constexpr char SecondOfTwo[] = "FFFFFFFFFFFFFFFFF282288F28228822FF6828FF28222FF66268FF22FFFFF22F";
constexpr char SecondOfThree[] = "33FF83FF88666533338F336A588685FF8F356A8FF3F5FFFF3F55585A5A8DFC33";
constexpr char ThirdOfThree[] = "F883FF38FFFFFFF8F8F3F8F83F6AFFA8F3FAA89A6F8F3668F3FFFFFFFFFF3FF8";

// Hands out the block's bits from the lowest upwards, so the calls to Take must follow the order
// of the fields.
class TBits {
public:
    explicit TBits(const uint8_t* block)
        : fLow(qFromLittleEndian<uint64_t>(block)), fHigh(qFromLittleEndian<uint64_t>(block + 8)) {}

    int Take(int count) {
        // Fields that a mode lacks have 0 bits. Without this line, the shift below would be by 64,
        // which is undefined.
        if (count == 0)
            return 0;
        const int value = int(fLow & ((1u << count) - 1));
        // The lowest bits of the upper half move in at the top of the lower one.
        fLow = fLow >> count | fHigh << (64 - count);
        fHigh >>= count;
        return value;
    }

private:
    uint64_t fLow, fHigh;
};

using TChannels = std::array<int, 4>; // red, green, blue, alpha

// Returns the ends in pairs: region r owns 2r and 2r + 1. Entries beyond the mode's regions stay
// zero.
std::array<TChannels, 6> ReadEnds(TBits& bits, const TMode& mode) {
    std::array<TChannels, 6> ends{};
    const auto count = size_t(mode.Regions * 2);
    // The block holds one channel of all ends before the next channel.
    for (size_t channel = 0; channel < 4; ++channel)
        for (size_t end = 0; end < count; ++end)
            ends[end][channel] = bits.Take(channel < 3 ? mode.Color : mode.Alpha);
    const int lowBits = mode.LowBitOfEnd + mode.LowBitOfPair;
    int low = 0;
    for (size_t end = 0; end < count; ++end) {
        // If the bit belongs to a pair, it is read at the first end and `low` keeps it for the
        // second.
        if (mode.LowBitOfEnd || end % 2 == 0)
            low = bits.Take(lowBits);
        for (size_t channel = 0; channel < 4; ++channel) {
            const int depth = (channel < 3 ? mode.Color : mode.Alpha) + lowBits;
            // Moves the value to the top of 8 bits, and the next step fills the gap with its
            // highest bits. In the first mode, 1010 with the low bit 1 is 21, then 21 << 3 = 168,
            // and 168 + (168 >> 5) = 173.
            const int value = (ends[end][channel] << lowBits | low) << (8 - depth);
            ends[end][channel] = channel == 3 && mode.Alpha == 0 ? 255 : value | value >> depth;
        }
    }
    return ends;
}

// Returns weights in 64ths. `anchors` has a bit for each pixel.
std::array<int, 16> ReadWeights(TBits& bits, int depth, unsigned anchors) {
    std::array<int, 16> weights;
    // The highest index. With 2 bits the indices 0 to 3 become the weights 0, 21, 43 and 64.
    const int most = (1 << depth) - 1;
    for (size_t i = 0; i < weights.size(); ++i)
        weights[i] = (bits.Take(depth - int(anchors >> i & 1)) * 64 + most / 2) / most;
    return weights;
}

// Pixel 0 is always among them. Shape 0 of two regions has the digit F, which adds pixel 15 and
// gives 0x8001.
unsigned AnchorsOf(int regions, int shape) {
    auto bit = [=](const char* digits) {
        return 1u << (digits[shape] <= '9' ? digits[shape] - '0' : digits[shape] - 'A' + 10);
    };
    return regions == 1   ? 1
           : regions == 2 ? 1 | bit(SecondOfTwo)
                          : 1 | bit(SecondOfThree) | bit(ThirdOfThree);
}

}

std::array<QRgb, 16> DecodeBC7Block(const uint8_t* block) {
    std::array<QRgb, 16> pixels{};
    // The mode is the number of zero bits below the lowest set bit: 0x40 means 6. An empty byte
    // gives 8.
    const int number = std::countr_zero(block[0]);
    if (number == 8) // reserved: transparent black
        return pixels;
    const TMode& mode = Modes[number];
    TBits bits(block);
    // Drops the zeros and the set bit that ends them.
    bits.Take(number + 1);
    const int shape = bits.Take(mode.Shape), rotation = bits.Take(mode.Rotation);
    const bool isSwapped = bits.Take(mode.IndexChoice);
    const std::array<TChannels, 6> ends = ReadEnds(bits, mode);
    std::array<int, 16> ofColor = ReadWeights(bits, mode.Index, AnchorsOf(mode.Regions, shape));
    // Modes with indices of their own for alpha have a single region, so only pixel 0 is short of
    // a bit. The others use one weight for all channels.
    std::array<int, 16> ofAlpha = mode.SecondIndex ? ReadWeights(bits, mode.SecondIndex, 1) : ofColor;
    if (isSwapped)
        std::swap(ofColor, ofAlpha);
    for (size_t i = 0; i < pixels.size(); ++i) {
        // Shape 0 of two is 0xCCCC, so the bits 2 and 3 of every four put the right half into
        // region 1.
        const size_t region = mode.Regions == 3   ? ShapesOfThree[shape] >> 2 * i & 3
                              : mode.Regions == 2 ? ShapesOfTwo[shape] >> i & 1u
                                                  : 0;
        TChannels color;
        for (size_t channel = 0; channel < 4; ++channel) {
            const int weight = channel < 3 ? ofColor[i] : ofAlpha[i];
            // Between 0 and 255, a weight of 21 gives (255 * 21 + 32) >> 6 = 84. Weights of 0 and
            // 64 return the ends exactly.
            color[channel] =
                (ends[region * 2][channel] * (64 - weight) + ends[region * 2 + 1][channel] * weight + 32) >>
                6;
        }
        // 1, 2 or 3 exchanges alpha with red, green or blue, and this must follow the blending, as
        // the weights belong to the stored places.
        if (rotation > 0)
            std::swap(color[size_t(rotation - 1)], color[3]);
        pixels[i] = qRgba(color[0], color[1], color[2], color[3]);
    }
    return pixels;
}

}
