// Definitions for the reader and the writer. All numbers of the format are big-endian.
#pragma once

#include <cstdint>

#include <QtEndian>

#include "foundation/pxxDefs.h"
#include "platform/files/streams.h"

namespace pixolan {

enum TPsdMode : uint16_t {
    psdBitmap = 0,
    psdGray = 1,
    psdIndexed = 2,
    psdRGB = 3,
    psdCMYK = 4,
    psdMultichannel = 7,
    psdDuotone = 8,
    psdLab = 9,
};

enum TPsdCompression : uint16_t { psdRaw, psdPackBits, psdZip, psdZipPredicted };

// Numbers of a layer's special channels; those of colours count from 0.
constexpr int PsdAlphaChannel = -1, PsdMaskChannel = -2;
constexpr uint8_t PsdHiddenFlag = 2;
// Begins the last resource of our documents, which holds the length of all that follows. When other programs
// change a document, they may keep even the writer's name, but this length is hardly right any more.
constexpr QByteArrayView PsdOwnMark = "PixolanRest:";

struct TPSDHeader {
    int Version = 0; // 2 for the large format
    int Channels = 0;
    int64_t Rows = 0;
    int64_t Columns = 0;
    int Depth = 0; // bits per sample
    int Mode = 0;

    // Returns version 0 when the stream holds something else.
    static TPSDHeader Read(TStream& stream);
    void Write(TStream& stream) const;

    // The number of bytes that store the length of a section or channel, and that of a packed row.
    int LengthSize() const { return Version == 2 ? 8 : 4; }
    int RowLengthSize() const { return Version == 2 ? 4 : 2; }
    // Returns the format for the colour channels; pxNull for a mode and depth that no format can hold.
    TPXPixelFormat PixelFormat() const;
};

// Returns the index of a colour channel among the samples of a pixel.
inline int PsdSampleIndex(TPXPixelFormat format, int channel) {
    return (format == px24RGB || format == px32RGB) && channel < 3 ? 2 - channel : channel;
}

TPXRenderOperation PsdBlendKeyToOperation(const QByteArray& key);
QByteArray OperationToPsdBlendKey(TPXRenderOperation operation);

template <typename T>
T ReadBigEndian(TStream& stream) {
    return qFromBigEndian(stream.ReadValue<T>());
}

template <typename T>
void WriteBigEndian(TStream& stream, std::type_identity_t<T> value) {
    stream.WriteValue(qToBigEndian(value));
}

// Read and write lengths of 2, 4 or 8 bytes. Writing raises EImageDataError when the field is too small.
int64_t ReadPsdLength(TStream& stream, int size);
void WritePsdLength(TStream& stream, int size, int64_t length);

// A length field that is filled in after the data that it counts was written.
class TPsdLengthField {
public:
    TPsdLengthField(TStream& stream, int size);

    // Returns the number of bytes written after the field so far.
    int64_t Counted() const { return fStream.Position() - fPosition - fSize; }
    void Fill() { Fill(Counted()); }
    void Fill(int64_t length);

private:
    TStream& fStream;
    int64_t fPosition;
    int fSize;
};

}
