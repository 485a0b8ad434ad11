// The blocks in which JPEG, PNG, PSD and other files carry EXIF and XMP data.
#pragma once

#include <QByteArray>

#include "processing/geometry/exif_orientation.h"

namespace pixolan {

class TIOParams;
class TStream;

// "Exif" and a zero byte stand before the data in JPEG markers.
bool IsExifMarker(const QByteArray& data);
// Fills the EXIF fields, and the thumbnail where there is one. Without `hasHeader` the data is the bare TIFF
// structure. False when it is none.
bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader);
// The EXIF fields as a TIFF structure, with the thumbnail as its second page.
QByteArray BuildExifBlock(TIOParams& params, bool withHeader);
// The same for a JPEG marker, without the thumbnail where there is no room for it. Raises EImageDataError
// when the rest is too long as well.
QByteArray BuildExifMarker(TIOParams& params);

// The position of the TIFF header of an EXIF block, from the stream's position on; -1 when there is none.
int64_t FindExifInStream(TStream& stream);
// Fills the EXIF fields and the thumbnail from the TIFF structure at the stream's position, which stays.
// False when there is none.
bool ReadExifTiffBlock(TStream& stream, TIOParams& params, bool readXMP);

// The XMP packet of a JPEG marker; empty when it holds something else.
QByteArray FindXmpPacket(const QByteArray& markerData);
bool ReadXmpMarker(const QByteArray& markerData, TIOParams& params);
QByteArray BuildXmpMarker(const TIOParams& params);
// The marker with the orientation 1 in its XMP packet, where it has one. No other byte changes.
QByteArray UprightXmpMarker(QByteArray markerData);

}
