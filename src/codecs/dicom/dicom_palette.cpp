/*
 * Replaces samples by what a table holds for them, which may be a colour or a measured value. The
 * table is first expanded to one entry for each value that a pixel of the bitmap can take, so the
 * loop over the pixels only indexes and needs no range checks. Tables arrive either as plain
 * entries or as segments that have to be unrolled; EntriesOf hides the difference. Results are
 * built in a new bitmap whose pixels the given one then takes over. The conversion from YCbCr
 * needs no table and works in place.
 */
#include "codecs/dicom/dicom_palette.h"

#include <cmath>

#include <QtEndian>

#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom_image.h"
#include "codecs/guard.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

namespace {

using TEntries = std::vector<uint16_t>;

TEntries Numbers(const QByteArray& data, bool areBytes) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(data.constData());
    if (areBytes)
        return TEntries(bytes, bytes + data.size());
    // An odd last byte is dropped, as the division rounds down.
    TEntries words(data.size() / 2);
    for (size_t i = 0; i < words.size(); ++i)
        words[i] = qFromLittleEndian<uint16_t>(bytes + 2 * i);
    return words;
}

// Expands the segments of a palette. A segment consists of a kind, a count, and either that many entries, the
// last entry of a straight line, or the position of that many segments that are to be repeated.
class TSegmentedPalette {
public:
    // A count of 0 stands for 65536, which a 16-bit field can't hold.
    explicit TSegmentedPalette(const TDicomTable& color)
        : fHasBytes(color.Depth <= 8), fProgram(Numbers(color.Segments, fHasBytes)),
          fCount(color.EntriesCount ? color.EntriesCount : 65536) {
        // The outermost level has no count of segments; it ends with the program or with a full
        // table.
        Expand(0, INT64_MAX);
    }
    const TEntries& Entries() const { return fEntries; }

private:
    enum { Discrete, Linear, Indirect };

    // Numbers beyond the end read as 0, so a segment that is cut off needs no special case.
    uint32_t At(size_t place) const { return place < fProgram.size() ? fProgram[place] : 0; }

    // `place` is passed by value, so after a repeated part the caller goes on behind its own
    // reference. A segment needs at least three numbers, hence the test of place + 2.
    void Expand(size_t place, int64_t segments) {
        const TNestingLevel level(fDepth, MaxDicomNesting, "DICOM");
        for (; segments > 0 && place + 2 < fProgram.size() && fEntries.size() < fCount; --segments) {
            // Segments that add nothing and refer to each other could go on for ever.
            if (++fExpanded > 4 * 65536)
                throw EImageDataError("DICOM", "the segments of the palette don't end");
            const uint32_t kind = At(place), count = At(place + 1);
            place += 2;
            if (kind == Discrete) {
                for (uint32_t i = 0; i < count && place < fProgram.size(); ++i)
                    fEntries.push_back(fProgram[place++]);
            } else if (kind == Linear && !fEntries.empty()) {
                // The line starts at the entry before the segment, which isn't stored again. After
                // an entry of 10, a count of 4 and a last entry of 30 add 15, 20, 25 and 30.
                const double first = fEntries.back(), last = At(place++);
                for (uint32_t i = 1; i <= count; ++i)
                    fEntries.push_back(uint16_t(std::nearbyint(first + (last - first) * i / count)));
            } else if (kind == Indirect) {
                const int parts = fHasBytes ? 4 : 2;
                // The position has 32 bits, lowest part first, and counts bytes. The words 0x0010
                // and 0x0001 give 0x00010010, which is halved to the index 0x8008.
                uint32_t byteOffset = 0;
                for (int i = 0; i < parts; ++i)
                    byteOffset |= At(place++) << (i * 32 / parts);
                Expand(fHasBytes ? byteOffset : byteOffset / 2, count);
            } else {
                // An unknown kind, or a line without an entry to start from, ends this level and
                // keeps what there is. Nothing has to be cut, as the loop has just found fewer
                // than fCount entries.
                return;
            }
        }
        // The size is only tested between segments, so the last one may have gone beyond fCount.
        fEntries.resize(std::min(fEntries.size(), fCount));
    }

    // Must stay before fProgram, whose initialiser reads it.
    bool fHasBytes;
    TEntries fProgram;
    size_t fCount;
    TEntries fEntries;
    int fDepth = 0;
    // Counts the segments of all levels together.
    int fExpanded = 0;
};

// With a depth of 8 and 256 entries, 256 bytes of data are read as bytes, but 512 as words.
TEntries EntriesOf(const TDicomTable& color) {
    // Entries of 8 bits should be stored in bytes, but many files use a word for each, and some use its upper
    // half.
    const bool areBytes = color.Depth <= 8 && color.Entries.size() < 2 * color.EntriesCount;
    TEntries entries =
        color.Segments.isEmpty() ? Numbers(color.Entries, areBytes) : TSegmentedPalette(color).Entries();
    if (entries.empty())
        throw EImageDataError("DICOM", "the palette is missing");
    return entries;
}

// Returns the entry of every possible sample. Samples outside the table get its first or its last entry.
TEntries EntriesOfSamples(const TDicomImage& image, const TDicomTable& table, int sampleBits) {
    const TEntries entries = EntriesOf(table);
    const int bits = std::clamp(image.BitsStored, 1, sampleBits);
    TEntries ofSamples(1 << sampleBits);
    for (int sample = 0; sample < int(ofSamples.size()); ++sample) {
        // Bits above the stored ones are ignored, and the highest stored bit is the sign. With 12
        // signed bits, 0xFFF becomes 4095 - 4096 = -1; if FirstMapped is -1000, that is entry 999.
        int value = sample & ((1 << bits) - 1);
        if (image.IsSigned && value >> (bits - 1))
            value -= 1 << bits;
        ofSamples[sample] = entries[std::clamp(value - table.FirstMapped, 0, int(entries.size()) - 1)];
    }
    return ofSamples;
}

std::vector<TRGB48> ColorsOfSamples(const TDicomImage& image, int sampleBits) {
    std::vector<TRGB48> colors(1 << sampleBits);
    constexpr uint16_t TRGB48::*channels[] = {&TRGB48::r, &TRGB48::g, &TRGB48::b};
    for (int channel = 0; channel < 3; ++channel) {
        const TDicomTable& table = image.Palette[channel];
        const TEntries entries = EntriesOfSamples(image, table, sampleBits);
        // Entries up to 255 are widened to the full range: 128 * 257 = 32896 and 255 * 257 =
        // 65535. A larger entry shows that the upper half of the words is in use already. Each
        // channel decides this for itself.
        const bool areBytes = table.Depth <= 8 && *std::max_element(entries.begin(), entries.end()) <= 255;
        for (size_t sample = 0; sample < colors.size(); ++sample)
            colors[sample].*channels[channel] = entries[sample] * (areBytes ? 257 : 1);
    }
    return colors;
}

// `colors` must have an entry for each value of the pixel type, and `target` the size of
// `indexes`.
template <typename TColor>
void LookUp(const TPXBitmap& indexes, const std::vector<TColor>& colors, TPXBitmap& target) {
    const auto colorOf = [&](int sample) { return colors[sample]; };
    for (int y = 0, width = indexes.Width(); y < indexes.Height(); ++y)
        if (indexes.PixelFormat() == px8g)
            std::transform(indexes.Row<uint8_t>(y), indexes.Row<uint8_t>(y) + width, target.Row<TColor>(y),
                           colorOf);
        else
            std::transform(indexes.Row<uint16_t>(y), indexes.Row<uint16_t>(y) + width, target.Row<TColor>(y),
                           colorOf);
}

}

void ApplyDicomPalette(const TDicomImage& image, TPXBitmap& bitmap, TPXPixelFormat format) {
    const std::vector<TRGB48> colors = ColorsOfSamples(image, bitmap.BitCount());
    TPXBitmap colored;
    if (!colored.Allocate(bitmap.Width(), bitmap.Height(), format))
        throw std::bad_alloc();
    if (format == px48RGB) {
        LookUp(bitmap, colors, colored);
    } else {
        // Narrowing the table instead of the pixels divides once for each possible sample. It
        // undoes the widening exactly: 32896 / 257 = 128.
        std::vector<TRGB> narrow;
        for (const TRGB48& color : colors)
            narrow.push_back(
                {.b = uint8_t(color.b / 257), .g = uint8_t(color.g / 257), .r = uint8_t(color.r / 257)});
        LookUp(bitmap, narrow, colored);
    }
    bitmap.TakePixels(colored);
}

void ApplyDicomMeasuredValues(TDicomImage& image, TPXBitmap& bitmap) {
    TPXBitmap measured;
    if (!measured.Allocate(bitmap.Width(), bitmap.Height(), px16g))
        throw std::bad_alloc();
    // Has to come before the changes to `image`, since the lookup still needs the old BitsStored
    // and IsSigned.
    LookUp(bitmap, EntriesOfSamples(image, image.MeasuredValues, bitmap.BitCount()), measured);
    bitmap.TakePixels(measured);
    image.BitsStored = 16;
    image.HighBit = -1;
    image.IsSigned = false;
}

void ConvertDicomYCbCr(TPXBitmap& bitmap) {
    // No row depends on another, so the bands can be converted independently.
    RunInBands(bitmap.Width(), bitmap.Height(), [&](int, int firstRow, int endRow) {
        for (int y = firstRow; y < endRow; ++y)
            for (TRGB& pixel : std::span(bitmap.Row<TRGB>(y), bitmap.Width()))
                pixel = YCbCrToTRGB({pixel.r, pixel.g, pixel.b});
    });
}

}
