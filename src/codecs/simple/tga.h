// Targa pictures.
#pragma once

#include <memory>

namespace pixolan {

// Recognises, reads and writes Targa streams. Reading with a null bitmap fills only the
// parameters, and transparency travels in a separate mask.
class TIOParams;
class TPXBitmap;
class TPXMask;
class TStream;
struct TProgressRec;

bool IsTGAStream(TStream& stream);
void TgaReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask = nullptr);
void TgaWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const TPXMask* alphaMask);

}
