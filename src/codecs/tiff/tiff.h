// TIFF files, and the EXIF blocks that have their structure.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
class TPXTIFFIFDReader;
class TStream;
struct TProgressRec;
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

// Writes the bitmap as a new file, or inserts it as page TIFF_ImageIndex. The result is the number of pages
// afterwards, 0 when the stream to insert into is no little-endian TIFF.
int TiffWriteStream(TStream& stream, bool insert, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress);

bool IsTIFFStream(TStream& stream);
bool IsTIFFCameraRaw(TStream& stream);
bool IsHDPhotoStream(TStream& stream);
int TiffPageCount(TStream& stream);
bool OpenTIFFPageIFD(TStream& stream, int& imageCount, int imageIndex, TPXTIFFIFDReader& reader);
// The number of pages that stay.
int DeleteTIFFPages(TStream& stream, std::span<const int> indexes);
bool InjectEXIFIntoTIFF(TStream& source, TStream& destination, TIOParams& params, int pageIndex);

}
