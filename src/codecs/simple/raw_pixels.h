// Pixels without any header, laid out as the BMPRAW parameters say.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// Fills the bitmap, whose size and pixel format the caller has set.
void BmpRawReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
void BmpRawWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
