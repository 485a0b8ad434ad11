// The run-length codings of bitmap files. Pixels are palette indexes, one per byte.
#pragma once

#include <functional>
#include <span>

#include <QByteArray>

namespace pixolan {

// Receives the rows in the order of the file; returns false to stop the decoder.
using TBmpRowSink = std::function<bool(const uint8_t* indexes)>;

// Pixels that the data leaves out have index 0. Both functions return false when the data ends before the
// last row without an end mark.
bool BmpDecodeRLE8(QByteArrayView data, int width, int height, const TBmpRowSink& row);
bool BmpDecodeRLE4(QByteArrayView data, int width, int height, const TBmpRowSink& row);

QByteArray BmpEncodeRLE8Row(std::span<const uint8_t> indexes);
QByteArray BmpEncodeRLE4Row(std::span<const uint8_t> indexes);

}
