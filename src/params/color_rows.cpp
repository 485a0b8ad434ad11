// The conversion of pixel rows that readers and writers use.
#include <array>
#include <cstring>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Returns the file's own profile, or the default one if the file has no usable profile.
TPXICC* ProfileOf(TIOParams& params) {
    // A default profile isn't tested for validity here, as ConvertByProfile does that for either
    // one.
    bool hasInput = params.InputICCProfile_Assigned() && params.InputICCProfile().IsValid();
    if (!hasInput && params.DefaultICCProfile_Assigned())
        return &params.DefaultICCProfile();
    return hasInput ? &params.InputICCProfile() : nullptr;
}

bool ConvertByProfile(const void* input, TPXCMSColorSpace inputSpace, void* output,
                      TPXCMSColorSpace outputSpace, int width, TIOParams& params) {
    // The tests run from left to right, and the row is transformed only if all of them hold.
    // False, also from Transform itself, sends the caller to the fixed formulas. Profiles that
    // look alike need no transformation.
    TPXICC* profile = ProfileOf(params);
    return profile && profile->IsValid() && !profile->IsApplied() && profile->CheckTransform(inputSpace) &&
           params.OutputICCProfile().IsValid() && !profile->LooksLike(params.OutputICCProfile()) &&
           profile->Transform(params.OutputICCProfile(), inputSpace, outputSpace, input, output, width);
}

template <typename TIn, typename TOut>
void ForEach(const void* input, void* output, int width, const auto& convert) {
    // Pixels are converted from left to right. Input and output may share memory only if TOut
    // isn't larger than TIn: with gray bytes turned into TRGB in place, the first pixel would
    // overwrite the next two before they are read.
    const auto* from = static_cast<const TIn*>(input);
    auto* to = static_cast<TOut*>(output);
    for (int x = 0; x < width; ++x)
        to[x] = convert(from[x]);
}

using TBytes3 = std::array<uint8_t, 3>;
using TBytes6 = std::array<uint8_t, 6>;

TRGB Gray(int value) {
    auto v = uint8_t(value);
    return {v, v, v};
}

void ConvertToBGR(const void* input, TPXCMSColorSpace space, void* output, int width) {
    switch (space) {
    case pxcmsBGR:
        // Unlike memcpy, this allows the two rows to overlap or to be the same.
        std::memmove(output, input, size_t(width) * sizeof(TRGB));
        break;
    case pxcmsRGB:
        // TRGB starts with blue, so the first and the third byte change places.
        ForEach<TBytes3, TRGB>(input, output, width, [](TBytes3 p) { return TRGB{p[2], p[1], p[0]}; });
        break;
    case pxcmsCMYK:
        ConvertCMYKRowToRGB(static_cast<const TCMYK*>(input), static_cast<TRGB*>(output), width);
        break;
    case pxcmsCMYK6:
        // A pixel has six bytes, whose values are inverted for the conversion: 255 becomes 0. The
        // last two don't affect the result.
        ForEach<TBytes6, TRGB>(input, output, width, [](TBytes6 p) {
            return ConvertCMYKToRGB({uint8_t(~p[0]), uint8_t(~p[1]), uint8_t(~p[2]), uint8_t(~p[3])});
        });
        break;
    case pxcmsCIELab:
        ForEach<TCIELab, TRGB>(input, output, width, CIELabToTRGB);
        break;
    case pxcmsGray8:
        ForEach<uint8_t, TRGB>(input, output, width, Gray);
        break;
    case pxcmsGray16:
        // The high byte is kept without rounding, so 0x12FF becomes 0x12.
        ForEach<uint16_t, TRGB>(input, output, width, [](uint16_t v) { return Gray(v >> 8); });
        break;
    case pxcmsRGB48:
        ForEach<TRGB48, TRGB>(input, output, width, [](TRGB48 p) {
            return TRGB{uint8_t(p.b >> 8), uint8_t(p.g >> 8), uint8_t(p.r >> 8)};
        });
        break;
    case pxcmsRGB48_SE:
        // The high byte of each value comes first here. The bytes 12 34 56 78 9A BC give blue 9A,
        // green 56 and red 12.
        ForEach<TBytes6, TRGB>(input, output, width, [](TBytes6 p) { return TRGB{p[4], p[2], p[0]}; });
        break;
    case pxcmsYCBCR:
        ForEach<TBytes3, TRGB>(input, output, width, [](TBytes3 p) {
            return YCbCrToTRGB({p[0], p[1], p[2]});
        });
        break;
    }
}

void ConvertFromBGR(const void* input, void* output, TPXCMSColorSpace space, int width) {
    // The coefficients are percentages, fetched once for the row. With 30, 59 and 11, red 200,
    // green 100 and blue 50 give 12450 / 100 = 124. They must not add up to more than 100, or
    // bright pixels would overflow a byte.
    auto gray = [c = PXGlobalSettings().GetColorToGrayCoefficients()](TRGB p) {
        return (c.Red * p.r + c.Green * p.g + c.Blue * p.b) / 100;
    };
    switch (space) {
    case pxcmsCMYK:
        ConvertRGBRowToCMYK(static_cast<const TRGB*>(input), static_cast<TCMYK*>(output), width);
        break;
    case pxcmsCIELab:
        ForEach<TRGB, TCIELab>(input, output, width, TRGBToCIELab);
        break;
    case pxcmsGray8:
        ForEach<TRGB, uint8_t>(input, output, width, [&](TRGB p) { return uint8_t(gray(p)); });
        break;
    case pxcmsGray16:
        // The gray value becomes the high byte and the low byte is 0, so white is 65280 rather
        // than 65535.
        ForEach<TRGB, uint16_t>(input, output, width, [&](TRGB p) { return uint16_t(gray(p) << 8); });
        break;
    default:
        break;
    }
}

}

// Inks are converted by their profile even without colour management: they can't be shown unconverted, and
// only the profile tells how they look.
static bool IsInkOfKnownLook(TPXCMSColorSpace space) {
    return (space == pxcmsCMYK || space == pxcmsCMYK6) && PXGlobalSettings().UseCMYKProfile();
}

void ConvertColorSpaceRow(const void* input, TPXCMSColorSpace inputSpace, void* output,
                          TPXCMSColorSpace outputSpace, int width, TIOParams* params) {
    // Without `params` there is no profile to use, and the fixed formulas apply even to inks.
    if (params && (PXGlobalSettings().EnableCMS() || IsInkOfKnownLook(inputSpace)) &&
        ConvertByProfile(input, inputSpace, output, outputSpace, width, *params))
        return;
    // The fixed formulas need BGR on one side. For other pairs, such as CMYK to gray, the output
    // is left as it was.
    if (outputSpace == pxcmsBGR)
        ConvertToBGR(input, inputSpace, output, width);
    else if (inputSpace == pxcmsBGR)
        ConvertFromBGR(input, output, outputSpace, width);
}

}
