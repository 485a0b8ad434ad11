// Exact conversions between the screen and the picture, along one axis.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace pixolan {

// A picture's columns or rows, and where they lie on the zoomed picture. "Positions" are pixels of the zoomed
// picture from its first one on.
struct TZoomedAxis {
    double Scale = 1;   // screen pixels to a picture pixel
    double Inverse = 1; // picture pixels to a screen pixel
    int Pixels = 0;
    int Zoomed = 0; // length of the zoomed picture

    // The pixel that is shown at a position; the last one beyond the end.
    int PixelAt(int64_t position) const;
    // The first position that shows a pixel.
    int64_t PositionOf(int64_t pixel) const;
    // The origin moved back to where its pixel begins. Below 0 it is 0, beyond the picture it stays.
    int Snap(int view) const;
};

// The part of an axis that is on the screen. The renderer reads the same table as the conversions, so that a
// screen pixel and the picture pixel that it shows always agree.
class TCoordinateWindow {
public:
    // `rendered` screen pixels from `view` on, of which `visible` can be seen; `firstPixel` is the picture
    // pixel that counts as the first one.
    void Build(const TZoomedAxis& axis, int view, int firstPixel, int rendered, int visible);
    void Clear();

    // The picture pixel of each screen pixel.
    std::span<const int> Pixels() const { return fPixels; }
    // Both count from the start of the window; empty outside of it.
    std::optional<int> PixelAt(int64_t screen) const { return At(fPixels, screen); }
    std::optional<int> PositionOf(int64_t pixel) const { return At(fPositions, pixel); }

private:
    static std::optional<int> At(const std::vector<int>& values, int64_t index) {
        if (index < 0 || index >= int64_t(values.size()))
            return std::nullopt;
        return values[size_t(index)];
    }

    std::vector<int> fPixels;
    std::vector<int> fPositions;
};

}
