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

// Takes the nearest pixel, in px1g.
void RotateBinaryNearest(TPXBitmap& bitmap, double angle, bool whiteBackground,
                         const TPercentEvent& onPercent = {});
// Takes the nearest pixel, in px8g and px8p.
void RotateGray8Nearest(TPXBitmap& bitmap, double angle, uint8_t background);

// Interpolates bilinearly, bicubically with pxrBicubic, or by three shears with pxrFast. For all formats but
// px1g and px8p. Colours are weighted by their alpha, as in MixPixels.
void RotateSmoothly(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TUncovered uncovered,
                    const TPercentEvent& onPercent = {});
// Does the same with the result in another bitmap.
void RotateSmoothly(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, double angle,
                    TPXAntialiasMode mode, TUncovered uncovered, const TPercentEvent& onPercent = {});

// Returns the sums of the rows that a px8g picture would have if it were turned, with black around it.
std::vector<int> TurnedRowSums(const TPXBitmap& gray, double angle);

// Takes every pixel format. Multiples of 90 degrees give exact copies, other angles take the nearest pixel.
void RotateBitmapResized(TPXBitmap& bitmap, double angle, TColor background,
                         const TPercentEvent& onPercent = {});

// Mirrors the bitmap and its alpha channel, if it has one.
void FlipBitmap(TPXBitmap& bitmap, TFlipDir direction);

// These return the size to which a turned picture is cropped. `size` is the size before the turn.
TSize CalcSkewedDocumentSize(TSize size, double angle, double rate);
TSize CalcAngledPhotoSize(TSize size, double angle);
// Turns the picture and crops it to that size. `rate` is the width of a skewed document relative to its
// height, which is needed only at 45 degrees.
void RotateAndCropBitmap(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TColor background,
                         TPXCropAlgorithm algorithm, double rate, const TPXProgressEvent& onProgress);
// Whether a picture needs square pixels before it is turned and cropped: it keeps its proportions then, and
// other pixels would change them.
bool NeedsSquareToCrop(double angle, TPXCropAlgorithm algorithm);

}
