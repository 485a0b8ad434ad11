// The colours that a picture's profile gives it, on an sRGB screen.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// What has just been rendered in `part`, from the colours of a document: null stands for sRGB. The pictures
// themselves keep theirs: a screen has fewer, and the others would be lost to the next save.
void BringToScreenColors(TPXBitmap& rendering, const TRect& part, const TPXICC* profile);

}
