// Writes a DICOM file; see BeginDicomWrite.
#pragma once

#include <optional>

#include "codecs/dicom/dicom_samples.h"
#include "params/buffered_streams.h"
#include "params/io_enums.h"

namespace pixolan {

class TIOParams;
struct TPXTurns;

class TPXDicomWriteContext {
public:
    TPXDicomWriteContext(TStream& stream, TIOParams& params, int imagesCount, bool prepareTags,
                         const TProgressRec& progress, const TPXTurns& turns);

    void AddImage(TPXBitmap& bitmap);
    void End();

private:
    bool IsCompressed() const { return fCompression > pxdcUncompressed_BE; }
    void BeginPixelData(const TPXBitmap& bitmap);
    void WriteHeader(uint32_t tag, uint32_t length, bool hasWords = false);
    void Patch(int64_t position, int64_t value);
    QByteArray Compress(TPXBitmap& bitmap);

    TPXBufferedWriteStream fStream;
    TProgressRec fProgress;
    TIOParams& fParams;
    int fImagesCount;
    int fAddedImages = 0;
    TPXDicomCompression fCompression;
    std::optional<TDicomNativeWriter> fNative;
    int64_t fFrameIndexPos = 0; // position of the first entry in the table of offsets
    int64_t fFirstImagePos = 0; // after that table, or after the header of native pixels
};

}
