// Changing the size of a picture. The target comes with its size set and keeps it; every pixel of it is
// written. Sources are never changed. Nothing is raised for empty bitmaps; what the storage raises passes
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

// Smooths the edges of `bitmap` by enlarging it twice and reducing it again with `filter`.
void AntialiasBySupersampling(TPXBitmap& bitmap, TResampleFilter filter);

// The filtered routines below take any filter but rfNone. `part`, where there is one, names the pixels of the
// target that are needed, right and bottom included; (0, 0, -1, -1) and nullptr mean all of them. They get
// exactly the values that the whole target would give them. Pixels outside may be left as they were.

void ResampleFiltered(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                      const TRect* part = nullptr, const TPercentEvent& onPercent = {});

// Other filters take over pixels as they are.
bool MixesPixels(TResampleFilter filter);

// For pictures with transparency and filters that mix pixels: colours count by their alpha, which may be null
// where it lies in the pixels. The target gets both, in the format of `colors` (px24RGB for px1g and px8p).
void ResampleTranslucent(const TPXBitmap& colors, const TPXBitmap* alpha, TPXBitmap& target,
                         TResampleFilter filter, const TRect* part = nullptr,
                         const TPercentEvent& onPercent = {});

// Takes the pixel in the upper left corner of each block. Both bitmaps have the same pixel format.
void ResampleNearest(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TPercentEvent& onPercent = {});

// px8g to px8g: grey images and alpha channels.
void ResampleGray8(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                   const TRect* part = nullptr);

// px16g to px16g.
void ResampleGray16(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter);

// px1g to px1g with the projection filters, to px24RGB with the others.
void Resample1BitBitmap(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter);

// The mean of each block of bits as a grey px24RGB pixel. `sourcePart` includes its right and bottom.
void Resample1BitToGray24(const TPXBaseBitmap& source, const TRect& sourcePart, TPXBaseBitmap& target,
                          const TRect* part = nullptr);

// The size that a request stands for. A side of -1 follows from the other one by the aspect ratio, 0 is the
// original's, another negative one its absolute value. With `maintainAspectRatio` the result fits into the
// request, enlarged if need be. Two negative sides come back as they are: there is no such size.
TSize CalcResampleSize(TSize requested, TSize original, bool maintainAspectRatio);

}
