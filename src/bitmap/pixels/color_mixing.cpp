/*
 * Blends one row of CMYK or CIELab pixels into another by a detour through RGB. MixAsLight picks
 * the pixel type, and Mix sorts the pixels by share: full ones are copied, zero ones stay, and the
 * rest are gathered, converted with ToLight, blended and brought back with FromLight. Only blended
 * pixels take the detour, so the others keep their exact values.
 */
#include "bitmap/pixels/color_mixing.h"

#include <algorithm>
#include <vector>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/color_spaces.h"

namespace pixolan {

namespace {

std::vector<TRGB> ToLight(const std::vector<TCMYK>& inks) {
    std::vector<TRGB> colors(inks.size());
    ConvertCMYKRowToRGB(inks.data(), colors.data(), int(inks.size()));
    return colors;
}

std::vector<TRGB> ToLight(const std::vector<TCIELab>& pixels) {
    std::vector<TRGB> colors(pixels.size());
    std::transform(pixels.begin(), pixels.end(), colors.begin(), CIELabToTRGB);
    return colors;
}

void FromLight(const std::vector<TRGB>& colors, std::vector<TCMYK>& inks) {
    ConvertRGBRowToCMYK(colors.data(), inks.data(), int(colors.size()));
}

void FromLight(const std::vector<TRGB>& colors, std::vector<TCIELab>& pixels) {
    std::transform(colors.begin(), colors.end(), pixels.begin(), TRGBToCIELab);
}

template <typename TPixel>
void Mix(const TPixel* added, TPixel* row, std::span<const uint16_t> shares) {
    constexpr int Whole = 256;
    // Holds the position in the row of each gathered pixel, so that the result can be put back
    // there.
    std::vector<size_t> mixed;
    std::vector<TPixel> upper, lower;
    for (size_t i = 0; i < shares.size(); ++i)
        if (shares[i] >= Whole) {
            row[i] = added[i];
        } else if (shares[i] > 0) {
            mixed.push_back(i);
            upper.push_back(added[i]);
            lower.push_back(row[i]);
        }
    // Hard edges end here, without any conversion.
    if (mixed.empty())
        return;
    const std::vector<TRGB> above = ToLight(upper);
    std::vector<TRGB> colors = ToLight(lower);
    for (size_t i = 0; i < mixed.size(); ++i)
        for (uint8_t TRGB::*channel : {&TRGB::b, &TRGB::g, &TRGB::r}) {
            const int below = colors[i].*channel;
            // A share of 64 moves 100 a quarter of the way to 200, to 125. The signed difference
            // lets it fall as well, and the division drops fractions towards `below`.
            colors[i].*channel = uint8_t(below + (above[i].*channel - below) * shares[mixed[i]] / Whole);
        }
    // `lower` already has the right size and is no longer needed as input, so it takes the result.
    FromLight(colors, lower);
    for (size_t i = 0; i < mixed.size(); ++i)
        row[mixed[i]] = lower[i];
}

}

// Both rows must hold at least as many pixels as `shares` has entries. Other formats leave the row
// untouched.
void MixAsLight(TPXPixelFormat format, const uint8_t* added, uint8_t* row, std::span<const uint16_t> shares) {
    if (format == pxCMYK)
        Mix(reinterpret_cast<const TCMYK*>(added), reinterpret_cast<TCMYK*>(row), shares);
    else if (format == pxCIELab)
        Mix(reinterpret_cast<const TCIELab*>(added), reinterpret_cast<TCIELab*>(row), shares);
}

}
