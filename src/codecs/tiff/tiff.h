// TIFF files, and the EXIF blocks that have their structure.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QByteArray>

#include "foundation/definitions/records.h"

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
struct TTIFFPageTable;

struct TTiffReadOptions {
    bool OffsetsFromHere = false; // offsets count from the stream's position, not from its beginning
    bool IsExifThumb = false;     // a thumbnail, which may have no size, and has at most 1,024 pixels a side
    bool IsEXIFData = false;      // an EXIF block: its first directory may hold the EXIF fields itself
    const TTIFFHeader* ProvidedHeader = nullptr; // used instead of the one in the stream
    std::atomic<bool>* HasFineAlpha = nullptr;   // becomes true if 8 bits can't hold the transparency
};

// Reads page TIFF_ImageIndex. `pageCount` receives the number of pages. TIFF_Compression is ioTIFF_UNKNOWN
// afterwards when the compression isn't known.
void TiffReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                    int& pageCount, std::unique_ptr<TPXMask>* alphaMask = nullptr,
                    const TTiffReadOptions& options = {});

// Where offsets count from: the file's header, or the beginning of the stream if the file follows other data.
enum TTiffOffsets : uint8_t { toFromHeader, toFromStream };

// Writes the bitmap as a new file at the stream's position, or inserts it as page TIFF_ImageIndex into the
// file that begins there, which must be a classic, little-endian one. Depth, colours and compression in the
// parameters change to what was possible. Returns the number of pages afterwards, or 0 after a failure; a
// stream to insert into is then as it was. `smallerCopies` lists copies to be made, as PicturesBelowTIFFPage
// returns them. The file ends at 4 GB: if all its pages would be too large at the size of this one, they are
// compressed without loss. `pagesBefore` is the same object for all pages of a new file.
int TiffWriteStream(TStream& stream, bool insert, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, TTiffOffsets offsets = toFromHeader,
                    std::span<const TDPoint> smallerCopies = {}, TTIFFWrittenParts* pagesBefore = nullptr);
// Does the same with an unchanged page of another little-endian file. `written` is the same object for all
// pages.
int TiffCopyPage(TStream& stream, bool insert, const TTIFFDirectory& page, TTIFFWrittenParts& written,
                 TIOParams& params, TProgressRec& progress);

// Repeats the page before TIFF_ImageIndex. The new page shares all data with it.
int TiffRepeatPage(TStream& stream, TIOParams& params, TProgressRec& progress);

bool IsTIFFStream(TStream& stream);
bool IsTIFFCameraRaw(TStream& stream);
// Whether the first page is a small version of a picture in a directory below it.
bool IsTIFFPreview(TStream& stream);
// Whether an image editor stores its layers beside the first page.
bool HasTIFFLayers(TStream& stream);
// Whether the file has content that no page mentions: further planes, or records of all of them, from a
// microscope's program, or the mark of a camera's file.
bool HasMoreThanTIFFPages(TStream& stream);
bool IsHDPhotoStream(TStream& stream);
int TiffPageCount(TStream& stream);
// Whether the transparency of a page has 16 bits, and needs them. The file begins with the stream.
bool HasFineTIFFTransparency(TStream& stream, int index);
// The header is at the stream's position; offsets count from the stream's beginning. `pages` remembers where
// the pages are, for further calls.
bool OpenTIFFPageIFD(TStream& stream, int& imageCount, int imageIndex, TPXTIFFIFDReader& reader,
                     TTIFFPageTable* pages = nullptr);

// ---- Changes without decoding ----
//
// The file begins at the stream's position. These functions refuse a file that is no classic TIFF, or of
// which something that is to stay can't be read.

// Pages can only be added to a little-endian file.
enum TTiffCopyOrder : uint8_t { tcoAsItIs, tcoLittleEndian };

// Returns the number of pages that stay; nothing when the file is refused.
std::optional<int> CopyTIFFWithoutPages(TStream& source, TStream& target, std::span<const int> indexes,
                                        TTiffCopyOrder order = tcoAsItIs);
// Copies the file with the only page of `picture`, a little-endian file, in place of these pages. All pages
// lie in their order, as ImageJ can't go back in a file. Returns the number of pages, or 0 when the file is
// refused.
int CopyTIFFWithPage(TStream& source, TStream& target, std::span<const int> indexes,
                     const std::shared_ptr<TStream>& picture, int place);
// For a little-endian file at the stream's position. Python's tifffile decodes all pages of a stack like its
// first one. If they aren't alike, this changes the description of the stack, so that programs read the pages
// one by one.
void DivideUnlikeTIFFPages(TStream& stream);
// Does the same for a file that was written page by page. If ImageJ has given labels to its slices, this also
// puts their pixels together, as ImageJ doesn't show the labels otherwise.
void FinishTIFFPages(TStream& stream);
struct TPicturesBelow {
    // Of a pyramid: their longer and their shorter sides, relative to those of the page
    std::vector<TDPoint> SmallerCopies = {};
    bool HasOthers = false;
};
TPicturesBelow PicturesBelowTIFFPage(TStream& stream, int index, TTIFFPageTable* pages = nullptr);
// Returns the pages after this one that are marked as smaller versions of it, as in a pyramid.
std::vector<int> ReducedCopiesOfTIFFPage(TStream& stream, int index);
// Whether a copy of the file can have another picture in place of this page.
bool CanReplaceTIFFPage(TStream& stream, int index);
// Both functions return the number of pages that stay. When the file is refused, they return 0 and leave the
// stream as it was.
int DeleteTIFFPages(TStream& stream, std::span<const int> indexes);
int DeleteTIFFPage(TStream& stream, int index);
// The two streams may be the same. After any failure, both functions return false and leave the destination
// as it was.
bool InjectEXIFIntoTIFF(TStream& source, TStream& destination, TIOParams& params, int pageIndex);
bool InjectMetadataIntoTIFF(TStream& source, TStream& destination, TIOParams& params,
                            const TBesideEXIF& beside, int pageIndex);
// Replaces the metadata of the page by that of the parameters.
void PutMetadataIntoPage(TTIFFDirectory& page, TIOParams& params, const TBesideEXIF& beside,
                         bool littleEndian);
// Returns the records, padded to a multiple of four bytes, as they are usually declared as long numbers.
QByteArray IPTCForTIFF(const TPXIPTCInfoList& iptc);

}
