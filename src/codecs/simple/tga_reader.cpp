/*
 * Decodes Targa pictures into a bitmap of 1 or 24 bits and, on request, an alpha mask of 8 bits,
 * and copies the header and the extension area into the parameters. TgaReadStream sets the order:
 * it peeks at the extension area near the end, then reads header, identification, palette and
 * pixels in sequence, each step leaving the stream where the next begins. TTgaDecoder unpacks one
 * row at a time into a buffer and turns it into colours, through the palette where the pixels are
 * indexes. A mask that turns out empty is dropped at the end.
 */
#include <cstring>

#include <QDateTime>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/byte_input.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "codecs/simple/tga.h"
#include "codecs/simple/tga_header.h"
#include "foundation/desktop/file_names.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Kind() ignores the run-length bit, so type 10 counts as 2, while type 8 gives 0 and is refused.
// The decoder relies on this check, as it treats any depth it doesn't test for as 32.
static bool IsKnownLayout(const TTgaHeader& header) {
    constexpr int Depths[] = {1, 4, 8, 16, 24, 32};
    return header.Kind() >= tkColorMapped && header.Kind() <= tkGray &&
           std::count(std::begin(Depths), std::end(Depths), header.Depth) > 0;
}

// The header has no signature, so the stream is judged by whether its fields are plausible. A
// stream too short for a header gives false.
bool IsTGAStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        const auto header = stream.ReadValue<TTgaHeader>();
        return IsKnownLayout(header) && header.ColorMapType <= 1 && header.Width > 0 && header.Height > 0;
    });
}

// ---- The extension area ----

// Returns zeros when the file has no extension area.
static TTgaExtension FindExtension(TStream& stream) {
    return PeekStream(stream, TTgaExtension{}, [&, start = stream.Position()] {
        // The footer is the last 26 bytes of the stream. The maximum keeps the position from
        // falling before the picture when less than that is left.
        stream.SetPosition(std::max(start, stream.Size() - int64_t(sizeof(TTgaFooter))));
        const auto footer = stream.ReadValue<TTgaFooter>();
        if (footer.Signature != TTgaFooter::Expected || footer.ExtensionOffset == 0)
            return TTgaExtension{};
        // The offset counts from the header, which needn't be at the start of the stream.
        stream.SetPosition(start + footer.ExtensionOffset);
        return stream.ReadValue<TTgaExtension>();
    });
}

static void ExtensionToParams(const TTgaExtension& area, TIOParams& params) {
    // A field that is filled completely has no terminating zero, so the length is bounded by the
    // size of the array.
    auto text = [](const auto& field) { return QByteArray(field, qstrnlen(field, sizeof field)); };
    // A zero in either part means that the ratio isn't set; it also avoids a division by zero.
    auto ratio = [](TTgaRatio value, double otherwise) {
        return value.Numerator && value.Denominator ? double(value.Numerator) / value.Denominator : otherwise;
    };
    params.TGA_Author = text(area.Author);
    params.TGA_ImageName = text(area.JobName);
    params.TGA_Background = {area.KeyBlue, area.KeyGreen, area.KeyRed};
    params.TGA_AspectRatio = ratio(area.AspectRatio, 1);
    params.TGA_Gamma = ratio(area.Gamma, 2.2);

    const QDate date(area.Year, area.Month, area.Day);
    const QTime time(area.Hour, area.Minute, area.Second);
    // The zeros that stand for a missing extension area make an invalid date, so such files get
    // the start of the current day.
    const bool hasDate = date.isValid() && time.isValid() && area.Year < 2500;
    params.TGA_Date = DateTimeToDays(hasDate ? QDateTime(date, time) : QDate::currentDate().startOfDay());
}

// ---- Colours ----

// Returns the colour in 1 byte (grey), 2 (five bits per channel and one of alpha), 3 or 4 bytes.
static TRGBA ColorAt(const uint8_t* bytes, int size) {
    if (size == 1)
        return {bytes[0], bytes[0], bytes[0], 255};
    if (size > 2)
        return {bytes[0], bytes[1], bytes[2], size == 4 ? bytes[3] : uint8_t(255)};
    const int word = bytes[0] | bytes[1] << 8;
    // Scales 0..31 to 0..255 and rounds to the nearest: 16 gives (4080 + 15) / 31 = 132, and 31
    // gives 255.
    const auto channel = [word](int shift) { return uint8_t(((word >> shift & 31) * 255 + 15) / 31); };
    return {channel(0), channel(5), channel(10), uint8_t(word >> 15 ? 255 : 0)};
}

static bool HasColorMap(const TTgaHeader& header) {
    return header.ColorMapType == 1;
}

// Pixels of 16 bits are indexes only in a colour-mapped picture that really has a map. Otherwise
// they hold a colour, or grey with alpha.
static bool HasWideIndexes(const TTgaHeader& header) {
    return header.Depth == 16 && header.Kind() == tkColorMapped && HasColorMap(header);
}

// A file may carry a map that its pixels don't use, for example with 24 bits a pixel.
static bool UsesColorMap(const TTgaHeader& header) {
    return HasColorMap(header) && (header.Depth == 4 || header.Depth == 8 || HasWideIndexes(header));
}

// Whether each pixel has a byte of grey and a byte of alpha.
static bool IsGrayWithAlpha(const TTgaHeader& header) {
    return header.Depth == 16 && header.Kind() == tkGray;
}

// Returns an entry for every index that the pixels can have. Leaves the stream at the pixels.
static std::vector<TRGBA> ReadPalette(TStream& stream, const TTgaHeader& header) {
    // The size covers every value of a byte, or of two bytes for wide indexes, so the decoder can
    // look up pixels without a range check.
    std::vector<TRGBA> palette(HasWideIndexes(header) ? 65536 : 256, TRGBA{0, 0, 0, 255});
    if (!HasColorMap(header)) {
        // Without a map the indexes are levels of grey. At 4 bits white is 15, so index 5 becomes
        // 5 * 255 / 15 = 85.
        const int white = (1 << std::min<int>(header.Depth, 8)) - 1;
        for (int i = 0; i <= white; ++i) {
            const auto level = uint8_t(i * 255 / white);
            palette[size_t(i)] = {level, level, level, 255};
        }
        return palette;
    }
    // Entries that are missing in the map get the colours of a cube with 3, 3 and 2 bits.
    for (size_t i = 0; i < 256; ++i)
        palette[i] = {uint8_t(i % 4 * 64 + 60), uint8_t(i / 4 % 8 * 32 + 28), uint8_t(i / 32 * 32 + 28), 255};

    // Rounds up to whole bytes: entries of 15 bits take 2.
    const int entrySize = (header.MapEntryBits + 7) / 8;
    // The map is read even if the pixels don't use it, because they follow it in the stream. For
    // the same reason an odd entry size is an error only when the map is needed.
    const QByteArray map = ReadExactly(stream, header.MapLength * entrySize, "TGA");
    const bool isKnownSize = entrySize >= 1 && entrySize <= 4;
    if (!isKnownSize && UsesColorMap(header))
        throw EImageDataError(
            "TGA", FormatTextDot("a palette with colours of %d bits isn't supported", header.MapEntryBits));
    // MapFirst is the index of the first stored entry: with 10 and a length of 3, entries 10 to 12
    // are replaced. Entries beyond the end of the palette are ignored.
    if (isKnownSize)
        for (int i = 0; i < header.MapLength && header.MapFirst + i < int(palette.size()); ++i)
            palette[size_t(header.MapFirst + i)] =
                ColorAt(reinterpret_cast<const uint8_t*>(map.constData()) + i * entrySize, entrySize);
    return palette;
}

static void HeaderToParams(const TTgaHeader& header, std::span<const TRGBA> palette, TIOParams& params) {
    params.FreeColorMap();
    if (HasColorMap(header)) {
        std::vector<TRGB> colors;
        // The limit also keeps the range inside the palette, which has at least 256 entries.
        for (const TRGBA& entry : palette.first(std::min<size_t>(header.MapLength, 256)))
            colors.push_back({entry.b, entry.g, entry.r});
        params.InitColorMap(int(colors.size()), colors.data());
    }
    params.TGA_GrayLevel = !HasColorMap(header) && header.Depth == 8;
    params.TGA_Compressed = header.IsCompressed();
    params.Width = params.OriginalWidth = header.Width;
    params.Height = params.OriginalHeight = header.Height;
    params.UpdateDpi(dpiResetToDefault);
    params.SetImageCount(1);
    // Colours of 16 bits count as three samples of 5 bits; their alpha bit isn't reported.
    params.BitsPerSample = IsGrayWithAlpha(header) ? 8
                           : header.Depth == 16    ? 5
                                                   : std::min<int>(header.Depth, 8);
    params.SamplesPerPixel = IsGrayWithAlpha(header) ? 2 : header.Depth <= 8 ? 1 : header.Depth == 32 ? 4 : 3;
}

// ---- Pixels ----

namespace {

// Unpacks and converts the rows in file order. It keeps a reference to the header and a view of
// the palette, so both must outlive it.
class TTgaDecoder {
public:
    TTgaDecoder(TStream& stream, const TTgaHeader& header, std::span<const TRGBA> palette);
    void Decode(TPXBitmap& bitmap, TPXMask* alpha, TProgressRec& progress);

private:
    bool ReadRow();
    void StoreBits(uint8_t* bits) const;
    void StoreColors(TRGB* colors, uint8_t* alpha) const;

    TByteInput fInput;
    const TTgaHeader& fHeader;
    std::span<const TRGBA> fPalette;
    int fValueSize; // size of what packets count: a pixel, or a byte of several
    // One packed row and, behind it, room for a whole run value.
    std::vector<uint8_t> fRow;
    int fPacketLeft = 0; // packets may continue in the next row
    bool fIsRun = false;
    uint8_t fRunValue[4] = {};
};

}

TTgaDecoder::TTgaDecoder(TStream& stream, const TTgaHeader& header, std::span<const TRGBA> palette)
    : fInput(stream), fHeader(header), fPalette(palette), fValueSize((header.Depth + 7) / 8),
      fRow(size_t(CalcRowLength(header.Width, header.Depth, 8)) + sizeof fRunValue) {}

// Returns false when the data ends.
bool TTgaDecoder::ReadRow() {
    // The end leaves out the spare bytes, which aren't part of the row.
    uint8_t *next = fRow.data(), *end = next + fRow.size() - sizeof fRunValue;
    if (!fHeader.IsCompressed())
        return fInput.Read(next, end - next);
    // Below 8 bits a value is a whole byte: five pixels of 4 bits make 3 values.
    for (int valuesLeft = int(end - next) / fValueSize; valuesLeft > 0;) {
        if (fPacketLeft == 0) {
            const int first = fInput.Next();
            fIsRun = first >= TgaRunMark;
            // A first byte of 0x82 announces a run of 3 values, and 0x05 announces 6 separate
            // ones.
            fPacketLeft = first % TgaRunMark + 1;
            if (first == TByteInput::End || (fIsRun && !fInput.Read(fRunValue, fValueSize)))
                return false;
        }
        // A packet may be longer than what is left of the row. The remainder stays in fPacketLeft,
        // and fIsRun and fRunValue stay valid for the next call.
        const int count = std::min(fPacketLeft, valuesLeft);
        if (fIsRun) {
            // Copies four bytes at a time for any depth, as the row has room for the excess.
            for (int i = 0; i < count; ++i)
                std::memcpy(next + i * fValueSize, fRunValue, sizeof fRunValue);
        } else if (!fInput.Read(next, count * fValueSize)) {
            return false;
        }
        next += count * fValueSize;
        fPacketLeft -= count;
        valuesLeft -= count;
    }
    return true;
}

// Mirroring reads from fRow, not from the target, so no bit is overwritten before it is used. It
// counts from the last pixel, which leaves out the unused bits of the last byte.
void TTgaDecoder::StoreBits(uint8_t* bits) const {
    const int width = fHeader.Width;
    CopyPixels(fRow.data(), bits, width, 1);
    if (fHeader.Descriptor & TTgaHeader::RightToLeft)
        for (int x = 0; x < width; ++x)
            SetBufferBit(bits, x, GetBufferBit(fRow.data(), width - 1 - x));
}

void TTgaDecoder::StoreColors(TRGB* colors, uint8_t* alpha) const {
    const int width = fHeader.Width;
    const uint8_t* row = fRow.data();
    // Takes the conversion as a parameter, so the pixel layout is chosen once per row and not for
    // each pixel.
    auto store = [=](auto colorAt) {
        for (int x = 0; x < width; ++x) {
            const TRGBA color = colorAt(x);
            colors[x] = {color.b, color.g, color.r};
            if (alpha)
                alpha[x] = color.a;
        }
    };
    const TRGBA* palette = fPalette.data();
    // The high half of a byte is the left pixel: 0x3A gives index 3, then 10. The 24-bit case
    // further down writes no alpha, which is fine because HasAlpha is false for that depth.
    if (fHeader.Depth == 4)
        store([=](int x) { return palette[row[x / 2] >> (x % 2 ? 0 : 4) & 15]; });
    else if (fHeader.Depth == 8)
        store([=](int x) { return palette[row[x]]; });
    else if (HasWideIndexes(fHeader))
        store([=](int x) { return palette[row[2 * x] | row[2 * x + 1] << 8]; });
    else if (IsGrayWithAlpha(fHeader))
        store([=](int x) { return TRGBA{row[2 * x], row[2 * x], row[2 * x], row[2 * x + 1]}; });
    else if (fHeader.Depth == 16)
        store([=](int x) { return ColorAt(row + 2 * x, 2); });
    else if (fHeader.Depth == 24)
        std::memcpy(static_cast<void*>(colors), row, size_t(width) * sizeof(TRGB));
    else
        store([=](int x) { return ColorAt(row + 4 * x, 4); });

    // Colours and alpha are turned round together so that they stay paired.
    if (fHeader.Descriptor & TTgaHeader::RightToLeft) {
        std::reverse(colors, colors + width);
        if (alpha)
            std::reverse(alpha, alpha + width);
    }
}

void TTgaDecoder::Decode(TPXBitmap& bitmap, TPXMask* alpha, TProgressRec& progress) {
    const int height = fHeader.Height;
    TRowProgress rows(progress, height);
    for (int row = 0; row < height; ++row) {
        if (!ReadRow())
            throw DataEndsInRow("TGA", row, height);
        // Rows run from the bottom up unless the descriptor says otherwise: in a picture 100 rows
        // high, the first row of the file then goes to y = 99.
        const int y = fHeader.Descriptor & TTgaHeader::TopDown ? row : height - 1 - row;
        if (fHeader.Depth == 1)
            StoreBits(bitmap.Scanline(y));
        else
            StoreColors(bitmap.Row<TRGB>(y), alpha ? alpha->GetScanline(y) : nullptr);
        if (!rows.Advance())
            return;
    }
}

// With 16 bits the top bit counts as alpha only if the descriptor declares alpha bits. With 32
// bits the fourth byte is always taken, and an empty result is sorted out after decoding.
static bool HasAlpha(const TTgaHeader& header) {
    return header.Depth == 32 || IsGrayWithAlpha(header) ||
           (header.Depth == 16 && header.Descriptor & TTgaHeader::AlphaBits) ||
           (UsesColorMap(header) && header.MapEntryBits == 32);
}

void TgaReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask) {
    RunCodec(progress, [&] {
        // FindExtension only peeks, so the header is still next in the stream afterwards.
        ExtensionToParams(FindExtension(stream), params);
        const auto header = stream.ReadValue<TTgaHeader>();
        params.TGA_XPos = header.XOrigin;
        params.TGA_YPos = header.YOrigin;
        if (!IsKnownLayout(header))
            throw EImageDataError("TGA", FormatTextDot("type %d with %d bits a pixel isn't supported",
                                                       header.ImageType, header.Depth));
        params.TGA_Descriptor = ReadExactly(stream, header.IdLength, "TGA");
        if (params.TGA_Descriptor.endsWith('\0'))
            params.TGA_Descriptor.chop(1);
        const std::vector<TRGBA> palette = ReadPalette(stream, header);
        HeaderToParams(header, palette, params);
        // Without a bitmap the caller wants only the parameters, which are complete at this point.
        if (!bitmap)
            return;

        // The pixel format must match the choice in Decode, which stores bits for a depth of 1 and
        // TRGB values for all others.
        AllocateImage(
            *bitmap, "TGA", header.Width, header.Height, header.Depth == 1 ? px1g : px24RGB,
            {BytesLeft(stream), header.Depth, header.IsCompressed() ? ExpansionRunLength : ExpansionNone}, 0);
        TPXMask* alpha = nullptr;
        // A mask that the caller already has is reused; otherwise one is made. If the picture has
        // no alpha, the caller's pointer is left as it is here.
        if (alphaMask && HasAlpha(header)) {
            if (!*alphaMask)
                *alphaMask = std::make_unique<TPXMask>();
            alpha = alphaMask->get();
            alpha->AllocateBits(header.Width, header.Height, 8, 255);
            alpha->SetFull(false);
        }
        TTgaDecoder(stream, header, palette).Decode(*bitmap, alpha, progress);
    });
    // Many programs leave the fourth byte at 0, although the picture is opaque.
    if (alphaMask && *alphaMask) {
        (*alphaMask)->SyncRect();
        // Asked only after SyncRect, since the decoder wrote straight into the scanlines. An empty
        // mask is released, so the caller sees a null pointer, as for a picture without alpha.
        if ((*alphaMask)->IsEmpty())
            alphaMask->reset();
    }
}

}
