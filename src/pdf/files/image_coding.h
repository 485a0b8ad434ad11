// A bitmap as the samples of a PDF image.
#pragma once

#include "foundation/pxxDefs.h"
#include "params/io_enums.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// Without loss, as LZW is, but viewers unpack it twenty times as fast. Nobody can choose it by name.
inline constexpr auto DeflatedPdfImage = TIOPDFCompression(ioPDF_LZW + 1);

// One bit a pixel for px1g, else red, green and blue. Incomplete when `progress` was told to stop.
TPdfImage CodePdfImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress);

}
