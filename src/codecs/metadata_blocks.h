// The blocks in which JPEG, PNG, PSD and other files carry EXIF and XMP data.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOParams;
class TPXBitmap;

// "Exif" and a zero byte stand before the data in JPEG markers.
bool IsExifMarker(const QByteArray& data);
// Fills the EXIF fields, and the thumbnail where there is one. Without `hasHeader` the data is the bare TIFF
// structure. False when it is none.
bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader);

// The XMP packet of a JPEG marker; empty when it holds something else.
QByteArray FindXmpPacket(const QByteArray& markerData);
bool ReadXmpMarker(const QByteArray& markerData, TIOParams& params);
QByteArray BuildXmpMarker(const TIOParams& params);

// Turns the picture and its alpha channel upright for an EXIF orientation of 2 to 8, whatever the pixel
// format.
void ApplyExifOrientation(TPXBitmap& bitmap, int orientation);

}
