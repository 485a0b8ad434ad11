// Pictures as cameras store them before any development.
#pragma once

#include <cstdint>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsCameraRawStream(TStream& stream);
// Whether the reader for camera files refuses the stream. False when it is switched off or missing, and so
// can't tell.
bool IsRefusedAsCameraRaw(TStream& stream);

// roStopped and roFailed imply that the abort flag is set.
enum TRawOutcome : uint8_t { roRead, roStopped, roFailed };
// In which directions a preview of the camera must be large enough to stand for the picture.
enum class TRawPreviewSize : uint8_t { EnoughInBothDirections, EnoughInOne };
// Reads the developed picture or, if the parameters ask for it, the camera's preview or its thumbnail.
TRawOutcome CameraRawReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                                TRawPreviewSize size = TRawPreviewSize::EnoughInBothDirections);

// Reads the largest JPEG picture inside a CRW file. The bitmap doesn't change when there is none.
void CrwReadEmbeddedJpeg(TStream& stream, TPXBitmap& bitmap, TProgressRec& progress);
// Reads the EXIF fields, the thumbnail and the maker note. Does nothing for a stream that is no CRW file.
void CrwReadMetadata(TStream& stream, TIOParams& params);

}
