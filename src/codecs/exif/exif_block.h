// Builds EXIF data for a file: the block that the parameters have from another file, with the changes of the
// fields put into its tree. Entries without a field stay.
#pragma once

#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

class TIOParams;
class TPXTIFFIFDReader;

// Some programs read this tag, and the stars only if it is missing. It is removed when the stars change.
constexpr uint16_t RatingInPercent = 18249;

// Returns the first directory, with all that belongs to it, in the given byte order.
TTIFFDirectory ExifDirectory(TIOParams& params, bool littleEndian);

// Whether a tag of the first directory describes how the pixels are stored, or all planes of a stack, or is a
// container that the parameters hold separately. Such tags are never copied from one file to another.
bool BelongsToPicture(uint16_t tag);

// Whether the tag gives the position of the pixels on a map. It is valid for no other picture, and only until
// this one is turned or resized.
bool IsMapPosition(uint16_t tag);
// Whether the tag gives the scale of an electron microscope's picture, which is valid until the picture is
// resized.
bool IsMicroscopeScale(uint16_t tag);
// Whether the tags for which `areThese` returns true are the same in the parameters and in this EXIF marker.
bool HasSameTags(const TIOParams& params, const QByteArray& marker, bool (*areThese)(uint16_t tag));

// JPEG 2000 files store the map position in a TIFF file of one pixel. These functions put it into a block,
// and take it out of one. TakeOutMapPosition returns nothing when there is none.
QByteArray WithMapPosition(const QByteArray& block, const QByteArray& file);
QByteArray TakeOutMapPosition(QByteArray& block);

// Some Olympus cameras count only the first directory of their maker note. The directories and values to
// which it refers lie after it, and would be lost when the block is written again. Returns the block with a
// count that includes them.
QByteArray WithWholeMakerNote(QByteArray block);

// Returns the EXIF data of a TIFF page as a block of its own. The readers of missing directories are empty.
QByteArray ExifBlockOfPage(const TPXTIFFIFDReader& page, const TPXTIFFIFDReader& exif,
                           const TPXTIFFIFDReader& gps, const TPXTIFFIFDReader& interoperability);

// Returns the same data, and the XMP packet, of a file that has this structure, whatever the format of its
// picture.
TMetadataBlocks MetadataOfFile(const QByteArray& file);

// Returns the block without the previews that cameras put into their maker notes. The thumbnail stays.
QByteArray WithoutPreviews(const QByteArray& block);

// What a block says about the picture for which it was made.
struct TExifPictureFacts {
    int Orientation = 1;
    bool HasSize = false;
    bool HasThumbnail = false; // or a directory for one
};
TExifPictureFacts PictureFactsOfExif(const QByteArray& block);

}
