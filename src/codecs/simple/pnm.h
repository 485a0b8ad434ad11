// Portable bitmaps, graymaps and pixmaps.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// With `quick`, nothing may precede the magic number, not even a comment.
bool IsPXMStream(TStream& stream, bool quick = true);
// Whether another picture follows the first one, which is the only one that is read. The stream's position
// doesn't change.
bool HasFurtherPXM(TStream& stream);
void PxmReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void PxmWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
