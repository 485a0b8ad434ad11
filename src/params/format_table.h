// What each file format is called, and what it can hold. Whoever wants to know asks here.
#pragma once

#include <span>

#include "foundation/definitions/file_types.h"
#include "params/io_enums.h"

namespace pixolan {

enum TFormatTrait : uint8_t {
    ftOnePicture,      // a file has one, so its reader doesn't look at the image index
    ftListRead,        // all pictures of a file are read into a list
    ftListWritten,     // and a list into one file
    ftOneCodingForAll, // they share pixel format and depth
    ftQuickCount,      // its pictures are counted without a walk through the file
    ftLayers,          // layers or pages, which one merged picture can't stand for
    ftMadeByView,      // written from the layers or the document of a view, also where there is no bitmap
    ftInLayersFile,    // pictures of layers may be stored this way
    ftSystemCodec,     // read by a codec of the system alone
    ftSharedCodec,     // by one of the library, which also serves as the system's
    ftWrittenBySystem, // where the settings ask for its codec
    ftColorProfile,    // its files carry the profile of their colours
    ftLiesAsStored,    // its reader leaves upright photographs to others
    ftSquarePixels,    // its files can't tell that pixels are higher than wide
    ftBilevelSavedBack // has pixels of one bit only in files that had them, as readers don't agree on them
};
using TFormatTraits = TSet<TFormatTrait, uint16_t>;

enum class TAlphaKept : uint8_t {
    None,
    OnOff, // a pixel shows or it doesn't
    All
};

struct TFormatRow {
    TIOFileType FileType;
    const char* FullName = "";
    // Upper case, separated by semicolons, the preferred one first.
    const char* Extensions = "";
    const char* RareExtensions = ""; // known, but not shown
    int ShownExtensions = -1;        // in the list of a dialog; -1 all
    TFormatTraits Traits = {};
    // Of these the writer takes any as it is; without them there is nothing to choose.
    TPXPixelFormats Pixels = {};
    TSet<int> PaletteBits = {}; // the depths of indexes that every reader takes
    int LongestSide = 0;        // larger pictures are reduced to it; 0: none is
    TAlphaKept Alpha = TAlphaKept::None;
    TPXPixelFormats GreysWithAlpha = {}; // and indexes; all colours may have it
    TPXMetaInfoItems Metadata = {};

    bool Is(TFormatTrait trait) const { return Traits.Has(trait); }
};

// In the order in which formats are listed and looked up.
std::span<const TFormatRow> FormatTable();
// A format of a plug-in that has no row is one that takes plain pictures; 0 and unknown ones have nothing.
const TFormatRow& FormatRow(TIOFileType fileType);

}
