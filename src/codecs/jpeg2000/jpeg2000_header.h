// The header of a JPEG 2000 file. It is read here, so that the parameters need no engine, and no engine gets
// a header whose claims haven't been checked.
#pragma once

#include <vector>

#include "platform/engines/jpeg2000_engine.h"

namespace pixolan {

class TIOParams;
class TStream;

struct TJ2kHeader {
    enum TColors : uint8_t { Grey, RGB, YCbCr, CMYK };

    TJ2kContainer Container = jkCodestream;
    int64_t Left = 0; // of the picture on the file's grid
    int64_t Top = 0;
    int64_t Width = 0;
    int64_t Height = 0;
    int TileWidth = 0; // of a whole tile, but no larger than the picture
    int TileHeight = 0;
    std::vector<TJ2kSampleFormat> Components; // after the palette, if there is one
    TColors Colors = Grey;
    bool HasAlpha = false; // in the component after the colours
    int Levels = 0;        // how often the picture can be halved while it is decoded
    int64_t FirstTile = 0; // position in the stream

    int ColorCount() const { return Colors == Grey ? 1 : Colors == CMYK ? 4 : 3; }
};

// Read and write the metadata in the boxes around the picture. Damaged boxes are skipped. `colors` names the
// colours of the file as profiles do, such as "RGB ".
void ReadJ2kMetadata(TStream& stream, TIOParams& params);
QByteArray AddJ2kMetadata(const QByteArray& file, TIOParams& params, const char* colors);

// Raises EImageDataError when the header is damaged. The stream's position is undefined afterwards.
TJ2kHeader ReadJ2kHeader(TStream& stream);

// For a file that ends inside a tile, returns the bytes from `start` on, followed by zeros for the rest of
// that tile, which decode as empty packets, and an end mark. Returns nothing for a complete file.
QByteArray CompleteCutJ2kFile(TStream& stream, int64_t start, const TJ2kHeader& header);

}
