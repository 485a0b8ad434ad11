// The values of TIFF tags, and what the parts of the reader share while one page is read.
//
//   tiff_reader.cpp   finds the page, allocates the bitmap
//   tiff_tags.cpp     tags to context and parameters
//   tiff_blocks.cpp   strips and tiles
//   tiff_rows.cpp     one decompressed row after the other
//   tiff_pixels.cpp   rows to pixels
//   tiff_ycbcr.cpp    brightness and colour differences to colours
//   tiff_jpeg.cpp     JPEG data in strips, tiles and old files
#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "codecs/tiff/tiff_ycbcr.h"
#include "foundation/pxxDefs.h"
#include "params/tiff/tiff_container.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
struct TImageData;

// Values of the tags themselves.
enum TTIFFCompressionTag : int {
    tcNone = 1,
    tcHuffman = 2,
    tcGroup3 = 3,
    tcGroup4 = 4,
    tcLZW = 5,
    tcOldJPEG = 6,
    tcJPEG = 7,
    tcAdobeDeflate = 8,
    tcPackBits = 32773,
    tcDeflate = 32946
};
inline bool IsDeflate(int64_t compression) {
    return compression == tcDeflate || compression == tcAdobeDeflate; // two numbers for the same
}
enum TTIFFPhotometricTag : int {
    tpWhiteIsZero = 0,
    tpBlackIsZero = 1,
    tpRGB = 2,
    tpPalette = 3,
    tpMask = 4,
    tpCMYK = 5,
    tpYCbCr = 6,
    tpCIELab = 8,
    tpICCLab = 9
};
enum TTIFFSampleFormat : int { tsUnsigned = 1, tsSigned = 2, tsFloat = 3 };
enum TTIFFExtraSample : int { teUnspecified = 0, teAssociatedAlpha = 1, teUnassociatedAlpha = 2 };

struct TTIFFReaderContext {
    int ImageWidth = 0; // of the page, or of the one tile that is wanted
    int ImageHeight = 0;
    int SamplesPerPixel = 1;
    int BitsPerSample = 1;      // 0 when they differ or are impossible
    int BitsPerSampleCount = 0; // values in the tag: old files of the library have one value for many samples
    int SampleFormat = tsUnsigned;
    bool IsShownFrom0To1 = false; // for greys with a fraction: whether the file says so
    int RowsPerStrip = 0;
    int TileWidth = -1; // -1 for strips
    int TileLength = -1;
    int PhotometricInterpretation = tpRGB;
    int PlanarConfiguration = 1;
    int Orientation = 1;
    int Compression = tcNone;
    int Predictor = 1;
    int T4Options = 0;
    int FillOrder = 1;
    QByteArray Software;
    std::vector<int64_t> ExtraSamples;
    std::array<int, 2> YCbCrSubSampling = {2, 2};
    TTIFFYCbCrCoding YCbCrCoding; // for samples of 8 bits
    std::vector<int64_t> StripOffsets;
    std::vector<int64_t> StripByteCounts;
    std::vector<int64_t> TileOffsets;
    std::vector<int64_t> TileByteCounts;
    std::vector<TRGB> ColorMap;
    QByteArray JPEGTables;

    // Old-style JPEG
    int JPEGProc = 0;
    int64_t JPEGInterchangeFormat = 0;
    int64_t JPEGInterchangeFormatLength = 0;
    std::vector<int64_t> JPEGQTables;
    std::vector<int64_t> JPEGDCTables;
    std::vector<int64_t> JPEGACTables;

    TPXTIFFIFDReader MainIFD;
    TPXTIFFIFDReader ExifIFD;
    TPXTIFFIFDReader GpsIFD;
    TPXTIFFIFDReader InteropIFD;

    TIOParams* Params = nullptr;
    TPXMask* AlphaChannel = nullptr; // nullptr when alpha isn't wanted, or there is none
    // Receive facts about the samples unless they are null. Several threads may write them.
    std::atomic<bool>* HasFineAlpha = nullptr; // whether 8 bits can't hold it
    std::atomic<uint64_t>* LargestColor = nullptr;
    uint64_t White = 0; // the long integer that is shown as full colour; 0 for the largest possible one

    bool IsTiled() const { return TileWidth > 0 && TileLength > 0; }
    bool IsOneTile() const; // whether only one tile is wanted
    // A block is a strip or a tile. Some tiled files use the tables of strips.
    int BlockWidth() const { return IsTiled() ? TileWidth : ImageWidth; }
    int BlockRows() const { return IsTiled() ? TileLength : RowsPerStrip; }
    const std::vector<int64_t>& BlockOffsets() const {
        return IsTiled() && !TileOffsets.empty() ? TileOffsets : StripOffsets;
    }
    const std::vector<int64_t>& BlockByteCounts() const {
        return IsTiled() && !TileOffsets.empty() ? TileByteCounts : StripByteCounts;
    }
    bool HasPlanes() const { return PlanarConfiguration == 2 && SamplesPerPixel > 1; }
    // Returns the planes of the colours, then that of the alpha if it is wanted; plane 0 if there are no
    // separate planes.
    std::vector<int> NeededPlanes() const;
    // Whether several pixels share their colour differences, and no JPEG decoder handles that.
    bool IsSubsampled() const;
    bool IsBilevel() const {
        return SamplesPerPixel == 1 && BitsPerSample == 1 && PhotometricInterpretation != tpPalette;
    }
    bool IsFloat() const { return SampleFormat == tsFloat; }
    // Whether the page has integers that a grey of 16 bits can't hold, such as counts and the labels of
    // cells. They are read as numbers with a fraction.
    bool HasLongIntegers() const {
        return IsGrey() && !IsFloat() && SamplesPerPixel == 1 && (BitsPerSample == 32 || BitsPerSample == 64);
    }
    bool HasLongColors() const {
        return PhotometricInterpretation == tpRGB && !IsFloat() &&
               (BitsPerSample == 32 || BitsPerSample == 64);
    }
    bool IsGrey() const { return PhotometricInterpretation <= tpBlackIsZero; }
    int ColorSamples() const; // samples that make the colour; the rest is extra
    // Returns the sample that holds the alpha, or -1.
    int AlphaSample() const;
};

// tiff_reader.cpp
// Reads the tags of a page without its pixels. The file begins with the stream. Returns False when the page
// doesn't exist.
bool ReadTIFFTagsOf(TStream& stream, int index, TTIFFReaderContext& page);

// tiff_tags.cpp
void ReadTIFFTags(TTIFFReaderContext& page);
// Reads where the strips or tiles are, which only the pixels need: a page may have many thousands.
void ReadTIFFBlockPlaces(TTIFFReaderContext& page);
void TIFFTagsToParams(const TTIFFReaderContext& page, int pageCount);

// tiff_blocks.cpp
TImageData TIFFImageData(const TTIFFReaderContext& page);
// Fills the allocated bitmap, and returns how many rows the file lacks. Raises EImageDataError, also when
// most of the rows are missing.
int64_t ReadTIFFBlocks(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress);

}
