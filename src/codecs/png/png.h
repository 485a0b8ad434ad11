// Portable Network Graphics.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsPNGStream(TStream& stream);
void PngReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Also when the settings have switched PNG off. With `deepColors`, opaque colours of 16 bits a sample
// come as px48RGB. Raises EImageDataError.
void PngReadWhateverEngine(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                           bool deepColors = false);
void PngWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
