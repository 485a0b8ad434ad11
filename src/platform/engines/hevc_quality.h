// Translates qualities of JPEG files, from 0 to 100, to those with which an HEVC encoder makes a picture that
// looks as good or slightly better. At 80, for example, HEVC would be nearly lossless, and the file three
// times as large.
#pragma once

#include <algorithm>
#include <iterator>

namespace pixolan {

struct TEqualQuality {
    double Jpeg, HEVC;
};
constexpr TEqualQuality EqualQualities[] = {{0, 0},   {10, 20}, {80, 50},  {90, 58},
                                            {95, 68}, {98, 78}, {100, 100}};

inline double TranslatedQuality(double quality, double TEqualQuality::*from, double TEqualQuality::*to) {
    const auto* above = std::ranges::lower_bound(EqualQualities, quality, {}, from);
    above = std::clamp(above, std::begin(EqualQualities) + 1, std::end(EqualQualities) - 1);
    const auto* below = above - 1;
    return below->*to + (quality - below->*from) * (above->*to - below->*to) / (above->*from - below->*from);
}

inline double HEVCQualityOf(double jpegQuality) {
    return TranslatedQuality(jpegQuality, &TEqualQuality::Jpeg, &TEqualQuality::HEVC);
}
inline double JpegQualityOf(double qualityOfHEVC) {
    return TranslatedQuality(qualityOfHEVC, &TEqualQuality::HEVC, &TEqualQuality::Jpeg);
}

}
