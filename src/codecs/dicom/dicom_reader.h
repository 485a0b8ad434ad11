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

// Call ReadHeader, ReadTags, and then GetImage for any frames in any order. A failure sets the abort flag.
class TDicomReadContext {
public:
    // The stream is at the file's first byte, and must outlive the context.
    TDicomReadContext(TStream& stream, const TProgressRec& progress);

    void ReadHeader();
    // Fills DICOM_Tags of the parameters.
    void ReadTags(TIOParams& params);
    // Reads the frame ImageIndex; without a bitmap, only the parameters. `imageStream` gets the frame's bytes
    // as they are stored. A file without a picture, such as a report, leaves the bitmap empty, which is no
    // failure.
    void GetImage(TPXBitmap* bitmap, TIOParams& params, TStream* imageStream = nullptr);

    // Whether the frames follow one another without compression, as in memory
    bool IsNative();
    // Whether each frame can be taken out of the pixel data as it is stored
    bool HasSeparateFrames();
    void CopyFrame(int index, TStream& destination);

    // ---- What ReadTags has found ----
    const TDicomImage& Image() const { return fImage; }
    // Returns the header of the main pixel data.
    const std::optional<TDicomElementHeader>& Pixels() const { return fPixels; }
    // Returns the position of the pixel data's value, or -1 when there is none.
    int64_t ImagePos() const { return fImagePos; }
    // Returns the stream to which the positions refer.
    TStream& Stream() { return fStream; }

private:
    void TakeImage(TIOParams& params);
    void ImageToParams(TIOParams& params) const;
    void TakeWindowOfLUTSequence(TIOParams& params);
    void ReadFrame(TPXBitmap& bitmap, TIOParams& params, TStream* imageStream);
    bool ReadNativeFrame(int index, TPXBitmap& bitmap, TStream* imageStream);
    QByteArray CompressedFrame(int index);
    bool IsCompressed();
    bool DecodeFrame(const QByteArray& data, TPXDicomCompression compression, TPXBitmap& bitmap,
                     TDicomImage& image);
    bool IsInFragments();

    TPXBufferedReadStream fStream;
    TProgressRec fProgress;
    bool fHasPreamble = false;
    TDicomImage fImage;
    std::optional<TDicomElementHeader> fPixels;
    int64_t fImagePos = -1;
    // The position of a JPEG file in a sequence, which is shown when there is nothing else.
    int64_t fThumbPos = -1;
    std::optional<TDicomFragments> fFragments;
};

}
