#include "processing/tone/channel_tables.h"

#include "processing/rows/row_passes.h"

namespace pixolan {

template <int PixelSize>
static void MapRow(uint8_t* pixel, int count, const TChannelTables& tables) {
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i, pixel += PixelSize) {
        const uint8_t blue = tables[0][pixel[0]], green = tables[1][pixel[1]], red = tables[2][pixel[2]];
        pixel[0] = blue;
        pixel[1] = green;
        pixel[2] = red;
    }
}

void ApplyChannelTables(TPXBitmap& bitmap, const TRect& region, const TChannelTables& tables,
                        const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB && bitmap.PixelFormat() != px32RGB)
        return;
    const auto mapRow = bitmap.PixelFormat() == px24RGB ? MapRow<3> : MapRow<4>;
    const TRect area = ClipToBitmap(region, bitmap);
    ForEachRow(area, onPercent,
               [&](int y) { mapRow(bitmap.GetSegment(y, area.Left, area.Width()), area.Width(), tables); });
}

}
