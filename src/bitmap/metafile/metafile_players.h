// What plays the records of the two kinds of metafiles, and what their headers tell.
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
// A file whose drawing lies in EMF+ records alone is unreadable: they are not played.
TMetafileHeader ReadEmfHeader(const QByteArray& file);

// Between the records; false ends the drawing. Empty: nobody is asked.
using TMetafileProgress = std::function<bool(int percent)>;

// Draw the picture so that its bounds fill `target`. Records that are damaged or can't be drawn are passed
// over, and the result is false then.
bool PlayWmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress);
bool PlayEmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress);

}
