// Packed device-independent bitmaps and raw video frames: how pictures cross the clipboard, scanners, cameras
// and printing. What comes in was made by other programs: every reader gets the length of the block, checks
// it before it allocates or reads, and answers 0 or false for a block that it can't take.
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

// The header, the colour table and the rows of a region, last row first. Right or bottom 0 stands for the
// bitmap's width or height. Empty when there is nothing to export.
QByteArray CopyBitmapToDIB(const TPXBitmap& bitmap, const TRect& region, TDpi dpi);

// Fills the bitmap: px1g for 1 bit a pixel, px24RGB for all others. `pixels` stands apart from the header
// when it isn't empty. Returns the bits per pixel that the header names; 0 when the block can't be read, and
// the bitmap stays as it was.
int CopyDIBToBitmap(std::span<const uint8_t> dib, TPXBaseBitmap& bitmap,
                    std::span<const uint8_t> pixels = {});

// The same, drawn into a DIB bitmap of the picture's size: 1 bit a pixel for 1-bit pictures, else 24.
int CopyPackedDIBToDibBitmap(std::span<const uint8_t> dib, TPXDibbitmap& bitmap,
                             std::span<const uint8_t> pixels = {});

// In place, for uncompressed 24-bit blocks; others stay as they are.
void GammaCorrectDIB(std::span<uint8_t> dib, double gamma);

// Video frames into a px24RGB bitmap that has the size of the frame. The first row of the data goes to row 0,
// or to the last one with BottomUp. False for a frame that is too short, which changes nothing.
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
// `stride` is the length of a row in both planes; 0 stands for the width, raised to a multiple of 4.
bool DecodeNV12ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows, int stride = 0);

}
