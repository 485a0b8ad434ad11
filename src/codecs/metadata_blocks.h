// The blocks in which JPEG, PNG, PSD and other files carry EXIF and XMP data.
#pragma once

#include <optional>

#include <QByteArray>
#include <QList>

#include "platform/geometry.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;

// "Exif" and a zero byte stand before the data in JPEG markers.
bool IsExifMarker(const QByteArray& data);
// Fills the EXIF fields, and the thumbnail where there is one. Without `hasHeader` the data is the bare TIFF
// structure. False when it is none.
bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader);
// Whether there is something to say: the data of a file, or any field that was set without one.
bool HasExifToWrite(const TIOParams& params);
// The block that the parameters have from a file, equal to the byte unless a field or the thumbnail was
// changed; then with the changes in it (exif/exif_block.h). Without one, all fields.
QByteArray BuildExifBlock(TIOParams& params, bool withHeader);
// The same for a JPEG marker, without the thumbnail where there is no room for it. Raises EImageDataError
// when the rest is too long as well.
QByteArray BuildExifMarker(TIOParams& params);

// What a file gets besides EXIF data: what the parameters have of it, in place of its own.
struct TBesideEXIF {
    bool XMP = false;
    bool IPTC = false;
};

QByteArray ThumbnailAsJpeg(const TPXBitmap& thumbnail);

// False where the picture's file has told no resolution, and nobody has set one since: new files are to be as
// silent. Only the shape of pixels that aren't square needs numbers.
bool HasDpiToWrite(const TIOParams& params);

// What formats with places for them carry beside the pixels.
struct TMetadataBlocks {
    QByteArray Exif = {}; // a TIFF structure
    QByteArray Xmp = {};
    QByteArray Profile = {};
};
// `colors` is what profiles call those of the file.
TMetadataBlocks MetadataToWrite(TIOParams& params, const char* colors);
// The same for files that have no other place for the resolution: EXIF data say it, if need be alone.
TMetadataBlocks MetadataWithDpi(TIOParams& params, const char* colors);
void TakeMetadata(const TMetadataBlocks& blocks, TIOParams& params);

// For an EXIF orientation of 2 to 8: turns the picture, and the parameters say so.
void TurnUpright(TPXBitmap& picture, int orientation, TIOParams& params);
// The parameters alone: the picture lies so already, of which the file's header tells nothing.
void TellUpright(TIOParams& params, TSize picture);

// The position of the TIFF header of an EXIF block, from the stream's position on; -1 when there is none.
int64_t FindExifInStream(TStream& stream);
// Fills the EXIF fields and the thumbnail from the TIFF structure at the stream's position, which stays.
// False when there is none.
bool ReadExifTiffBlock(TStream& stream, TIOParams& params, bool readXMP);

// The data of all APP1 markers of a JPEG file, from which the XMP packet is read, and the same with the
// parameters' packet in its place.
void ReadXmpMarkers(const QList<QByteArray>& markers, TIOParams& params);
QList<QByteArray> ReplaceXmpMarkers(const QList<QByteArray>& markers, const TIOParams& params);
// What a JPEG file keeps of the parameters' packet in markers of its own, as the first one has no room for
// it. Empty when there is none, and none can be added.
QByteArray RestOfXmpPacket(const TIOParams& params);
void SetRestOfXmpPacket(TIOParams& params, const QByteArray& rest);
// The parameters' packet for formats that have room for all of it: with the rest that a JPEG file keeps in
// markers of its own.
QByteArray WholeXmpPacket(const TIOParams& params);
// As an image editor has it in a JPEG or TIFF file: see `RightsResources`.
QByteArray RightsToWrite(const TIOParams& params);
// Where the packet tells one.
void SetXmpOrientation(QByteArray& packet, int orientation);
// The packet with what it says of the picture made true: its size, and its orientation where one is given. A
// thumbnail goes.
QByteArray FitXmpPacket(QByteArray packet, TSize size, std::optional<int> orientation);
// Once the pixels are others than those of the file that the parameters came from: takes out every block in
// which the old picture is still to be seen. The EXIF thumbnail is up to the caller.
void DropOldPictures(TIOParams& params);
// Without what announces a film or a gain map behind the picture, where the new file has none.
QByteArray XmpOfPictureAlone(const QByteArray& packet);
// The packet with what the old one announces, where all that is still there. One without any may be empty.
QByteArray WithAnnouncementsOf(const QByteArray& old, QByteArray packet);

}
