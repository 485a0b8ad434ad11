// Windows and OS/2 bitmaps.
#pragma once

#include <cstdint>
#include <memory>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXMask;
class TStream;
struct TProgressRec;

struct TBmpSource {
    int64_t Size = 0;          // bytes from the stream's position on; 0 if unknown
    bool NoFileHeader = false; // the data begins with the info header, as in icons and on the clipboard
};

void BmpReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::unique_ptr<TPXMask>* alphaMask = nullptr, const TBmpSource& source = {});
// With `handleTransparency` the alpha channel is written as the fourth byte.
void BmpWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    bool handleTransparency);

}
