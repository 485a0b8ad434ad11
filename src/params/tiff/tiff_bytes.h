// Numbers, entries and headers of classic TIFF structures as bytes, in either byte order.
#pragma once

#include <algorithm>

#include <QtEndian>

#include "params/tiff/tiff_container.h"

namespace pixolan {

constexpr uint16_t TiffLittleEndianMark = 0x4949, TiffBigEndianMark = 0x4D4D;
constexpr uint16_t TiffVersion = 42, BigTiffVersion = 43;

template <typename T>
T TiffNumber(const char* bytes, bool littleEndian) {
    return littleEndian ? qFromLittleEndian<T>(bytes) : qFromBigEndian<T>(bytes);
}

template <typename T>
QByteArray TiffBytes(T number, bool littleEndian) {
    QByteArray bytes(sizeof(T), Qt::Uninitialized);
    littleEndian ? qToLittleEndian(number, bytes.data()) : qToBigEndian(number, bytes.data());
    return bytes;
}

inline QByteArray TiffHeaderBytes(bool littleEndian, uint16_t version, uint32_t firstDirectory) {
    return (littleEndian ? "II" : "MM") + TiffBytes(version, littleEndian) +
           TiffBytes(firstDirectory, littleEndian);
}

// DataPos is valid only if it is an offset, as inline values aren't converted.
inline TTIFFTAG ReadTiffEntry(const char* bytes, bool littleEndian) {
    return {TiffNumber<uint16_t>(bytes, littleEndian), TiffNumber<uint16_t>(bytes + 2, littleEndian),
            TiffNumber<uint32_t>(bytes + 4, littleEndian), TiffNumber<uint32_t>(bytes + 8, littleEndian)};
}

inline int64_t TiffValueBytes(const TTIFFTAG& entry) {
    return int64_t(entry.DataNum) * GetTiffDataTypeSize(entry.DataType);
}

// Returns the values of an entry in the other byte order. A rational consists of two numbers.
inline QByteArray SwapTiffValues(uint16_t type, QByteArray values) {
    const int size = type == tdRational || type == tdSRational ? 4 : GetTiffDataTypeSize(type);
    for (qsizetype at = 0; size > 1 && at + size <= values.size(); at += size)
        std::reverse(values.begin() + at, values.begin() + at + size);
    return values;
}

}
