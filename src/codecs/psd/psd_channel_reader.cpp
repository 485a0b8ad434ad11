/*
 * Turns the stored rows of a channel into samples of a bitmap, whatever their compression. The
 * constructor reads the compression number and then, for PackBits, the table of row lengths, or
 * for the zip kinds all the data at once. ReadChannel takes row after row through ReadRow into the
 * buffer fRow, and StoreRow converts each to the bitmap's format. The place in the data carries
 * over between calls, so channels must be read in stored order.
 */
#include <cmath>
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/pack_bits.h"
#include "codecs/psd/psd_channels.h"
#include "foundation/storage/bits.h"
#include "platform/text/text.h"
#include "processing/tone/tone.h"

namespace pixolan {

// The members are initialized in the order of their declaration, so the compression number is
// taken before BytesLeft is asked. Its 2 bytes count in `length`; the clamp turns a shorter length
// into 0.
TPsdChannelReader::TPsdChannelReader(TStream& stream, const TPSDHeader& header, int64_t length, int width,
                                     int64_t rowCount)
    : fStream(stream), fHeader(header), fWidth(width), fRowCount(rowCount),
      fRowSize(CalcRowLength(width, header.Depth, 8)), fCompression(ReadBigEndian<uint16_t>(stream)),
      fDataSize(std::clamp<int64_t>(length - 2, 0, BytesLeft(stream))) {
    if (fCompression > psdZipPredicted)
        throw EImageDataError("PSD", FormatTextDot("compression %d is unknown", fCompression));
    if (fCompression == psdPackBits) {
        const int64_t tableSize = rowCount * header.RowLengthSize();
        if (tableSize > fDataSize)
            throw EImageDataError("PSD", "the list of row lengths is cut off");
        fRowLengths.CopyFrom(stream, tableSize);
        fRowLengths.SetPosition(0);
        fDataSize -= tableSize;
    } else if (fCompression != psdRaw) {
        fPacked = ReadExactly(stream, fDataSize, "PSD");
        fInflater = std::make_unique<TInflater>(fPacked.constData(), fPacked.size());
    }
    fLeft = fDataSize;
}

TPsdChannelReader::~TPsdChannelReader() = default;

TImageData TPsdChannelReader::Data(int channels) const {
    return {fDataSize, fHeader.Depth * channels,
            fCompression == psdRaw        ? ExpansionNone
            : fCompression == psdPackBits ? ExpansionRunLength
                                          : ExpansionDeflate};
}

// Calculates in double, as the product of sizes from a header may exceed 64 bits. fRowCount
// already covers all rows of this reader, hence the one channel.
bool TPsdChannelReader::IsLongEnough() const {
    return double(fRowSize) * double(fRowCount) <= Data(1).MostSampleBytes();
}

bool TPsdChannelReader::UnpackRow() {
    const int64_t length = ReadPsdLength(fRowLengths, fHeader.RowLengthSize());
    // Checked before the buffer grows, so that a wrong length can't ask for more memory than there
    // is data.
    if (length > fLeft)
        return false;
    fLeft -= length;
    fPacked.resize(length);
    fStream.ReadBuffer(fPacked.data(), length);
    std::span packed(reinterpret_cast<const uint8_t*>(fPacked.constData()), size_t(length));
    // A row that unpacks to too few bytes ends in zeros, not in remains of the row before it.
    std::fill(fRow.begin() + DecodePackBits(packed, fRow), fRow.end(), 0);
    return true;
}

// Undoes the prediction: each sample is stored as the difference to the one before it. Rows of floats have
// the first bytes of all samples first, then the second ones and so on, and the differences are those of
// bytes.
void TPsdChannelReader::UndoPrediction() {
    // The sum wraps at 65536, which makes negative differences work: 00 05 FF FF becomes 5 and 4.
    if (fHeader.Depth == 16) {
        uint16_t sum = 0;
        for (uint8_t* sample = fRow.data(); sample != fRow.data() + fRow.size(); sample += 2)
            qToBigEndian(sum += qFromBigEndian<uint16_t>(sample), sample);
        return;
    }
    for (size_t i = 1; i < fRow.size(); ++i)
        fRow[i] += fRow[i - 1];
    if (fHeader.Depth == 32) {
        const std::vector<uint8_t> sorted = fRow;
        // With a width of 3, byte 5 of the row is byte 1 of sample 1, and comes from 1 * 3 + 1 = 4
        // in the sorted bytes.
        for (size_t i = 0; i < fRow.size(); ++i)
            fRow[i] = sorted[i % 4 * size_t(fWidth) + i / 4];
    }
}

// Returns false when the data ends.
bool TPsdChannelReader::ReadRow() {
    if (fCompression == psdPackBits)
        return UnpackRow();
    if (fCompression == psdRaw)
        return (fLeft -= fRowSize) >= 0 && fStream.Read(fRow.data(), fRowSize) == fRowSize;
    if (fInflater->Read(fRow.data(), fRowSize) != fRowSize)
        return false;
    if (fCompression == psdZipPredicted)
        UndoPrediction();
    return true;
}

// Converts linear light, which floats contain, to 0 to 1 with a gamma of 2.2.
static double Brightness(const uint8_t* sample) {
    // NaN and negative light fail both comparisons and give 0, so the casts in StoreRow stay in
    // range. Light of 0.5 gives 0.73, which is 186 in eight bits.
    const float light = std::bit_cast<float>(qFromBigEndian<uint32_t>(sample));
    return light >= 1 ? 1 : light > 0 ? std::pow(double(light), 1 / 2.2) : 0;
}

void TPsdChannelReader::StoreRow(TPXPixelFormat format, int channel, uint8_t* target) const {
    const uint8_t* row = fRow.data();
    if (format == px1g) {
        std::memcpy(target, row, fRow.size());
        InvertBytes(target, fRowSize); // in the file a set bit is black
        return;
    }
    auto store = [=, width = int64_t(fWidth), step = PixelFormatChannelCount(format)](auto sampleAt) {
        auto* samples = reinterpret_cast<decltype(sampleAt(0))*>(target) + PsdSampleIndex(format, channel);
        for (int64_t x = 0; x < width; ++x)
            samples[x * step] = sampleAt(x);
    };
    const bool isWide = format == px16g || format == px48RGB;
    if (fHeader.Depth == 32 && isWide) {
        store([=](int64_t x) { return uint16_t(Brightness(row + 4 * x) * 65535); });
    } else if (fHeader.Depth == 32) {
        store([=](int64_t x) { return uint8_t(Brightness(row + 4 * x) * 255); });
    } else if (isWide) {
        store([=](int64_t x) { return qFromBigEndian<uint16_t>(row + 2 * x); });
    } else {
        // Of a 16-bit sample only the first, high byte is used. The file stores the a and b of Lab
        // with an offset of 128, while the bitmap has signed bytes: 100 becomes 228, which is -28.
        const int size = fHeader.Depth / 8, middle = format == pxCIELab && channel > 0 ? 128 : 0;
        store([=](int64_t x) { return uint8_t(row[x * size] - middle); });
    }
}

bool TPsdChannelReader::ReadChannel(TPXBitmap& bitmap, int channel, TRowProgress& progress) {
    fRow.resize(size_t(fRowSize));
    for (int y = 0; y < bitmap.Height(); ++y) {
        if (!ReadRow())
            throw DataEndsInRow("PSD", y, bitmap.Height());
        StoreRow(bitmap.PixelFormat(), channel, bitmap.Scanline(y));
        if (!progress.Advance())
            return false;
    }
    return true;
}

}
