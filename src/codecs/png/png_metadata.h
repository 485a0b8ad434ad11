// What a PNG file carries besides its pixels.
#pragma once

#include "codecs/png/png_engine.h"

namespace pixolan {

class TIOParams;
class TStream;

// Fills texts, EXIF, XMP and the colour profile from the file that begins at the stream's position, which
// stays. Damaged pieces are passed over.
void ReadPngMetadata(TStream& stream, TIOParams& params);
// The texts to write, with the XMP packet and the IPTC records as such.
std::vector<TPngText> PngTexts(const TIOParams& params);

}
