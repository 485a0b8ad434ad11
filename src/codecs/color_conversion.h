// Conversion of colours as the settings want it, and the colour profiles of files.
#pragma once

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"
#include "params/io_enums.h"

namespace pixolan {

class TPXBitmap;

// Converts a row of pixels. With `params`, their colour profile applies if colour management is on.
inline void ConvertColorRow(const void* input, TPXCMSColorSpace inputSpace, void* output,
                            TPXCMSColorSpace outputSpace, int width, TIOParams* params) {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    (convert ? convert : ConvertColorSpaceRow)(input, inputSpace, output, outputSpace, width, params);
}

// Gives the parameters the profile of a picture that was read without them.
void TakeProfile(const TPXBitmap& picture, TIOParams& params);

// Returns the profile of a document with these parameters and this background profile. Null stands for sRGB.
const TPXICC* ProfileForDocument(TIOParams* params, const TPXICC* ofBackground);

// Called after a picture was read: converts its colours if colour management is on, else attaches the profile
// to it.
void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params);

// Updates `params`, which were read before the picture: `read` tells whether reading the picture has applied
// the same profile.
void FollowProfile(TIOParams& read, TIOParams& params);

// Returns the profile for a file with colours of this kind, as profiles name it: "RGB ", "GRAY", "CMYK" or
// "Lab ". Empty when the profile is for other colours, as readers would refuse the file or show it wrongly,
// or when it has been applied already.
QByteArray ProfileToWrite(TIOParams& params, const char* colors);
const char* ProfileColorsOf(TPXPixelFormat format);
const char* ProfileColorsOf(TIOJPEGColorspace colorSpace);
constexpr bool HasInks(TIOJPEGColorspace colorSpace) {
    return colorSpace == ioJPEG_CMYK || colorSpace == ioJPEG_YCbCrK;
}

// Whether the built-in conversion is used. One that the program has installed may not be safe for several
// threads.
inline bool IsColorConversionOurs() {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    return !convert || convert == ConvertColorSpaceRow;
}

}
