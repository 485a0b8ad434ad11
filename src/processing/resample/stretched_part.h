// Stretches a part of a picture with a filter. Each new pixel is computed from the whole picture, so that it
// is the same wherever the part begins.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"

namespace pixolan {

class TStretchedPart {
public:
    // The whole picture has the size `from`, and gets the size `to`. `part` names the new pixels, excluding
    // right and bottom. `filter` mixes pixels.
    TStretchedPart(TSize from, TSize to, const TRect& part, TResampleFilter filter);

    // The rectangle of old pixels that are needed.
    const TPXRectangle& Needed() const { return fNeeded; }
    // Whether the part of an opaque picture can be drawn from px8p.
    bool TakesPalettes() const { return CanTakeMeansOf(px8p); }
    // Fills `target`, which has the size of the part. `colors` has only the needed pixels, and the target's
    // format: px8g, px16g, px24RGB or pxCMYK. A translucent picture is px24RGB with `alpha`, or px32RGB with
    // the alpha in its pixels.
    void DrawTo(TPXBitmap& target, const TPXBitmap& colors, const TPXBitmap* alpha) const;

private:
    bool CanTakeMeansOf(TPXPixelFormat format) const;

    TSize fFrom, fTo;
    TRect fPart;
    TResampleFilter fFilter;
    TShares fColumns, fRows;
    TPXRectangle fNeeded;
};

}
