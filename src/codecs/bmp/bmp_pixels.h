// The parts of a Windows or OS/2 bitmap, as files, icons and others hold them.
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

// Where a channel lies in the 16 or 32 bits of a pixel.
struct TBmpChannel {
    uint32_t Mask = 0;
    int Shift = 0;
    int Drop = 0;       // low bits beyond 8
    uint32_t Scale = 0; // from the bits that are left to 0...255, with 16 more behind the point

    TBmpChannel() = default;
    explicit TBmpChannel(uint32_t mask);
    uint8_t Value(uint32_t pixel) const {
        return uint8_t((((pixel & Mask) >> Shift >> Drop) * Scale + 0x8000) >> 16);
    }
};

struct TBmpHeader {
    TIOBMPVersion Version = ioBMP_BM;
    int64_t Width = 0;
    int64_t Height = 0; // of icons: picture and mask together
    bool IsTopDown = false;
    int BitCount = 0;
    uint32_t Coding = bcNone;
    double DpiX = 0; // 0 unknown
    double DpiY = 0;
    std::vector<TRGB> Palette; // of pictures with at most 8 bits a pixel
    // Of pictures with 16 and 32 bits a pixel.
    TBmpChannel Red;
    TBmpChannel Green;
    TBmpChannel Blue;
    TBmpChannel Alpha;
    bool IsGray = false; // each pixel is one grey value
};

// Reads it from the stream's position on, with masks and palette. `assumedBitCount` stands in for one of 0.
TBmpHeader ReadBmpHeader(TStream& stream, int assumedBitCount = 0);

struct TBmpPixels {
    TStream& Stream; // at the first pixel
    const TBmpHeader& Header;
    TPXPixelFormat Format;
    int64_t Size = 0;         // bytes that belong to the pixels, 0 unknown
    TPXMask* Alpha = nullptr; // takes the alpha of px24RGB pictures
};

// The format that a bitmap of this header gets; `isNative` keeps palettes and grey values.
TPXPixelFormat BmpPixelFormat(const TBmpHeader& header, bool isNative);
// Allocates the bitmap and fills it. Raises EImageDataError when the data ends early; what was read stays.
void ReadBmpPixels(const TBmpPixels& pixels, TPXBitmap& bitmap, TProgressRec& progress);

}
