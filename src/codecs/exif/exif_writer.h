// Writes the EXIF fields of the parameters as tags of a TIFF page, and as the directories that belong to it.
#pragma once

#include <functional>

#include "params/tiff/tiff_container.h"

namespace pixolan {

class TIOParams;

// Positions in the streams are offsets in the TIFF structure. A write that falls short sets `aborting`.

// Writes a directory at the next even position, which it returns, and the values of its entries after it.
// `addEntries` is called twice: first to learn how much room the entries take.
using TAddEntries = std::function<void(TPXTIFFIFDWriter& directory, TStream& stream)>;
uint32_t WriteDirectoryAndValues(TStream& stream, std::atomic<bool>& aborting, const TAddEntries& addEntries);

// Writes a text with its closing zero, however short it is. Adds no entry for an empty text.
void WriteText(TPXTIFFIFDWriter& directory, TStream& stream, uint16_t tag, const QByteArray& text);

// Returns an orientation from 1 to 8.
uint16_t OrientationToWrite(const TIOParams& params);

// Writes the page's own EXIF tags, and the EXIF, interoperability and GPS directories.
void WriteExifFields(TPXTIFFIFDWriter& page, TStream& stream, const TIOParams& params,
                     std::atomic<bool>& aborting);

}
