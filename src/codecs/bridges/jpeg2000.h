// JPEG 2000 files and bare code streams.
#pragma once

#include <cstdint>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

enum TJ2kContainer : uint8_t { jkFile, jkCodestream };

bool J2kIsJp2Stream(TStream& stream);
bool J2kIsCodestream(TStream& stream);
void J2kReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
void J2kWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    TJ2kContainer container);

}
