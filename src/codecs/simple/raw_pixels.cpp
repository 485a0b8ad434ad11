/*
 * Reads and writes a bitmap's pixels as bare samples, either binary or as text numbers in decimal,
 * hexadecimal or floating point. TRawLayout is built from the bitmap and the parameters, and
 * translates between a row of the file and a row of the bitmap. Reading fills a row buffer from
 * the stream and scatters it into a scanline; writing gathers a scanline into the buffer and sends
 * it out. Planar data is handled one whole plane after another, so each scanline is then visited
 * once per channel. Both directions stop early when the progress object says so.
 */
#include "codecs/simple/raw_pixels.h"

#include <charconv>
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/byte_input.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Tells where the samples in a row of the file lie in a row of the bitmap. Interleaved data has one plane.
class TRawLayout {
public:
    TRawLayout(const TPXBitmap& bitmap, const TIOParams& params);

    int Planes() const { return fPlanes; }
    // Samples in one row of one plane: a row of 100 pixels with 3 channels has 300 when
    // interleaved and 100 when planar.
    int64_t SampleCount() const { return int64_t(fWidth) * fChannels / fPlanes; }
    int64_t RowSize() const { return CalcRowLength(SampleCount(), fSampleBits, 8); }
    // Bytes that fill a row up to the alignment. Five pixels of 24 bits take 15 bytes; with an
    // alignment of 32 bits the row grows to 16, so this is 1.
    int64_t Padding() const { return CalcRowLength(SampleCount(), fSampleBits, fAlignment) - RowSize(); }

    // Gather and Scatter are inverses and touch only the samples of the given plane. Scatter
    // therefore keeps the channels that earlier planes have put into the same scanline.
    void Gather(const uint8_t* bitmapRow, int plane, uint8_t* fileRow) const;
    void Scatter(const uint8_t* fileRow, int plane, uint8_t* bitmapRow) const;

    // Get and set a sample in a row of the file. Integers are reduced to the low bits for which a sample has
    // room; a single bit is set by any value but 0.
    uint32_t Sample(const uint8_t* fileRow, int64_t index) const;
    void SetSample(uint8_t* fileRow, int64_t index, uint32_t value) const;

private:
    // Calls `move` with the offset in the file's row, the offset in the bitmap's row, and a number of bytes.
    template <typename F>
    void ForEachPiece(int plane, F move) const;

    int fWidth;
    int fChannels;
    int fSampleBits;
    int fPlanes;
    int fAlignment;
    bool fIsReversed; // the file has the colours in the opposite order
};

}

// Refuses whatever the other methods can't handle, so they do no checks of their own.
TRawLayout::TRawLayout(const TPXBitmap& bitmap, const TIOParams& params)
    : fWidth(bitmap.Width()), fChannels(bitmap.ChannelCount()), fAlignment(params.BMPRAW_RowAlign) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (bitmap.IsEmpty())
        throw EImageDataError("Raw pixels", "the bitmap has no size");
    if (format == px32RGB || format == pxCIELab)
        throw EImageDataError("Raw pixels", "there is no layout for this pixel format");
    if (fAlignment < 8 || fAlignment % 8 != 0)
        throw EImageDataError("Raw pixels", FormatTextDot("rows can't be aligned to %d bits", fAlignment));
    fSampleBits = bitmap.BitCount() / fChannels;
    // A bitmap with one channel gets one plane in either mode, so it can still be moved as whole
    // rows.
    fPlanes = params.BMPRAW_Planes == plPlanar ? fChannels : 1;
    // px24RGB lies in memory with blue first and px48RGB with red first, so each of them is
    // reversed for the opposite setting of the channel order. Other formats are never reversed.
    fIsReversed = format == (params.BMPRAW_ChannelOrder == coRGB ? px24RGB : px48RGB);
}

template <typename F>
void TRawLayout::ForEachPiece(int plane, F move) const {
    // Both rows are identical here and move as one piece. Samples of a single bit depend on this
    // path, because the size in bytes computed below would be 0 for them.
    if (fPlanes == 1 && !fIsReversed)
        return move(0, 0, RowSize());
    const int64_t size = fSampleBits / 8, perPlane = fChannels / fPlanes;
    for (int64_t i = 0; i < perPlane; ++i) {
        // With three interleaved channels of 8 bits in reverse order, i = 0 picks channel 2. For x
        // = 1 that pairs byte 3 of the file's row with byte 5 of the bitmap's row.
        const int64_t channel = fIsReversed ? fChannels - 1 - (plane + i) : plane + i;
        for (int64_t x = 0; x < fWidth; ++x)
            move((x * perPlane + i) * size, (x * fChannels + channel) * size, size);
    }
}

static void MoveBytes(const uint8_t* source, uint8_t* target, int64_t count) {
    if (count == 1)
        *target = *source;
    else
        std::memcpy(target, source, size_t(count));
}

void TRawLayout::Gather(const uint8_t* bitmapRow, int plane, uint8_t* fileRow) const {
    ForEachPiece(plane, [=](int64_t inFile, int64_t inBitmap, int64_t count) {
        MoveBytes(bitmapRow + inBitmap, fileRow + inFile, count);
    });
}

void TRawLayout::Scatter(const uint8_t* fileRow, int plane, uint8_t* bitmapRow) const {
    ForEachPiece(plane, [=](int64_t inFile, int64_t inBitmap, int64_t count) {
        MoveBytes(fileRow + inFile, bitmapRow + inBitmap, count);
    });
}

uint32_t TRawLayout::Sample(const uint8_t* fileRow, int64_t index) const {
    if (fSampleBits == 1)
        return GetBufferBit(fileRow, index);
    // Must start at 0, as the copy fills only the first one or two bytes of a narrow sample.
    uint32_t value = 0;
    std::memcpy(&value, fileRow + index * fSampleBits / 8, size_t(fSampleBits / 8));
    return value;
}

// The copy takes the first bytes of the value, which are the low ones on a little-endian machine:
// 300 stored in 8 bits becomes 44.
void TRawLayout::SetSample(uint8_t* fileRow, int64_t index, uint32_t value) const {
    if (fSampleBits == 1)
        SetBufferBit(fileRow, index, value != 0);
    else
        std::memcpy(fileRow + index * fSampleBits / 8, &value, size_t(fSampleBits / 8));
}

// ---- Samples as text ----

// Returns the next run of `characters` that begins with one of the first `starters` of them; empty at the
// end.
static std::string ReadWord(TByteInput& input, std::string_view characters, size_t starters) {
    // Limits the length of a word when a file has no separators. The characters after the cut
    // begin the next word.
    constexpr size_t LongestWord = 34;
    auto place = [&] {
        return input.Peek() == TByteInput::End ? characters.npos : characters.find(char(input.Peek()));
    };
    // The position npos is larger than any count of starters, so this skips foreign characters as
    // well as those that may only continue a number. In "x=-1.5" a float begins at the minus sign.
    while (input.Peek() != TByteInput::End && place() >= starters)
        input.Next();
    std::string word;
    while (word.size() < LongestWord && place() != characters.npos)
        word += char(input.Next());
    return word;
}

// Returns the bits of the next sample: 0 for an invalid number, nothing at the end.
static std::optional<uint32_t> ReadTextSample(TByteInput& input, bool isFloat, bool isHex) {
    const std::string word = isFloat ? ReadWord(input, "0123456789-.+eE", 11)
                             : isHex ? ReadWord(input, "0123456789ABCDEF", 16)
                                     : ReadWord(input, "0123456789", 10);
    if (word.empty())
        return std::nullopt;
    // from_chars leaves its target alone when the text is no number or is out of range, so these
    // zeros are the result for a lone "-" or for 4294967296.
    float real = 0;
    uint32_t whole = 0;
    if (isFloat)
        std::from_chars(word.data(), word.data() + word.size(), real);
    else
        std::from_chars(word.data(), word.data() + word.size(), whole, isHex ? 16 : 10);
    return isFloat ? std::bit_cast<uint32_t>(real) : whole;
}

// Hexadecimal digits must be capitals, because ReadTextSample accepts no others. They are padded
// to at least four, so 255 becomes 00FF.
static QByteArray SampleText(uint32_t bits, bool isFloat, bool isHex) {
    if (!isFloat)
        return isHex ? QByteArray::number(bits, 16).toUpper().rightJustified(4, '0')
                     : QByteArray::number(bits);
    const float value = std::bit_cast<float>(bits);
    char text[32]; // the shortest text that reads back as the same number
    // Infinity and NaN would come out as words that ReadTextSample can't read, so they are written
    // as 0.
    const char* end = std::to_chars(text, std::end(text), std::isfinite(value) ? value : 0).ptr;
    return QByteArray(text, end - text).toUpper();
}

// ---- Rows ----

void BmpRawReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    const bool isFloat = bitmap.PixelFormat() == px32f, isHex = params.BMPRAW_DataFormat == dfTextHex;
    if (isFloat && isHex)
        throw EPXException("Format unsupported");
    RunCodec(progress, [&] {
        const TRawLayout layout(bitmap, params);
        // A negative header size counts as 0, and one beyond the end stops at the end, where the
        // first row then fails for lack of data.
        stream.SetPosition(stream.Position() +
                           std::clamp<int64_t>(params.BMPRAW_HeaderSize, 0, BytesLeft(stream)));
        TByteInput input(stream);
        std::vector<uint8_t> row(size_t(layout.RowSize()));
        // Returns false when the data ends. The last row may lack its padding.
        auto readRow = [&] {
            if (params.BMPRAW_DataFormat == dfBinary) {
                const bool isWhole = input.Read(row.data(), layout.RowSize());
                for (int64_t left = layout.Padding(); left > 0 && input.Next() != TByteInput::End;)
                    --left;
                return isWhole;
            }
            // Text has neither padding nor a fixed line structure: rows are told apart only by
            // counting samples.
            for (int64_t i = 0; i < layout.SampleCount(); ++i) {
                const std::optional<uint32_t> sample = ReadTextSample(input, isFloat, isHex);
                if (!sample)
                    return false;
                layout.SetSample(row.data(), i, *sample);
            }
            return true;
        };
        TRowProgress rows(progress, int64_t(bitmap.Height()) * layout.Planes());
        for (int plane = 0; plane < layout.Planes(); ++plane)
            for (int y = 0; y < bitmap.Height(); ++y) {
                if (!readRow())
                    throw DataEndsInRow("Raw pixels", y, bitmap.Height());
                layout.Scatter(row.data(), plane, bitmap.Scanline(y));
                if (!rows.Advance())
                    return;
            }
    });
}

void BmpRawWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    const bool isFloat = bitmap.PixelFormat() == px32f, isHex = params.BMPRAW_DataFormat == dfTextHex;
    RunCodec(progress, [&] {
        const TRawLayout layout(bitmap, params);
        // The vector starts with zeros and Gather never reaches the padding, so the padding is
        // written as zeros.
        std::vector<uint8_t> row(size_t(layout.RowSize() + layout.Padding()));
        TRowProgress rows(progress, int64_t(bitmap.Height()) * layout.Planes());
        for (int plane = 0; plane < layout.Planes(); ++plane)
            for (int y = 0; y < bitmap.Height(); ++y) {
                layout.Gather(bitmap.Scanline(y), plane, row.data());
                if (params.BMPRAW_DataFormat == dfBinary) {
                    stream.WriteBuffer(row.data(), int64_t(row.size()));
                } else {
                    QByteArray text;
                    // One sample per line; the line break is the separator that ReadWord needs.
                    for (int64_t i = 0; i < layout.SampleCount(); ++i)
                        text += SampleText(layout.Sample(row.data(), i), isFloat, isHex) + '\n';
                    stream.WriteBytes(text);
                }
                if (!rows.Advance())
                    return;
            }
    });
}

}
