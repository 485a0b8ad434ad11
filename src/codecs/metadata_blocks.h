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
struct TDPoint;

// Whether the data of a JPEG marker begins with "Exif" and a zero byte.
bool IsExifMarker(const QByteArray& data);
// Fills the EXIF fields, and the thumbnail if there is one. Without `hasHeader` the data is the bare TIFF
// structure. Returns false when there is no such structure.
bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader);
// Whether there is EXIF data to write: that of a file, or any field that was set without one.
bool HasExifToWrite(const TIOParams& params);
// Returns the EXIF block that the parameters have from a file, byte for byte unless a field or the thumbnail
// was changed; then with these changes (exif/exif_block.h). Without such a block, all fields make a new one.
QByteArray BuildExifBlock(TIOParams& params, bool withHeader);
// Makes the same block for a JPEG marker, without the thumbnail if there is no room for it. Raises
// EImageDataError when the rest is too long as well.
QByteArray BuildExifMarker(TIOParams& params);

// Which metadata of a file are replaced by those of the parameters, besides the EXIF data.
struct TBesideEXIF {
    bool XMP = false;
    bool IPTC = false;
};

QByteArray ThumbnailAsJpeg(const TPXBitmap& thumbnail);

// Notes the lengths of a pixel's sides, in any unit, for a file that gives no resolution.
void SetPixelShape(TIOParams& params, TDPoint sides);

// Returns false when the picture's file gave no resolution and none was set since: a new file shouldn't give
// one either. Pixels that aren't square always need one, to tell their shape.
bool HasDpiToWrite(const TIOParams& params);

// The metadata that a format stores beside the pixels, each in a place of its own.
struct TMetadataBlocks {
    QByteArray Exif = {}; // a TIFF structure
    QByteArray Xmp = {};
    QByteArray Profile = {};
};
// `colors` names the colours of the file as profiles do, such as "RGB ".
TMetadataBlocks MetadataToWrite(TIOParams& params, const char* colors);
// Does the same for formats without a field for the resolution: the EXIF data contain it, and may consist of
// it alone.
TMetadataBlocks MetadataWithDpi(TIOParams& params, const char* colors);
// Does the same for formats that have no room for IPTC records either: the packet contains their texts.
TMetadataBlocks MetadataWithoutIptc(TIOParams& params, const char* colors);
void TakeMetadata(const TMetadataBlocks& blocks, TIOParams& params);

// Turns a picture with an EXIF orientation of 2 to 8 upright, and records that in the parameters.
void TurnUpright(TPXBitmap& picture, int orientation, TIOParams& params);
// Only records in the parameters that the picture has been turned upright already. `picture` is its size now,
// which the file's header doesn't tell.
void TellUpright(TIOParams& params, TSize picture);

// Searches for an EXIF block from the stream's position on. Returns the position of its TIFF header, or -1
// when there is none.
int64_t FindExifInStream(TStream& stream);
// Fills the EXIF fields and the thumbnail from the TIFF structure at the stream's position, which doesn't
// change. Returns false when there is no such structure.
bool ReadExifTiffBlock(TStream& stream, TIOParams& params, bool readXMP);

// `markers` are the data of all APP1 markers of a JPEG file. The first function reads the XMP packet from
// them; the second one returns them with the parameters' packet instead.
void ReadXmpMarkers(const QList<QByteArray>& markers, TIOParams& params);
QList<QByteArray> ReplaceXmpMarkers(const QList<QByteArray>& markers, const TIOParams& params);
// Returns the part of the parameters' packet that a JPEG file keeps in markers of its own, because the first
// marker has no room for it. Empty when there is none; then SetRestOfXmpPacket can't add one.
QByteArray RestOfXmpPacket(const TIOParams& params);
void SetRestOfXmpPacket(TIOParams& params, const QByteArray& rest);
// Returns the parameters' packet with the rest that a JPEG file keeps in markers of its own, for formats that
// have room for all of it.
QByteArray WholeXmpPacket(const TIOParams& params);
// Adds properties to a packet, or makes a packet of them. `attributes` declares their namespaces.
void AddXmpDescription(QByteArray& packet, const QByteArray& attributes, const QByteArray& elements);
// Returns what image editors store in a JPEG or TIFF file about the rights to the picture
// (`RightsResources`).
QByteArray RightsToWrite(const TIOParams& params);
// Changes the orientation in the packet, if it has one.
void SetXmpOrientation(QByteArray& packet, int orientation);
// Returns the packet with the properties that it has of the picture corrected: its size, and its orientation
// if that is given. Thumbnails are removed.
QByteArray FitXmpPacket(QByteArray packet, TSize size, std::optional<int> orientation);
// Removes every block that still shows the old picture, after the pixels have changed. The EXIF thumbnail is
// up to the caller.
void DropOldPictures(TIOParams& params);
// Removes the properties that announce a film or a gain map after the picture, for new files without them.
QByteArray XmpOfPictureAlone(const QByteArray& packet);
// Returns the packet with the properties of `old` that announce a film or a gain map, for files that still
// hold these. `packet` may be empty.
QByteArray WithAnnouncementsOf(const QByteArray& old, QByteArray packet);

}
