// A bitmap as the samples of a PDF image.
#pragma once

#include "foundation/pxxDefs.h"
#include "params/io_enums.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// One bit a pixel for px1g, else red, green and blue. Incomplete when `progress` was told to stop.
TPdfImage CodePdfImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress);

}
