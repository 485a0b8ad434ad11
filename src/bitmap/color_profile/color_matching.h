// Converts pictures from one colour profile to another.
#pragma once

#include <functional>
#include <memory>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// Converts a row between profiles that the caller has chosen.
using TRowConversion = std::function<void(const void* input, TPXCMSColorSpace inputSpace, void* output,
                                          TPXCMSColorSpace outputSpace, int width)>;
// Applies a conversion to all pixels of a picture, or to its palette. `profile` describes the present
// colours. Grey pictures may have an RGB profile. A grey profile is applied to each sample as a curve. CMYK
// pictures stay as they are.
void ConvertColors(TPXBitmap& picture, const TPXICC& profile, const TRowConversion& convert);
// Converts a picture from one profile to another. Returns false, with nothing done, when the profiles look
// alike or the pixel format can't hold other colours.
bool ConvertColors(TPXBitmap& picture, TPXICC& from, const TPXICC& to);

// Whether the profile describes the colours of pixels that are meant for a screen.
bool DescribesScreenColors(const TPXICC& profile);
// Returns the profile for a document whose background has the profile `ofBackground`, or null, which stands
// for sRGB, when that profile isn't for a screen. A grey profile also applies to the colours above the
// background (see TPXICC::WithColors).
const TPXICC* ProfileForDocument(const TPXICC* ofBackground);
// Converts a picture that has a profile, so that it looks the same in the wanted one; null stands for sRGB.
// Returns false when there was nothing to do.
bool BringToProfile(TPXBitmap& picture, const TPXICC* wanted);
// Converts a picture from elsewhere for a document with the profile `ofDocument`. Without a profile of its
// own the picture counts as sRGB.
void BringFromElsewhere(TPXBitmap& picture, const TPXICC* ofDocument);
// Returns the picture in sRGB, for paper and for files without profiles: a copy, or the picture itself when
// it looks the same.
std::shared_ptr<const TPXBitmap> InSRGB(const TPXBitmap& picture);

}
