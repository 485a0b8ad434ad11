// The LZW coding of GIF pixels: one palette index a byte, the rows from top to bottom.
#pragma once

#include <cstdint>
#include <functional>

namespace pixolan {

class TStream;

struct TGifPixels {
    int Width = 0;
    int Height = 0;
    bool Interlaced = false;
};

// False when the data is damaged, cut off before the last pixel, or missing; the pixels decoded until then
// stand in `pixels`. So they do when `goesOn`, which hears of the progress of large pictures, answers False.
bool DecodeGIFLZW(TStream& stream, const TGifPixels& size, uint8_t* pixels,
                  const std::function<bool(int percent)>& goesOn = {});
// False, and the data without its end, when `goesOn` answers False.
bool EncodeGIFLZW(TStream& stream, const TGifPixels& size, int bits, const uint8_t* pixels,
                  const std::function<bool(int percent)>& goesOn = {});

}
