// DICOM frames that need no codec of another format: plain samples, and run lengths.
//
// Readers return the samples as they are stored: px1g, px8g, px16g, px32f with the file's 32 bits, or px24RGB
// and px48RGB with the first component in the place of red. They raise EImageDataError, and return false when
// the caller has stopped the work. Writers take px1g, px8g, px16g, px24RGB, and without run lengths px32f.
#pragma once

#include <cstdint>
#include <span>

#include <QByteArray>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TStream;
struct TDicomElementHeader;
struct TDicomImage;

// Raises EImageDataError for a layout that no pixel format can hold.
TPXPixelFormat DicomSampleFormat(const TDicomImage& image);

// ---- Plain ----

// Frames follow each other without a gap, so frames of one bit per pixel may begin inside a byte.
int64_t DicomNativeFrameBits(const TDicomImage& image);
// The stream is at the value of the pixel data.
bool DicomReadNativeFrame(TStream& stream, const TDicomElementHeader& pixels, const TDicomImage& image,
                          int frame, TPXBitmap& bitmap, TProgressRec& progress);

class TDicomNativeWriter {
public:
    TDicomNativeWriter(TStream& stream, bool isBigEndian) : fStream(stream), fIsBigEndian(isBigEndian) {}

    void WriteFrame(const TPXBitmap& bitmap, TProgressRec& progress);
    // Writes the remaining bits, which don't fill a byte.
    void Finish();

private:
    TStream& fStream;
    bool fIsBigEndian;
    uint32_t fBits = 0;
    int fBitCount = 0;
};

// ---- Run lengths ----

struct TDicomRleResult {
    int64_t Consumed = 0;
    int64_t Produced = 0;
};
// Decodes until the output is full or the segment ends.
TDicomRleResult DicomDecodeRleSegment(QByteArrayView segment, std::span<uint8_t> output);
void DicomEncodeRleRow(std::span<const uint8_t> row, QByteArray& segment);

bool DicomReadRleFrame(QByteArrayView data, const TDicomImage& image, TPXBitmap& bitmap,
                       TProgressRec& progress);
// Writes px1g as bytes of 0 and 255, as run lengths are defined for whole bytes only.
QByteArray DicomEncodeRleFrame(const TPXBitmap& bitmap, TProgressRec& progress);

}
