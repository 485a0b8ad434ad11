// The parts of a Windows or OS/2 bitmap, as stored in bitmap files, icons and others.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "foundation/pxxDefs.h"
#include "params/io_enums.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;
class TStream;
struct TProgressRec;

enum TBmpCoding : uint32_t { bcNone, bcRLE8, bcRLE4, bcBitFields, bcJPEG, bcPNG, bcAlphaBitFields };

// The position of a channel in the 16 or 32 bits of a pixel.
struct TBmpChannel {
    uint32_t Mask = 0;
    int Shift = 0;
    int Drop = 0;       // low bits to drop, as only 8 are kept
    uint32_t Scale = 0; // converts the remaining bits to 0...255, with 16 bits after the point

    TBmpChannel() = default;
    explicit TBmpChannel(uint32_t mask);
    uint8_t Value(uint32_t pixel) const {
        return uint8_t((((pixel & Mask) >> Shift >> Drop) * Scale + 0x8000) >> 16);
    }
};

struct TBmpHeader {
    TIOBMPVersion Version = ioBMP_BM;
    int64_t Width = 0;
    int64_t Height = 0; // in icons: picture and mask together
    bool IsTopDown = false;
    int BitCount = 0;
    uint32_t Coding = bcNone;
    double DpiX = 0; // 0 if unknown
    double DpiY = 0;
    std::vector<TRGB> Palette; // for pictures with at most 8 bits per pixel
    // For pictures with 16 and 32 bits per pixel.
    TBmpChannel Red;
    TBmpChannel Green;
    TBmpChannel Blue;
    TBmpChannel Alpha;
    bool IsGray = false; // each pixel is one grey value
};

// Reads the header from the stream's position on, with masks and palette. `assumedBitCount` replaces a bit
// count of 0.
TBmpHeader ReadBmpHeader(TStream& stream, int assumedBitCount = 0);

struct TBmpPixels {
    TStream& Stream; // at the first pixel
    const TBmpHeader& Header;
    TPXPixelFormat Format;
    int64_t Size = 0;         // bytes that belong to the pixels; 0 if unknown
    TPXMask* Alpha = nullptr; // receives the alpha of px24RGB pictures
};

// Returns the format for a bitmap with this header; `isNative` keeps palettes and grey values.
TPXPixelFormat BmpPixelFormat(const TBmpHeader& header, bool isNative);
// Allocates the bitmap and fills it. Raises EImageDataError when the data ends early; what was read stays.
void ReadBmpPixels(const TBmpPixels& pixels, TPXBitmap& bitmap, TProgressRec& progress);

}
