// Brightness and two colour differences to red, green and blue, as a page says.
#pragma once

#include <array>
#include <cstdint>

namespace pixolan {

struct TTIFFYCbCrCoding {
    std::array<double, 3> Luma = {0.299, 0.587, 0.114}; // what red, green and blue add to the brightness
    // The samples of black and white, then those of no difference and the largest one, for each colour.
    std::array<double, 6> Reference = {0, 255, 128, 255, 128, 255};
};

class TTIFFYCbCrToRGB {
public:
    // What can't be real is passed over.
    explicit TTIFFYCbCrToRGB(const TTIFFYCbCrCoding& coding);
    // In place; three bytes a pixel.
    void Convert(uint8_t* pixels, int width) const;

private:
    // By sample; in 65536ths of a level.
    using TTable = std::array<int32_t, 256>;
    TTable fBrightness, fRedOfCr, fGreenOfCr, fGreenOfCb, fBlueOfCb;
};

}
