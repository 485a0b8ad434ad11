// What a PNG file carries besides its pixels.
#pragma once

namespace pixolan {

class TIOParams;
class TStream;

// Fills texts, EXIF, XMP and the colour profile from the file that begins at the stream's position, which
// stays. Damaged pieces are passed over.
void ReadPngMetadata(TStream& stream, TIOParams& params);

}
