// A bitmap as the samples of a PDF image.
#pragma once

#include "foundation/pxxDefs.h"
#include "params/io_enums.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// Lossless like LZW, but viewers unpack it twenty times as fast. Users can't choose it by name.
inline constexpr auto DeflatedPdfImage = TIOPDFCompression(ioPDF_LZW + 1);

// Writes one bit per pixel for px1g, otherwise red, green and blue. The result is incomplete if `progress`
// was told to stop.
TPdfImage CodePdfImage(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress);

}
