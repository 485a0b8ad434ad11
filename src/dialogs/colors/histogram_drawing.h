// A histogram as a picture.
#pragma once

#include "platform/graphics/graphics.h"
#include "processing/analysis/statistics.h"

namespace pixolan {

class TBitmap;

enum THistogramLabel : uint8_t { hlVertical, hlHorizontal };
using THistogramLabels = TSet<THistogramLabel, uint8_t>;
enum THistogramStyle : uint8_t { hsBars, hsLines, hsFilledLines };

struct THistogramLook {
    THistogramKind Kind{hkGray};
    THistogramLabels Labels{hlVertical, hlHorizontal};
    THistogramStyle Style = hsBars;
    THistogramScale Scale = pxhsLinear;
    bool TruncateLabels = false; // "12k"
    bool CompBar = true;         // a ramp of the components under the plot
    TColor Background = clWhite;
    TColor GrayColor = clBlack;
    TFont Font;
};

// Returns the count that reaches the top of the plot. With the clipped scale, up to three entries may exceed
// it.
int64_t HistogramLimit(const TPXHistogram& histogram, THistogramKind kind, THistogramScale scale);

// Fills the 24-bit bitmap. Returns the first column of the plot, which extends to the right edge.
int DrawHistogram(TBitmap& bitmap, const TPXHistogram& histogram, const THistogramLook& look);

}
