/*
 * Estimates the quality and subsampling of a HEIF picture, coded as HEVC or AV1, without decoding
 * it. FinenessOfHEIF first looks for plain RGB colours, then locates the coded data and reads a
 * short piece of it. Both codings are read bit by bit through TBits, where every field before the
 * wanted step has to be consumed with its exact length. Data that is cut off or laid out in an
 * unsupported way throws an exception, which the caller must handle.
 */
#include "io/editing/heif_fineness.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "codecs/system/heif_table.h"
#include "foundation/pxxDefs.h"
#include "platform/engines/hevc_quality.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Whether the samples are red, green and blue, instead of brightness and colour differences
bool HasPlainColors(const QByteArray& headers) {
    constexpr QByteArrayView colors("colrnclx");
    const qsizetype at = headers.indexOf(colors);
    const QByteArray matrix = headers.mid(at + colors.size() + 4, 2); // after primaries and transfer curve
    // A matrix value of 0 means that the samples are RGB. If the headers end too early, `matrix`
    // is shorter than two bytes and the answer is false.
    return at >= 0 && matrix == QByteArrayView("\0\0", 2);
}

// Reads numbers of any length, the highest bit first.
class TBits {
public:
    explicit TBits(QByteArray data, qsizetype place = 0) : fData(std::move(data)), fBit(place * 8) {}

    // Accepts up to 32 bits. Taking 0 bits returns 0 and moves nothing, which the callers use for
    // optional fields.
    uint32_t Take(int bits) {
        uint32_t number = 0;
        for (; bits > 0; --bits, ++fBit) {
            if (fBit / 8 >= fData.size())
                throw EPXException("The coded picture is cut off");
            number = number << 1 | (uint8_t(fData[fBit / 8]) >> (7 - fBit % 8) & 1);
        }
        return number;
    }
    bool Next() { return Take(1); }

private:
    const QByteArray fData;
    qsizetype fBit;
};

// ---- HEVC (ITU-T H.265, 7.3) ----

// Reads the numbers at the start of a unit of data, after its header.
class THEVCNumbers : public TBits {
public:
    // Removes the 3 that stands between zeros which would otherwise look like the start of another unit.
    explicit THEVCNumbers(QByteArray unit)
        : TBits(unit.replace(QByteArray("\0\0\3", 3), QByteArray(2, 0)), 2) {}

    // The number of zeros before the highest bit is the number of bits after it.
    uint32_t TakeLong() {
        int bits = 0;
        while (!Next())
            ++bits;
        // For the bits 00101 there are two zeros, so the result is 3 + 1 = 4. The limit of 31
        // keeps the shift defined when damaged data has a longer run of zeros.
        return (1u << std::min(bits, 31)) - 1 + Take(bits);
    }
    int TakeSigned() {
        const uint32_t number = TakeLong();
        // The numbers 1, 2, 3, 4 stand for 1, -1, 2, -2.
        return number % 2 ? int(number / 2) + 1 : -int(number / 2);
    }
    void SkipLong(int count) {
        for (; count > 0; --count)
            TakeLong();
    }
};

// `data` begins with the picture's length and header.
TFineness FinenessOfHEVC(const THeifCoding& coding, const QByteArray& data) {
    enum TColors : uint32_t { Grey, QuarterOfColors, HalfOfColors, AllColors };
    THEVCNumbers picture(coding.Picture);
    picture.SkipLong(2);
    picture.Take(1);
    // These two say how many extra bits the picture's own header has; they are needed when that
    // header is read below.
    const int isSeenBits = int(picture.Take(1)), moreBits = int(picture.Take(3));
    picture.Take(2);
    picture.SkipLong(2);
    const int usualStep = 26 + picture.TakeSigned();
    picture.Take(2);
    // A set flag is followed by one more number, ahead of the two that are there in any case.
    picture.SkipLong(picture.Next() ? 3 : 2);
    picture.Take(3);
    const bool mayHaveExactBlocks = picture.Next();

    THEVCNumbers sequence(coding.Sequence);
    // The low three bits count further layers in time. A still picture has none.
    const bool isFilm = sequence.Take(7) % 8 > 0;
    for (int bits : {1, 32, 32, 32}) // profile and level of the decoder
        sequence.Take(bits);
    sequence.SkipLong(1);
    const uint32_t colors = sequence.TakeLong();
    const bool areApart = colors == AllColors && sequence.Next();
    sequence.SkipLong(2);
    sequence.SkipLong(sequence.Next() ? 4 + 3 : 3); // cropped edges, and depths
    sequence.Take(1);
    sequence.SkipLong(3 + 6);
    // The second flag exists only if the first is set. If weights follow, isSmoothed below is read
    // from the wrong place, but then the function returns before using it.
    const bool hasWeights = sequence.Next() && sequence.Next();
    sequence.Take(1);
    const bool isSmoothed = sequence.Next();

    TFineness found{.JpegSubsampling = colors == AllColors      ? ioJPEG_NONE
                                       : colors == HalfOfColors ? ioJPEG_MEDIUM
                                                                : ioJPEG_HIGH};
    // The blocks are exact, but colours may have fewer samples. A lossless file with all of them would take
    // twice the space.
    if (mayHaveExactBlocks) {
        // Returns the top quality without setting IsLossless, so the subsampling is kept as well.
        found.Quality = 100;
        return found;
    }
    constexpr int firstStill = 19, lastStill = 20;
    // The first four bytes are the length; the kind is in the six bits after the top bit of the
    // next one. Data that is too short gets kind 0 and so no quality.
    const int kind = data.size() > 4 ? data[4] >> 1 & 63 : 0;
    if (isFilm || hasWeights || kind < firstStill || kind > lastStill)
        return found;
    THEVCNumbers header(data.mid(4));
    header.Take(2);
    header.SkipLong(1);
    header.Take(moreBits);
    header.SkipLong(1);
    // Skips the visibility flag, the number of the colour plane and the flags for smoothing. The
    // latter are one for brightness and one for colour, which is missing in grey pictures and in
    // separate planes.
    header.Take(isSeenBits + (areApart ? 2 : 0) + (!isSmoothed ? 0 : colors == Grey || areApart ? 1 : 2));
    // Reverses how the encoder derives the step of a single picture from the quality.
    const int step = usualStep + header.TakeSigned();
    // A step of 22 gives 100 - 2 * 25 = 50. The result is converted to the JPEG scale and kept at
    // 1 or more, because KeepSizeOfFile ignores a quality of 0.
    const int quality = std::clamp(100 - 2 * (step + 3), 1, 100);
    found.Quality = std::max(int(std::lround(JpegQualityOf(quality))), 1);
    return found;
}

// ---- AV1 (its bitstream specification, 5.5 and 5.9) ----

// Returns the data of the first unit of one of these kinds, or nothing.
QByteArray UnitOfAV1(QByteArrayView data, std::initializer_list<int> kinds) {
    while (!data.isEmpty()) {
        // In a first byte of 0x0A the kind is 1, there is no extension byte, and a size follows.
        const int header = uint8_t(data[0]), kind = header >> 3 & 15;
        const bool hasExtension = header & 4, hasSize = header & 2;
        qsizetype at = hasExtension ? 2 : 1, size = 0;
        // The size is stored in groups of 7 bits, the lowest first, and the top bit announces
        // another group: 0x85 0x01 is 5 + 128 = 133. At most five groups are read.
        for (int shift = 0; hasSize && at < data.size() && shift < 35; shift += 7) {
            size |= qsizetype(data[at] & 127) << shift;
            if (!(data[at++] & 128))
                break;
        }
        const QByteArrayView unit = data.sliced(std::min(at, data.size()));
        // The caller passes only the beginning of the picture, so a unit may claim more than is
        // there; it is cut to the rest. A unit without a size takes all of the rest.
        size = hasSize ? std::min(size, unit.size()) : unit.size();
        if (std::ranges::find(kinds, kind) != kinds.end())
            return unit.first(size).toByteArray();
        data = unit.sliced(size);
    }
    return {};
}

// Stands beside 0 and 1 for a setting that isn't fixed for the sequence: the header of the frame
// then has a bit for it.
constexpr uint32_t SaidByFrame = 2;

struct TAV1Sequence {
    explicit TAV1Sequence(TBits bits);

    bool IsStill = false; // headers of stills leave out what only films need
    uint32_t Width = 0, Height = 0;
    int FrameNumberBits = 0, OrderBits = 0;
    bool HasLargeBlocks = false;
    uint32_t ForScreens = SaidByFrame, WholeSteps = SaidByFrame;
    bool MayBeNarrower = false;
    TIOJPEGCromaSubsampling Subsampling = ioJPEG_HIGH;
};

// Reads up to the colour description. FinenessOfAV1 depends on these values, since they decide
// which fields the frame's header contains.
TAV1Sequence::TAV1Sequence(TBits bits) {
    const uint32_t profile = bits.Take(3);
    bits.Take(1);
    IsStill = bits.Next();
    if (!IsStill) {
        const bool hasTimes = bits.Next(), hasDelay = bits.Next();
        if (hasTimes || hasDelay || bits.Take(5) > 0)
            throw EPXException("The AV1 data is a film");
        bits.Take(12);
    }
    // The extra bit exists only in the long form of the header and for levels above 7.
    if (const uint32_t level = bits.Take(5); !IsStill && level > 7)
        bits.Take(1);
    const int widthBits = int(bits.Take(4)) + 1, heightBits = int(bits.Take(4)) + 1;
    Width = bits.Take(widthBits) + 1;
    Height = bits.Take(heightBits) + 1;
    if (!IsStill && bits.Next()) {
        const uint32_t difference = bits.Take(4) + 2;
        // The length is stored in two parts: 12 and 0 give a difference of 14 and a frame number
        // of 15 bits.
        FrameNumberBits = int(bits.Take(3) + difference + 1);
    }
    HasLargeBlocks = bits.Next();
    bits.Take(2);
    if (!IsStill) {
        bits.Take(4);
        const bool hasOrder = bits.Next();
        bits.Take(hasOrder ? 2 : 0);
        ForScreens = bits.Next() ? SaidByFrame : bits.Take(1);
        if (ForScreens > 0)
            WholeSteps = bits.Next() ? SaidByFrame : bits.Take(1);
        // The flag was read earlier, but the length comes only after the settings for screens.
        OrderBits = hasOrder ? int(bits.Take(3)) + 1 : 0;
    }
    MayBeNarrower = bits.Next();
    bits.Take(2);
    const bool isDeep = bits.Next(), isDeepest = profile == 2 && isDeep && bits.Next(),
               isGrey = profile != 1 && bits.Next();
    constexpr uint32_t plainSRGB = 1 << 16 | 13 << 8;
    // This combination implies full colour resolution, and the bit for the value range is then
    // missing, as the check below takes into account.
    const bool isPlain = bits.Next() && bits.Take(24) == plainSRGB;
    if (isGrey)
        return;
    if (!isPlain)
        bits.Take(1);
    // Only profile 2 with the deepest samples stores the subsampling, in one or two bits.
    // Otherwise the profile settles it: 0 is ioJPEG_HIGH, 1 is ioJPEG_NONE and 2 is ioJPEG_MEDIUM.
    const bool hasHalf = profile == 2 && (!isDeepest || bits.Next());
    Subsampling = isPlain || profile == 1 || (isDeepest && !hasHalf) ? ioJPEG_NONE
                  : hasHalf && !(isDeepest && bits.Next())           ? ioJPEG_MEDIUM
                                                                     : ioJPEG_HIGH;
}

// Skips the division of the picture into tiles of equal size.
void SkipTiles(TBits& bits, const TAV1Sequence& sequence) {
    const int blockBits = sequence.HasLargeBlocks ? 7 : 6;
    // Returns how often `from` must be doubled to reach `to`: 64 to 128 takes 1, and 0 if it is
    // already large enough.
    const auto doublings = [](uint32_t from, uint32_t to) {
        int count = 0;
        while (from << count < to)
            ++count;
        return count;
    };
    const auto blocks = [&](uint32_t pixels) { return (pixels + (1u << blockBits) - 1) >> blockBits; };
    const uint32_t across = blocks(sequence.Width), down = blocks(sequence.Height);
    constexpr uint32_t widest = 4096, largest = widest * 2304, mostTiles = 64;
    // The lower limit follows from the largest tile. With blocks of 64, a picture of 8192 x 6144
    // has 128 x 96 = 12288 blocks; a tile holds at most 2304, so three doublings are needed.
    const int least =
        std::max(doublings(widest >> blockBits, across), doublings(largest >> 2 * blockBits, across * down));
    if (!bits.Next())
        throw EPXException("The AV1 tiles differ in size");
    const auto take = [&](int count, uint32_t most) {
        const int end = doublings(1, std::min(most, mostTiles));
        // Each 1 doubles the count and a 0 ends it. At the upper limit no 0 is stored, so none may
        // be read.
        while (count < end && bits.Next())
            ++count;
        return count;
    };
    // The columns must come first, because the least number of rows depends on them.
    const int columns = take(doublings(widest >> blockBits, across), across),
              rows = take(std::max(least - columns, 0), down);
    if (columns + rows > 0)
        bits.Take(columns + rows + 2);
}

TFineness FinenessOfAV1(const QByteArray& data) {
    enum { SequenceHeader = 1, FrameHeader = 3, Frame = 6 };
    const TAV1Sequence sequence(TBits(UnitOfAV1(data, {SequenceHeader})));
    TBits frame(UnitOfAV1(data, {FrameHeader, Frame}));
    constexpr uint32_t shownKeyFrame = 1;
    // The four bits together must say that this is a new key frame that is shown. The short form
    // of the header leaves them out.
    if (!sequence.IsStill && frame.Take(4) != shownKeyFrame)
        throw EPXException("The AV1 data doesn't begin with a whole picture");
    const bool hasFixedCodes = frame.Next(),
               isForScreens = sequence.ForScreens == SaidByFrame ? frame.Next() : sequence.ForScreens > 0;
    if (isForScreens && sequence.WholeSteps == SaidByFrame)
        frame.Take(1);
    frame.Take(sequence.FrameNumberBits);
    const bool hasOwnSize = !sequence.IsStill && frame.Next();
    frame.Take(sequence.OrderBits);
    // SkipTiles calculates with the size from the sequence, so a frame of another size would shift
    // all fields after it.
    if (hasOwnSize || (sequence.MayBeNarrower && frame.Next()))
        throw EPXException("The AV1 picture has a size of its own");
    if (frame.Next()) // meant to be shown at another size
        frame.Take(32);
    // This bit is there only if the picture isn't narrowed, which has been ruled out above.
    if (isForScreens)
        frame.Take(1);
    if (!sequence.IsStill && !hasFixedCodes)
        frame.Take(1);
    SkipTiles(frame, sequence);
    const int step = int(frame.Take(8));
    // The encoder has 64 steps, which are 4 apart in the file.
    return {.Quality = std::clamp(100 - step * 100 / 252, 1, 100), .JpegSubsampling = sequence.Subsampling};
}

}

TFineness FinenessOfHEIF(TStream& file, const QByteArray& start) {
    if (HasPlainColors(start))
        return {.IsLossless = true};
    const THeifCoding coding = CodingOfHeif(start);
    file.SetPosition(coding.Place);
    // The step lies near the beginning of the coded data, so at most 256 bytes are read. An empty
    // Picture tells AV1 from HEVC, which needs that header.
    const QByteArray data = file.ReadBytes(std::min(int64_t(256), file.Size() - coding.Place));
    return coding.Picture.isEmpty() ? FinenessOfAV1(data) : FinenessOfHEVC(coding, data);
}

}
