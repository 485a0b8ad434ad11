// Convolution and 3 x 3 filters for px24RGB bitmaps. Regions leave out their right and bottom and are clipped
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

    // Both sides are odd, there is a weight for each place, and the factor isn't 0. Others change nothing.
    bool IsUsable() const;
};
void ConvolveBitmap(TPXBitmap& bitmap, const TRect& region, const TKernel& kernel,
                    const TPercentEvent& onPercent = {});
// The magnitude of the sum is divided; a divisor of 0 counts as 1.
void ApplyFilterToBitmap(TPXBitmap& bitmap, const TRect& region, const TGraphFilter& filter,
                         const TPercentEvent& onPercent = {});

// The filters that come with the library and those added while the program runs. An index outside the list
// raises EPXException.
using TPXFilterPresets = int;
int GetFilterPresetCount();
const TGraphFilter& GetFilterPreset(TPXFilterPresets index);
QString GetFilterPresetName(TPXFilterPresets index);
TPXFilterPresets AddFilterPreset(const TGraphFilter& filter, const QString& name);

// Both raise EFileError when the file can't be opened. One that holds no whole filter gives false and leaves
// `filter` alone.
bool LoadGraphFilterFromFile(const QString& fileName, TGraphFilter& filter);
void SaveGraphFilterToFile(const QString& fileName, const TGraphFilter& filter);
// "value/divisor" nine times in a row.
QString FormatGraphFilter(const TGraphFilter& filter);

}
