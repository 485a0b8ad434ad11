// Exact conversions between the screen and the picture, along one axis.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace pixolan {

// Positions on the zoomed picture ("zoomed") and pixels of the picture ("pixels"), both from 0 on. The
// renderer reads the same table as the conversions, so that a screen pixel and the picture pixel that it
// shows always agree.
//
// Only the part that is seen is kept, so that memory does not grow with the zoom.
class TCoordinateTable {
public:
    // The picture has `pixels` pixels and is `zoomed` long; `view` is the wanted origin, `rendered` the
    // length that is shown from there on.
    struct TShape {
        double Zoom = 100; // percent
        int Pixels = 0;
        int Zoomed = 0;
        int Rendered = 0;

        friend bool operator==(const TShape&, const TShape&) = default;
    };

    void Update(const TShape& shape, int view, int firstPixel);
    void Clear();

    // The first zoomed position of the pixel that is shown at `view`; below 0 it is 0, beyond the picture
    // `view` itself.
    int Snap(int view, int zoomedLength) const;

    // The picture pixel of each rendered screen pixel.
    std::span<const int> Pixels() const { return fPixels; }
    // The pixel at rendered position `d`, or the rendered position of pixel `d` after the first one. False
    // outside the table.
    bool PixelAt(int d, int& pixel) const;
    bool PositionOf(int d, int& position) const;

private:
    int PixelOfZoomed(int64_t zoomed) const;
    int64_t ZoomedOfPixel(int64_t pixel) const;

    TShape fShape;
    bool fValid = false;
    std::vector<int> fPixels;
    std::vector<int> fPositions;
};

}
