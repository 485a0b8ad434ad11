/*
 * Turns a PCX stream into a bitmap and the params that describe it, or into the params alone when
 * no bitmap is given. PcxReadStream reads the header, fetches the palette, fills the params and
 * lets a TPcxDecoder work through the rows. For each row the decoder unpacks the planes into one
 * buffer, which StoreRow converts to pixels. CheckLayout must pass before the decoder is made, as
 * the buffer's size and the bit arithmetic rely on it.
 */
#include <algorithm>
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/byte_input.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pcx_header.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

using TPalette = std::array<TRGB, 256>;

class TPcxDecoder {
public:
    TPcxDecoder(TByteInput& input, const TPcxHeader& header, const TPalette& palette);
    void Decode(TPXBitmap& bitmap, TProgressRec& progress);

private:
    bool PcxDecodeRow(uint8_t* row);
    void StoreRow(TPXBitmap& bitmap, int y) const;
    int IndexAt(int x) const;
    // Planes lie BytesPerLine apart, padding included: with 82 bytes per line, plane 2 begins at
    // byte 164.
    const uint8_t* Plane(int index) const { return fPlanes.data() + index * fHeader.BytesPerLine; }

    // The decoder owns none of these three, so input, header and palette must outlive it.
    TByteInput& fInput;
    const TPcxHeader& fHeader;
    const TPalette& fPalette;
    std::vector<uint8_t> fPlanes; // of one line
    int fRunLeft = 0;             // runs may continue in the next plane and the next line
    uint8_t fRunValue = 0;
};

}

static bool IsTrueColor(const TPcxHeader& header) {
    return header.BitsPerPixel == 8 && (header.Planes == 3 || header.Planes == 4);
}

static bool IsBilevel(const TPcxHeader& header) {
    return header.BitsPerPixel == 1 && header.Planes == 1;
}

// Accepts one plane of 1, 2, 4 or 8 bits, one to four planes of 1 bit, and three or four planes of
// 8 bits. PcxReadStream has already refused more than 8 bits, so a single set bit can only mean
// those four depths.
static void CheckLayout(const TPcxHeader& header) {
    const bool isPacked = header.Planes == 1 && std::has_single_bit(header.BitsPerPixel);
    const bool hasBitPlanes = header.BitsPerPixel == 1 && header.Planes >= 1 && header.Planes <= 4;
    if (!isPacked && !hasBitPlanes && !IsTrueColor(header))
        throw EImageDataError("PCX", FormatTextDot("%d planes of %d bits aren't supported", header.Planes,
                                                   header.BitsPerPixel));
    // Lines may be longer than the pixels need but not shorter, or StoreRow would read beyond a
    // plane. Nine pixels of 1 bit need 2 bytes.
    if (header.BytesPerLine < CalcRowLength(header.Width(), header.BitsPerPixel, 8))
        throw EImageDataError("PCX", FormatTextDot("lines of %d bytes can't hold %d pixels",
                                                   header.BytesPerLine, header.Width()));
}

TPcxDecoder::TPcxDecoder(TByteInput& input, const TPcxHeader& header, const TPalette& palette)
    : fInput(input), fHeader(header), fPalette(palette), fPlanes(header.BytesPerLine * header.Planes) {}

// Decodes one line of one plane. Returns false when the data ends.
bool TPcxDecoder::PcxDecodeRow(uint8_t* row) {
    if (fHeader.Encoding == 0)
        return fInput.Read(row, fHeader.BytesPerLine);
    for (uint8_t* end = row + fHeader.BytesPerLine; row != end;) {
        // What is left of an earlier run comes first, cut at the end of this line. With 10 bytes
        // to fill and a run of 15, 10 are written and 5 wait for the next call.
        if (fRunLeft > 0) {
            const int count = std::min(fRunLeft, int(end - row));
            row = std::fill_n(row, count, fRunValue);
            fRunLeft -= count;
            continue;
        }
        // A byte from the mark upwards holds the length of a run, and the byte after it the value.
        // Smaller bytes stand for themselves.
        int value = fInput.Next();
        if (value >= PcxRunMark) {
            fRunLeft = value - PcxRunMark;
            value = fInput.Next();
            fRunValue = uint8_t(value);
        } else {
            *row++ = uint8_t(value);
        }
        // Tested after both reads, as the data can also end between a run's length and its value.
        if (value == TByteInput::End)
            return false;
    }
    return true;
}

// Returns the colour of a pixel in pictures with up to 16 colours. Plane k contains bit k.
int TPcxDecoder::IndexAt(int x) const {
    // The leftmost pixel has the highest bits. With 4 bits, pixel 3 starts at bit 12, so byte 1 is
    // shifted by 8 - 4 - 4 = 0; with 1 bit, pixel 10 is in byte 1, shifted by 5. Either the bits
    // or the planes number 1 here, so the parts don't overlap.
    const int bits = fHeader.BitsPerPixel, bit = x * bits;
    int index = 0;
    for (int plane = 0; plane < fHeader.Planes; ++plane)
        index |= (Plane(plane)[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1)) << plane;
    return index;
}

void TPcxDecoder::StoreRow(TPXBitmap& bitmap, int y) const {
    const int width = bitmap.Width();
    TRGB* pixels = bitmap.Row<TRGB>(y);
    // The order of the cases matters: true colour also has 8 bits and must be sorted out before
    // the palette lookup, which reads plane 0 alone.
    if (IsBilevel(fHeader)) {
        CopyPixels(Plane(0), bitmap.Scanline(y), width, 1);
    } else if (IsTrueColor(fHeader)) {
        const uint8_t *red = Plane(0), *green = Plane(1), *blue = Plane(2);
        for (int x = 0; x < width; ++x)
            pixels[x] = {blue[x], green[x], red[x]};
        if (fHeader.Planes == 4)
            std::memcpy(bitmap.AlphaChannel()->Scanline(y), Plane(3), size_t(width));
    } else if (fHeader.BitsPerPixel == 8) {
        std::transform(Plane(0), Plane(0) + width, pixels, [this](uint8_t index) { return fPalette[index]; });
    } else {
        for (int x = 0; x < width; ++x)
            pixels[x] = fPalette[size_t(IndexAt(x))];
    }
}

void TPcxDecoder::Decode(TPXBitmap& bitmap, TProgressRec& progress) {
    if (IsTrueColor(fHeader) && fHeader.Planes == 4)
        bitmap.AlphaChannel()->SetFull(false);
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height(); ++y) {
        // A pixel's parts are spread over the planes, so all of them must be decoded before the
        // row can be stored.
        for (int plane = 0; plane < fHeader.Planes; ++plane)
            if (!PcxDecodeRow(fPlanes.data() + plane * fHeader.BytesPerLine))
                throw DataEndsInRow("PCX", y, bitmap.Height());
        StoreRow(bitmap, y);
        if (!rows.Advance())
            return;
    }
}

// Begins and ends with the stream at the end of the header. The mark before the trailer isn't checked, as not
// every writer sets it.
static TPalette ReadPalette(TStream& stream, const TPcxHeader& header, int64_t dataLength) {
    // Entries that the file's palette doesn't cover stay black.
    TPalette palette = {};
    auto take = [&](const auto& colors) {
        std::transform(colors.begin(), colors.end(), palette.begin(), [](TPcxColor color) {
            return TRGB{color.Blue, color.Green, color.Red};
        });
    };
    if (header.BitsPerPixel <= 4) {
        take(header.Palette);
    } else if (header.Planes == 1 && dataLength >= int64_t(sizeof(TPcxTrailer))) {
        // The trailer is found from the end of the data: if 1000 bytes begin at position 128 and
        // the trailer has 768, it is read at 360. The decoder needs the old position again.
        const int64_t start = stream.Position();
        stream.SetPosition(start + dataLength - int64_t(sizeof(TPcxTrailer)));
        take(stream.ReadValue<TPcxTrailer>());
        stream.SetPosition(start);
    } else {
        // Without a stored palette of 256 colours, each index becomes a shade of grey. True colour
        // also gets here, but its pixels don't use the palette.
        for (size_t i = 0; i < palette.size(); ++i)
            palette[i] = {uint8_t(i), uint8_t(i), uint8_t(i)};
    }
    return palette;
}

// Old programs store the size of the screen, or of the picture, instead of a resolution.
static bool TellsResolution(const TPcxHeader& header) {
    constexpr TSize Screens[]{{320, 200}, {640, 200}, {640, 350}, {640, 400},  {640, 480},
                              {720, 348}, {720, 350}, {800, 600}, {1024, 768}, {1280, 1024}};
    // One match with the picture's own size is enough to reject the values, whereas a screen must
    // match in both. A picture 640 pixels wide with 640 as HDpi thus gets the default.
    return header.HDpi != header.Width() && header.VDpi != header.Height() &&
           std::ranges::count(Screens, TSize{header.HDpi, header.VDpi}) == 0;
}

static void HeaderToParams(const TPcxHeader& header, const TPalette& palette, TIOParams& params) {
    params.SetImageCount(1);
    params.PCX_Version = header.Version;
    params.Width = params.OriginalWidth = header.Width();
    params.Height = params.OriginalHeight = header.Height();
    if (TellsResolution(header))
        params.UpdateDpi(header.HDpi, header.VDpi);
    else
        params.UpdateDpi(dpiResetToDefault);

    // Planes of single bits count as one sample: four of them give 4 bits and a map of 16 colours.
    // Three planes of 8 bits remain three samples and get no map.
    const bool hasBitPlanes = header.BitsPerPixel == 1 && header.Planes <= 4;
    params.BitsPerSample = hasBitPlanes ? header.Planes : header.BitsPerPixel;
    params.SamplesPerPixel = hasBitPlanes ? 1 : header.Planes;
    params.FreeColorMap();
    if (params.SamplesPerPixel == 1)
        params.InitColorMap(1 << params.BitsPerSample, palette.data());
}

void PcxReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int64_t length) {
    RunCodec(progress, [&] {
        // A negative length counts as 0, and one beyond the stream is cut to what is left. If the
        // header then reaches past the end, dataLength becomes negative and the header is refused.
        const int64_t end = stream.Position() + std::clamp<int64_t>(length, 0, BytesLeft(stream));
        const auto header = stream.ReadValue<TPcxHeader>();
        const int64_t dataLength = end - stream.Position();
        if (header.Manufacturer != TPcxHeader::Signature || header.BitsPerPixel > 8 || header.Encoding > 1 ||
            header.Width() < 1 || header.Height() < 1 || dataLength < 0)
            throw EImageDataError("PCX", "the file doesn't begin with a valid header");
        const TPalette palette = ReadPalette(stream, header, dataLength);
        HeaderToParams(header, palette, params);
        // The params are complete by now, so a caller without a bitmap gets them even for a layout
        // that CheckLayout would refuse.
        if (bitmap)
            RunCodec(progress, [&] {
                CheckLayout(header);
                AllocateImage(*bitmap, "PCX", header.Width(), header.Height(),
                              IsBilevel(header) ? px1g : px24RGB,
                              {dataLength, header.BitsPerPixel * header.Planes,
                               header.Encoding ? ExpansionRunLength : ExpansionNone},
                              0);
                TByteInput input(stream, dataLength);
                TPcxDecoder(input, header, palette).Decode(*bitmap, progress);
            });
        // Decoding can stop before the data is used up, for example in front of the trailer, so
        // the stream is moved to the end explicitly.
        stream.SetPosition(end);
    });
}

}
