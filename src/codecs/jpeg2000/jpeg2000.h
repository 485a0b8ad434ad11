// JPEG 2000 files and bare code streams.
#pragma once

#include <cstdint>

#include "platform/engines/jpeg2000_engine.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

bool J2kIsJp2Stream(TStream& stream);
bool J2kIsCodestream(TStream& stream);

// Samples are scaled to 1, 8 or 16 bits.
void J2kReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Reads measured values: the samples as they are, negative ones in two's complement, without alpha or a
// conversion of colours. BitsPerSample tells their precision. Returns false when reading fails.
bool J2kReadSamples(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

enum TJ2kAlpha : uint8_t { jaWithAlpha, jaWithoutAlpha };
void J2kWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    TJ2kContainer container, TJ2kAlpha alpha = jaWithAlpha);

}
