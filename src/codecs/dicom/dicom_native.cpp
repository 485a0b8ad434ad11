/*
 * Converts uncompressed pixel data to bitmaps and back. DicomReadNativeFrame chooses a pixel
 * format, lets TNativeReader find the frame, and then has it fill the bitmap row by row. Positions
 * are counted in bits, because packed rows and frames may begin inside a byte. TDicomNativeWriter
 * goes the other way and carries unfinished bits from row to row and frame to frame, so Finish
 * must follow the last frame.
 */
#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/coding/bit_order.h"
#include "codecs/dicom/dicom_elements.h"
#include "codecs/dicom/dicom_image.h"
#include "codecs/dicom/dicom_samples.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"
#include "platform/text/text.h"
#include "processing/rows/bits.h"

namespace pixolan {

// The stored bits decide, not the allocated ones: 8 bits in a cell of 16 give px8g, 12 give px16g.
// Packed cells of 12 bits need more than 8 stored bits, as ReadRow unpacks them into 16-bit rows.
TPXPixelFormat DicomSampleFormat(const TDicomImage& image) {
    const int allocated = image.BitsAllocated, stored = image.BitsStored;
    const bool inWholeBytes = allocated == 8 || allocated == 16 || allocated == 32;
    if (image.SamplesPerPixel == 1 && allocated == 1)
        return px1g;
    if (image.SamplesPerPixel == 1 && (inWholeBytes || (allocated == 12 && stored > 8)))
        return stored <= 8 ? px8g : stored <= 16 ? px16g : px32f;
    if (image.SamplesPerPixel == 3 && inWholeBytes && stored <= 16)
        return stored <= 8 ? px24RGB : px48RGB;
    throw EImageDataError("DICOM", FormatTextDot("%d samples of %d bits a pixel are not supported",
                                                 image.SamplesPerPixel, allocated));
}

// Whether two pixels share their colour, in the order Y, Y, Cb, Cr.
static bool HasPixelPairs(const TDicomImage& image) {
    return image.SamplesPerPixel == 3 && image.BitsAllocated == 8 && !image.IsPlanar &&
           image.PhotometricInterpretation == "YBR_FULL_422";
}

// The standard packs single bits from the lowest one on and across rows. Files without the tag for the high
// bit contain the rows of a bitmap instead.
static bool HasBitmapRows(const TDicomImage& image) {
    return image.BitsAllocated == 1 && image.HighBit < 0;
}

// A row of 10 single bits takes 16 bits in a bitmap, but 10 if packed. In pairs, two pixels share
// four bytes, which makes 16 bits for each pixel.
static int64_t RowBits(const TDicomImage& image) {
    if (HasBitmapRows(image))
        return (image.Width + 7) / 8 * 8;
    return int64_t(image.Width) * image.BitsAllocated * (HasPixelPairs(image) ? 2 : image.SamplesPerPixel);
}

// Counted in bits because a packed frame of 10 x 3 pixels has 30, so the next one starts inside
// the fourth byte.
int64_t DicomNativeFrameBits(const TDicomImage& image) {
    return RowBits(image) * image.Height;
}

namespace {

class TNativeReader {
public:
    // The stream must be at the first byte of the pixels when this is called.
    TNativeReader(TStream& stream, const TDicomElementHeader& pixels, const TDicomImage& image, int frame)
        : fStream(stream), fImage(image), fStart(stream.Position()),
          fSwapUnit(!pixels.IsBigEndian                                  ? 1
                    : image.BitsAllocated == 32                          ? 4
                    : image.BitsAllocated > 8 || pixels.DataType == dvOW ? 2
                                                                         : 1) {
        // Some writers forget a last byte or two.
        const int64_t frameBits = DicomNativeFrameBits(image), available = (BytesLeft(stream) + 2) * 8;
        // With 298 bytes left and frames of 100, (298 + 2) / 100 allows three frames, and Read
        // fills the two missing bytes with zeros. The first condition also prevents a division by
        // zero.
        if (frameBits > 0 && frame >= available / frameBits)
            throw EImageDataError("DICOM", "the file ends before the frame does");
        fFirstBit = frame * frameBits;
    }

    void ReadRow(int y, TPXBitmap& bitmap) {
        const int width = fImage.Width;
        const int64_t firstBit = fFirstBit + y * RowBits(fImage);
        uint8_t* row = bitmap.Scanline(y);
        if (fImage.BitsAllocated == 1) {
            ReadBits(firstBit, row);
        } else if (fImage.BitsAllocated == 12) {
            const uint8_t* bytes = Bytes(firstBit, RowBits(fImage));
            // Two samples share three bytes. The one at bit 12 starts in byte 1, and a shift by 4
            // brings it down; the mask removes the neighbour's bits from the other one.
            for (int x = 0, bit = firstBit % 8; x < width; ++x, bit += 12)
                bitmap.Row<uint16_t>(y)[x] = qFromLittleEndian<uint16_t>(bytes + bit / 8) >> bit % 8 & 0xFFF;
        } else if (HasPixelPairs(fImage)) {
            // With an odd width, a pair may lie across two rows.
            const int odd = int64_t(y) * width % 2;
            // With a width of 3, row 1 starts at bit 48, in the middle of the second pair. Going
            // back 16 bits reaches the start of that pair at bit 32.
            const uint8_t* bytes = Bytes(firstBit - odd * 16, (odd + width + 1) / 2 * 32);
            for (int x = 0; x < width; ++x) {
                const uint8_t* pair = bytes + (x + odd) / 2 * 4;
                bitmap.Row<TRGB>(y)[x] = {.b = pair[3], .g = pair[2], .r = pair[(x + odd) % 2]};
            }
        } else if (bitmap.BitCount() == fImage.BitsAllocated &&
                   (fSwapUnit == 1 || fImage.BitsAllocated > 8)) {
            // Cells that match the bitmap's pixels are read straight into the row. Single bytes
            // stored as big-endian words can't be: a row of 5 bytes would start or end inside a
            // word, and the wrong bytes would be swapped.
            Read(firstBit / 8, row, RowBits(fImage) / 8);
        } else if (bitmap.BitCount() == 8 * bitmap.ChannelCount()) {
            ReadSamples(y, bitmap.Row<uint8_t>(y));
        } else {
            ReadSamples(y, bitmap.Row<uint16_t>(y));
        }
    }

private:
    void Read(int64_t offset, uint8_t* target, int64_t count) {
        fStream.SetPosition(fStart + offset);
        // Bytes beyond the end of the file become zeros before the swap, so no old memory gets
        // into the image.
        std::fill(target + fStream.Read(target, count), target + count, 0);
        SwapDicomUnits(target, count, fSwapUnit);
    }

    // Returns the bytes that contain these bits, little-endian. They are valid until the next call.
    uint8_t* Bytes(int64_t firstBit, int64_t bitCount) {
        const int64_t unitBits = fSwapUnit * 8;
        // Widens the range to whole units so that they can be swapped. For 40 bits from bit 40 in
        // words of 2 bytes, it reads 6 bytes from byte 4 and returns a pointer to the second of
        // them.
        const int64_t first = firstBit / unitBits * fSwapUnit;
        fBuffer.resize((firstBit + bitCount + unitBits - 1) / unitBits * fSwapUnit - first);
        Read(first, fBuffer.data(), fBuffer.size());
        return fBuffer.data() + (firstBit / 8 - first);
    }

    void ReadBits(int64_t firstBit, uint8_t* row) {
        uint8_t* bytes = Bytes(firstBit, fImage.Width);
        const std::span packed(bytes, size_t(fBuffer.data() + fBuffer.size() - bytes));
        // Bitmaps have their first pixel in the highest bit, packed data in the lowest. Only the
        // buffer is changed, and the next row reads shared bytes again.
        if (!HasBitmapRows(fImage))
            ReverseBits(bytes, packed.size());
        MoveBits({packed, firstBit % 8}, {row, 0}, fImage.Width);
    }

    // Samples that are narrower than their cell lie at its low end. Bitmaps store colours of 8 bits in the
    // order blue, green, red.
    template <typename TSample>
    void ReadSamples(int y, TSample* row) {
        const int width = fImage.Width, channels = fImage.SamplesPerPixel, cell = fImage.BitsAllocated / 8;
        const int64_t planeRowBits = RowBits(fImage) / channels;
        // Interleaved samples need a single read. For planes, each channel is read in its own
        // turn, as the buffer holds only the latest result.
        const uint8_t* pixels =
            fImage.IsPlanar ? nullptr : Bytes(fFirstBit + y * RowBits(fImage), RowBits(fImage));
        for (int channel = 0; channel < channels; ++channel) {
            const uint8_t* source =
                pixels
                    ? pixels + channel * cell
                    : Bytes(fFirstBit + (int64_t(channel) * fImage.Height + y) * planeRowBits, planeRowBits);
            const int step = pixels ? cell * channels : cell;
            TSample* target = row + (sizeof(TSample) == 1 ? channels - 1 - channel : channel);
            for (int x = 0; x < width; ++x)
                target[x * channels] = qFromLittleEndian<TSample>(source + x * step);
        }
    }

    TStream& fStream;
    const TDicomImage& fImage;
    int64_t fStart;
    int fSwapUnit; // size of the numbers that are big-endian; even single bytes may be stored as words
    int64_t fFirstBit = 0;
    std::vector<uint8_t> fBuffer;
};

}

bool DicomReadNativeFrame(TStream& stream, const TDicomElementHeader& pixels, const TDicomImage& image,
                          int frame, TPXBitmap& bitmap, TProgressRec& progress) {
    const TPXPixelFormat format = DicomSampleFormat(image);
    // Refuses a frame beyond the end of the file before memory is allocated for it.
    TNativeReader reader(stream, pixels, image, frame);
    AllocateImage(bitmap, "DICOM", image.Width, image.Height, format, {BytesLeft(stream), 0, ExpansionNone});
    TRowProgress rows(progress, image.Height);
    for (int y = 0; y < image.Height; ++y) {
        reader.ReadRow(y, bitmap);
        if (!rows.Advance())
            return false;
    }
    return true;
}

void TDicomNativeWriter::WriteFrame(const TPXBitmap& bitmap, TProgressRec& progress) {
    const int width = bitmap.Width();
    QByteArray row;
    TRowProgress rows(progress, bitmap.Height());
    for (int y = 0; y < bitmap.Height(); ++y) {
        const uint8_t* pixels = bitmap.Scanline(y);
        row.resize(0);
        if (bitmap.PixelFormat() == px1g) {
            for (int x = 0; x < width; x += 8) {
                const int count = std::min(width - x, 8);
                uint8_t eight = pixels[x / 8];
                ReverseBits(&eight, 1);
                // The mask drops the padding at the end of a row. With 10 pixels, 2 bits remain
                // after the first row, and the next row's bits are put above them.
                fBits |= (eight & ((1 << count) - 1)) << fBitCount;
                for (fBitCount += count; fBitCount >= 8; fBitCount -= 8, fBits >>= 8)
                    row += char(fBits);
            }
        } else {
            const int pixelSize = bitmap.BitCount() / 8;
            row.append(reinterpret_cast<const char*>(pixels), width * pixelSize);
            char* bytes = row.data();
            // Only colours of 8 bits are stored as blue, green, red; those of 16 bits already have
            // the right order.
            for (int x = 0; pixelSize == 3 && x < width; ++x)
                std::swap(bytes[3 * x], bytes[3 * x + 2]);
            if (fIsBigEndian)
                SwapDicomUnits(bytes, row.size(), pixelSize / bitmap.ChannelCount());
        }
        fStream.WriteBytes(row);
        if (!rows.Advance())
            return;
    }
}

// Writes the last incomplete byte, with zeros in its upper bits. The 30 bits of a 10 x 3 image
// leave 6 for it.
void TDicomNativeWriter::Finish() {
    if (fBitCount > 0)
        fStream.WriteValue(uint8_t(fBits));
}

}
