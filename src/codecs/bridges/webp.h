// WebP pictures.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsWebPStream(TStream& stream);
void WebPReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void WebPWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
