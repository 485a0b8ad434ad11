// Formats for which the system and the library use the same codec. Through the system they follow its rules:
// no palettes, alpha in the pixels of native pictures, and files whose form is that of the bitmap.
#pragma once

#include <memory>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsSharedCodec(TIOFileType fileType);
bool HasSharedWriter(TIOFileType fileType);
// ioOtherWIC when the data is for none of them. The position stays.
TIOFileType SharedTypeOf(TStream& stream);
int SharedFrameCount(TStream& stream, TIOFileType fileType);

void ReadShared(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                TProgressRec& progress);
// With `append` the stream holds a TIFF file from its beginning on, which gets one more page.
void WriteShared(TStream& stream, TIOFileType fileType, const TPXBitmap& bitmap, const TIOParams& params,
                 TProgressRec& progress, bool append = false);

}
