// One record of a metafile, read into the structs that describe its fields. Reading beyond its end raises,
// which ends only this record.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include <QByteArrayView>
#include <QImage>
#include <QPointF>
#include <QRectF>

#include "foundation/definitions/errors.h"

namespace pixolan {

template <typename T>
struct TStoredPoint {
    T X, Y;
    operator QPointF() const { return {double(X), double(Y)}; }
};

template <typename T>
struct TStoredRect {
    TStoredPoint<T> TopLeft, BottomRight;
    operator QRectF() const { return {QPointF(TopLeft), QPointF(BottomRight)}; }
};

inline QRectF BoxAt(QPointF corner, QPointF extent) {
    return {corner.x(), corner.y(), extent.x(), extent.y()};
}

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
    T At(int64_t offset) const {
        T value;
        std::memcpy(&value, Part(offset, sizeof(T)).data(), sizeof(T));
        return value;
    }
    template <typename T>
    std::vector<T> ArrayAt(int64_t offset, int64_t count) const {
        const QByteArrayView bytes = Part(offset, count * int64_t(sizeof(T)));
        std::vector<T> values(static_cast<size_t>(count));
        if (count > 0)
            std::memcpy(values.data(), bytes.data(), size_t(bytes.size()));
        return values;
    }

    // Reading in order: each call continues where the last one ended.
    QByteArrayView NextBytes(int64_t size) {
        const QByteArrayView bytes = Part(fPosition, size);
        fPosition += size;
        return bytes;
    }
    template <typename T>
    T Next() {
        return TMetafileRecord(NextBytes(sizeof(T))).At<T>(0);
    }
    template <typename T>
    std::vector<T> NextArray(int64_t count) {
        return TMetafileRecord(NextBytes(count * int64_t(sizeof(T)))).ArrayAt<T>(0, count);
    }
    QByteArrayView Rest() const { return fBytes.sliced(fPosition); }

private:
    QByteArrayView fBytes;
    int64_t fPosition = 0;
};

// Reads a picture whose header (with its palette) and pixels are in two places. Returns null when that fails.
QImage ReadDib(QByteArrayView header, QByteArrayView pixels);
// Reads a picture whose header and pixels are in one piece.
QImage ReadPackedDib(QByteArrayView dib);
// Reads a picture of 32 bits, whose fourth byte is premultiplied alpha. Other depths are opaque.
QImage ReadDibWithAlpha(QByteArrayView header, QByteArrayView pixels);

}
