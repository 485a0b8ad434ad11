// Conversion of rows from one pixel depth to another, access to single bits, and swapping of red and blue.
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

// Returns the row as blue, green, red triples: in the bitmap's own memory for px24RGB, else in `buffer`,
// which holds three bytes for each pixel. Formats beyond px24RGB leave the buffer unchanged. With `copyRow`,
// px24RGB rows are copied to the buffer, too.
const uint8_t* ConvertScanlineTo24Bit(const TPXBitmap& bitmap, int row, uint8_t* buffer,
                                      bool copyRow = false);

// Gives the target the size of the source and its pixels in `format`. Raises std::bad_alloc if there is no
// memory.
void CopyInFormat(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format);
// Returns the picture in px24RGB, without its alpha channel. Raises std::bad_alloc if there is no memory.
std::unique_ptr<TPXBitmap> CopyTo24Bit(const TPXBitmap& bitmap);

// Clear bits become black, set bits white.
void Expand1BitRowTo8(const uint8_t* source, uint8_t* target, int width);
void Expand1BitRowTo24(const uint8_t* source, uint8_t* target, int width);
void Expand1BitTo24(const TPXBitmap& source, TPXBitmap& target, const TPercentEvent& onPercent = {});
void Expand1BitTBitmapTo24(const TBitmap& source, TBitmap& target, const TPercentEvent& onPercent = {});

// Converts a row between 1, 4, 8, 24 and 32 bits per pixel, with palette indexes below 24 bits. Returns the
// bytes of a target row, or 0 for an unsupported depth. Writes nothing if there is no conversion between the
// two depths. From 24 bits to fewer, `quantizer` chooses the index.
int PackRowToPaletteIndexes(const uint8_t* source, int sourceBits, uint8_t* target, int targetBits, int width,
                            std::span<const TRGB> palette, TPXQuantizer* quantizer);

inline bool GetBufferBit(const uint8_t* buffer, int64_t bit) {
    return (buffer[bit >> 3] >> (7 - (bit & 7))) & 1;
}

inline void SetBufferBit(uint8_t* buffer, int64_t bit, bool value) {
    uint8_t mask = uint8_t(0x80 >> (bit & 7));
    buffer[bit >> 3] = uint8_t(value ? buffer[bit >> 3] | mask : buffer[bit >> 3] & ~mask);
}

// These swap the first and the third channel of each pixel.
void SwapRedBlue24(uint8_t* pixels, int count);
void CopySwapRedBlue24(const uint8_t* source, uint8_t* target, int count);
void SwapRedBlue48(uint16_t* pixels, int count);

}
