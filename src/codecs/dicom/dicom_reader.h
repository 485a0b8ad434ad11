// Reads a DICOM file in steps, so that the tags are parsed once for all frames.
#pragma once

#include <optional>

#include "codecs/dicom/dicom_elements.h"
#include "codecs/dicom/dicom_fragments.h"
#include "codecs/dicom/dicom_image.h"
#include "foundation/pxxDefs.h"
#include "params/buffered_streams.h"
#include "params/io_enums.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// ReadHeader, ReadTags, and then GetImage for any frames in any order. Failure is the abort flag.
class TDicomReadContext {
public:
    // The stream stands at the file's first byte, and must outlive the context.
    TDicomReadContext(TStream& stream, const TProgressRec& progress);

    void ReadHeader();
    // Into the parameters' DICOM_Tags.
    void ReadTags(TIOParams& params);
    // Frame ImageIndex; without a bitmap only the parameters. `imageStream` gets the frame's bytes as they
    // are stored. A file that is about no picture, such as a report, leaves the bitmap empty, and is no
    // failure.
    void GetImage(TPXBitmap* bitmap, TIOParams& params, TStream* imageStream = nullptr);

    // GetImage leaves the window here that it has used, and begins with it at the next call.
    double GetWindowCenter() const { return fImage.WindowCenter; }
    double GetWindowWidth() const { return fImage.WindowWidth; }
    void SetWindowCenter(double value) { fImage.WindowCenter = value; }
    void SetWindowWidth(double value) { fImage.WindowWidth = value; }

    // ---- What ReadTags has found ----
    const TDicomImage& Image() const { return fImage; }
    // The header of the main pixel data.
    const std::optional<TDicomElementHeader>& Pixels() const { return fPixels; }
    // Of the pixel data's value, -1 when there is none.
    int64_t ImagePos() const { return fImagePos; }
    // In which the positions count.
    TStream& Stream() { return fStream; }

private:
    void ImageToParams(TIOParams& params) const;
    void TakeWindowOfLUTSequence(TIOParams& params);
    void ReadFrame(TPXBitmap& bitmap, TIOParams& params, TStream* imageStream);
    bool ReadNativeFrame(int index, TPXBitmap& bitmap, TStream* imageStream);
    QByteArray CompressedFrame(int index);
    bool DecodeFrame(const QByteArray& data, TPXDicomCompression compression, TPXBitmap& bitmap,
                     TDicomImage& image);
    bool IsInFragments();

    TPXBufferedReadStream fStream;
    TProgressRec fProgress;
    bool fHasPreamble = false;
    TDicomImage fImage;
    std::optional<TDicomElementHeader> fPixels;
    int64_t fImagePos = -1;
    int64_t fThumbPos = -1; // of a JPEG file in a sequence, which is shown when there is nothing else
    std::optional<TDicomFragments> fFragments;
};

}
