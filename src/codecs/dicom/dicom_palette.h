// DICOM pictures whose samples stand for something else: for colours in a palette, for Y, Cb and Cr, or for
// measured values in a table.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;
struct TDicomImage;

// Turns px8g or px16g indexes into colours of `format`, px24RGB or px48RGB. Raises EImageDataError when a
// table is missing.
void ApplyDicomPalette(const TDicomImage& image, TPXBitmap& bitmap, TPXPixelFormat format);

// Turns px8g or px16g samples into the measured values of their table, as px16g. `image` then describes
// these.
void ApplyDicomMeasuredValues(TDicomImage& image, TPXBitmap& bitmap);

// Converts a px24RGB bitmap that has Y in the place of red, Cb in that of green, and Cr in that of blue.
void ConvertDicomYCbCr(TPXBitmap& bitmap);

}
