// Packed device-independent bitmaps and raw video frames: the form in which pictures are exchanged with the
// clipboard, scanners, cameras and printers. Other programs have made the incoming data. So every reader gets
// the length of the block, checks it before it allocates or reads, and returns 0 or false for a block that it
// can't take.
#pragma once

#include <cstdint>
#include <span>

#include <QByteArray>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBaseBitmap;
class TPXBitmap;
class TPXDibbitmap;

struct TDpi {
    int X = 0;
    int Y = 0;
};

// Returns the header, the colour table and the rows of a region, the last row first. A right or bottom of 0
// stands for the bitmap's width or height. Returns an empty array if there is nothing to export.
QByteArray CopyBitmapToDIB(const TPXBitmap& bitmap, const TRect& region, TDpi dpi);

// Fills the bitmap, as px1g for 1 bit per pixel and px24RGB for all others. If `pixels` isn't empty, it holds
// the pixels, which are separate from the header. Returns the bits per pixel that the header names, or 0 if
// the block can't be read; the bitmap then stays unchanged.
int CopyDIBToBitmap(std::span<const uint8_t> dib, TPXBaseBitmap& bitmap,
                    std::span<const uint8_t> pixels = {});

// Does the same for a DIB bitmap, which gets 1 bit per pixel for 1-bit pictures, else 24.
int CopyPackedDIBToDibBitmap(std::span<const uint8_t> dib, TPXDibbitmap& bitmap,
                             std::span<const uint8_t> pixels = {});

// Works in place on uncompressed 24-bit blocks. Others stay unchanged.
void GammaCorrectDIB(std::span<uint8_t> dib, double gamma);

// These decode video frames into a px24RGB bitmap that has the size of the frame. The first row of the data
// goes to row 0, or to the last one with BottomUp. They return false, and change nothing, if the frame is too
// short.
enum class TFrameRows : uint8_t { TopDown, BottomUp };
using TFrameData = std::span<const uint8_t>;

bool DecodeI420ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeYV12ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeYVU9ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeIYU1ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeIYU2ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeY211ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeY41PToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeCLJRToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeUYVYToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeYVYUToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
bool DecodeYUY2ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows);
// `stride` is the length of a row in both planes. 0 stands for the width, rounded up to a multiple of 4.
bool DecodeNV12ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows, int stride = 0);

}
