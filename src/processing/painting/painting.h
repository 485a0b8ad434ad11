// Painting onto a bitmap: fills, merges, marks and flood fills. Regions exclude their right and bottom, and
// are clipped to the bitmap. The bitmap keeps its alpha unless a function says otherwise. It also keeps its
// pixel format, but becomes px24RGB if its palette is full and lacks the wanted colours.
#pragma once

#include "foundation/pxxDefs.h"
#include "processing/analysis/regions.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// ---- Every pixel format ----

// Grey images take the grey of the colour. px1g images become white if it is lighter than medium grey.
void FillRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, const TPercentEvent& onPercent = {});
// `alpha` 0 changes nothing, and 255 covers the old pixels.
void BlendRegion(TPXBitmap& bitmap, const TRect& region, TRGB color, uint8_t alpha);
void GradientFillRegion(TPXBitmap& bitmap, const TRect& region, TColor start, TColor end,
                        TPXGDIPlusGradient direction);

// Sets all selected pixels to a value as in TPXBitmap::Fill, which is a level for an alpha channel.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, double value);
// Does the same with a colour, as in FillRegion.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color);
// Also sets the alpha, in a channel that is added if the bitmap has none.
void ClearMasked(TPXBitmap& bitmap, const TPXMask& mask, TRGB color, uint8_t alpha);

// Recolours the area around the seed and gives it the alpha. Its smooth edges stay smooth. clNone keeps the
// colours, a negative alpha keeps the transparency, and an opaque bitmap stays opaque.
void FloodFillBitmap(TPXBitmap& bitmap, const TWandSeed& seed, TColor color, int alpha);

// ---- px24RGB ----

// Stretches a source of any format over the region. `percentage` is the share of the bitmap that stays.
void MergeByPercentage(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source, int percentage,
                       const TPercentEvent& onPercent = {});
// The source is px24RGB and the weights are px8g. Both have the size of the bitmap.
void MergeByWeights(TPXBitmap& bitmap, const TRect& region, const TPXBitmap& source,
                    const TPXBitmap& weights);

// Paints dots with `gap` pixels between them, beginning in the upper left corner.
void PaintDotGrid(TPXBitmap& bitmap, const TRect& region, int gap, TRGB color,
                  const TPercentEvent& onPercent = {});

struct TPenMarker {
    TPoint Center;
    int Radius = 0;
    TRGB Color;
    TRGB Background; // only pixels close to it are covered, and become opaque
    int Tolerance = 0;
};
void PaintMarkerDot(TPXBitmap& bitmap, const TPenMarker& marker);

}
