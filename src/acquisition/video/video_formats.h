// The names of capture formats, and the standards and channels of analog TV.
#pragma once

#include <cstdint>

#include <QByteArray>

#include "platform/set.h"
#include "platform/video/media.h"

namespace pixolan {

// A four-character code, or one of the numbers that stand for RGB.
using TPXMediaSubtype = uint32_t;
inline constexpr TPXMediaSubtype MEDIASUBTYPE_RGB24 = CodingRGB24;
inline constexpr TPXMediaSubtype MEDIASUBTYPE_RGB32 = CodingRGB32;
inline constexpr TPXMediaSubtype MEDIASUBTYPE_RGB565 = 23;
inline constexpr TPXMediaSubtype MEDIASUBTYPE_RGB555 = 24;

// Empty for a subtype that is not in the table.
QByteArray MediaSubtypeName(TPXMediaSubtype subtype);
// Case-sensitive. An unknown name gives the code of "CLPL", which no device has.
TPXMediaSubtype MediaSubtypeOfName(const QByteArray& name);

// clang-format off
enum TPXTVStandard : uint8_t {
    pxvsNONE, pxvsNTSC_M, pxvsNTSC_M_J, pxvsNTSC_433, pxvsPAL_B, pxvsPAL_D, pxvsPAL_H, pxvsPAL_I, pxvsPAL_M,
    pxvsPAL_N, pxvsPAL_60, pxvsSECAM_B, pxvsSECAM_D, pxvsSECAM_G, pxvsSECAM_H, pxvsSECAM_K, pxvsSECAM_K1,
    pxvsSECAM_L, pxvsSECAM_L1, pxvsPAL_N_COMBO
};
// clang-format on
using TPXTVStandards = TSet<TPXTVStandard, uint32_t>;

// These convert to and from the bits that devices use.
uint64_t TVStandardBit(TPXTVStandard standard);
TPXTVStandards TVStandardsOf(uint64_t bits);
// The names are separated by blanks.
QByteArray TVStandardNames(uint64_t bits);

// These convert between channels and frequencies in Hz; 0 if there is none. American standards use the
// American channels, all others those of Western Europe.
int64_t FrequencyOfChannel(int channel, uint64_t standardBits);
int ChannelOfFrequency(int64_t hertz, uint64_t standardBits);

struct TPXVideoFormat {
    QByteArray Format;
    int BitRate = 0;
    QByteArray VideoStandard;
    int MinWidth = 0, MinHeight = 0, MaxWidth = 0, MaxHeight = 0;
    int GranularityX = 0, GranularityY = 0;
    int BitmapWidth = 0, BitmapHeight = 0;
};

}
