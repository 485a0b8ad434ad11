// TIFF files, and the EXIF blocks that have their structure.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXIPTCInfoList;
class TPXMask;
class TPXTIFFIFDReader;
class TStream;
struct TBesideEXIF;
struct TProgressRec;
struct TTIFFDirectory;
struct TTIFFWrittenParts;
struct TTIFFHeader;

struct TTiffReadOptions {
    bool OffsetsFromHere = false; // offsets count from the stream's position, not from its beginning
    bool IsExifThumb = false;     // a thumbnail: may have no size, and is never above 1,024 pixels
    bool IsEXIFData = false;      // an EXIF block: its first directory may hold the EXIF fields itself
    const TTIFFHeader* ProvidedHeader = nullptr; // used in place of the one in the stream
};

// Reads page TIFF_ImageIndex. `pageCount` receives the number of pages. TIFF_Compression is ioTIFF_UNKNOWN
// afterwards when the compression isn't known.
void TiffReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                    int& pageCount, std::unique_ptr<TPXMask>* alphaMask = nullptr,
                    const TTiffReadOptions& options = {});

// What offsets count from: the file's header, or the beginning of the stream, as behind a stream header.
enum TTiffOffsets : uint8_t { toFromHeader, toFromStream };

// Writes the bitmap as a new file at the stream's position, or inserts it as page TIFF_ImageIndex into the
// file that begins there. Depth, colours and compression in the parameters become what was possible. The
// result is the number of pages afterwards, 0 after a failure; a stream to insert into is then as it was. It
// must be a classic, little-endian file. Smaller copies are made as PicturesBelowTIFFPage tells them.
// The file ends at 4 GB: where all its pages, if they have this size, find no room uncompressed, they are
// compressed without loss. `pagesBefore` is one for all pages of a new file.
int TiffWriteStream(TStream& stream, bool insert, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, TTiffOffsets offsets = toFromHeader,
                    std::span<const double> smallerCopies = {}, TTIFFWrittenParts* pagesBefore = nullptr);
// The same with a page of another little-endian file, as it is there. `written` is one for all pages.
int TiffCopyPage(TStream& stream, bool insert, const TTIFFDirectory& page, TTIFFWrittenParts& written,
                 TIOParams& params, TProgressRec& progress);

// The page before TIFF_ImageIndex once more, without anything of its own.
int TiffRepeatPage(TStream& stream, TIOParams& params, TProgressRec& progress);

bool IsTIFFStream(TStream& stream);
bool IsTIFFCameraRaw(TStream& stream);
// Whether the first page is a small version of a picture that hangs below it.
bool IsTIFFPreview(TStream& stream);
// Whether an image editor keeps its layers beside the first page.
bool HasTIFFLayers(TStream& stream);
// Whether a microscope's program keeps further planes, or records of all of them, or a camera what its file
// is known by, where no page tells of them.
bool HasMoreThanTIFFPages(TStream& stream);
bool IsHDPhotoStream(TStream& stream);
int TiffPageCount(TStream& stream);
// The header stands at the stream's position; offsets count from the stream's beginning.
bool OpenTIFFPageIFD(TStream& stream, int& imageCount, int imageIndex, TPXTIFFIFDReader& reader);

// ---- Changes without decoding ----
//
// The file begins at the stream's position. They refuse what is no classic TIFF, and a file of which
// something that is to stay can't be read.

enum TTiffCopyOrder : uint8_t { tcoAsItIs, tcoLittleEndian }; // the second can get more pages

// The number of pages that stay; nothing when the file is refused.
std::optional<int> CopyTIFFWithoutPages(TStream& source, TStream& target, std::span<const int> indexes,
                                        TTiffCopyOrder order = tcoAsItIs);
struct TPicturesBelow {
    std::vector<double> SmallerCopies = {}; // as in a pyramid: their widths against that of the page
    bool HasOthers = false;
};
TPicturesBelow PicturesBelowTIFFPage(TStream& stream, int index);
// The pages behind that one which are marked as smaller versions of it, as in a pyramid.
std::vector<int> ReducedCopiesOfTIFFPage(TStream& stream, int index);
// Whether a copy of the file can have another picture in place of that page.
bool CanReplaceTIFFPage(TStream& stream, int index);
// The number of pages that stay; 0, and the stream as it was, when the file is refused.
int DeleteTIFFPages(TStream& stream, std::span<const int> indexes);
int DeleteTIFFPage(TStream& stream, int index);
// The two streams may be the same. False, and the destination as it was, after any failure.
bool InjectEXIFIntoTIFF(TStream& source, TStream& destination, TIOParams& params, int pageIndex);
bool InjectMetadataIntoTIFF(TStream& source, TStream& destination, TIOParams& params,
                            const TBesideEXIF& beside, int pageIndex);
// The page gets the metadata of the parameters in place of its own.
void PutMetadataIntoPage(TTIFFDirectory& page, TIOParams& params, const TBesideEXIF& beside,
                         bool littleEndian);
// The records in the length of whole long numbers, as which they are declared by custom.
QByteArray IPTCForTIFF(const TPXIPTCInfoList& iptc);

}
