// Turning and mirroring. Angles are in degrees; a positive one turns the picture counter-clockwise on the
// screen. All routines but the Draw ones work in place, and the bitmap takes the size of the turned picture.
// TPXBitmap::RotateEx chooses among them; those that smooth know nothing of alpha, for which there is
// mixing.h.
#pragma once

#include <cstdint>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// By three shears, for small angles; `antialias` blends neighbours. px24RGB, others go to
// RotateBinaryNearest.
void ShearRotateBitmap(TPXBitmap& bitmap, double angle, bool antialias, TRGB background,
                       const TPercentEvent& onPercent = {});
// px8g and px32f.
void ShearRotateChannel(TPXBitmap& channel, double angle, bool antialias, float background,
                        const TPercentEvent& onPercent = {});

// Nearest pixel. px1g.
void RotateBinaryNearest(TPXBitmap& bitmap, double angle, bool whiteBackground,
                         const TPercentEvent& onPercent = {});
// px8g and px8p.
void RotateGray8Nearest(TPXBitmap& bitmap, double angle, uint8_t background);

// Bilinear, or bicubic with pxrBicubic. Formats other than px24RGB become px24RGB.
void RotateBitmapInPlace(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TColor background,
                         const TPercentEvent& onPercent = {});
void DrawRotatedBitmap(const TPXBitmap& source, TPXBitmap& target, double angle, TPXAntialiasMode mode,
                       TColor background, const TPercentEvent& onPercent = {});
// px8g and px32f.
void RotateChannelInPlace(TPXBitmap& channel, double angle, TPXAntialiasMode mode, float background,
                          const TPercentEvent& onPercent = {});

// Every pixel format; multiples of 90 degrees are exact copies, others take the nearest pixel.
void RotateBitmapResized(TPXBitmap& bitmap, double angle, TColor background,
                         const TPercentEvent& onPercent = {});

// The bitmap and its alpha channel, if it has one.
void FlipBitmap(TPXBitmap& bitmap, TFlipDir direction);

// The upright size that is left of a turned picture of `size`.
TSize CalcSkewedDocumentSize(TSize size, double angle, double rate);
TSize CalcAngledPhotoSize(TSize size, double angle);

}
