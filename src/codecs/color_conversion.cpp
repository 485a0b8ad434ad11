/*
 * Carries ICC profiles between pictures, parameters and files, and applies them to pixels. After
 * reading, ApplyInputProfile converts the bitmap or attaches the profile. For writing,
 * ProfileToWrite compares the profile's colour space with a four-character name, which
 * ProfileColorsOf derives from a pixel format or a JPEG colour space. A profile that counts as
 * applied isn't written, as the pixels no longer have its colours.
 */
#include "codecs/color_conversion.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/pixel_formats.h"
#include "params/io_params.h"

namespace pixolan {

void TakeProfile(const TPXBitmap& picture, TIOParams& params) {
    // Comes first, so that a picture without a valid profile doesn't leave an older one in the
    // parameters.
    params.ResetInfo({pxrICC});
    if (const TPXICC* const own = picture.ColorProfileOpt(); own && own->IsValid())
        params.InputICCProfile().Assign(*own);
}

const TPXICC* ProfileForDocument(TIOParams* params, const TPXICC* ofBackground) {
    return ProfileForDocument(params && params->InputICCProfile_Assigned() ? &params->InputICCProfile()
                                                                           : ofBackground);
}

void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params) {
    if (!params.InputICCProfile_Assigned())
        return;
    TPXICC& profile = params.InputICCProfile();
    const bool isOfScreen = profile.InputColorSpace() == "RGB " || profile.InputColorSpace() == "GRAY";
    // With NativePixelFormat, bitmaps other than px24RGB keep the samples of the file and get the
    // profile attached.
    const bool keepsSamples = params.NativePixelFormat && bitmap.PixelFormat() != px24RGB;
    if (PXGlobalSettings().EnableCMS() && isOfScreen && !keepsSamples)
        ConvertColors(bitmap, profile,
                      [&](const void* input, TPXCMSColorSpace from, void* output, TPXCMSColorSpace to,
                          int width) { ConvertColorRow(input, from, output, to, width, &params); });
    if (profile.IsTransforming())
        profile.FreeTransform();
    else
        bitmap.ColorProfile().Assign(profile);
}

void FollowProfile(TIOParams& read, TIOParams& params) {
    // The two parameter sets hold separate profile objects, so equality is decided by their bytes.
    if (read.InputICCProfile_Assigned() && params.InputICCProfile_Assigned() &&
        read.InputICCProfile().Raw() == params.InputICCProfile().Raw())
        params.InputICCProfile().SetApplied(read.InputICCProfile().IsApplied());
}

QByteArray ProfileToWrite(TIOParams& params, const char* colors) {
    if (!params.InputICCProfile_Assigned())
        return {};
    const TPXICC& profile = params.InputICCProfile();
    if (!profile.IsValid() || profile.IsApplied())
        return {};
    // The profile itself is preferred; the one from WithColors is the second choice.
    for (const TPXICC* each : {&profile, &profile.WithColors()})
        if (each->InputColorSpace() == colors)
            return each->Raw();
    return {};
}

const char* ProfileColorsOf(TPXPixelFormat format) {
    return format == pxCMYK          ? "CMYK"
           : format == pxCIELab      ? "Lab "
           : GreyFormats.Has(format) ? "GRAY"
                                     : "RGB ";
}

const char* ProfileColorsOf(TIOJPEGColorspace colorSpace) {
    return colorSpace == ioJPEG_GRAYLEV ? "GRAY" : HasInks(colorSpace) ? "CMYK" : "RGB ";
}

}
