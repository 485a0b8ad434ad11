// What plays the records of the two kinds of metafiles, and what their headers tell.
#pragma once

#include <QByteArray>
#include <QPainter>
#include <QRectF>

namespace pixolan {

struct TMetafileHeader {
    enum TKind : uint8_t { Unreadable, Wmf, PlaceableWmf, Emf, EmfPlus, EmfPlusDual } Kind = Unreadable;
    // In units of the file; its size is that of the picture.
    QRectF Bounds;
    QPointF UnitsPerMillimeter{4, 4};
};

TMetafileHeader ReadWmfHeader(const QByteArray& file);
TMetafileHeader ReadEmfHeader(const QByteArray& file);

// Draw the picture so that its bounds fill `target`. Records that are damaged or unknown are passed over.
void PlayWmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target);
void PlayEmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target);

}
