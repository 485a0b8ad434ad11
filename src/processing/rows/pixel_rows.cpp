/*
 * Serves operations that only read pixels, one row at a time, as colours or as greys. A row that
 * already has the wanted layout is returned as a pointer into the bitmap; otherwise it is
 * converted into a buffer that belongs to the object. The next converted row overwrites that
 * buffer, so whoever compares two rows needs two objects or a copy.
 */
#include "processing/rows/pixel_rows.h"

#include "bitmap/pixels/grey_levels.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

const TRGB* TColorRows::operator[](int row) {
    int width = fBitmap.Width();
    if (fBitmap.PixelFormat() == px24RGB)
        return fBitmap.Row<TRGB>(row);
    fRow.resize(size_t(width));
    switch (fBitmap.PixelFormat()) {
    case px1g:
        Expand1BitRowTo24(fBitmap.Scanline(row), &fRow[0].b, width);
        break;
    case px8p: {
        const TRGB* palette = fBitmap.PaletteBuffer();
        const uint8_t* p = fBitmap.Scanline(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = palette[p[x]];
        break;
    }
    case px8g: {
        const uint8_t* p = fBitmap.Scanline(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = {p[x], p[x], p[x]};
        break;
    }
    case px32RGB: {
        const TRGBA* p = fBitmap.Row<TRGBA>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = {p[x].b, p[x].g, p[x].r};
        break;
    }
    default:
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = fBitmap.Pixels(x, row);
    }
    return fRow.data();
}

// The weights are stored once, so a later change of the settings doesn't reach this object.
TGrayRows::TGrayRows(const TPXBitmap& bitmap)
    : fBitmap(bitmap), fWeights(PXGlobalSettings().GetColorToGrayCoefficients()) {}

const uint8_t* TGrayRows::operator[](int row) {
    int width = fBitmap.Width();
    if (fBitmap.PixelFormat() == px8g)
        return fBitmap.Scanline(row);
    fRow.resize(size_t(width));
    switch (fBitmap.PixelFormat()) {
    case px1g:
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = GetBufferBit(fBitmap.Scanline(row), x) ? 255 : 0;
        break;
    case px16g: {
        // Keeps the high byte, so values are cut and not rounded: 0x12FF becomes 0x12.
        const uint16_t* p = fBitmap.Row<uint16_t>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = uint8_t(p[x] >> 8);
        break;
    }
    case px32f: {
        const float* p = fBitmap.Row<float>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = FloatToGrey8(p[x]);
        break;
    }
    case px8p: {
        // Weighs each palette entry once, so that a pixel costs only a lookup. All 256 entries are
        // read, however few the row uses. The table is built for each row, so a changed palette
        // counts from the next call on.
        std::array<uint8_t, 256> grays;
        for (size_t i = 0; i < grays.size(); ++i)
            grays[i] = GrayOf(fBitmap.PaletteBuffer()[i]);
        const uint8_t* p = fBitmap.Scanline(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = grays[p[x]];
        break;
    }
    case px24RGB: {
        const TRGB* p = fBitmap.Row<TRGB>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = GrayOf(p[x]);
        break;
    }
    case px32RGB: {
        const TRGBA* p = fBitmap.Row<TRGBA>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = GrayOf({p[x].b, p[x].g, p[x].r});
        break;
    }
    case px48RGB: {
        // GrayOf takes bytes, so the channels lose their low byte before they are weighed, not
        // after.
        const TRGB48* p = fBitmap.Row<TRGB48>(row);
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = GrayOf({uint8_t(p[x].b >> 8), uint8_t(p[x].g >> 8), uint8_t(p[x].r >> 8)});
        break;
    }
    default:
        for (int x = 0; x < width; ++x)
            fRow[size_t(x)] = GrayOf(fBitmap.Pixels(x, row));
    }
    return fRow.data();
}

}
