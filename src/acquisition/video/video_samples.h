// The samples that a source reader delivers, and their way into a bitmap.
#pragma once

#include <span>

#include "acquisition/video/media_types.h"

namespace pixolan {

class TPXBitmap;

inline constexpr uint32_t MF_SOURCE_READER_ANY_STREAM = 0xFFFFFFFE;
inline constexpr uint32_t MF_SOURCE_READERF_ERROR = 1;
inline constexpr uint32_t MF_SOURCE_READERF_ENDOFSTREAM = 2;

struct TPXMFReceivedSample {
    TPXMFReceivedSample() = default;
    TPXMFReceivedSample(const QByteArray& sample, uint32_t streamIndex, uint32_t streamFlags,
                        int64_t timeStamp, const TPXMediaType& mediaType);

    // Converts the sample to px24RGB. On failure the bitmap is unchanged, and there is an error text only if
    // the picture can't be decoded.
    bool DecodeSample(TPXBitmap& destBitmap) const;
    bool DecodeSample(TPXBitmap& destBitmap, QString& errorMsg) const;

    QByteArray Sample; // empty if there was no sample
    uint32_t StreamIndex = MF_SOURCE_READER_ANY_STREAM;
    uint32_t StreamFlags = 0;
    int64_t TimeStamp = 0; // in units of 100 ns
    TPXMediaType MediaType;
    QString StreamType; // "Video", "Audio"
};

class TPXMediaFoundationVideoSampleDecoder {
public:
    virtual QString GetSubType() const = 0;
    // A negative stride means that the last row comes first. Returns false if the buffer is too short.
    virtual bool Decode(int width, int height, int stride, std::span<const uint8_t> buffer,
                        TPXBitmap& destBitmap) const = 0;

protected:
    ~TPXMediaFoundationVideoSampleDecoder() = default;
};

// The decoders in order of preference.
std::span<const TPXMediaFoundationVideoSampleDecoder* const> VideoSampleDecoders();
// Case-sensitive. Returns null if there is no decoder.
const TPXMediaFoundationVideoSampleDecoder* FindVideoSampleDecoder(const QString& subType);

}
