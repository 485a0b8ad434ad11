// Pictures from one colour profile to another.
#pragma once

#include <functional>
#include <memory>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// Converts a row, with the profiles that the caller has in mind.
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
// The one for a document whose background has this: null, which stands for sRGB, where it isn't for a screen.
// One of greys also stands for the colours over them (`WithColors`).
const TPXICC* ProfileForDocument(const TPXICC* ofBackground);
// A picture that names its profile gets the colours that look the same in another one: in sRGB for null.
// False where nothing had to be done.
bool BringToProfile(TPXBitmap& picture, const TPXICC* wanted);
// A picture from elsewhere, which is sRGB where it names none, for a document of this profile.
void BringFromElsewhere(TPXBitmap& picture, const TPXICC* ofDocument);
// For paper and for files without profiles: a copy, or the picture itself where it looks the same.
std::shared_ptr<const TPXBitmap> InSRGB(const TPXBitmap& picture);

}
