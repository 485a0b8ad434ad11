// Convolution and 3 x 3 filters. Regions leave out their right and bottom and are clipped to the bitmap.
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
};
void ConvolveBitmap(TPXBitmap& bitmap, const TRect& region, const TKernel& kernel,
                    const TPercentEvent& onPercent = {});
void ApplyFilterToBitmap(TPXBitmap& bitmap, const TRect& region, const TGraphFilter& filter,
                         const TPercentEvent& onPercent = {});

// The filters that come with the library and those added while the program runs.
using TPXFilterPresets = int;
int GetFilterPresetCount();
const TGraphFilter& GetFilterPreset(TPXFilterPresets index);
QString GetFilterPresetName(TPXFilterPresets index);
TPXFilterPresets AddFilterPreset(const TGraphFilter& filter, const QString& name);

// Raise EPXException when the file can't be read or written.
TGraphFilter LoadGraphFilterFromFile(const QString& fileName);
void SaveGraphFilterToFile(const TGraphFilter& filter, const QString& fileName);
QString FormatGraphFilter(const TGraphFilter& filter);

}
