// Rows from one kind of colours to another, as the settings want it done.
#pragma once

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

// As ConvertColorRow, with the profiles that the caller has in mind.
using TRowConversion = std::function<void(const void* input, TPXCMSColorSpace inputSpace, void* output,
                                          TPXCMSColorSpace outputSpace, int width)>;
// All pixels of a picture, or its palette, in the colours that the conversion makes of those of the profile.
// Greys may have a profile of colours; one of greys is a curve for each sample. Inks stay as they are.
void ConvertColors(TPXBitmap& picture, const TPXICC& profile, const TRowConversion& convert);
// From one profile to another. False, with nothing done, where they look alike or the pixels have no place
// for other colours.
bool ConvertColors(TPXBitmap& picture, TPXICC& from, const TPXICC& to);

// Whether it says what the colours of pixels look like that are meant for a screen.
bool DescribesScreenColors(const TPXICC& profile);
// The one for a document whose background has this: null, which stands for sRGB, where it isn't for colours.
const TPXICC* ProfileForDocument(const TPXICC* ofBackground);
// A picture that names its profile gets the colours that look the same in another one: in sRGB for null.
void BringToProfile(TPXBitmap& picture, const TPXICC* wanted);
// The parameters of a picture that was read without them.
void TakeProfile(const TPXBitmap& picture, TIOParams& params);

// After a picture was read: converts its colours where colour management is on, else it keeps the profile.
void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params);

// The profile for a file with colours of this kind, as profiles name it: "RGB ", "GRAY", "CMYK" or "Lab ".
// One for others would make readers refuse the file, or show it wrongly, and so would one that was applied.
QByteArray ProfileToWrite(TIOParams& params, const char* colors);
const char* ProfileColorsOf(TPXPixelFormat format);
const char* ProfileColorsOf(TIOJPEGColorspace colorSpace);

// A conversion that the program has put in may not be made for several threads.
inline bool IsColorConversionOurs() {
    const TPXConvertColorFunction convert = PXGlobalSettings().ConvertColorFunction();
    return !convert || convert == ConvertColorSpaceRow;
}

}
