// Calculates the rendering settings from the pixels, or applies them to the pixels for good.
#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>
#include <type_traits>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Gives the slope of the contrast curve: 0 leaves it at 1, 5 gives 1.5, -25 gives 0.5 and -100
// gives 0, where all tones fall together.
double ContrastFactor(double contrast) {
    return contrast >= 0 ? 1 + contrast / 10 : 1 - std::sqrt(-contrast) / 10;
}

// Creating the mask on demand doesn't restrict anything yet, because ChangeSamples treats an empty
// mask like none.
TPXMask& TPXBitmap::AdjustmentsMask() {
    if (!fAdjustmentsMask)
        fAdjustmentsMask = std::make_shared<TPXMask>();
    return *fAdjustmentsMask;
}

TPXICC& TPXBitmap::ColorProfile() {
    if (!fColorProfile)
        fColorProfile = std::make_shared<TPXICC>();
    return *fColorProfile;
}

TPXICC& TPXBitmap::RenderColorProfile() {
    static std::mutex creating; // painting calls this on any thread
    // The lock covers the sRGB assignment too, so that a second thread can't get the new profile
    // from here before it is filled.
    std::lock_guard lock(creating);
    if (!fRenderColorProfile) {
        fRenderColorProfile = std::make_shared<TPXICC>();
        fRenderColorProfile->Assign_sRGBProfile();
    }
    return *fRenderColorProfile;
}

// Calls `change` with the first `samples` samples of each pixel inside the mask. A pixel has `pixelSize`
// samples.
template <typename Sample, typename Change>
void TPXBitmap::ChangeSamples(int samples, int pixelSize, Change change) {
    // With no mask or an empty one, the change reaches the whole image.
    const TPXMask* mask = fAdjustmentsMask && !fAdjustmentsMask->IsEmpty() ? fAdjustmentsMask.get() : nullptr;
    for (int y = 0; y < Height(); ++y) {
        Sample* row = Row<Sample>(y);
        // `pixelSize` counts samples, not bytes. For px32RGB it is 4 with 3 samples to change, so
        // the fourth byte is stepped over.
        for (int x = 0; x < fWidth; ++x, row += pixelSize)
            if (!mask || mask->IsPointInside(x, y))
                for (int i = 0; i < samples; ++i)
                    change(row[i], i);
    }
}

// Leaves out NaN, which marks places without a value, and infinity. Both results are 0 if nothing else is
// there.
template <typename Sample>
void TPXBitmap::FindRange(int samples, double& smallest, double& largest) {
    // The limits start crossed, and the first accepted sample uncrosses them. If they are still
    // crossed at the end, no sample was accepted.
    Sample low = std::numeric_limits<Sample>::max(), high = std::numeric_limits<Sample>::lowest();
    for (int y = 0; y < fHeight; ++y) {
        const Sample* row = Row<Sample>(y);
        // The product is formed in 64 bits, as width times samples might not fit an int. The
        // adjustments mask plays no part here.
        for (int64_t i = 0; i < int64_t(fWidth) * samples; ++i) {
            if constexpr (std::is_floating_point_v<Sample>)
                if (!std::isfinite(row[i]))
                    continue;
            low = std::min(low, row[i]);
            high = std::max(high, row[i]);
        }
    }
    smallest = low <= high ? double(low) : 0;
    largest = low <= high ? double(high) : 0;
}

// Colour formats get one common range for all three channels, so stretching by it later treats the
// channels alike. Formats not listed keep their present values.
void TPXBitmap::AutoCalcBWValues() {
    if (IsEmpty())
        return;
    switch (PixelFormat()) {
    case px8g:
    case px24RGB:
        FindRange<uint8_t>(PixelFormatChannelCount(fPixelFormat), fBlackValue, fWhiteValue);
        break;
    case px16g:
    case px48RGB:
        FindRange<uint16_t>(PixelFormatChannelCount(fPixelFormat), fBlackValue, fWhiteValue);
        break;
    case px32f:
        FindRange<float>(1, fBlackValue, fWhiteValue);
        break;
    default:
        break;
    }
}

void TPXBitmap::StretchValues() {
    // Equal values mean that no range is set; this also avoids a division by zero.
    if (fWhiteValue == fBlackValue)
        return;
    // If black is above white, the range is negative and the image is inverted: with black 200 and
    // white 50, a sample of 100 has the share 2/3 and becomes 170 of 255.
    double black = fBlackValue, range = fWhiteValue - fBlackValue;
    auto stretch = [=](double sample, double maximum) {
        double share = std::clamp((sample - black) / range, 0.0, 1.0);
        // Adding 0.5 rounds to the nearest level. With black 50 and white 200, a sample of 100 has
        // the share 1/3 and becomes 85.
        return std::floor(share * maximum + 0.5);
    };
    if (PixelFormat() == px8g)
        ChangeSamples<uint8_t>(1, 1, [&](uint8_t& v, int) { v = uint8_t(stretch(v, 255)); });
    else if (fPixelFormat == px24RGB)
        ChangeSamples<uint8_t>(3, 3, [&](uint8_t& v, int) { v = uint8_t(stretch(v, 255)); });
    else if (fPixelFormat == px16g)
        ChangeSamples<uint16_t>(1, 1, [&](uint16_t& v, int) { v = uint16_t(stretch(v, 65535)); });
    else if (fPixelFormat == px48RGB)
        ChangeSamples<uint16_t>(3, 3, [&](uint16_t& v, int) { v = uint16_t(stretch(v, 65535)); });
    else if (fPixelFormat == px32f)
        ChangeSamples<float>(1, 1,
                             [&](float& v, int) { v = float(std::clamp((v - black) / range, 0.0, 1.0)); });
    // The range is now part of the pixels. Resetting it keeps a second call from stretching them
    // again.
    fBlackValue = fWhiteValue = 0;
    Changed();
    UpdateOwner(pxurImageEdited);
}

// Maps the finite values linearly to 0 to 1: in an image from 2 to 6, a 3 becomes 0.25. The range
// comes from the whole image, but pixels outside the mask keep their values.
void TPXBitmap::Normalize() {
    if (PixelFormat() == px32f && !IsEmpty()) {
        double smallest, largest;
        FindRange<float>(1, smallest, largest);
        // A uniform image has no range to divide by and stays as it is.
        if (largest != smallest)
            ChangeSamples<float>(1, 1,
                                 [=](float& v, int) { v = float((v - smallest) / (largest - smallest)); });
    }
    Changed();
    UpdateOwner(pxurImageEdited);
}

void TPXBitmap::FixContrast() {
    double factor = ContrastFactor(fContrast);
    // The factor in 1/65536 keeps the 8-bit loop in integers. Contrast 5 gives 98304, which moves
    // 200 to 236 and 100 to 86, away from the middle at 128.
    int fixed = int(factor * 65536);
    auto change = [=](uint8_t& v, int) { v = uint8_t(std::clamp((v - 128) * fixed / 65536 + 128, 0, 255)); };
    if (PixelFormat() == px24RGB || fPixelFormat == px32RGB)
        ChangeSamples<uint8_t>(3, fBitCount / 8, change);
    else if (fPixelFormat == px48RGB)
        ChangeSamples<uint16_t>(3, 3, [=](uint16_t& v, int) {
            // Calculated in double, because a distance of 32767 times 98304 would overflow an int.
            v = uint16_t(std::clamp(factor * (v - 32768) + 32768, 0.0, 65535.0));
        });
    fContrast = 0;
    Changed();
    UpdateOwner(pxurImageEdited);
}

void TPXBitmap::FixChannelOffset() {
    const std::array<int, 3> offsets = fChannelOffset; // red, green, blue
    if (PixelFormat() == px24RGB || fPixelFormat == px32RGB)
        ChangeSamples<uint8_t>(3, fBitCount / 8, [&](uint8_t& v, int i) {
            // 8-bit pixels store blue first while the offsets begin with red, hence the reversed
            // index. The sum is formed in 64 bits, so a large offset is clamped instead of
            // overflowing.
            v = uint8_t(std::clamp<int64_t>(int64_t(v) + offsets[2 - i], 0, 255));
        });
    else if (fPixelFormat == px48RGB)
        ChangeSamples<uint16_t>(3, 3, [&](uint16_t& v, int i) {
            // 16-bit pixels store red first, in the same order as the offsets.
            v = uint16_t(std::clamp<int64_t>(int64_t(v) + offsets[i], 0, 65535));
        });
    // The offsets are cleared and switched off, as they are now contained in the pixels.
    fChannelOffset = {};
    fEnableChannelOffset = false;
    Changed();
    UpdateOwner(pxurImageEdited);
}

}
