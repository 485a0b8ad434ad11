// Pushes a part of an image along with a drag: strongest where the drag began, fading to nothing at the
// brush's edge.
#pragma once

#include <vector>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Warps px24RGB and px32RGB images. The caller's image is never changed: the result is the warped rectangle
// and its place.
class TPXWarper {
public:
    explicit TPXWarper(const TPXBitmap& image);

    // A brush without size, or outside the image, warps nothing.
    void BeginWarp(TPoint centerPos, TPoint brushSize);
    // Warps from the centre to `mouse`, by nearest pixels.
    void UpdateWarp(TPoint mouse);
    // Lets the brush reach `point`. Returns false when that lies outside the image.
    bool ResizeGrid(TPoint point);
    // Renders the last update smoothly and keeps it for the next drag.
    void EndWarp();

    TPXBitmap& WarpedImage() { return fWarpedImage; }
    TPoint WarpedImagePosition() const { return {fArea.x, fArea.y}; }

private:
    void StartGrid();
    void MoveGrid(TPoint to);
    void CalcOffsets();

    TPXBitmap fOriginal;
    TPXBitmap fWarpedImage;
    TPXRectangle fArea;
    TPoint fCenter;
    int fColumns = 0; // of the grid's points
    int fRows = 0;
    std::vector<TPoint> fGrid;
    std::vector<TDPoint> fOffsets; // where each pixel of the area takes its colour from
};

}
