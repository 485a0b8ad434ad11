// Exact conversions between the screen and the picture, along one axis.
#pragma once

#include <cstdint>
#include <vector>

namespace pixolan {

// A picture's columns or rows, and where they lie on the zoomed picture. "Positions" are pixels of the zoomed
// picture from its first one on. Both go on evenly beyond its ends.
struct TZoomedAxis {
    double Scale = 1;   // screen pixels to a picture pixel
    double Inverse = 1; // picture pixels to a screen pixel
    int Pixels = 0;
    int Zoomed = 0; // length of the zoomed picture

    // The pixel that is shown at a position.
    int64_t PixelAt(int64_t position) const;
    // The first position that shows a pixel.
    int64_t PositionOf(int64_t pixel) const;
    // The origin moved back to where its pixel begins. Below 0 it is 0, beyond the picture it stays.
    int Snap(int view) const;
};

// The picture pixels of `count` screen pixels from `view` on. The renderer reads this table, and the
// conversions go by the same axis, so that a screen pixel and the picture pixel that it shows always agree.
std::vector<int> ShownPixels(const TZoomedAxis& axis, int view, int count);

}
