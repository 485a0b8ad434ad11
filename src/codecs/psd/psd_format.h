// What reader and writer know of the format. All its numbers are big-endian.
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

// Of a layer's channels; those of colours count from 0.
constexpr int PsdAlphaChannel = -1, PsdMaskChannel = -2;
constexpr uint8_t PsdHiddenFlag = 2;
// Ends the resources of our documents, with the length of all that follows. Other programs keep even the
// writer's name when they change a document, but hardly that.
constexpr QByteArrayView PsdOwnMark = "PixolanRest:";

struct TPSDHeader {
    int Version = 0; // 2 is the large format
    int Channels = 0;
    int64_t Rows = 0;
    int64_t Columns = 0;
    int Depth = 0; // bits of a sample
    int Mode = 0;

    // Version 0 when the stream holds something else.
    static TPSDHeader Read(TStream& stream);
    void Write(TStream& stream) const;

    // Bytes in which the length of a section or channel, and that of a packed row, are stored.
    int LengthSize() const { return Version == 2 ? 8 : 4; }
    int RowLengthSize() const { return Version == 2 ? 4 : 2; }
    // What holds the colour channels; pxNull for a mode and depth that nothing does.
    TPXPixelFormat PixelFormat() const;
};

// Which of a pixel's samples a colour channel is.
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

// Lengths of 2, 4 or 8 bytes. Writing raises when the field is too small.
int64_t ReadPsdLength(TStream& stream, int size);
void WritePsdLength(TStream& stream, int size, int64_t length);

// A length in the file that is known only when what it counts has been written.
class TPsdLengthField {
public:
    TPsdLengthField(TStream& stream, int size);

    // The bytes written behind the field until now.
    int64_t Counted() const { return fStream.Position() - fPosition - fSize; }
    void Fill() { Fill(Counted()); }
    void Fill(int64_t length);

private:
    TStream& fStream;
    int64_t fPosition;
    int fSize;
};

}
