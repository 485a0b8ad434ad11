// Colour profiles and the transforms between them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include <QByteArray>

namespace pixolan {

class TColorProfile;
class TColorTransform;

// Returns null for bytes that are no profile.
std::shared_ptr<const TColorProfile> OpenColorProfile(const QByteArray& bytes);

// Whether a picture looks the same without the profile.
bool IsSRGB(const TColorProfile& profile);

// Profiles as files hold them.
QByteArray SRGBProfile();
QByteArray AdobeRGBProfile();
// Returns a profile of colours whose light grows with the power `gamma` of the samples, or as that of sRGB
// for a `gamma` of 0. `places` has x and y of white, red, green and blue in the CIE diagram. Empty when there
// are no such colours.
QByteArray RGBProfile(double gamma, const std::array<double, 8>& places);
QByteArray GrayProfile(double gamma);
// Returns a profile of colours that a file names by the numbers of ITU-T H.273. Empty for those of sRGB, for
// unknown ones, and for HDR pictures, for whose curves a profile has no room.
QByteArray RGBProfileOfNumbers(int primaries, int transfer);
// Returns a profile with the colours of sRGB and the greys of `profile`. Empty when `profile` is not a grey
// one.
QByteArray RGBProfileWithGreysOf(const TColorProfile& profile);
// Returns the profile of a press with coated paper; empty when none is installed.
QByteArray PressProfile();

// How the pixels of a row lie in memory.
enum class TColorLayout : uint8_t {
    RGB,
    BGR,
    InvertedCMYK, // 255 means no ink
    CMYK6,        // four inks and two bytes that are ignored
    Lab,          // L from 0 to 255, a and b with 128 as neutral
    Gray8,
    Gray16,
    RGB48,
    BigEndianRGB48,
    YCbCr
};

// Creates a transform with the perceptual intent, which suits pictures. Returns null when a profile doesn't
// fit its layout.
std::shared_ptr<const TColorTransform> CreateColorTransform(const TColorProfile& from,
                                                            TColorLayout fromLayout, const TColorProfile& to,
                                                            TColorLayout toLayout);

// Any number of threads may use one transform. Input and output may be the same when their pixels are equally
// large.
void TransformColors(const TColorTransform& transform, const void* input, void* output, int count);

}
