// The fixed blocks of a Targa file.
#pragma once

#include <array>
#include <cstdint>

namespace pixolan {

enum TTgaKind : uint8_t { tkColorMapped = 1, tkTrueColor = 2, tkGray = 3 };

#pragma pack(push, 1)

struct TTgaHeader {
    static constexpr uint8_t RunLengths = 8; // added to the kind
    // Bits of the descriptor
    static constexpr uint8_t AlphaBits = 0x0F; // their number
    static constexpr uint8_t RightToLeft = 0x10, TopDown = 0x20;

    uint8_t IdLength;
    uint8_t ColorMapType; // 1 if there is one
    uint8_t ImageType;
    uint16_t MapFirst;
    uint16_t MapLength;
    uint8_t MapEntryBits;
    uint16_t XOrigin, YOrigin;
    uint16_t Width, Height;
    uint8_t Depth;
    uint8_t Descriptor;

    int Kind() const { return ImageType & ~RunLengths; }
    bool IsCompressed() const { return ImageType & RunLengths; }
};
static_assert(sizeof(TTgaHeader) == 18);

struct TTgaRatio {
    uint16_t Numerator, Denominator;
};

struct TTgaExtension {
    static constexpr uint8_t UsefulAlpha = 3;

    uint16_t Size;
    char Author[41];
    char Comments[324];
    uint16_t Month, Day, Year, Hour, Minute, Second;
    char JobName[41];
    char JobTimeAndSoftware[50];
    uint8_t KeyAlpha, KeyRed, KeyGreen, KeyBlue;
    TTgaRatio AspectRatio;
    TTgaRatio Gamma;
    uint32_t TableOffsets[3];
    uint8_t AttributesType;
};
static_assert(sizeof(TTgaExtension) == 495);

struct TTgaFooter {
    static constexpr std::array<char, 18> Expected = {"TRUEVISION-XFILE."};

    uint32_t ExtensionOffset; // from the header's first byte; 0 if there is none
    uint32_t DeveloperOffset;
    std::array<char, 18> Signature;
};
static_assert(sizeof(TTgaFooter) == 26);

#pragma pack(pop)

// In the first byte of a packet, this bit marks a run, and the others are the number of values minus one.
constexpr int TgaRunMark = 0x80;
constexpr int TgaLongestPacket = 128;

}
