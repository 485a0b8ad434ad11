#include <algorithm>
#include <cstring>

#include <QtEndian>

#include "codecs/tiff/tiff_rows.h"
#include "platform/text/text.h"

namespace pixolan {

TTIFFRowReader::TTIFFRowReader(const TTIFFReaderContext& page, const QByteArray& data, int width, int samples)
    : fPage(page), fData(reinterpret_cast<const uint8_t*>(data.constData())), fSize(data.size()),
      fWidth(width), fSamples(samples), fRowBytes((int64_t(width) * samples * page.BitsPerSample + 7) / 8) {
    constexpr int64_t LongestRow = 1 << 28;
    if (fRowBytes > LongestRow)
        throw EImageDataError(
            "TIFF", FormatTextDot("a row of %d bytes, at most %d are possible", fRowBytes, LongestRow));
    switch (page.Compression) {
    case tcLZW:
        fLZW = std::make_unique<TTIFFLZWDecoder>(fData, fSize);
        break;
    case tcAdobeDeflate:
    case tcDeflate:
        fInflater = std::make_unique<TInflater>(fData, fSize);
        break;
    case tcHuffman:
    case tcGroup3:
    case tcGroup4:
        if (page.BitsPerSample != 1 || samples != 1)
            throw EImageDataError("TIFF", "fax coding of pixels that have more than one bit");
        fFax = std::make_unique<TFax>(fData, fSize, width);
        break;
    case tcNone:
    case tcPackBits:
        break;
    default:
        throw EImageDataError("TIFF", FormatTextDot("compression %d is not known", page.Compression));
    }
}

bool TTIFFRowReader::NextRow(uint8_t* row) {
    const int64_t got = Decompress(row);
    if (got < fRowBytes)
        std::memset(row + got, 0, size_t(fRowBytes - got));
    const bool predictable = fLZW || fInflater;
    if (predictable && fPage.Predictor == 3 && fPage.IsFloat()) {
        UndoFloatPredictor(row);
    } else {
        const int64_t count = int64_t(fWidth) * fSamples;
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
    return got == fRowBytes;
}

int64_t TTIFFRowReader::Decompress(uint8_t* row) {
    if (fLZW)
        return fLZW->Read(row, fRowBytes);
    if (fInflater)
        return fInflater->Read(row, fRowBytes);
    if (fFax) {
        const bool hasData = !fFax->Input.AtEnd();
        DecodeFax(row);
        return hasData ? fRowBytes : 0;
    }
    if (fPage.Compression == tcPackBits)
        return DecodePackBits(row);
    const int64_t count = std::min(fRowBytes, fSize - fPosition);
    std::memcpy(row, fData + fPosition, size_t(count));
    fPosition += count;
    return count;
}

// Each row is packed by itself: what a run has left at the end of the row is dropped.
int64_t TTIFFRowReader::DecodePackBits(uint8_t* row) {
    int64_t done = 0;
    while (done < fRowBytes && fPosition < fSize) {
        const int8_t header = int8_t(fData[fPosition++]);
        if (header >= 0) {
            const int64_t count = std::min<int64_t>(header + 1, fSize - fPosition);
            std::memcpy(row + done, fData + fPosition, size_t(std::min(count, fRowBytes - done)));
            fPosition += count;
            done += count;
        } else if (header != -128 && fPosition < fSize) {
            const int64_t count = 1 - header;
            std::memset(row + done, fData[fPosition++], size_t(std::min(count, fRowBytes - done)));
            done += count;
        }
    }
    return std::min(done, fRowBytes);
}

void TTIFFRowReader::DecodeFax(uint8_t* row) {
    if (fPage.Compression == tcHuffman)
        DecodeCCITTRowMH(fFax->Input, fFax->Row);
    else if (fPage.Compression == tcGroup3 && !(fPage.T4Options & 1))
        DecodeCCITTRow1D(fFax->Input, fFax->Row);
    else
        DecodeCCITTRow2D(fFax->Input, fPage.Compression == tcGroup3 ? cgGroup3 : cgGroup4, fFax->Above,
                         fFax->Row);
    // White runs are bits of 0 in the file's own terms.
    fFax->Row.Paint(row);
    std::transform(row, row + fRowBytes, row, [](uint8_t bits) { return uint8_t(~bits); });
    std::swap(fFax->Above, fFax->Row);
}

// Each sample is the difference to the one of the pixel on its left.
template <typename T>
static void SumUp(uint8_t* row, int64_t count, int samples) {
    T value, left;
    for (int64_t i = samples; i < count; ++i) {
        std::memcpy(&left, row + (i - samples) * int64_t(sizeof(T)), sizeof(T));
        std::memcpy(&value, row + i * int64_t(sizeof(T)), sizeof(T));
        value = T(value + left);
        std::memcpy(row + i * int64_t(sizeof(T)), &value, sizeof(T));
    }
}

void TTIFFRowReader::UndoPredictor(uint8_t* row) {
    const int64_t count = int64_t(fWidth) * fSamples;
    switch (fPage.BitsPerSample) {
    case 8:
        return SumUp<uint8_t>(row, count, fSamples);
    case 16:
        return SumUp<uint16_t>(row, count, fSamples);
    case 32:
        return SumUp<uint32_t>(row, count, fSamples);
    case 64:
        return SumUp<uint64_t>(row, count, fSamples);
    }
}

// The row holds the highest bytes of all samples, then the next ones, and so on, as differences.
void TTIFFRowReader::UndoFloatPredictor(uint8_t* row) {
    const int bytes = fPage.BitsPerSample / 8;
    const int64_t count = int64_t(fWidth) * fSamples;
    SumUp<uint8_t>(row, fRowBytes, fSamples);
    fScratch.assign(row, row + fRowBytes);
    for (int64_t i = 0; i < count; ++i)
        for (int b = 0; b < bytes; ++b)
            row[i * bytes + b] = fScratch[size_t((bytes - 1 - b) * count + i)];
}

}
