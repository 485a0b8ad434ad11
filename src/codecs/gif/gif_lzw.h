// The LZW coding of GIF pixels: one palette index per byte, the rows from top to bottom.
#pragma once

#include <cstdint>
#include <functional>

namespace pixolan {

class TStream;

struct TGifSize {
    int Width = 0;
    int Height = 0;
    bool Interlaced = false;
};

// Passes each row to `take` as soon as it is complete, in the order of the file; `take` returns false to
// stop. Pixels that the data leaves out are `missing`. Returns false when the data is damaged, cut off before
// the last pixel or missing, or when `take` has stopped the decoding.
bool DecodeGIFLZW(TStream& stream, const TGifSize& size, uint8_t missing,
                  const std::function<bool(int row, const uint8_t* pixels)>& take);
// Returns false, and leaves the data without its end, when `goesOn` returns false.
bool EncodeGIFLZW(TStream& stream, const TGifSize& size, int bits, const uint8_t* pixels,
                  const std::function<bool(int percent)>& goesOn = {});

}
