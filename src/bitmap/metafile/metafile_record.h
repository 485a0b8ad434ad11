// One record of a metafile, read by offsets. Whatever lies beyond its end raises, which ends that record
// only.
#pragma once

#include <cstdint>
#include <cstring>

#include <QByteArrayView>
#include <QImage>
#include <QPointF>
#include <QRectF>

#include "foundation/definitions/errors.h"

namespace pixolan {

class TMetafileRecord {
public:
    explicit TMetafileRecord(QByteArrayView bytes) : fBytes(bytes) {}

    qsizetype Size() const { return fBytes.size(); }
    QByteArrayView Part(int64_t offset, int64_t size) const {
        if (offset < 0 || size < 0 || offset > fBytes.size() || size > fBytes.size() - offset)
            throw EPXException(FormatPXError(pxerStreamCorrupt));
        return fBytes.sliced(offset, size);
    }
    template <typename T>
    T Get(int64_t offset) const {
        T value;
        std::memcpy(&value, Part(offset, sizeof(T)).data(), sizeof(T));
        return value;
    }
    // Two numbers of type T; the first is x.
    template <typename T>
    QPointF Point(int64_t offset) const {
        return {double(Get<T>(offset)), double(Get<T>(offset + int64_t(sizeof(T))))};
    }
    template <typename T>
    QRectF Rect(int64_t offset) const {
        return {Point<T>(offset), Point<T>(offset + 2 * int64_t(sizeof(T)))};
    }

    // A picture whose header (with its palette) and pixels lie in two places. Null when it can't be read.
    static QImage Picture(QByteArrayView header, QByteArrayView pixels);
    // The same in one piece.
    static QImage PackedPicture(QByteArrayView dib);

private:
    QByteArrayView fBytes;
};

}
