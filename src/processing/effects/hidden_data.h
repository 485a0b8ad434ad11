// Bytes in the lowest bits of a px24RGB image: four zeros, their number as 32 bits, then the bytes
// themselves. Each byte of the image, from the top left, carries one bit, the lowest first.
#pragma once

#include <cstdint>
#include <span>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Returns the space in bytes. It is negative if not even the header fits.
int CalcHiddenDataSpace(TSize image);

// Returns false, and leaves the image unchanged, if the data doesn't fit.
bool WriteHiddenBytes(TPXBitmap& bitmap, std::span<const char> data);
// Makes the header invalid for every reader.
void InvalidateHiddenBytes(TPXBitmap& bitmap);
// Fills as much of `buffer` as there is data. Returns the stored length, or 0 if there is no valid header.
int ReadHiddenBytes(const TPXBitmap& bitmap, std::span<char> buffer);

}
