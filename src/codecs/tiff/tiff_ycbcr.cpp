/*
 * Turns YCbCr pixels into RGB with tables of fixed-point levels, so that each pixel costs only
 * lookups, additions and a shift. The constructor derives the tables once from the page's weights
 * and reference samples; Convert only reads them and rewrites the caller's pixels.
 */
#include "codecs/tiff/tiff_ycbcr.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

static constexpr int LevelBits = 16;

TTIFFYCbCrToRGB::TTIFFYCbCrToRGB(const TTIFFYCbCrCoding& coding) {
    const TTIFFYCbCrCoding usual;
    const bool isLumaReal =
        std::ranges::all_of(coding.Luma, [](double part) { return part > 0 && part < 1; });
    const auto [red, green, blue] = isLumaReal ? coding.Luma : usual.Luma;
    auto fill = [&](TTable& table, size_t sample, double full, double factor) {
        // Equal references would divide by zero below, so such a pair alone gives way to the usual
        // one.
        const bool isReal = coding.Reference[2 * sample] != coding.Reference[2 * sample + 1];
        const double* reference = (isReal ? coding : usual).Reference.data() + 2 * sample;
        for (int i = 0; i < 256; ++i) {
            // Limits the values, so that sums of three fit into 32 bits.
            const double level = (i - reference[0]) * full / (reference[1] - reference[0]) * factor;
            table[size_t(i)] = int32_t(std::lround(std::clamp(level, -8191.0, 8191.0) * (1 << LevelBits)));
        }
    };
    const double ofCr = 2 - 2 * red, ofCb = 2 - 2 * blue;
    fill(fBrightness, 0, 255, 1);
    fill(fBlueOfCb, 1, 127, ofCb);
    fill(fGreenOfCb, 1, 127, -ofCb * blue / green);
    // With the usual weights ofCr is 1.402, so a Cr of 255 adds 127 * 1.402, about 178, to red.
    fill(fRedOfCr, 2, 127, ofCr);
    fill(fGreenOfCr, 2, 127, -ofCr * red / green);
}

void TTIFFYCbCrToRGB::Convert(uint8_t* pixels, int width) const {
    auto byte = [](int32_t level) {
        return uint8_t(std::clamp((level + (1 << (LevelBits - 1))) >> LevelBits, 0, 255));
    };
    for (uint8_t *pixel = pixels, *end = pixels + int64_t(width) * 3; pixel != end; pixel += 3) {
        const int32_t y = fBrightness[pixel[0]];
        // Copied first, because pixel[1] is overwritten before blue is computed from Cb.
        const uint8_t cb = pixel[1], cr = pixel[2];
        pixel[0] = byte(y + fRedOfCr[cr]);
        pixel[1] = byte(y + fGreenOfCb[cb] + fGreenOfCr[cr]);
        pixel[2] = byte(y + fBlueOfCb[cb]);
    }
}

}
