// The EXIF fields of the parameters as tags of a TIFF page, and as the directories that hang on it.
#pragma once

#include <functional>

#include "params/tiff/tiff_container.h"

namespace pixolan {

class TIOParams;

// Positions of the streams are offsets in the TIFF structure. A write that falls short sets the flag.

// Writes a directory at the next even position, which is the result, and the values of its entries behind it.
// `addEntries` is called twice: first to learn how much room the entries take.
using TAddEntries = std::function<void(TPXTIFFIFDWriter& directory, TStream& stream)>;
uint32_t WriteDirectoryAndValues(TStream& stream, std::atomic<bool>& aborting, const TAddEntries& addEntries);

// With its closing zero, however short it is. An empty text makes no entry.
void WriteText(TPXTIFFIFDWriter& directory, TStream& stream, uint16_t tag, const QByteArray& text);

// 1 to 8.
uint16_t OrientationToWrite(const TIOParams& params);

// The page's own EXIF tags, and the EXIF, interoperability and GPS directories.
void WriteExifFields(TPXTIFFIFDWriter& page, TStream& stream, const TIOParams& params,
                     std::atomic<bool>& aborting);

}
