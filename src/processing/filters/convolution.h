// Convolution and 3 x 3 filters for px24RGB bitmaps. Regions exclude their right and bottom, and are clipped
// to the bitmap.
#pragma once

#include <QString>
#include <span>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Weights in row order.
struct TKernel {
    std::span<const double> Weights;
    TSize Size;
    double Factor = 1;

    // Both sides must be odd, there must be a weight for each place, and the factor must not be 0. Other
    // kernels change nothing.
    bool IsUsable() const;
};
void ConvolveBitmap(TPXBitmap& bitmap, const TRect& region, const TKernel& kernel,
                    const TPercentEvent& onPercent = {});
// Divides the magnitude of the sum. A divisor of 0 counts as 1.
void ApplyFilterToBitmap(TPXBitmap& bitmap, const TRect& region, const TGraphFilter& filter,
                         const TPercentEvent& onPercent = {});

// The filters that come with the library and those added while the program runs. An index outside the list
// raises EPXException.
using TPXFilterPresets = int;
int GetFilterPresetCount();
const TGraphFilter& GetFilterPreset(TPXFilterPresets index);
QString GetFilterPresetName(TPXFilterPresets index);
TPXFilterPresets AddFilterPreset(const TGraphFilter& filter, const QString& name);

// Both raise EFileError if the file can't be opened. Loading returns false, and leaves `filter` unchanged, if
// the file doesn't hold a whole filter.
bool LoadGraphFilterFromFile(const QString& fileName, TGraphFilter& filter);
void SaveGraphFilterToFile(const QString& fileName, const TGraphFilter& filter);
// Returns "value/divisor" nine times in a row.
QString FormatGraphFilter(const TGraphFilter& filter);

}
