/*
 * Turns the pixel data of a bitmap file, run-length coded or plain, into rows of a TPXBitmap.
 * ReadBmpPixels checks depth and coding, allocates the bitmap and hands over to a TBmpReader,
 * which must find the bitmap already sized. Both paths go row by row in file order: plain rows
 * pass through StoreRow, decoded runs through StoreIndexes, and BitmapRow maps the file's row to
 * the bitmap's. The target format decides how a pixel is stored, so callers choose it beforehand,
 * for example with BmpPixelFormat.
 */
#include "codecs/bmp/bmp_pixels.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp_rle.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "foundation/storage/bits.h"
#include "platform/text/text.h"

namespace pixolan {

// Whether the palette is black and white, in either order.
static bool IsBlackAndWhite(const std::vector<TRGB>& palette) {
    constexpr TRGB black = {0, 0, 0}, white = {255, 255, 255};
    return palette == std::vector{black, white} || palette == std::vector{white, black};
}

// The first match wins. A depth of 1 with a black and white palette gives px1g even if `isNative`
// is false, while a red and white one goes on to the next test and becomes px8p or px24RGB. The
// tests for 16 and 32 bits need `isNative`, as px24RGB holds neither 16-bit grey nor a fourth
// byte.
TPXPixelFormat BmpPixelFormat(const TBmpHeader& header, bool isNative) {
    if (header.BitCount == 1 && IsBlackAndWhite(header.Palette))
        return px1g;
    if (header.BitCount <= 8)
        return isNative ? px8p : px24RGB;
    if (header.BitCount == 16 && header.IsGray && isNative)
        return px16g;
    if (header.BitCount == 32 && header.Alpha.Mask != 0 && isNative)
        return px32RGB;
    return px24RGB;
}

namespace {

// Serves one picture. It keeps references to the stream, header and bitmap, which must outlive it.
class TBmpReader {
public:
    TBmpReader(const TBmpPixels& pixels, TPXBitmap& bitmap, TProgressRec& progress)
        : fStream(pixels.Stream), fBitmap(bitmap), fHeader(pixels.Header), fAlpha(pixels.Alpha),
          fProgress(progress, pixels.Header.Height) {}

    void Read(int64_t dataBytes);

private:
    void PreparePalette();
    void ReadRows();
    void ReadCompressed(int64_t dataBytes);
    // `row` counts in the order of the file.
    int BitmapRow(int row) const { return fHeader.IsTopDown ? row : fBitmap.Height() - 1 - row; }
    void StoreRow(const uint8_t* data, int row);
    void StoreIndexes(const uint8_t* indexes, int row);
    void StorePackedIndexes(const uint8_t* data, int row);
    template <typename Pixel>
    void StoreMasked(const uint8_t* data, int row);

    TStream& fStream;
    TPXBitmap& fBitmap;
    const TBmpHeader& fHeader;
    TPXMask* fAlpha;
    TRowProgress fProgress;
    std::array<TRGB, 256> fPalette = {}; // indexes without an entry are black
    // Holds one unpacked row, so that StorePackedIndexes needn't allocate for every row.
    std::vector<uint8_t> fIndexes;
};

}

void TBmpReader::PreparePalette() {
    // Entries past 256 are ignored. As the table has 256 places, a byte from the file can't index
    // outside it, even if the palette is shorter.
    std::copy_n(fHeader.Palette.begin(), std::min<size_t>(fHeader.Palette.size(), 256), fPalette.begin());
    if (fBitmap.PixelFormat() == px8p) {
        fBitmap.SetPaletteEntries(fPalette);
        // 4 bits a pixel give 16 colours, however many the file has stored.
        fBitmap.SetPaletteUsed(1 << fHeader.BitCount);
    }
    fIndexes.resize(size_t(fBitmap.Width()));
}

void TBmpReader::Read(int64_t dataBytes) {
    PreparePalette();
    if (fAlpha)
        fAlpha->AllocateBits(fBitmap.Width(), fBitmap.Height(), 8, 255);
    if (fHeader.Coding == bcRLE8 || fHeader.Coding == bcRLE4)
        ReadCompressed(dataBytes);
    else
        ReadRows();
}

void TBmpReader::ReadCompressed(int64_t dataBytes) {
    const bool isRLE4 = fHeader.Coding == bcRLE4;
    if (fHeader.BitCount != (isRLE4 ? 4 : 8))
        throw EImageDataError("BMP", FormatTextDot("run-length coding %d can't have %d bits a pixel",
                                                   fHeader.Coding, fHeader.BitCount));
    const int width = fBitmap.Width(), height = fBitmap.Height();
    // This is enough even if every pixel is a run of its own.
    const int64_t longest = (int64_t(width) * 2 + 8) * height;
    // For 10 by 2 pixels at most 56 bytes are read, whatever size the file claims.
    const QByteArray data = fStream.ReadBytes(std::min(dataBytes, longest));
    int row = 0;
    // The decoder delivers rows in file order; the result of Advance tells it whether to go on.
    auto store = [&](const uint8_t* indexes) {
        StoreIndexes(indexes, row++);
        return fProgress.Advance();
    };
    if (!(isRLE4 ? BmpDecodeRLE4 : BmpDecodeRLE8)(data, width, height, store))
        throw EImageDataError("BMP", "the compressed data ends too early");
}

void TBmpReader::ReadRows() {
    // File rows are padded to a multiple of four bytes: 3 pixels of 24 bits take 12 bytes, not 9.
    const int64_t rowSize = CalcRowLength(fBitmap.Width(), fHeader.BitCount);
    std::vector<uint8_t> data(static_cast<size_t>(rowSize));
    for (int row = 0; row < fBitmap.Height(); ++row) {
        const int64_t got = fStream.Read(data.data(), rowSize);
        // The last row may lack its padding.
        if (got <= 0 || (got < rowSize && row + 1 < fBitmap.Height()))
            throw DataEndsInRow("BMP", row, fBitmap.Height());
        // What a short last row lacks becomes 0. After a full row there is nothing to fill.
        std::fill(data.begin() + got, data.end(), 0);
        StoreRow(data.data(), row);
        if (!fProgress.Advance())
            return;
    }
}

void TBmpReader::StoreRow(const uint8_t* data, int row) {
    uint8_t* target = fBitmap.Scanline(BitmapRow(row));
    // Has to come before the test for 8 bits, as these pictures have a depth of 1 too. Palette[0]
    // relies on the format coming from BmpPixelFormat, which gives px1g for a palette of exactly
    // two entries. If white comes first, the bits are flipped: 10110000 becomes 01001111.
    if (fBitmap.PixelFormat() == px1g) {
        const uint8_t invert = fHeader.Palette[0] == TRGB{255, 255, 255} ? 0xFF : 0;
        std::transform(data, data + (fBitmap.Width() + 7) / 8, target,
                       [=](uint8_t bits) { return uint8_t(bits ^ invert); });
    } else if (fHeader.BitCount <= 8) {
        StorePackedIndexes(data, row);
    } else if (fHeader.BitCount == 24) {
        // TRGB has the file's byte order of blue, green, red. The padding isn't copied.
        std::copy_n(data, int64_t(fBitmap.Width()) * 3, target);
    } else if (fHeader.BitCount == 16) {
        StoreMasked<uint16_t>(data, row);
    } else {
        StoreMasked<uint32_t>(data, row);
    }
}

void TBmpReader::StorePackedIndexes(const uint8_t* data, int row) {
    const int bits = fHeader.BitCount, perByte = 8 / bits, mask = (1 << bits) - 1;
    // The leftmost pixel sits in the highest bits. With 4 bits, pixel 3 is in byte 3 / 2 = 1 and
    // is shifted by 8 - 4 - 1 * 4 = 0, pixel 2 of the same byte by 4.
    for (int x = 0; x < fBitmap.Width(); ++x)
        fIndexes[size_t(x)] = uint8_t(data[x / perByte] >> (8 - bits - x % perByte * bits) & mask);
    StoreIndexes(fIndexes.data(), row);
}

// Takes one index per byte, from StorePackedIndexes or straight from the run-length decoder.
void TBmpReader::StoreIndexes(const uint8_t* indexes, int row) {
    const int width = fBitmap.Width();
    if (fBitmap.PixelFormat() == px8p)
        std::copy_n(indexes, width, fBitmap.Scanline(BitmapRow(row)));
    else
        std::transform(indexes, indexes + width, fBitmap.Row<TRGB>(BitmapRow(row)),
                       [this](uint8_t index) { return fPalette[index]; });
}

template <typename Pixel>
void TBmpReader::StoreMasked(const uint8_t* data, int row) {
    const int y = BitmapRow(row), width = fBitmap.Width();
    // The little-endian words of the file are used as they are, so this relies on a machine with
    // the same byte order.
    const Pixel* pixels = reinterpret_cast<const Pixel*>(data);
    if (fBitmap.PixelFormat() == px16g) {
        std::copy_n(pixels, width, fBitmap.Row<Pixel>(y));
    } else if (fBitmap.PixelFormat() == px32RGB) {
        std::transform(pixels, pixels + width, fBitmap.Row<TRGBA>(y), [&header = fHeader](Pixel pixel) {
            return TRGBA{header.Blue.Value(pixel), header.Green.Value(pixel), header.Red.Value(pixel),
                         header.Alpha.Value(pixel)};
        });
    } else if (fHeader.IsGray) {
        std::transform(pixels, pixels + width, fBitmap.Row<TRGB>(y), [](Pixel pixel) {
            // Keeps the top eight bits: 0xABCD becomes 0xAB.
            const auto gray = uint8_t(pixel >> (sizeof(Pixel) * 8 - 8));
            return TRGB{gray, gray, gray};
        });
    } else {
        std::transform(pixels, pixels + width, fBitmap.Row<TRGB>(y), [&header = fHeader](Pixel pixel) {
            return TRGB{header.Blue.Value(pixel), header.Green.Value(pixel), header.Red.Value(pixel)};
        });
    }
    // Uses the same y as the colours, so mask and picture stay aligned in bottom-up files too.
    if (fAlpha && fHeader.Alpha.Mask != 0)
        std::transform(pixels, pixels + width, fAlpha->GetScanline(y),
                       [&alpha = fHeader.Alpha](Pixel pixel) { return alpha.Value(pixel); });
}

// With these depths, 8 / BitCount in StorePackedIndexes has no remainder, and the last branch of
// StoreRow is left with 32 bits. Embedded JPEG and PNG files have higher coding numbers and are
// refused here.
static bool CanRead(const TBmpHeader& header) {
    static constexpr std::array<int, 7> depths = {1, 2, 4, 8, 16, 24, 32};
    return std::find(depths.begin(), depths.end(), header.BitCount) != depths.end() &&
           header.Coding <= bcBitFields;
}

void ReadBmpPixels(const TBmpPixels& pixels, TPXBitmap& bitmap, TProgressRec& progress) {
    const TBmpHeader& header = pixels.Header;
    if (!CanRead(header))
        throw EImageDataError("BMP", FormatTextDot("%d bits a pixel in coding %d can't be read",
                                                   header.BitCount, header.Coding));
    const int64_t left = BytesLeft(pixels.Stream);
    // A stated size can't exceed what the stream has: 5000 with 4000 bytes left gives 4000.
    const int64_t dataBytes = pixels.Size > 0 ? std::min(pixels.Size, left) : left;
    const bool hasRuns = header.Coding == bcRLE4 || header.Coding == bcRLE8;
    // Two bytes of run-length data can stand for 255 pixels, so a small amount of data doesn't
    // contradict a large picture there. Plain rows have no such gain.
    AllocateImage(bitmap, "BMP", header.Width, header.Height, pixels.Format,
                  {dataBytes, header.BitCount, hasRuns ? ExpansionUnlimited : ExpansionNone});
    TBmpReader(pixels, bitmap, progress).Read(dataBytes);
}

}
