// A frame consists of a header and segments. A segment contains one byte of one component of every pixel, the
// highest byte of the first component first.
#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom_image.h"
#include "codecs/dicom/dicom_samples.h"
#include "codecs/guard.h"
#include "codecs/row_progress.h"

namespace pixolan {

namespace {

struct TRleHeader {
    uint32_t Count = 0;
    std::array<uint32_t, 15> Offsets = {}; // from the header's first byte
};
// The struct is copied to and from the data as a whole, so it may have no padding: 4 bytes for
// Count and 15 * 4 for Offsets.
static_assert(sizeof(TRleHeader) == 64);

// A control byte of 0 to 127 announces 1 to 128 single bytes, and one of -1 to -127 a byte that is
// repeated 2 to 128 times.
constexpr int LongestRun = 128;

// Returns the position of a component's byte (0: the lowest) in a pixel of the bitmap.
int PlaceInPixel(const TPXBitmap& bitmap, int component, int byte) {
    // TRGB has blue first, so red, component 0, is at byte 2.
    if (bitmap.PixelFormat() == px24RGB)
        return 2 - component;
    // In px48RGB a component takes 48 / 8 / 3 = 2 bytes, so the high byte of green is at 1 * 2 + 1
    // = 3.
    return component * (bitmap.BitCount() / 8 / bitmap.ChannelCount()) + byte;
}

}

// Stops at the end of either side and returns how far it got in both. The bytes 02 0A 0B 0C FE 07
// give 0A 0B 0C 07 07 07, since FE is -2 and 1 + 2 = 3 repeats. A control byte with nothing behind
// it, such as padding, is ignored.
TDicomRleResult DicomDecodeRleSegment(QByteArrayView segment, std::span<uint8_t> output) {
    const int64_t size = segment.size(), room = int64_t(output.size());
    int64_t in = 0, out = 0;
    while (in + 1 < size && out < room) {
        const int control = int8_t(segment[in++]);
        if (control >= 0) {
            // Limited by the input as well as the output, as a damaged count may exceed both.
            const int64_t count = std::min({control + int64_t(1), size - in, room - out});
            std::memcpy(&output[out], segment.data() + in, count);
            in += count;
            // A control byte of -128 matches neither branch and is skipped without output.
            out += count;
        } else if (control != -128) {
            const int64_t count = std::min<int64_t>(1 - control, room - out);
            std::memset(&output[out], segment[in++], count);
            out += count;
        }
    }
    return {in, out};
}

void DicomEncodeRleRow(std::span<const uint8_t> row, QByteArray& segment) {
    // Only three equal bytes make a run: two would take as much room as a run as they do among
    // single bytes.
    const auto repeatsAt = [&](size_t i) {
        return i + 2 < row.size() && row[i] == row[i + 1] && row[i] == row[i + 2];
    };
    for (size_t start = 0, end = 0; start < row.size(); start = end) {
        const size_t limit = std::min(start + LongestRun, row.size());
        if (repeatsAt(start)) {
            while (end < limit && row[end] == row[start])
                ++end;
            // The control byte is 1 minus the length, modulo 256: 3 repeats give 254, or -2.
            // Lengths from 3 to 128 can't produce the unused -128.
            segment += char(257 - (end - start));
            segment += char(row[start]);
        } else {
            while (end < limit && !repeatsAt(end))
                ++end;
            // There is at least one byte, as no run starts at `start`, so this is 0 to 127.
            segment += char(end - start - 1);
            segment.append(reinterpret_cast<const char*>(&row[start]), end - start);
        }
    }
}

bool DicomReadRleFrame(QByteArrayView data, const TDicomImage& image, TPXBitmap& bitmap,
                       TProgressRec& progress) {
    TRleHeader header;
    if (size_t(data.size()) < sizeof header)
        throw EImageDataError("DICOM", "the header of the run lengths is missing");
    std::memcpy(&header, data.data(), sizeof header);
    const TPXPixelFormat format = DicomSampleFormat(image);
    AllocateImage(bitmap, "DICOM", image.Width, image.Height, format, {data.size(), 0, ExpansionRunLength},
                  0);

    // Single bits are packed in their rows.
    const int rowLength = format == px1g ? (image.Width + 7) / 8 : image.Width;
    // `cell` is the size of a sample in the data and sampleSize that in the bitmap; they can
    // differ.
    const int cell = (image.BitsAllocated + 7) / 8, pixelSize = std::max(bitmap.BitCount() / 8, 1);
    const int sampleSize = pixelSize / image.SamplesPerPixel;
    // A run may continue in the next row, so a segment is expanded as a whole.
    std::vector<uint8_t> bytes(size_t(rowLength) * image.Height);
    TRowProgress rows(progress, int64_t(image.Height) * pixelSize);
    for (int component = 0; component < image.SamplesPerPixel; ++component)
        for (int byte = sampleSize - 1; byte >= 0; --byte) {
            // Segments have the highest byte first. With 2 bytes a sample, the low byte of
            // component 1 is in segment 1 * 2 + 2 - 1 - 0 = 3. Any higher bytes that the bitmap
            // has no room for are passed over.
            const int64_t offset = header.Offsets[component * cell + cell - 1 - byte];
            // An offset into the header or beyond the data counts as a missing segment, which
            // produces nothing and so ends in the error below.
            const bool exists = offset >= int64_t(sizeof header) && offset < data.size();
            const int64_t produced = exists ? DicomDecodeRleSegment(data.sliced(offset), bytes).Produced : 0;
            for (int y = 0; y < produced / rowLength; ++y) {
                const uint8_t* source = &bytes[size_t(y) * rowLength];
                uint8_t* target = bitmap.Scanline(y) + PlaceInPixel(bitmap, component, byte);
                for (int x = 0; x < rowLength; ++x)
                    target[x * pixelSize] = source[x];
                if (!rows.Advance())
                    return false;
            }
            // Raised after the complete rows have been stored, so these are in the bitmap in spite
            // of the error.
            if (produced < int64_t(bytes.size()))
                throw EImageDataError("DICOM", "a segment of run lengths ends before the frame does");
        }
    return true;
}

QByteArray DicomEncodeRleFrame(const TPXBitmap& bitmap, TProgressRec& progress) {
    // Single bits are written as whole bytes of 0 or 255, unlike the packed bits that
    // DicomReadRleFrame accepts for px1g.
    const bool hasBits = bitmap.PixelFormat() == px1g;
    const int pixelSize = std::max(bitmap.BitCount() / 8, 1), channels = bitmap.ChannelCount();
    TRleHeader header;
    // Keeps room for the header, which is filled in last because the offsets are only known by
    // then. The first segment thus starts at 64.
    QByteArray frame(sizeof header, '\0');
    std::vector<uint8_t> row(bitmap.Width());
    TRowProgress rows(progress, int64_t(bitmap.Height()) * pixelSize);
    for (int component = 0; component < channels; ++component)
        for (int byte = pixelSize / channels - 1; byte >= 0; --byte) {
            header.Offsets[header.Count++] = uint32_t(frame.size());
            for (int y = 0; y < bitmap.Height(); ++y) {
                const uint8_t* source = bitmap.Scanline(y) + PlaceInPixel(bitmap, component, byte);
                for (size_t x = 0; x < row.size(); ++x)
                    row[x] = hasBits ? 255 * bitmap.Pixels_px1g(int(x), y) : source[x * pixelSize];
                // Rows are encoded one by one, so no run continues in the next row.
                DicomEncodeRleRow(row, frame);
                // An empty result means that encoding was stopped.
                if (!rows.Advance())
                    return {};
            }
            // Segments have an even length, so each also starts at an even offset.
            if (frame.size() % 2)
                frame += '\0';
        }
    std::memcpy(frame.data(), &header, sizeof header);
    return frame;
}

}
