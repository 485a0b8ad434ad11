// Portable Network Graphics.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsPNGStream(TStream& stream);
void PngReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Reads the picture even if the settings have switched PNG off. Raises EImageDataError.
void PngReadWhateverEngine(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void PngWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
