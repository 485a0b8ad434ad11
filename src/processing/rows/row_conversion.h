// Rows of pixels from one depth to another, single bits, and the order of red and blue.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "foundation/pxxDefs.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBaseBitmap;
class TBitmap;
class TPXBitmap;
class TPXQuantizer;

// The row as blue, green, red triples: the bitmap's own memory for px24RGB, else `buffer`, which holds three
// bytes for each pixel and stays as it is for formats beyond px24RGB. `copyRow` fills the buffer in every
// case.
const uint8_t* ConvertScanlineTo24Bit(const TPXBitmap& bitmap, int row, uint8_t* buffer,
                                      bool copyRow = false);

// The target takes the size of the source and its pixels in that format. Throws when there is no memory for
// it.
void CopyInFormat(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format);
// The picture in px24RGB, without its alpha channel. Throws when there is no memory for it.
std::unique_ptr<TPXBitmap> CopyTo24Bit(const TPXBitmap& bitmap);

// Black for a clear bit, white for a set one.
void Expand1BitRowTo24(const uint8_t* source, uint8_t* target, int width);
void Expand1BitTo24(const TPXBitmap& source, TPXBitmap& target, const TPercentEvent& onPercent = {});
void Expand1BitTBitmapTo24(const TBitmap& source, TBitmap& target, const TPercentEvent& onPercent = {});

// Converts a row between 1, 4, 8, 24 and 32 bits a pixel, with palette indexes below 24 bits, and returns the
// bytes of a target row: 0 for a depth that there is none of, and nothing written for a pair that has no
// conversion. From 24 bits to fewer `quantizer` chooses the index.
int PackRowToPaletteIndexes(const uint8_t* source, int sourceBits, uint8_t* target, int targetBits, int width,
                            std::span<const TRGB> palette, TPXQuantizer* quantizer);

inline bool GetBufferBit(const uint8_t* buffer, int64_t bit) {
    return (buffer[bit >> 3] >> (7 - (bit & 7))) & 1;
}

inline void SetBufferBit(uint8_t* buffer, int64_t bit, bool value) {
    uint8_t mask = uint8_t(0x80 >> (bit & 7));
    buffer[bit >> 3] = uint8_t(value ? buffer[bit >> 3] | mask : buffer[bit >> 3] & ~mask);
}

// Swap the first and the third channel of each pixel.
void SwapRedBlue24(uint8_t* pixels, int count);
void CopySwapRedBlue24(const uint8_t* source, uint8_t* target, int count);
void SwapRedBlue48(uint16_t* pixels, int count);

}
