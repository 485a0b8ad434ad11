// Portable bitmaps, graymaps and pixmaps.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsPXMStream(TStream& stream);
void PxmReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void PxmWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
