// One pass over the colours of a region, with its rows spread over threads.
#pragma once

#include <array>
#include <cstdint>

#include "processing/rows/bands.h"

namespace pixolan {

// Calls `change(TRGB&)` for each pixel of a px24RGB or px32RGB bitmap, on several threads at once. The alpha
// stays unchanged. Returns false for other formats.
template <typename Change>
bool ChangeColors(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent, Change change) {
    if (bitmap.PixelFormat() != px24RGB && bitmap.PixelFormat() != px32RGB)
        return false;
    const TRect area = ClipToBitmap(region, bitmap);
    const int step = bitmap.PixelFormat() == px24RGB ? 3 : 4;
    const int bands = GetImageProcThreadCount(area.Width(), area.Height());
    RunRowsInBands(area.Top, area.Bottom, bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int y = first; y < end; ++y) {
            uint8_t* pixel = bitmap.Row<uint8_t>(y) + int64_t(area.Left) * step;
            for (uint8_t* rowEnd = pixel + int64_t(area.Width()) * step; pixel < rowEnd; pixel += step)
                change(*reinterpret_cast<TRGB*>(pixel));
            if (band == 0)
                report.RegionRow(y, {0, first, 0, end});
        }
    });
    return true;
}

using TByteTable = std::array<uint8_t, 256>;

template <typename Rule>
TByteTable MakeByteTable(Rule rule) {
    TByteTable table;
    for (int i = 0; i < 256; ++i)
        table[i] = rule(i);
    return table;
}

}
