// Formats for which the system and the library use the same codec. When they are used through the system, its
// rules apply: no palettes, alpha in the pixels of native pictures, and files in the form of the bitmap.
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
// Returns ioOtherWIC when the data is for none of these codecs. The stream's position doesn't change.
TIOFileType SharedTypeOf(TStream& stream);
int SharedFrameCount(TStream& stream, TIOFileType fileType);

void ReadShared(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                TProgressRec& progress);
// With `append`, the stream holds a TIFF file from its beginning on, to which a page is added.
void WriteShared(TStream& stream, TIOFileType fileType, const TPXBitmap& bitmap, const TIOParams& params,
                 TProgressRec& progress, bool append = false);

}
