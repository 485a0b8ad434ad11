/*
 * Writes a picture as a bitmap file with 1, 4, 8, 24 or 32 bits a pixel. The constructor chooses
 * depth, header and compression from the parameters, PreparePicture brings picture and palette
 * into that form, and Write puts headers, palette and rows into the stream. The sizes are known
 * last, so the headers are written twice and the stream must be able to go back. Changes of format
 * and the removal of alpha work on a copy, so the caller's bitmap keeps both.
 */
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/bmp_pixels.h"
#include "codecs/bmp/bmp_rle.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "codecs/row_progress.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "processing/convert/color_reduction.h"

namespace pixolan {

namespace {

// fImage points to the caller's bitmap or to fCopy, and fAlpha is reached through the copy, so
// fCopy must stay in place as long as they are used.
class TBmpWriter {
public:
    TBmpWriter(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
               bool handleTransparency);
    void Write();

private:
    void PreparePicture();
    void WriteHeaders(int64_t fileSize, int64_t dataOffset);
    void WritePalette();
    void WriteRow(int y);
    void FillRow(int y, uint8_t* row);
    void PackIndexes(uint8_t* row) const;

    TStream& fStream;
    TIOParams& fParams;
    TRowProgress fProgress;
    TPXBitmap* fImage;
    std::unique_ptr<TPXBitmap> fCopy;
    const TPXBitmap* fAlpha = nullptr;
    int fBitCount = 24;
    bool fIsCore;       // the oldest header, with 16-bit sizes and palette entries of 3 bytes
    bool fIsCompressed; // run lengths
    std::unique_ptr<TIndexedPicture> fIndexed;
    std::vector<TRGB> fPalette;
    std::vector<uint8_t> fIndexes;
    std::vector<uint8_t> fRow;
};

}

TBmpWriter::TBmpWriter(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       bool handleTransparency)
    : fStream(stream), fParams(params), fProgress(progress, bitmap.Height()), fImage(&bitmap) {
    const bool hasAlpha = bitmap.HasAlphaChannel() || bitmap.PixelFormat() == px32RGB;
    // A requested depth of 1 or 4 wins over alpha, and so does a single sample per pixel. If no
    // branch applies, the depth stays at 24.
    if (params.BitsPerSample == 1 || params.BitsPerSample == 4)
        fBitCount = params.BitsPerSample;
    else if (params.SamplesPerPixel == 1)
        fBitCount = 8;
    else if (hasAlpha && handleTransparency)
        fBitCount = 32;
    // The oldest header has no channel masks, so 32 bits take a newer one even if OS/2 1.x is
    // asked for. It has no field for the coding either, which rules out run lengths.
    fIsCore = params.BMP_Version == ioBMP_BMOS2V1 && fBitCount != 32;
    fIsCompressed = params.BMP_Compression == ioBMP_RLE && !fIsCore && (fBitCount == 4 || fBitCount == 8);

    const bool needsColors = fBitCount >= 24 && bitmap.PixelFormat() != px24RGB;
    // Alpha needs the copy even if the format fits, as its removal below would otherwise change
    // the caller's bitmap.
    if (needsColors || hasAlpha) {
        fCopy = std::make_unique<TPXBitmap>(bitmap);
        fCopy->SetPixelFormat(px24RGB);
        fImage = fCopy.get();
    }
    if (fBitCount == 32)
        fAlpha = &fImage->AlphaChannel()->GetAtSize(fImage->Width(), fImage->Height(), px8g);
    else if (hasAlpha)
        fImage->RemoveAlphaChannel(true, clWhite);
}

void TBmpWriter::PreparePicture() {
    if (fBitCount == 1) {
        // Black comes first because FillRow copies the bits of a px1g picture as they are, with 0
        // for black.
        fPalette = {{0, 0, 0}, {255, 255, 255}};
        if (fImage->PixelFormat() != px1g) {
            TBilevelCopy copy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod);
            fPalette.assign(copy.Colors.begin(), copy.Colors.end());
            // fImage may point to the old fCopy, so the new bitmap is finished before the old one
            // goes away.
            fCopy = std::move(copy.Bitmap);
            fImage = fCopy.get();
        }
    } else if (fBitCount <= 8) {
        fIndexed = std::make_unique<TIndexedPicture>(*fImage, 1 << fBitCount);
        fPalette = fIndexed->Palette();
        fIndexes.resize(size_t(fImage->Width()));
    }
    if (!fPalette.empty())
        fParams.InitColorMap(int(fPalette.size()), fPalette.data());
    // The new bytes are 0, which also clears the padding after the pixels: 3 pixels of 24 bits
    // fill 9 of 12 bytes.
    fRow.resize(size_t(CalcRowLength(fImage->Width(), fBitCount)));
}

// Write calls this twice, first with zeros. Both calls must produce the same number of bytes, or
// the second would run into the palette, so nothing that affects the header size may change in
// between. Together with the 14 bytes of the file header it is 26, 54, 78 or 122 bytes.
void TBmpWriter::WriteHeaders(int64_t fileSize, int64_t dataOffset) {
    fStream.WriteBuffer("BM", 2);
    fStream.WriteValue(uint32_t(fileSize));
    fStream.WriteValue(uint32_t(0));
    fStream.WriteValue(uint32_t(dataOffset));
    if (fIsCore) {
        fStream.WriteValue(uint32_t(12));
        for (int value : {fImage->Width(), fImage->Height(), 1, fBitCount})
            fStream.WriteValue(uint16_t(value));
        return;
    }
    // 300 dpi become 300 * 39.37 = 11,811 pixels a metre. Without a known resolution both fields
    // are 0.
    const double inchesPerMetre = HasDpiToWrite(fParams) ? 100 / 2.54 : 0;
    constexpr uint32_t UsualSize = 40, SizeOfOS2 = 64, SizeWithMasks = 108;
    const uint32_t size = fAlpha                                 ? SizeWithMasks
                          : fParams.BMP_Version == ioBMP_BMOS2V2 ? SizeOfOS2
                                                                 : UsualSize;
    fStream.WriteValue(size);
    fStream.WriteValue(int32_t(fImage->Width()));
    // A positive height means that the bottom row comes first, which is the order in which Write
    // goes through the picture.
    fStream.WriteValue(int32_t(fImage->Height()));
    fStream.WriteValue(uint16_t(1));
    fStream.WriteValue(uint16_t(fBitCount));
    fStream.WriteValue(uint32_t(fAlpha           ? bcBitFields
                                : !fIsCompressed ? bcNone
                                : fBitCount == 4 ? bcRLE4
                                                 : bcRLE8));
    fStream.WriteValue(uint32_t(fileSize - dataOffset));
    fStream.WriteValue(int32_t(std::nearbyint(fParams.ExactDpiX() * inchesPerMetre)));
    fStream.WriteValue(int32_t(std::nearbyint(fParams.ExactDpiY() * inchesPerMetre)));
    fStream.WriteValue(uint32_t(fBitCount <= 8 ? 1 << fBitCount : 0));
    // The remainder is taken before the shift. It turns 32 into 0, as a shift by the full width of
    // the type is undefined; the field is then 1, while 8 bits give 256.
    fStream.WriteValue(1u << fBitCount % 32); // important colours
    uint32_t rest = size - UsualSize;
    if (fAlpha) {
        // Many readers take the fourth bytes for alpha only if a mask says so.
        constexpr uint32_t Masks[] = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000}, SRGB = 0x73524742;
        for (const uint32_t value : Masks)
            fStream.WriteValue(value);
        fStream.WriteValue(SRGB);
        // Of the 68 bytes beyond the usual 40, these values take 20, so 48 zeros remain. The OS/2
        // header gets 24 zeros.
        rest -= sizeof Masks + sizeof SRGB;
    }
    fStream.WriteBytes(QByteArray(rest, '\0'));
}

void TBmpWriter::WritePalette() {
    for (const TRGB& color : fPalette) {
        // 16 colours take 64 bytes, or 48 with the oldest header.
        fStream.WriteValue(color);
        if (!fIsCore)
            fStream.WriteValue(uint8_t(0));
    }
}

// Deals with 4 and 8 bits, the depths for which PreparePicture creates fIndexed.
void TBmpWriter::PackIndexes(uint8_t* row) const {
    if (fBitCount == 8)
        std::copy(fIndexes.begin(), fIndexes.end(), row);
    else
        PackNibbles(fIndexes, row);
}

void TBmpWriter::FillRow(int y, uint8_t* row) {
    if (fIndexed) {
        fIndexed->GetRow(y, fIndexes.data());
        PackIndexes(row);
    } else if (fAlpha) {
        const TRGB* colors = fImage->Row<TRGB>(y);
        const uint8_t* alpha = fAlpha->Scanline(y);
        // The byte order has to fit the masks in the header: in a little-endian number, 0x00FF0000
        // is the third byte, which is red.
        for (int x = 0; x < fImage->Width(); ++x, row += 4) {
            row[0] = colors[x].b;
            row[1] = colors[x].g;
            row[2] = colors[x].r;
            row[3] = alpha[x];
        }
    } else {
        // Serves 1 and 24 bits: 10 pixels take 2 or 30 bytes.
        std::copy_n(fImage->Scanline(y), (int64_t(fImage->Width()) * fBitCount + 7) / 8, row);
    }
}

void TBmpWriter::WriteRow(int y) {
    // Coded rows differ in length and go out without fRow and its padding. fIndexed is set here,
    // as run lengths are chosen for 4 and 8 bits alone.
    if (fIsCompressed) {
        fIndexed->GetRow(y, fIndexes.data());
        fStream.WriteBytes((fBitCount == 4 ? BmpEncodeRLE4Row : BmpEncodeRLE8Row)(fIndexes));
    } else {
        FillRow(y, fRow.data());
        fStream.WriteBuffer(fRow.data(), int64_t(fRow.size()));
    }
}

void TBmpWriter::Write() {
    // Has to come first: it may replace fImage, and it sets the palette that is written below.
    PreparePicture();
    // The bitmap may begin anywhere in the stream, so its size and the offset of the pixels count
    // from here.
    const int64_t start = fStream.Position();
    WriteHeaders(0, 0);
    WritePalette();
    const int64_t dataStart = fStream.Position();
    for (int y = fImage->Height() - 1; y >= 0; --y) {
        WriteRow(y);
        // Stopping here leaves the sizes in the headers at 0.
        if (!fProgress.Advance())
            return;
    }
    // The last row has already brought its end-of-line code. The length is given because the text
    // begins with a zero byte.
    if (fIsCompressed)
        fStream.WriteBuffer("\0\1", 2); // end of the bitmap
    const int64_t end = fStream.Position();
    fStream.SetPosition(start);
    WriteHeaders(end - start, dataStart - start);
    // Leaves the stream behind the bitmap instead of behind its headers.
    fStream.SetPosition(end);
}

void BmpWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    bool handleTransparency) {
    RunCodec(progress, [&] {
        if (bitmap.IsEmpty())
            throw EImageDataError("BMP", "there is no picture to write");
        // The sizes go into 16 bits there, where 65,536 would turn into 0.
        if (params.BMP_Version == ioBMP_BMOS2V1 && std::max(bitmap.Width(), bitmap.Height()) > 0xFFFF)
            throw EImageDataError("BMP",
                                  "the header of OS/2 1.x has no room for more than 65,535 pixels a side");
        TBmpWriter(stream, bitmap, params, progress, handleTransparency).Write();
    });
}

}
