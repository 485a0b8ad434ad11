// Portable Network Graphics.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool IsPNGStream(TStream& stream);
// Whether the stream is a PNG picture whose transparency needs the 16 bits that it has there. Reads the
// pixels up to the first one that tells.
bool HasFineTransparency(TStream& stream);
void PngReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Reads the picture even if the settings have switched PNG off. Raises EImageDataError.
void PngReadWhateverEngine(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void PngWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

}
