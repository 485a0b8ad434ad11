// Rows from one kind of colours to another, as the settings want it done.
#pragma once

#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"

namespace pixolan {

class TPXBitmap;

// With `params`, their colour profiles apply where colour management is on.
inline void ConvertColorRow(const void* input, TPXCMSColorSpace inputSpace, void* output,
                            TPXCMSColorSpace outputSpace, int width, TIOParams* params) {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    (convert ? convert : ConvertColorSpaceRow)(input, inputSpace, output, outputSpace, width, params);
}

// After a picture was read: converts its colours where colour management is on, else it keeps the profile.
void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params);

// A conversion that the program has put in may not be made for several threads.
inline bool IsColorConversionOurs() {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    return !convert || convert == ConvertColorSpaceRow;
}

}
