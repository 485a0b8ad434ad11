// What a JPEG 2000 file says about its picture. Read here, so that no engine is needed for the parameters,
// and none gets a header whose claims haven't been checked.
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
    int TileWidth = 0; // of a whole one, but no larger than the picture
    int TileHeight = 0;
    std::vector<TJ2kSampleFormat> Components; // after the palette, if there is one
    TColors Colors = Grey;
    bool HasAlpha = false; // in the component behind the colours
    int Levels = 0;        // how often the picture can be halved while it is decoded
    int64_t FirstTile = 0; // position in the stream

    int ColorCount() const { return Colors == Grey ? 1 : Colors == CMYK ? 4 : 3; }
};

// What a file carries beside its picture, from and into the boxes around it. Damaged ones are passed over.
// `colors` is what profiles call those of the file.
void ReadJ2kMetadata(TStream& stream, TIOParams& params);
QByteArray AddJ2kMetadata(const QByteArray& file, TIOParams& params, const char* colors);

// Raises EImageDataError. The stream stands anywhere afterwards.
TJ2kHeader ReadJ2kHeader(TStream& stream);

// For a file that ends inside a tile, the bytes from `start` on with zeros for the rest of that tile, which
// decode as packets with nothing in them, and an end mark. Empty for a file that is whole.
QByteArray CompleteCutJ2kFile(TStream& stream, int64_t start, const TJ2kHeader& header);

}
