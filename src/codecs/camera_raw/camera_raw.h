// Pictures as cameras store them before any development.
#pragma once

#include <cstdint>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsCameraRawStream(TStream& stream);
// Not when the reader is switched off or missing, and so can't tell.
bool IsRefusedAsCameraRaw(TStream& stream);

// Both of the last set the abort flag.
enum TRawOutcome : uint8_t { roRead, roStopped, roFailed };
// Which of the camera's previews are large enough to stand for the picture.
enum class TRawPreviewSize : uint8_t { EnoughInBothDirections, EnoughInOne };
// The developed picture, or as the parameters ask the camera's preview or its thumbnail.
TRawOutcome CameraRawReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                                TRawPreviewSize size = TRawPreviewSize::EnoughInBothDirections);

// The largest JPEG picture inside a CRW file; the bitmap stays as it was when there is none.
void CrwReadEmbeddedJpeg(TStream& stream, TPXBitmap& bitmap, TProgressRec& progress);
// EXIF fields, thumbnail and maker note. Does nothing for a stream that is no CRW file.
void CrwReadMetadata(TStream& stream, TIOParams& params);

}
