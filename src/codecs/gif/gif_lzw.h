// The LZW coding of GIF pixels: one palette index a byte, the rows from top to bottom.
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

// Each row goes to `take` as soon as it is there, in the order of the file; false calls the rest off. Pixels
// that the data leaves out are `missing`. The result is false when it is damaged, cut off before the last
// pixel, missing or called off.
bool DecodeGIFLZW(TStream& stream, const TGifSize& size, uint8_t missing,
                  const std::function<bool(int row, const uint8_t* pixels)>& take);
// False, and the data without its end, when `goesOn` answers False.
bool EncodeGIFLZW(TStream& stream, const TGifSize& size, int bits, const uint8_t* pixels,
                  const std::function<bool(int percent)>& goesOn = {});

}
