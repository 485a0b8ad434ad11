// Changing the size of a picture. The caller sets the size of the target, and the functions write all its
// pixels. Sources are never changed. Empty bitmaps raise no exception; exceptions of the storage pass
// through.
#pragma once

#include <cstdint>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBaseBitmap;
class TPXBitmap;

// Fills `target` from `source` with any filter, rfNone included, and its alpha channel the same way.
// The target takes the source's pixel format with rfNone. Filters turn 1-bit and palette images into px24RGB,
// the projection filters into px1g.
void ResampleBitmap(const TPXBitmap& source, TPXBitmap& target, TResampleFilter filter,
                    const TPercentEvent& onPercent = {});

void ResampleBitmapInPlace(TPXBitmap& bitmap, TSize newSize, TResampleFilter filter,
                           const TPercentEvent& onPercent = {});

// Smooths the edges of `bitmap` by enlarging it to twice its size and reducing it again with `filter`.
void AntialiasBySupersampling(TPXBitmap& bitmap, TResampleFilter filter);

// The functions below with a filter take any but rfNone. `part` names the pixels of the target that are
// needed, right and bottom included; (0, 0, -1, -1) and nullptr mean all pixels. These get exactly the same
// values as without `part`. The others may stay unchanged.

void ResampleFiltered(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                      const TRect* part = nullptr, const TPercentEvent& onPercent = {});

// Whether the filter mixes pixels. The others copy them unchanged.
bool MixesPixels(TResampleFilter filter);

// For pictures with transparency and filters that mix pixels. Colours are weighted by their alpha. `alpha`
// may be nullptr if it lies in the pixels. The target gets both, in the format of `colors` (px24RGB for px1g
// and px8p).
void ResampleTranslucent(const TPXBitmap& colors, const TPXBitmap* alpha, TPXBitmap& target,
                         TResampleFilter filter, const TRect* part = nullptr,
                         const TPercentEvent& onPercent = {});

// Takes the pixel in the upper left corner of each block. Both bitmaps have the same pixel format.
void ResampleNearest(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TPercentEvent& onPercent = {});

// For px8g bitmaps: grey images and alpha channels.
void ResampleGray8(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                   const TRect* part = nullptr);

// For px16g bitmaps.
void ResampleGray16(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter);

// The target of a px1g bitmap is px1g with the projection filters, and px24RGB with the others.
void Resample1BitBitmap(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter);

// Returns the size that a request stands for. A side of -1 is calculated from the other one by the aspect
// ratio, 0 takes the original side, and any other negative value stands for its absolute value. With
// `maintainAspectRatio`, the result fits into the request, enlarged if need be. If both sides are negative,
// the request is returned unchanged, as there is no such size.
TSize CalcResampleSize(TSize requested, TSize original, bool maintainAspectRatio);

}
