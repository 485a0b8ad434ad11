// Reads the headers of the two kinds of metafiles, and plays their records.
#pragma once

#include <functional>

#include <QByteArray>
#include <QPainter>
#include <QRectF>

namespace pixolan {

struct TMetafileHeader {
    enum TKind : uint8_t { Unreadable, Wmf, PlaceableWmf, Emf, EmfPlusDual } Kind = Unreadable;
    QRectF Bounds;     // in units of the file
    QSizeF Size{0, 0}; // in pixels
    QPointF UnitsPerMillimeter{4, 4};
};

TMetafileHeader ReadWmfHeader(const QByteArray& file);
// A file whose drawing is only in EMF+ records counts as unreadable, because these are not played.
TMetafileHeader ReadEmfHeader(const QByteArray& file);

// Called between the records; false ends the drawing. May be empty.
using TMetafileProgress = std::function<bool(int percent)>;

// These draw the picture so that its bounds fill `target`. Records that are damaged or can't be drawn are
// skipped, and the result is then false.
bool PlayWmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress);
bool PlayEmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress);

}
