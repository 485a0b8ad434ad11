// The colours of DICOM pictures whose samples are not red, green and blue.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
struct TDicomImage;

// px8g or px16g indexes become `format`, px24RGB or px48RGB. Raises EImageDataError when a table is missing.
void ApplyDicomPalette(const TDicomImage& image, TPXBitmap& bitmap, TPXPixelFormat format);

// Of a px24RGB bitmap with Y in the place of red, Cb in that of green, and Cr in that of blue.
void ConvertDicomYCbCr(TPXBitmap& bitmap);

}
