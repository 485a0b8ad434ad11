// Turning and mirroring. Angles are in degrees; a positive one turns the picture counter-clockwise on the
// screen. All routines work in place, and the bitmap takes the size of the turned picture.
// TPXBitmap::RotateEx chooses among them.
#pragma once

#include <cstdint>
#include <vector>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
struct TUncovered;

// Nearest pixel. px1g.
void RotateBinaryNearest(TPXBitmap& bitmap, double angle, bool whiteBackground,
                         const TPercentEvent& onPercent = {});
// px8g and px8p.
void RotateGray8Nearest(TPXBitmap& bitmap, double angle, uint8_t background);

// Bilinear, bicubic with pxrBicubic, or by three shears with pxrFast. All formats but px1g and px8p, with
// their transparency: colours count by their alpha, as in MixPixels.
void RotateSmoothly(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TUncovered uncovered,
                    const TPercentEvent& onPercent = {});
// The same with the result in another bitmap.
void RotateSmoothly(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, double angle,
                    TPXAntialiasMode mode, TUncovered uncovered, const TPercentEvent& onPercent = {});

// What the rows of a px8g picture would add up to if it were turned, with black around it.
std::vector<int> TurnedRowSums(const TPXBitmap& gray, double angle);

// Every pixel format; multiples of 90 degrees are exact copies, others take the nearest pixel.
void RotateBitmapResized(TPXBitmap& bitmap, double angle, TColor background,
                         const TPercentEvent& onPercent = {});

// The bitmap and its alpha channel, if it has one.
void FlipBitmap(TPXBitmap& bitmap, TFlipDir direction);

// The upright size that is left of a turned picture of `size`.
TSize CalcSkewedDocumentSize(TSize size, double angle, double rate);
TSize CalcAngledPhotoSize(TSize size, double angle);
// Turns the picture, and cuts it to that size. `rate` is the height of a skewed document by its width.
void RotateAndCropBitmap(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TColor background,
                         TPXCropAlgorithm algorithm, double rate, const TPXProgressEvent& onProgress);
// It is cut in the proportions that it had, which other pixels would change.
bool NeedsSquareToCrop(double angle, TPXCropAlgorithm algorithm);

}
