// Formats that the codecs of the system serve: HEIF, HD Photo, DirectDraw surfaces and others.
#pragma once

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsWICAvailable();
bool IsWICFormatStream(TStream& stream, TIOFileType fileType);
int GetWICFrameCount(TStream& stream); // 0 when no codec knows the data
void WicReadStream(TStream& stream, TIOFileType fileType, TPXBitmap* bitmap, TIOParams& params,
                   TProgressRec& progress);
void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress);

}
