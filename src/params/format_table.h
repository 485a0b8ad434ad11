// The names and abilities of the file formats. All other code looks them up here.
#pragma once

#include <span>

#include "foundation/definitions/file_types.h"
#include "params/io_enums.h"

namespace pixolan {

enum TFormatTrait : uint8_t {
    ftOnePicture,      // a file has one picture; its reader ignores the image index
    ftListRead,        // all pictures of a file can be read into a list
    ftListWritten,     // a list can be written into one file
    ftOneCodingForAll, // the pictures of a file share pixel format and depth
    ftQuickCount,      // the pictures of a file are counted without reading all of it
    ftLayers,          // files hold layers or pages, which one merged picture can't replace
    ftMadeByView,      // written from the layers or the document of a view, even without a bitmap
    ftInLayersFile,    // layers files may store pictures in this format
    ftSystemCodec,     // read only by a codec of the system
    ftSharedCodec,     // read by a codec of the library, which also serves as the system's
    ftWrittenBySystem, // written by the system's codec if the settings ask for it
    ftColorProfile,    // files can hold a colour profile
    ftLiesAsStored,    // the reader doesn't turn photographs upright
    ftSquarePixels,    // files can't store that pixels are taller than wide
    ftTellsDamage,     // the reader itself tells users what is missing from a damaged file
    ftBilevelSavedBack // written with 1-bit pixels only if the old file had them or the caller asks
};
using TFormatTraits = TSet<TFormatTrait, uint16_t>;

enum class TAlphaKept : uint8_t {
    None,
    OnOff, // each pixel is either opaque or transparent
    All
};

struct TFormatRow {
    TIOFileType FileType;
    const char* FullName = "";
    // Upper case, separated by semicolons, the preferred one first.
    const char* Extensions = "";
    const char* RareExtensions = ""; // known, but not shown
    int ShownExtensions = -1;        // how many a dialog lists; -1: all
    TFormatTraits Traits = {};
    // The pixel formats that the writer takes as they are; empty if there is nothing to choose.
    TPXPixelFormats Pixels = {};
    TSet<int> PaletteBits = {}; // index depths that every reader supports
    int LongestSide = 0;        // larger pictures are reduced to it; 0: no limit
    TAlphaKept Alpha = TAlphaKept::None;
    TPXPixelFormats GreysWithAlpha = {}; // grey and indexed formats that may have alpha; colours always may
    TPXMetaInfoItems Metadata = {};

    bool Is(TFormatTrait trait) const { return Traits.Has(trait); }
};

// Returns all formats in the order in which they are listed and looked up.
std::span<const TFormatRow> FormatTable();
// Returns the row of a format. Plug-in formats without a row are assumed to take plain pictures. 0 and
// unknown formats get an empty row.
const TFormatRow& FormatRow(TIOFileType fileType);

}
