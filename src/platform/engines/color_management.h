// Colour profiles and the transforms between them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include <QByteArray>

namespace pixolan {

class TColorProfile;
class TColorTransform;

// Null for bytes that are no profile.
std::shared_ptr<const TColorProfile> OpenColorProfile(const QByteArray& bytes);

// Whether a picture looks the same without it.
bool IsSRGB(const TColorProfile& profile);

// Profiles as files hold them.
QByteArray SRGBProfile();
QByteArray AdobeRGBProfile();
// Of colours whose light grows with this power of the samples. The places of white, red, green and blue are x
// and y in the CIE diagram. Empty when there are no such colours.
QByteArray RGBProfile(double gamma, const std::array<double, 8>& places);
QByteArray GrayProfile(double gamma);
// For the colours of sRGB, with the greys of this profile. Empty when it is none of greys.
QByteArray RGBProfileWithGreysOf(const TColorProfile& profile);
// Of a coated-paper press; empty when none is installed.
QByteArray PressProfile();

// How the pixels of a row lie in memory.
enum class TColorLayout : uint8_t {
    RGB,
    BGR,
    InvertedCMYK, // 255 means no ink
    CMYK6,        // four inks and two bytes that are left out
    Lab,          // L from 0 to 255, a and b with 128 as neutral
    Gray8,
    Gray16,
    RGB48,
    BigEndianRGB48,
    YCbCr
};

// For pictures, perceptually. Null when a profile doesn't have pixels of that kind.
std::shared_ptr<const TColorTransform> CreateColorTransform(const TColorProfile& from,
                                                            TColorLayout fromLayout, const TColorProfile& to,
                                                            TColorLayout toLayout);

// Any number of threads may use one transform. Input and output may be the same when their pixels are equally
// large.
void TransformColors(const TColorTransform& transform, const void* input, void* output, int count);

}
