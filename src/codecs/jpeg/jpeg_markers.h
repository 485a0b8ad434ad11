// The segments of a JPEG datastream, read without the JPEG library.
#pragma once

#include <map>

#include <QByteArray>

namespace pixolan {

enum TJpegMarker : uint8_t {
    jmDHT = 0xC4,
    jmEOI = 0xD9,
    jmSOS = 0xDA,
    jmDQT = 0xDB,
    jmAPP0 = 0xE0,
    jmAPP1 = 0xE1,
    jmAPP2 = 0xE2,
    jmAPP13 = 0xED,
    jmAPP14 = 0xEE,
    jmCOM = 0xFE
};

// A segment's length has 16 bits and counts itself.
inline constexpr qsizetype LongestMarkerData = 65533;

// Returns the offset of the first segment of a kind, or -1 when the headers have none. Scan data follows the
// last header.
qsizetype FindJpegSegment(const QByteArray& jpeg, uint8_t marker);

// Whether an APP0 marker holds only a thumbnail, maybe an uncompressed one.
bool IsThumbnailExtension(const QByteArray& data);
// Replaces every JPEG picture anywhere in the data by zeros, so that all else keeps its place.
QByteArray WithoutJpegs(QByteArray data);

// A colour profile in the APP2 segments of a file, which are numbered.
class TICCSegments {
public:
    // Segments that hold something else are ignored.
    void Add(const QByteArray& segment);
    bool IsComplete() const { return fCount > 0 && int(fParts.size()) >= fCount; }
    QByteArray Profile() const;

    static QList<QByteArray> Split(const QByteArray& profile);

private:
    std::map<int, QByteArray> fParts;
    int fCount = 0;
};

}
