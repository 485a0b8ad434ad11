// CMYK colours, by a press profile or by simple formulas.
#include <algorithm>

#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"
#include "platform/engines/color_management.h"

namespace pixolan {

namespace {

// A weight is a fixed-point fraction in which 1 << 18 means one.
constexpr int WeightBits = 18;
constexpr int Block = 1024; // pixels that are converted before they are mixed

struct TPress {
    std::shared_ptr<const TColorTransform> ToRGB;
    std::shared_ptr<const TColorTransform> ToCMYK;

    // If either profile can't be opened, both transforms stay null, and Press then reports that
    // there is no press.
    TPress() {
        std::shared_ptr<const TColorProfile> press = OpenColorProfile(PressProfile());
        std::shared_ptr<const TColorProfile> screen = OpenColorProfile(SRGBProfile());
        if (!press || !screen)
            return;
        // The inverted layout fits TCMYK, where 255 means no ink and 0 means full ink.
        ToRGB = CreateColorTransform(*press, TColorLayout::InvertedCMYK, *screen, TColorLayout::BGR);
        ToCMYK = CreateColorTransform(*screen, TColorLayout::BGR, *press, TColorLayout::InvertedCMYK);
    }
};

// Built on first use. Null when the settings don't want it or no profile is installed.
const TPress* Press() {
    // The setting is read at each call, so switching it takes effect at once. The transforms are
    // built a single time, and the language makes that safe when several threads arrive together.
    if (!PXGlobalSettings().UseCMYKProfile())
        return nullptr;
    static const TPress press;
    return press.ToRGB && press.ToCMYK ? &press : nullptr;
}

// Each ink value dims the black value: k 128 with y 255 gives b 128, and c 0 gives r 0.
TRGB SimpleRGB(TCMYK color) {
    return {uint8_t(color.k * color.y / 255), uint8_t(color.k * color.m / 255),
            uint8_t(color.k * color.c / 255)};
}

// The brightest channel becomes k and the others are scaled to it: r 100, g 50, b 200 gives c 127,
// m 63, y 255, k 200. Divisions round down, so the way back yields r 99, g 49, b 200.
TCMYK SimpleCMYK(TRGB color) {
    int k = std::max({color.r, color.g, color.b});
    // Black would divide by zero.
    if (k == 0)
        return {255, 255, 255, 0};
    return {uint8_t(color.r * 255 / k), uint8_t(color.g * 255 / k), uint8_t(color.b * 255 / k), uint8_t(k)};
}

// With a weight of 1 << 17, below 200 and above 100 give 150. Up to 1 << 18 the product stays
// below 2^26 in size, so an int holds it.
uint8_t Mixed(uint8_t below, uint8_t above, int weight) {
    return uint8_t(below + (((above - below) * weight) >> WeightBits));
}

}

TRGB ConvertCMYKToRGB(TCMYK color) {
    TRGB result;
    ConvertCMYKRowToRGB(&color, &result, 1);
    return result;
}

TCMYK ConvertRGBToCMYK(TRGB color) {
    TCMYK result;
    ConvertRGBRowToCMYK(&color, &result, 1);
    return result;
}

// With weights the output is also read, so it must already hold pixels.
void ConvertCMYKRowToRGB(const TCMYK* input, TRGB* output, int count, const int* weights) {
    const TPress* press = Press();
    auto convert = [press](const TCMYK* from, TRGB* to, int n) {
        if (press)
            TransformColors(*press->ToRGB, from, to, n);
        else
            std::transform(from, from + n, to, SimpleRGB);
    };
    if (!weights) {
        convert(input, output, count);
        return;
    }
    // Converted pixels wait here because mixing still needs the old output. A row of 2500 pixels
    // takes rounds of 1024, 1024 and 452.
    TRGB block[Block];
    for (int done = 0; done < count; done += Block) {
        int n = std::min(Block, count - done);
        convert(input + done, block, n);
        for (int i = 0; i < n; ++i) {
            TRGB& below = output[done + i];
            int weight = weights[done + i];
            below = {Mixed(below.b, block[i].b, weight), Mixed(below.g, block[i].g, weight),
                     Mixed(below.r, block[i].r, weight)};
        }
    }
}

void ConvertRGBRowToCMYK(const TRGB* input, TCMYK* output, int count) {
    if (const TPress* press = Press())
        TransformColors(*press->ToCMYK, input, output, count);
    else
        std::transform(input, input + count, output, SimpleCMYK);
}

}
