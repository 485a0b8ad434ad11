// Exact conversions between the screen and the picture, along one axis.
#pragma once

#include <cstdint>
#include <vector>

namespace pixolan {

// Maps the columns or rows of a picture to the zoomed picture. "Positions" are pixels of the zoomed picture,
// counted from its first one. Pixels and positions go on evenly beyond the ends of the picture.
struct TZoomedAxis {
    double Scale = 1;   // screen pixels per picture pixel
    double Inverse = 1; // picture pixels per screen pixel
    int Pixels = 0;
    int Zoomed = 0; // length of the zoomed picture

    // Returns the picture pixel that is shown at a position.
    int64_t PixelAt(int64_t position) const;
    // Returns the first position that shows a pixel.
    int64_t PositionOf(int64_t pixel) const;
    // Returns the origin `view`, moved back to where its pixel begins. An origin below 0 becomes 0, one
    // beyond the picture stays.
    int Snap(int view) const;
};

// Returns the picture pixels that `count` screen pixels show from `view` on. The renderer reads this table,
// and the conversions use the same axis, so both always agree.
std::vector<int> ShownPixels(const TZoomedAxis& axis, int view, int count);

}
