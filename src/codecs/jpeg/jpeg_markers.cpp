#include <algorithm>

#include <QtEndian>

#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "params/buffered_streams.h"

namespace pixolan {

static constexpr QByteArrayView StartOfFile("\xFF\xD8\xFF", 3);

int64_t FindJpegStart(TStream& stream) {
    constexpr int64_t FarthestStart = 149;
    return PeekStream<int64_t>(stream, -1, [&] {
        const int64_t position = stream.Position();
        const qsizetype found = stream.ReadBytes(FarthestStart + StartOfFile.size()).indexOf(StartOfFile);
        return found < 0 ? -1 : position + found;
    });
}

namespace {

class TSegmentReader {
public:
    explicit TSegmentReader(TStream& stream) : fStream(stream, 65536, false) {}

    // Returns the next marker's code, 0 at the end of the stream.
    uint8_t NextMarker();
    void SkipSegment();
    int64_t Position() const { return fStream.Position(); }

private:
    int64_t ReadLength();

    TPXBufferedReadStream fStream;
};

}

uint8_t TSegmentReader::NextMarker() {
    uint8_t byte = 0;
    do {
        do {
            if (!fStream.TryReadValue(byte))
                return 0;
        } while (byte != 0xFF);
        while (byte == 0xFF)
            if (!fStream.TryReadValue(byte))
                return 0;
    } while (byte == 0); // 0 follows an ordinary byte of 0xFF in the picture's data
    return byte;
}

// Returns the length of the data, without the two bytes that store it.
int64_t TSegmentReader::ReadLength() {
    return std::max<int64_t>(StreamReadWordSwap(fStream, true) - 2, 0);
}

void TSegmentReader::SkipSegment() {
    const int64_t length = ReadLength();
    fStream.SetPosition(fStream.Position() + length);
}

int64_t GetJpegStreamLength(TStream& stream) {
    const int64_t start = stream.Position();
    return PeekStream(stream, BytesLeft(stream), [&] {
        TSegmentReader reader(stream);
        while (uint8_t marker = reader.NextMarker()) {
            if (marker == jmEOI)
                return reader.Position() - start;
            if ((marker >= 0xC0 && marker <= 0xCF) || marker >= jmSOS)
                reader.SkipSegment();
        }
        return stream.Size() - start;
    });
}

qsizetype FindJpegSegment(const QByteArray& jpeg, uint8_t marker) {
    qsizetype at = 2;
    while (at + 4 <= jpeg.size() && uint8_t(jpeg[at]) == 0xFF) {
        const uint8_t found = uint8_t(jpeg[at + 1]);
        if (found == marker)
            return at;
        if (found == jmSOS || found == jmEOI)
            break;
        if (found == 0xFF) { // padding before a marker
            ++at;
            continue;
        }
        at += 2 + qFromBigEndian<uint16_t>(jpeg.constData() + at + 2);
    }
    return -1;
}

// Returns the position after a picture whose first segment is at `at`, or -1 when there is none. Without an
// end marker, the end of the scan is unknown, so only the headers count: no program can show the picture
// without them.
static qsizetype EndOfPicture(const QByteArray& data, qsizetype at) {
    constexpr int MostSegments = 1000;
    const auto byteAt = [&](qsizetype place) { return place < data.size() ? uint8_t(data[place]) : 0; };
    qsizetype end = -1;
    bool hasFrame = false; // which has the size of the picture
    for (int segment = 0; segment < MostSegments && byteAt(at) == 0xFF; ++segment) {
        const uint8_t marker = byteAt(at + 1);
        if (marker == jmEOI)
            return end < 0 ? -1 : at + 2;
        if (marker == 0xFF) { // padding before a marker
            ++at;
            continue;
        }
        if (marker < 0xC0 || (marker >= 0xD0 && marker < jmSOS) || (marker == jmSOS && !hasFrame))
            break;
        hasFrame |= marker < 0xD0 && marker != jmDHT;
        at += 2 + (byteAt(at + 2) << 8 | byteAt(at + 3));
        if (marker != jmSOS)
            continue;
        end = std::min(at, data.size());
        // In a scan, a zero or the number of a restart follows each 0xFF.
        const auto isInScan = [](uint8_t byte) { return byte == 0 || (byte & 0xF8) == 0xD0; };
        while ((at = data.indexOf('\xFF', at)) >= 0 && isInScan(byteAt(at + 1)))
            at += 2;
        if (at < 0)
            break;
    }
    return end;
}

bool IsThumbnailExtension(const QByteArray& data) {
    return data.startsWith("JFXX");
}

QByteArray WithoutJpegs(QByteArray data) {
    // Some cameras change the first byte of the start marker in their maker notes.
    constexpr QByteArrayView start("\xD8\xFF");
    for (qsizetype at = 0; (at = data.indexOf(start, at)) >= 0; ++at)
        if (const qsizetype end = EndOfPicture(data, at + 1); end > at)
            std::fill(data.begin() + at, data.begin() + end, '\0');
    return data;
}

// ---- Colour profiles ----

static constexpr QByteArrayView ICCIdentifier("ICC_PROFILE\0", 12);
// The identifier, the part's number from 1 on, and the number of parts.
static constexpr qsizetype ICCHeaderSize = 14;

void TICCSegments::Add(const QByteArray& segment) {
    if (segment.size() <= ICCHeaderSize || !segment.startsWith(ICCIdentifier) || segment[12] == 0)
        return;
    fParts[uint8_t(segment[12])] = segment.mid(ICCHeaderSize);
    fCount = uint8_t(segment[13]);
}

QByteArray TICCSegments::Profile() const {
    QByteArray profile;
    for (const auto& [number, part] : fParts)
        profile += part;
    return profile;
}

QList<QByteArray> TICCSegments::Split(const QByteArray& profile) {
    constexpr qsizetype PartSize = 32000;
    const qsizetype count = (profile.size() + PartSize - 1) / PartSize;
    QList<QByteArray> segments;
    if (count <= 255)
        for (qsizetype i = 0; i < count; ++i)
            segments +=
                ICCIdentifier.toByteArray() + char(i + 1) + char(count) + profile.mid(i * PartSize, PartSize);
    return segments;
}

}
