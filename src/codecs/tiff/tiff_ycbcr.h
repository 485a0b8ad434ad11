// Converts brightness and two colour differences to red, green and blue, as a page defines them.
#pragma once

#include <array>
#include <cstdint>

namespace pixolan {

struct TTIFFYCbCrCoding {
    std::array<double, 3> Luma = {0.299, 0.587, 0.114}; // weights of red, green and blue in the brightness
    // The samples of black and white, then, for each colour difference, those of no difference and of the
    // largest one.
    std::array<double, 6> Reference = {0, 255, 128, 255, 128, 255};
};

class TTIFFYCbCrToRGB {
public:
    // Ignores impossible values.
    explicit TTIFFYCbCrToRGB(const TTIFFYCbCrCoding& coding);
    // Converts the pixels in place, with three bytes each.
    void Convert(uint8_t* pixels, int width) const;

private:
    // The index is a sample; the values are in 65536ths of a level.
    using TTable = std::array<int32_t, 256>;
    TTable fBrightness, fRedOfCr, fGreenOfCr, fGreenOfCb, fBlueOfCb;
};

}
