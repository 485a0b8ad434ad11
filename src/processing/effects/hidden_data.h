// Bytes in the lowest bits of a px24RGB image: four zeros, their number as 32 bits, then the bytes
// themselves. Each byte of the image, from the top left, carries one bit, the lowest first.
#pragma once

#include <cstdint>
#include <span>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// In bytes; negative when not even the header fits.
int CalcHiddenDataSpace(TSize image);

// False, and the image as it was, when the data does not fit.
bool WriteHiddenBytes(TPXBitmap& bitmap, std::span<const char> data);
// Makes the header one that no reader accepts.
void InvalidateHiddenBytes(TPXBitmap& bitmap);
// Fills as much of `buffer` as there is data. The result is the stored length, 0 without a valid header.
int ReadHiddenBytes(const TPXBitmap& bitmap, std::span<char> buffer);

}
