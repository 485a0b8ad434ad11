/*
 * Recognises portable bitmaps, graymaps and pixmaps, and reads the first picture of a stream.
 * TPnmScanner splits the input into words and collects comments, and ReadHeader builds a
 * TPnmHeader from them. PxmReadStream checks that header, fills the params and, if there is a
 * bitmap, has TPnmDecoder fill it row by row. Scanner and decoder share one TByteInput, so the
 * samples are read from exactly where the header stopped.
 */
#include <climits>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/byte_input.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "codecs/simple/pnm.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"
#include "processing/tone/tone.h"

namespace pixolan {

namespace {

// Reads words of letters and digits. Anything else separates them, and so do comments.
class TPnmScanner {
public:
    // Both are negative, so the test for a size above 0 rejects them along with 0.
    static constexpr int NoNumber = -1, End = -2;

    // Comments are appended to `Comments` unless it is null.
    explicit TPnmScanner(TByteInput& input) : fInput(input) {}
    QStringList* Comments = nullptr;

    // Returns 1 to 6 for "P1" to "P6", else 0.
    int ReadKind();
    // Also reads the character after the number.
    int ReadNumber();
    // Returns the next "0" or "1"; the digits of a bitmap need no separators.
    int ReadBit();

private:
    int NextCharacter();
    int SkipToWord();

    TByteInput& fInput;
};

// Kinds 1 to 3 are texts and 4 to 6 their binary counterparts, each in the order bitmap, graymap,
// pixmap. Kind 0 means no header, and the functions below have no meaning for it.
struct TPnmHeader {
    int Kind = 0;
    int Width = 0;
    int Height = 0;
    int Maximum = 1;

    bool IsText() const { return Kind <= 3; }
    bool IsBitmap() const { return Kind % 3 == 1; }
    int Channels() const { return Kind % 3 == 0 ? 3 : 1; }
    bool HasWideSamples() const { return !IsText() && Maximum > 255; }
    int BitsPerSample() const { return IsBitmap() ? 1 : Maximum > 255 ? 16 : 8; }
};

class TPnmDecoder {
public:
    TPnmDecoder(TByteInput& input, const TPnmHeader& header, TPXBitmap& bitmap);
    void Decode(TProgressRec& progress);

private:
    // These functions return false when the data ends.
    bool ReadBits(uint8_t* bits);
    bool ReadText(TRGB* pixels);
    bool ReadBinary(uint8_t* row);
    template <typename F>
    void StoreSamples(uint8_t* row, F sampleAt) const;

    TByteInput& fInput;
    TPnmScanner fScanner;
    const TPnmHeader& fHeader;
    TPXBitmap& fBitmap;
    std::vector<uint16_t> fLevels; // the bitmap's value for each binary sample
    // One row of samples as the file stores them; stays empty for texts and bitmaps.
    std::vector<uint8_t> fRow;
};

}

// ---- Words ----

static bool IsDigit(int character) {
    return character >= '0' && character <= '9';
}

// Setting bit 0x20 turns capital letters into small ones, so one range covers both.
static bool IsOfWord(int character) {
    return IsDigit(character) || ((character | 0x20) >= 'a' && (character | 0x20) <= 'z');
}

// Returns the line end that closes a comment in place of the comment.
int TPnmScanner::NextCharacter() {
    // As the line end takes the comment's place, a comment also separates words: "12#x", a line
    // end and "34" give 12 and 34, not 1234.
    int character = fInput.Next();
    if (character != '#')
        return character;
    constexpr int MostComments = 10'000;
    // Beyond the limit, comments are still skipped but no longer kept.
    const bool isWanted = Comments && Comments->size() < MostComments;
    QByteArray text;
    // Blanks and control characters at the start are dropped here, those at the end by the loop
    // below.
    while (character = fInput.Next(), character != '\n' && character != '\r' && character != TByteInput::End)
        if (isWanted && (character > ' ' || !text.isEmpty()))
            text += char(character);
    while (!text.isEmpty() && uint8_t(text.back()) <= ' ')
        text.chop(1);
    if (isWanted)
        Comments->append(AnsiToText(text));
    return character;
}

int TPnmScanner::SkipToWord() {
    int character;
    do
        character = NextCharacter();
    while (character != TByteInput::End && !IsOfWord(character));
    return character;
}

int TPnmScanner::ReadKind() {
    if (SkipToWord() != 'P')
        return 0;
    const int digit = NextCharacter();
    // The digit must end the word, so "P12" is no kind. The test also consumes the character after
    // it.
    return digit >= '1' && digit <= '6' && !IsOfWord(NextCharacter()) ? digit - '0' : 0;
}

int TPnmScanner::ReadNumber() {
    int character = SkipToWord();
    if (character == TByteInput::End)
        return End;
    int64_t number = 0;
    // A letter or a value above INT_MAX spoils the whole word, and NoNumber then sticks until the
    // word ends. Checking after each digit keeps the 64-bit product from overflowing. A minus sign
    // is a mere separator, so "-5" reads as 5.
    for (; IsOfWord(character); character = NextCharacter()) {
        number = number != NoNumber && IsDigit(character) ? number * 10 + character - '0' : NoNumber;
        if (number > INT_MAX)
            number = NoNumber;
    }
    return int(number);
}

int TPnmScanner::ReadBit() {
    for (;;) {
        const int character = NextCharacter();
        if (character == TByteInput::End)
            return End;
        if (character == '0' || character == '1')
            return character - '0';
    }
}

// ---- The header ----

// Kind is 0 when there is no valid header.
static TPnmHeader ReadHeader(TByteInput& input, QStringList* comments) {
    TPnmScanner scanner(input);
    scanner.Comments = comments;
    TPnmHeader header{.Kind = scanner.ReadKind()};
    if (header.Kind == 0)
        return {};
    header.Width = scanner.ReadNumber();
    header.Height = scanner.ReadNumber();
    // Bitmaps have no such number and keep 1. The range isn't checked here but in PxmReadStream.
    // In binary files the samples begin right after the one character that ReadNumber takes beyond
    // the number.
    if (!header.IsBitmap())
        header.Maximum = scanner.ReadNumber();
    return header.Width > 0 && header.Height > 0 ? header : TPnmHeader{};
}

bool IsPXMStream(TStream& stream, bool quick) {
    if (quick && !PeekStream(stream, false, [&] {
            const auto first = stream.ReadValue<std::array<char, 2>>();
            return first[0] == 'P' && IsDigit(first[1]);
        }))
        return false;
    return PeekStream(stream, false, [&] {
        // Bounds the search, so that a long stream of comments or separators isn't read to its
        // end.
        constexpr int64_t LongestHeader = 1 << 20;
        TByteInput input(stream, LongestHeader);
        return ReadHeader(input, nullptr).Kind != 0;
    });
}

bool HasFurtherPXM(TStream& stream) {
    return IsPXMStream(stream) && PeekStream(stream, false, [&] {
               TPnmHeader header;
               {
                   // The input exists only within this block, so it is gone before the stream's
                   // own position is used below.
                   TByteInput input(stream);
                   header = ReadHeader(input, nullptr);
                   // The condition doesn't change, so the loop is left only by its returns: at the
                   // end of the data or at the next "P1" to "P6".
                   while (header.IsText()) // skips the numbers up to the next picture
                       if (input.Peek() == TByteInput::End)
                           return false;
                       else if (TPnmScanner(input).ReadKind() != 0)
                           return true;
               }
               const int64_t rowSize =
                   CalcRowLength(header.Width, header.BitsPerSample() * header.Channels(), 8);
               // Dividing avoids a product that might overflow. With 1000 bytes left and rows of
               // 300, the quotient is 3, so a height of 4 is too much.
               if (header.Height > BytesLeft(stream) / rowSize)
                   return false;
               stream.SetPosition(stream.Position() + rowSize * header.Height);
               // Separators and comments may stand between two pictures, hence not the quick test.
               return IsPXMStream(stream, false);
           });
}

// ---- Samples ----

TPnmDecoder::TPnmDecoder(TByteInput& input, const TPnmHeader& header, TPXBitmap& bitmap)
    : fInput(input), fScanner(input), fHeader(header), fBitmap(bitmap) {
    if (header.IsText() || header.IsBitmap())
        return;
    fRow.resize(size_t(header.Width) * size_t(header.Channels()) * (header.HasWideSamples() ? 2 : 1));
    fLevels.resize(header.HasWideSamples() ? 65536 : 256);
    // The table needs a Maximum of at least 1, which PxmReadStream ensures. Unsigned 32 bits just
    // hold the largest product, 65535 * 65535.
    const uint32_t maximum = uint32_t(header.Maximum), white = bitmap.PixelFormat() == px24RGB ? 255 : 65535;
    const bool takesHighByte = header.Channels() == 3 && maximum == 65535 && white == 255;
    // Samples above the maximum count as the maximum. With a maximum of 100 and white at 255, 50
    // becomes 50 * 255 / 100 = 127. Taking the high byte differs slightly from scaling: 256 gives
    // 1, but 256 * 255 / 65535 gives 0.
    for (uint32_t i = 0; i < fLevels.size(); ++i)
        fLevels[i] = uint16_t(takesHighByte ? i >> 8 : std::min(i, maximum) * white / maximum);
}

// Reads a row, in which the file stores black as a set bit.
bool TPnmDecoder::ReadBits(uint8_t* bits) {
    if (fHeader.IsText()) {
        for (int x = 0; x < fHeader.Width; ++x) {
            const int bit = fScanner.ReadBit();
            if (bit == TPnmScanner::End)
                return false;
            SetBufferBit(bits, x, bit == 0);
        }
        return true;
    }
    const int64_t size = CalcRowLength(fHeader.Width, 1, 8);
    if (!fInput.Read(bits, size))
        return false;
    // Whole bytes are inverted, the unused bits at the end of the row included.
    InvertBytes(bits, size);
    return true;
}

bool TPnmDecoder::ReadText(TRGB* pixels) {
    bool hasEnded = false;
    auto next = [&] {
        const int number = fScanner.ReadNumber();
        hasEnded |= number == TPnmScanner::End;
        // The clamp turns NoNumber and End into 0, so an unreadable number gives black and doesn't
        // stop the picture. The maximum of a text can be as large as INT_MAX, which is why the
        // product has 64 bits. With a maximum of 15, 7 becomes 119.
        return uint8_t(int64_t(std::clamp(number, 0, fHeader.Maximum)) * 255 / fHeader.Maximum);
    };
    for (TRGB& pixel : std::span(pixels, size_t(fHeader.Width))) {
        // The calls are separate statements because each one consumes input and the file stores
        // red first.
        pixel.r = next();
        pixel.g = fHeader.Channels() == 3 ? next() : pixel.r;
        pixel.b = fHeader.Channels() == 3 ? next() : pixel.r;
    }
    return !hasEnded;
}

// sampleAt returns the sample at an index in file order, which must lie within fLevels. Bitmaps of
// 16 bits per channel keep the file's order, while TRGB needs blue first.
template <typename F>
void TPnmDecoder::StoreSamples(uint8_t* row, F sampleAt) const {
    const int width = fHeader.Width;
    const uint16_t* levels = fLevels.data();
    auto level = [=](int index) { return uint8_t(levels[sampleAt(index)]); };
    auto* pixels = reinterpret_cast<TRGB*>(row);
    if (fBitmap.PixelFormat() != px24RGB) {
        for (int i = 0, count = width * fHeader.Channels(); i < count; ++i)
            reinterpret_cast<uint16_t*>(row)[i] = levels[sampleAt(i)];
    } else if (fHeader.Channels() == 3) {
        for (int x = 0; x < width; ++x)
            pixels[x] = {level(3 * x + 2), level(3 * x + 1), level(3 * x)};
    } else {
        for (int x = 0; x < width; ++x)
            pixels[x] = {level(x), level(x), level(x)};
    }
}

bool TPnmDecoder::ReadBinary(uint8_t* row) {
    if (!fInput.Read(fRow.data(), int64_t(fRow.size())))
        return false;
    const uint8_t* samples = fRow.data();
    // Wide samples have the high byte first: 1 and 44 make 300.
    if (fHeader.HasWideSamples())
        StoreSamples(row, [=](int i) { return samples[2 * i] << 8 | samples[2 * i + 1]; });
    else if (fHeader.Channels() == 3 && fHeader.Maximum == 255)
        CopySwapRedBlue24(samples, row, fHeader.Width);
    else
        StoreSamples(row, [=](int i) { return samples[i]; });
    return true;
}

void TPnmDecoder::Decode(TProgressRec& progress) {
    TRowProgress rows(progress, fHeader.Height);
    for (int y = 0; y < fHeader.Height; ++y) {
        // Kind 1 is both bitmap and text, so the bitmap must be tested first.
        const bool isWhole = fHeader.IsBitmap() ? ReadBits(fBitmap.Scanline(y))
                             : fHeader.IsText() ? ReadText(fBitmap.Row<TRGB>(y))
                                                : ReadBinary(fBitmap.Scanline(y));
        if (!isWhole)
            throw DataEndsInRow("PXM", y, fHeader.Height);
        if (!rows.Advance())
            return;
    }
}

static TPXPixelFormat PixelFormatFor(const TPnmHeader& header, bool native) {
    if (header.IsBitmap())
        return px1g;
    // Texts end up here whatever their maximum, as ReadText only produces 24-bit pixels.
    if (!native || !header.HasWideSamples())
        return px24RGB;
    return header.Channels() == 3 ? px48RGB : px16g;
}

void PxmReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        // The scanner appends, so comments of an earlier picture must go first.
        params.PXM_Comments.clear();
        TByteInput input(stream);
        const TPnmHeader header = ReadHeader(input, &params.PXM_Comments);
        if (header.Kind == 0)
            throw EImageDataError("PXM", "the file doesn't begin with a valid header");
        if (header.Maximum < 1 || (!header.IsText() && header.Maximum > 65535))
            throw EImageDataError("PXM", "the largest value of a sample must be 1 to 65,535");
        params.FreeColorMap();
        params.Width = params.OriginalWidth = header.Width;
        params.Height = params.OriginalHeight = header.Height;
        params.UpdateDpi(dpiResetToDefault);
        params.SetImageCount(1);
        params.BitsPerSample = header.BitsPerSample();
        params.SamplesPerPixel = header.Channels();
        if (!bitmap)
            return;
        // In a text, the last number needs no space after it.
        const TImageData data(input.BytesLeft() + header.IsText(),
                              params.BitsPerSample * params.SamplesPerPixel, ExpansionNone);
        AllocateImage(*bitmap, "PXM", header.Width, header.Height,
                      PixelFormatFor(header, params.NativePixelFormat), data, 0);
        TPnmDecoder(input, header, *bitmap).Decode(progress);
    });
}

}
