/*
 * Fixed tables translate subtype codes, TV standard bits and channel numbers into names or
 * frequencies and back, by linear search and without any state that changes. Row order matters:
 * the first subtype is the fallback for unknown names, and the position of a standard is its enum
 * value. The search for a channel runs the forward calculation for one channel after another, so
 * both directions share the same bands.
 */
#include "acquisition/video/video_formats.h"

#include <algorithm>
#include <span>

#include <QtEndian>

namespace pixolan {

namespace {

struct TSubtype {
    const char* Name;
    TPXMediaSubtype Number = 0; // 0: the name is the four-character code

    // Reads the first four characters, so a row without a number needs a name at least that long.
    // The first character becomes the lowest byte: "YUY2" gives 0x32595559.
    TPXMediaSubtype Value() const { return Number ? Number : qFromLittleEndian<uint32_t>(Name); }
};

// clang-format off
constexpr TSubtype Subtypes[] = {
    {"CLPL"}, {"YUYV"}, {"IYUV"}, {"YVU9"}, {"Y411"}, {"Y41P"}, {"YUY2"}, {"YVYU"}, {"UYVY"}, {"Y211"},
    {"YV12"}, {"CLJR"}, {"IF09"}, {"CPLA"}, {"MJPG"}, {"TVMJ"}, {"WAKE"}, {"CFCC"}, {"IJPG"}, {"Plum"},
    {"DVCS"}, {"DVSD"}, {"MDVF"}, {"RGB1", 118}, {"RGB4", 42}, {"RGB8", 41}, {"RGB565", MEDIASUBTYPE_RGB565},
    {"RGB555", MEDIASUBTYPE_RGB555}, {"RGB24", MEDIASUBTYPE_RGB24}, {"RGB32", MEDIASUBTYPE_RGB32},
    {"ARGB1555", 25}, {"ARGB4444", 26}, {"ARGB32", 21}, {"AYUV"}, {"AI44"}, {"IA44"}};

// In the order of TPXTVStandard.
constexpr std::pair<uint64_t, const char*> Standards[] = {
    {0, ""}, {0x1000, "NTSC_M"}, {0x2000, "NTSC_M_J"}, {0x4000, "NTSC_433"}, {0x1, "PAL_B"}, {0x20, "PAL_D"},
    {0x8, "PAL_H"}, {0x10, "PAL_I"}, {0x100, "PAL_M"}, {0x200, "PAL_N"}, {0x800, "PAL_60"}, {0x10000, "SECAM_B"},
    {0x20000, "SECAM_D"}, {0x40000, "SECAM_G"}, {0x80000, "SECAM_H"}, {0x100000, "SECAM_K"},
    {0x200000, "SECAM_K1"}, {0x400000, "SECAM_L"}, {0x800000, "SECAM_L1"}, {0x400, "PAL_N_COMBO"}};
// clang-format on

const TSubtype* FindSubtype(TPXMediaSubtype subtype) {
    // I420 has no row and is looked up as IYUV, so its name comes back as "IYUV", and converting
    // that name gives the code of IYUV, not I420.
    const auto found =
        std::ranges::find(Subtypes, subtype == FourCC("I420") ? FourCC("IYUV") : subtype, &TSubtype::Value);
    return found != std::end(Subtypes) ? found : nullptr;
}

// A run of evenly spaced channels, with both ends included.
struct TBand {
    int FirstChannel, LastChannel;
    int FirstKHz, StepKHz;
};

std::span<const TBand> BandsOf(uint64_t standardBits) {
    static constexpr TBand American[] = {
        {2, 4, 55250, 6000}, {5, 6, 77250, 6000}, {7, 13, 175250, 6000}, {14, 69, 471250, 6000}};
    // Channels 13 to 20 are in no band, so they have no frequency here.
    static constexpr TBand European[] = {{2, 4, 48250, 7000}, {5, 12, 175250, 7000}, {21, 69, 471250, 8000}};
    // One matching bit is enough, so a mix of standards gets the American bands, while no bits at
    // all give the European ones. NTSC_433 (0x4000) and PAL_60 (0x800) are not in the mask.
    constexpr uint64_t AmericanStandards = 0xB700;
    if (standardBits & AmericanStandards)
        return American;
    return European;
}

}

QByteArray MediaSubtypeName(TPXMediaSubtype subtype) {
    const TSubtype* row = FindSubtype(subtype);
    return row ? row->Name : "";
}

TPXMediaSubtype MediaSubtypeOfName(const QByteArray& name) {
    for (const TSubtype& row : Subtypes)
        if (name == row.Name)
            return row.Value();
    return Subtypes[0].Value();
}

uint64_t TVStandardBit(TPXTVStandard standard) {
    // The enum value is the row index. A value beyond the table gives 0, just as pxvsNONE does.
    return standard < std::size(Standards) ? Standards[standard].first : 0;
}

TPXTVStandards TVStandardsOf(uint64_t bits) {
    TPXTVStandards standards;
    // The row of pxvsNONE has no bits and so is never included. Bits without a row are dropped.
    for (size_t i = 0; i < std::size(Standards); ++i)
        if (bits & Standards[i].first)
            standards.Include(TPXTVStandard(i));
    return standards;
}

QByteArray TVStandardNames(uint64_t bits) {
    QByteArray names;
    for (const auto& [bit, name] : Standards)
        if (bits & bit)
            names.append(name).append(' ');
    return names.trimmed();
}

int64_t FrequencyOfChannel(int channel, uint64_t standardBits) {
    // American channel 6 is the second of its band: 77250 + 1 * 6000 = 83250 kHz, returned as
    // 83,250,000 Hz.
    for (const TBand& band : BandsOf(standardBits))
        if (channel >= band.FirstChannel && channel <= band.LastChannel)
            return int64_t(band.FirstKHz + (channel - band.FirstChannel) * band.StepKHz) * 1000;
    return 0;
}

int ChannelOfFrequency(int64_t hertz, uint64_t standardBits) {
    // The tolerance is half the smallest channel spacing, so two channels can't both match. With 8
    // MHz spacing some frequencies match none: 475.25 MHz is 4 MHz away from both European
    // channels 21 and 22. The test of own skips the gap in the European bands, whose 0 would
    // otherwise match frequencies near zero.
    for (int channel = 2; channel <= BandsOf(standardBits).back().LastChannel; ++channel)
        if (const int64_t own = FrequencyOfChannel(channel, standardBits);
            own && std::abs(own - hertz) < 3'000'000)
            return channel;
    return 0;
}

}
