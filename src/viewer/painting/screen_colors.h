// Colour matching of what is painted, from a document's profile to an sRGB screen.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// Converts `part` of a fresh rendering from the document's profile to sRGB; null stands for sRGB. The
// pictures themselves keep their colours: a screen has fewer, and the others would be lost to the next save.
void BringToScreenColors(TPXBitmap& rendering, const TRect& part, const TPXICC* profile);

}
