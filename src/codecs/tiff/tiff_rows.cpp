/*
 * Unpacks the data of one strip or tile into rows of little-endian samples. Start picks the
 * decoder for the compression and must be called for each block before its rows are read. NextRow
 * then lets Decompress fill one row, corrects the byte order and undoes the predictor. Deflate,
 * and PackBits with shared colours, are unpacked into fUnpacked as a whole where possible, after
 * which fData points there and the rows are merely copied.
 */
#include <algorithm>
#include <cstring>

#include <QtEndian>

#include "codecs/coding/deflate.h"
#include "codecs/coding/pack_bits.h"
#include "codecs/tiff/tiff_rows.h"
#include "platform/memory.h"

namespace pixolan {

TTIFFRowReader::TTIFFRowReader(const TTIFFReaderContext& page, const TTIFFRowForm& form)
    : fPage(page), fForm(form) {}

void TTIFFRowReader::Start(const QByteArray& data, int visibleWidth) {
    // Only the pointer is kept, so `data` must live until the last row has been read.
    fData = reinterpret_cast<const uint8_t*>(data.constData());
    fSize = data.size();
    fPosition = 0;
    fNeededBytes = fForm.Bytes;
    switch (fPage.Compression) {
    case tcLZW:
        fLZW = std::make_unique<TTIFFLZWDecoder>(fData, fSize);
        break;
    case tcAdobeDeflate:
    case tcDeflate:
        StartInflating();
        break;
    case tcHuffman:
    case tcGroup3:
    case tcGroup4:
        if (fPage.BitsPerSample != 1 || fForm.Samples != 1)
            throw EImageDataError("TIFF", "fax compression needs pixels of one bit");
        fFax = std::make_unique<TFax>(fData, fSize, fForm.Width);
        break;
    case tcJPEG:
        // The decoder is kept for the following blocks, unlike those for LZW and fax.
        if (!fJPEG)
            fJPEG = std::make_unique<TTIFFJPEGDecoder>(fPage);
        if (fSize > 0)
            fJPEG->Start(data, fForm.Samples);
        // Some writers cut off the last tiles at the edge of the picture.
        fNeededBytes = int64_t(visibleWidth) * fForm.Samples;
        break;
    case tcPackBits:
        if (fPage.IsSubsampled())
            UnpackBlock();
        break;
    }
}

// Inflates the block at once, and then reads it as if it had never been compressed. Works row by row if that
// would take too much memory, or if the data is damaged.
void TTIFFRowReader::StartInflating() {
    constexpr int64_t MostAtOnce = 128 << 20;
    // Decompress would otherwise prefer the inflater of an earlier block to the unpacked data.
    fInflater.reset();
    // The smaller limit counts, so a few bytes of data can't claim the memory of a huge block.
    if (const int64_t room = std::min(fForm.BlockBytes(), fSize * ExpansionDeflate); room <= MostAtOnce) {
        fUnpacked.resize(room);
        PreferLargePages(fUnpacked.data(), room);
        auto* output = reinterpret_cast<uint8_t*>(fUnpacked.data());
        if (const int64_t size = InflateWhole({fData, size_t(fSize)}, {output, size_t(room)}); size >= 0) {
            fData = output;
            fSize = size;
            return;
        }
    }
    // fData still points to the packed data here, as it changes only on success.
    fInflater = std::make_unique<TInflater>(fData, fSize);
}

// The row is filled in any case; false means that fewer bytes than needed were found. The missing
// ones are set to 0 before the predictor is undone, so with Predictor 2 they are differences of 0
// and repeat the last pixel.
bool TTIFFRowReader::NextRow(uint8_t* row) {
    const int64_t got = Decompress(row);
    if (got < fForm.Bytes)
        std::memset(row + got, 0, size_t(fForm.Bytes - got));
    const bool predictable = fLZW || IsDeflate(fPage.Compression);
    // The bytes are ordered by significance here, whatever the byte order of the file, so they
    // must not be swapped.
    if (predictable && fPage.Predictor == 3 && fPage.IsFloat()) {
        UndoFloatPredictor(row);
    } else {
        const int64_t count = fForm.Bytes * 8 / fPage.BitsPerSample;
        // Must come before the sums, which carry from the low byte to the high one.
        if (!fPage.MainIFD.LittleEndian) {
            if (fPage.BitsPerSample == 16)
                qbswap<2>(row, count, row);
            else if (fPage.BitsPerSample == 32)
                qbswap<4>(row, count, row);
            else if (fPage.BitsPerSample == 64)
                qbswap<8>(row, count, row);
        }
        if (predictable && fPage.Predictor == 2)
            UndoPredictor(row);
    }
    return got >= fNeededBytes;
}

int64_t TTIFFRowReader::Decompress(uint8_t* row) {
    if (fLZW)
        return fLZW->Read(row, fForm.Bytes);
    if (fInflater)
        return fInflater->Read(row, fForm.Bytes);
    if (fJPEG)
        return fSize > 0 ? fJPEG->ReadRow(row, fForm.Bytes) : 0;
    if (fFax) {
        // Asked before decoding, since the last row may use up the input and is still valid.
        const bool hasData = !fFax->Input.AtEnd();
        return DecodeFax(row) && hasData ? fForm.Bytes : 0;
    }
    if (fPage.Compression == tcPackBits && !fPage.IsSubsampled())
        return UnpackRow(row);
    const int64_t count = std::min(fForm.Bytes, fSize - fPosition);
    std::memcpy(row, fData + fPosition, size_t(count));
    fPosition += count;
    return count;
}

// Rows that share their colours are packed together, and runs may continue in the next row.
void TTIFFRowReader::UnpackBlock() {
    std::span<const uint8_t> packed(fData, size_t(fSize));
    fUnpacked.resize(std::min(fForm.BlockBytes(), fSize * ExpansionRunLength));
    auto* output = reinterpret_cast<uint8_t*>(fUnpacked.data());
    fSize = DecodePackBits(packed, {output, size_t(fUnpacked.size())});
    fData = output;
}

// All other rows are packed separately.
int64_t TTIFFRowReader::UnpackRow(uint8_t* row) {
    std::span<const uint8_t> packed(fData + fPosition, size_t(fSize - fPosition));
    const int64_t done = DecodePackBits(packed, {row, size_t(fForm.Bytes)});
    // DecodePackBits shortens `packed` to what is left: with 60 of 100 bytes left, the next row
    // starts at 40.
    fPosition = fSize - int64_t(packed.size());
    return done;
}

bool TTIFFRowReader::DecodeFax(uint8_t* row) {
    bool hasRow = true;
    if (fPage.Compression == tcHuffman)
        DecodeCCITTRowMH(fFax->Input, fFax->Row);
    else if (fPage.Compression == tcGroup3 && !(fPage.T4Options & 1))
        DecodeCCITTRow1D(fFax->Input, fFax->Row);
    else
        hasRow = DecodeCCITTRow2D(fFax->Input, fPage.Compression == tcGroup3 ? cgGroup3 : cgGroup4,
                                  fFax->Above, fFax->Row);
    // In the file, white runs are bits of 0.
    fFax->Row.Paint(row);
    std::transform(row, row + fForm.Bytes, row, [](uint8_t bits) { return uint8_t(~bits); });
    // The next row may be coded as changes to this one, so it becomes the row above.
    std::swap(fFax->Above, fFax->Row);
    return hasRow;
}

// Each sample is stored as the difference to that of the pixel on its left.
template <typename T>
static void SumUp(uint8_t* row, int64_t count, int samples) {
    // The first pixel is stored whole, so the sums start with the second. They wrap around: in
    // bytes, 250 and a difference of 10 give 4. The copies allow rows that aren't aligned for T.
    T value, left;
    for (int64_t i = samples; i < count; ++i) {
        std::memcpy(&left, row + (i - samples) * int64_t(sizeof(T)), sizeof(T));
        std::memcpy(&value, row + i * int64_t(sizeof(T)), sizeof(T));
        value = T(value + left);
        std::memcpy(row + i * int64_t(sizeof(T)), &value, sizeof(T));
    }
}

// Does the same for bytes, with the sums in registers.
template <int Samples>
static void SumUpBytes(uint8_t* row, int64_t count) {
    uint8_t sums[Samples] = {};
    for (const uint8_t* last = row + count - Samples; row <= last; row += Samples)
#pragma GCC unroll 4
        for (int i = 0; i < Samples; ++i)
            row[i] = sums[i] += row[i];
}

void TTIFFRowReader::UndoPredictor(uint8_t* row) {
    const int64_t count = fForm.Bytes * 8 / fPage.BitsPerSample;
    // Other depths have no case and keep their differences.
    switch (fPage.BitsPerSample) {
    case 8:
        if (fForm.Samples == 1)
            return SumUpBytes<1>(row, count);
        if (fForm.Samples == 3)
            return SumUpBytes<3>(row, count);
        if (fForm.Samples == 4)
            return SumUpBytes<4>(row, count);
        return SumUp<uint8_t>(row, count, fForm.Samples);
    case 16:
        return SumUp<uint16_t>(row, count, fForm.Samples);
    case 32:
        return SumUp<uint32_t>(row, count, fForm.Samples);
    case 64:
        return SumUp<uint64_t>(row, count, fForm.Samples);
    }
}

// The row contains the highest bytes of all samples, then the next ones, and so on, as differences.
void TTIFFRowReader::UndoFloatPredictor(uint8_t* row) {
    const int bytes = fPage.BitsPerSample / 8;
    const int64_t count = fForm.Bytes * 8 / fPage.BitsPerSample;
    // The sums run through the whole row as bytes, across the borders between the groups, and must
    // be complete before the bytes are rearranged.
    SumUp<uint8_t>(row, fForm.Bytes, fForm.Samples);
    fScratch.assign(row, row + fForm.Bytes);
    // With 3 samples of 32 bits, sample 1 takes its highest byte from position 1 and its lowest
    // from 3 * 3 + 1 = 10. The copy is needed because writing in place would destroy bytes that
    // are still to be read.
    for (int64_t i = 0; i < count; ++i)
        for (int b = 0; b < bytes; ++b)
            row[i * bytes + b] = fScratch[size_t((bytes - 1 - b) * count + i)];
}

}
