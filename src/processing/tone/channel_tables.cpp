/*
 * Replaces the levels of the pixels in a region through one table per channel, with a row function
 * that is picked once from the pixel format and then gets each row of the clipped region.
 */
#include "processing/tone/channel_tables.h"

#include "processing/rows/row_passes.h"

namespace pixolan {

// `PixelSize` is the step in bytes. With 4, the last byte of each pixel keeps its value.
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

static void MapDeepRow(uint8_t* row, int count, const TChannelTables& tables) {
    // The tables begin with blue, so red takes the last one. The 16-bit levels select the
    // interpolating `MapLevel`: level 300 gives table[1] * 214 + table[2] * 43.
    for (TRGB48& c : std::span(reinterpret_cast<TRGB48*>(row), size_t(count)))
        c = {.r = MapLevel(tables[2], c.r), .g = MapLevel(tables[1], c.g), .b = MapLevel(tables[0], c.b)};
}

void ApplyChannelTables(TPXBitmap& bitmap, const TRect& region, const TChannelTables& tables,
                        const TPercentEvent& onPercent) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px24RGB && format != px32RGB && format != px48RGB)
        return;
    const auto mapRow = format == px24RGB ? MapRow<3> : format == px32RGB ? MapRow<4> : MapDeepRow;
    const TRect area = ClipToBitmap(region, bitmap);
    ForEachRow(area, onPercent,
               [&](int y) { mapRow(bitmap.GetSegment(y, area.Left, area.Width()), area.Width(), tables); });
}

}
