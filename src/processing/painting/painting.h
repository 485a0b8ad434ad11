// Painting onto a bitmap: fills, merges, marks, flood fills. Regions leave out their right and bottom and are
// clipped to the bitmap. The bitmap keeps its alpha unless a routine says otherwise, and its pixel format,
// except that a full palette without the wanted colours makes it px24RGB.
#pragma once

#include "foundation/pxxDefs.h"
#include "processing/analysis/regions.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// ---- Every pixel format ----

// Grey images take the colour's grey; px1g becomes white by a colour that is lighter than the middle grey.
void FillRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, const TPercentEvent& onPercent = {});
// `alpha` 0 changes nothing, 255 covers.
void BlendRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, uint8_t alpha);
void GradientFillRegion(TPXBitmap& bitmap, const TRect& region, TColor start, TColor end,
                        TPXGDIPlusGradient direction);

// Every selected pixel takes the value, as TPXBitmap::Fill takes it: a level for an alpha channel.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, double value);
// The same with a colour, as FillRegion takes it.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color);
// And with an alpha, which the bitmap has in a channel or gets there.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color, uint8_t alpha);

// Recolours the area around the seed, which gets the alpha; its smooth edges stay smooth. clNone keeps the
// colours, a negative alpha the transparency, and an opaque bitmap stays opaque.
void FloodFillBitmap(TPXBitmap& bitmap, const TWandSeed& seed, TColor color, int alpha);

// ---- px24RGB ----

// The source, of any format, is stretched over the region; `percentage` is what stays of the bitmap.
void MergeByPercentage(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source, int percentage,
                       const TPercentEvent& onPercent = {});
// The px24RGB source and its px8g weights have the size of the bitmap.
void MergeByWeights(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source,
                    const TPXBitmap& weights);

// Dots with `gap` pixels between them, from the upper left corner on.
void PaintDotGrid(TPXBitmap& bitmap, const TRect& region, int gap, TRGB color,
                  const TPercentEvent& onPercent = {});

struct TPenMarker {
    TPoint Center;
    int Radius = 0;
    TRGB Color;
    TRGB Background; // only pixels like it are covered, and become opaque
    int Tolerance = 0;
};
void PaintMarkerDot(TPXBitmap& bitmap, const TPenMarker& marker);

}
