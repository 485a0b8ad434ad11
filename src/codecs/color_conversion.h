// Rows from one kind of colours to another, as the settings want it done.
#pragma once

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"
#include "params/io_enums.h"

namespace pixolan {

class TPXBitmap;

// With `params`, their colour profiles apply where colour management is on.
inline void ConvertColorRow(const void* input, TPXCMSColorSpace inputSpace, void* output,
                            TPXCMSColorSpace outputSpace, int width, TIOParams* params) {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    (convert ? convert : ConvertColorSpaceRow)(input, inputSpace, output, outputSpace, width, params);
}

// The parameters of a picture that was read without them.
void TakeProfile(const TPXBitmap& picture, TIOParams& params);

// Of the document whose parameters and background these are. Null stands for sRGB.
const TPXICC* ProfileForDocument(TIOParams* params, const TPXICC* ofBackground);

// After a picture was read: converts its colours where colour management is on, else it keeps the profile.
void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params);

// For parameters that were read before the picture was: the same profile may have been applied to it.
void FollowProfile(TIOParams& read, TIOParams& params);

// The profile for a file with colours of this kind, as profiles name it: "RGB ", "GRAY", "CMYK" or "Lab ".
// Empty where there is only one for others: it would make readers refuse the file, or show it wrongly, and so
// would one that was applied.
QByteArray ProfileToWrite(TIOParams& params, const char* colors);
const char* ProfileColorsOf(TPXPixelFormat format);
const char* ProfileColorsOf(TIOJPEGColorspace colorSpace);
constexpr bool HasInks(TIOJPEGColorspace colorSpace) {
    return colorSpace == ioJPEG_CMYK || colorSpace == ioJPEG_YCbCrK;
}

// A conversion that the program has put in may not be made for several threads.
inline bool IsColorConversionOurs() {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    return !convert || convert == ConvertColorSpaceRow;
}

}
