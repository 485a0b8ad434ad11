// Wireless bitmaps.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// With a null bitmap, only the header is read, to fill `params`.
void WbmpReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Converts a copy and ignores `params`.
void WbmpWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
