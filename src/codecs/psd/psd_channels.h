// Channels of a picture. A document stores the rows of each channel separately.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "codecs/guard.h"
#include "codecs/psd/psd_format.h"
#include "codecs/row_progress.h"

namespace pixolan {

// Reads the rows of one channel of a layer, or those of all channels of the merged picture, one after the
// other.
class TPsdChannelReader {
public:
    // The stream is at the number of the compression; `length` bytes from there on belong to the rows.
    TPsdChannelReader(TStream& stream, const TPSDHeader& header, int64_t length, int width, int64_t rowCount);
    ~TPsdChannelReader();

    // Describes the data for the check of the picture's size.
    TImageData Data(int channels) const;
    // Whether the data is long enough for all rows at the best possible compression.
    bool IsLongEnough() const;

    // Reads as many rows as the bitmap has into one of its colour channels. Raises EImageDataError when the
    // data ends. Returns false when the caller wants to stop.
    bool ReadChannel(TPXBitmap& bitmap, int channel, TRowProgress& progress);

private:
    bool ReadRow();
    bool UnpackRow();
    void UndoPrediction();
    void StoreRow(TPXPixelFormat format, int channel, uint8_t* target) const;

    TStream& fStream;
    const TPSDHeader& fHeader;
    int fWidth;
    int64_t fRowCount;
    int64_t fRowSize;
    int fCompression;
    int64_t fDataSize; // without the table of row lengths
    int64_t fLeft;     // not read yet
    TMemoryStream fRowLengths;
    QByteArray fPacked;
    std::unique_ptr<TInflater> fInflater;
    std::vector<uint8_t> fRow;
};

struct TPsdChannel {
    const TPXBitmap* Bitmap;
    int Index; // of the colour channel in the bitmap
};

// Writes the number of the compression, the lengths of all rows, and the packed rows of one channel after the
// other. 8-bit samples are widened for a 16-bit document. Returns false when the caller wants to stop.
bool WritePsdChannels(TStream& stream, const TPSDHeader& header, std::span<const TPsdChannel> channels,
                      TRowProgress& progress);

}
