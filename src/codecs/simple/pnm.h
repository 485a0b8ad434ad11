// Portable bitmaps, graymaps and pixmaps.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// With `quick`, nothing may stand before the magic number, not even a comment.
bool IsPXMStream(TStream& stream, bool quick = true);
// Behind the first picture, the only one that is read, stands another. The position stays.
bool HasFurtherPXM(TStream& stream);
void PxmReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void PxmWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
