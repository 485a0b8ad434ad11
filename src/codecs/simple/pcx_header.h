// The first 128 bytes of a PCX picture.
#pragma once

#include <array>
#include <cstdint>

namespace pixolan {

struct TPcxColor {
    uint8_t Red, Green, Blue;
};

struct TPcxHeader {
    static constexpr uint8_t Signature = 10;

    uint8_t Manufacturer;
    uint8_t Version;
    uint8_t Encoding;     // 0 plain rows, 1 run lengths
    uint8_t BitsPerPixel; // of one plane
    uint16_t XMin, YMin, XMax, YMax;
    uint16_t HDpi, VDpi;
    std::array<TPcxColor, 16> Palette;
    uint8_t Reserved;
    uint8_t Planes;
    uint16_t BytesPerLine; // of one plane
    uint16_t PaletteInfo;
    std::array<uint8_t, 58> Filler;

    int Width() const { return XMax - XMin + 1; }
    int Height() const { return YMax - YMin + 1; }
};
static_assert(sizeof(TPcxHeader) == 128);

// A picture of 256 colours ends with the byte 12 and this palette.
using TPcxTrailer = std::array<TPcxColor, 256>;
constexpr uint8_t PcxTrailerMark = 12;

// A byte with these two bits set counts, in its other six, how often the next one repeats.
constexpr int PcxRunMark = 0xC0;
constexpr int PcxLongestRun = 0x3F;

}
