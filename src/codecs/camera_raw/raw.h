// Pictures as cameras store them before any development.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsCameraRawStream(TStream& stream);
void CameraRawReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// The largest JPEG picture inside a CRW file; the bitmap stays as it was when there is none.
void CrwReadEmbeddedJpeg(TStream& stream, TPXBitmap& bitmap);
void CrwReadMetadata(TStream& stream, TIOParams& params);

}
