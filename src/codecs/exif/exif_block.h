// EXIF data for a file: the block that the parameters have from another, with what was changed laid into its
// tree. What they know nothing of stays.
#pragma once

#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

class TIOParams;
class TPXTIFFIFDReader;

// Some programs go by this tag, and by the stars only where there is none. It goes when these change.
constexpr uint16_t RatingInPercent = 18249;

// The first directory, with all that hangs on it, in the byte order that is wanted.
TTIFFDirectory ExifDirectory(TIOParams& params, bool littleEndian);

// Whether a tag of the first directory says how the pixels lie in their file, tells of all planes of a stack,
// or is a container that the parameters hold apart. Such tags never go from one file to another.
bool BelongsToPicture(uint16_t tag);

// Where the pixels lie on a map, which holds for no other picture, and until this one is turned or changes
// its size.
bool IsMapPosition(uint16_t tag);
// How large an electron microscope shows what it sees, which holds until the picture is resized.
bool IsMicroscopeScale(uint16_t tag);
// Whether these tags say the same of the picture with this EXIF marker as of that of the parameters.
bool HasSameTags(const TIOParams& params, const QByteArray& marker, bool (*areThese)(uint16_t tag));

// JPEG 2000 files have the position in a TIFF file of one pixel. These put it into a block, and take it out
// of one; the answer is empty when there is none.
QByteArray WithMapPosition(const QByteArray& block, const QByteArray& file);
QByteArray TakeOutMapPosition(QByteArray& block);

// The EXIF data of a TIFF page as a block of its own. The readers of directories that it lacks are empty.
QByteArray ExifBlockOfPage(const TPXTIFFIFDReader& page, const TPXTIFFIFDReader& exif,
                           const TPXTIFFIFDReader& gps, const TPXTIFFIFDReader& interoperability);

// The same, and the XMP packet, of a file that is such a structure whatever its picture is.
TMetadataBlocks MetadataOfFile(const QByteArray& file);

// The block without the previews that cameras put into their notes. The thumbnail stays.
QByteArray WithoutPreviews(const QByteArray& block);

// What a block says of the picture that it was made for.
struct TExifPictureFacts {
    int Orientation = 1;
    bool HasSize = false;
    bool HasThumbnail = false; // or a directory for one
};
TExifPictureFacts PictureFactsOfExif(const QByteArray& block);

}
