// Colours of DICOM pictures whose samples aren't red, green and blue.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
struct TDicomImage;

// Turns px8g or px16g indexes into colours of `format`, px24RGB or px48RGB. Raises EImageDataError when a
// table is missing.
void ApplyDicomPalette(const TDicomImage& image, TPXBitmap& bitmap, TPXPixelFormat format);

// Converts a px24RGB bitmap that has Y in the place of red, Cb in that of green, and Cr in that of blue.
void ConvertDicomYCbCr(TPXBitmap& bitmap);

}
