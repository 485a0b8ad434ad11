// Metadata of PNG files.
#pragma once

#include "codecs/png/png_engine.h"

namespace pixolan {

class TIOParams;
class TStream;

// Fills texts, EXIF, XMP and the colour profile from the file that begins at the stream's position, which
// doesn't change. Damaged pieces are skipped. Returns false when sound texts were left out because they are
// too long when unpacked; a new file wouldn't have them.
bool ReadPngMetadata(TStream& stream, TIOParams& params);
// Returns the texts to write, including the XMP packet and the IPTC records.
std::vector<TPngText> PngTexts(const TIOParams& params);

}
