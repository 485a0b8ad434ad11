/*
 * Maps the colours of a px24RGB bitmap through a three-dimensional table. The places of all 256
 * levels along an edge of the cube are computed once, before the pixels are visited. Each pixel
 * then looks up the places of its red, green and blue, and takes either the nearest entry or a
 * blend of the entries around it.
 */
#include "processing/tone/color_cubes.h"

#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "processing/rows/color_passes.h"

namespace pixolan {

namespace {

// The place of a level along one edge of the cube.
struct TCubePlace {
    int Below, Above, Nearest;
    double Share; // of the way from Below to Above
};

// With 33 steps, level 100 lies at 12.55: between 12 and 13, with a share of 0.55 and 13 as the
// nearest. Level 255 lies on the last step, where `Above` is held back so that it doesn't point
// past the table.
std::array<TCubePlace, 256> PlacesOfLevels(int size) {
    std::array<TCubePlace, 256> places;
    for (int level = 0; level < 256; ++level) {
        const double place = level * (size - 1) / 255.0;
        const int below = int(place);
        places[size_t(level)] = {below, std::min(below + 1, size - 1), RoundToEven(place), place - below};
    }
    return places;
}

TRGBDouble Between(const TRGBDouble& a, const TRGBDouble& b, double share) {
    return {a.R + (b.R - a.R) * share, a.G + (b.G - a.G) * share, a.B + (b.B - a.B) * share};
}

// Blends the eight corners of the cell around the colour: four times along blue, twice along green
// and once along red.
TRGBDouble Trilinear(const TPX3DLutArray& table, const TCubePlace& r, const TCubePlace& g,
                     const TCubePlace& b) {
    auto alongBlue = [&](int red, int green) {
        return Between(table.At(red, green, b.Below), table.At(red, green, b.Above), b.Share);
    };
    auto alongGreen = [&](int red) {
        return Between(alongBlue(red, g.Below), alongBlue(red, g.Above), g.Share);
    };
    return Between(alongGreen(r.Below), alongGreen(r.Above), r.Share);
}

// Entries outside 0..1 are limited here. The comparison also turns a NaN into 0.
uint8_t ToLevel(double value) {
    return value > 0 ? uint8_t(RoundToEven(std::min(value, 1.0) * 255)) : 0;
}

}

void ApplyCubeLUTBitmap(TPXBitmap& bitmap, const TRect& region, const TPX3DLutArray& table, bool interpolate,
                        const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        throw EPXException("Invalid Pixel Format");
    // An empty table has no entry to look up, so the bitmap stays as it is.
    if (table.Size() < 1)
        return;
    const auto places = PlacesOfLevels(table.Size());
    ChangeColors(bitmap, region, onPercent, [&](TRGB& c) {
        const TCubePlace &r = places[c.r], &g = places[c.g], &b = places[c.b];
        const TRGBDouble color =
            interpolate ? Trilinear(table, r, g, b) : table.At(r.Nearest, g.Nearest, b.Nearest);
        c = {ToLevel(color.B), ToLevel(color.G), ToLevel(color.R)};
    });
}

}
