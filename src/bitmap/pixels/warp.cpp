/*
 * Warps by looking up, for each pixel of a rectangle, the place in the original that its colour
 * comes from. A coarse grid of such places is bent by the drag and interpolated to one offset per
 * pixel. BeginWarp sets the rectangle and a grid at rest, UpdateWarp bends the grid and copies the
 * nearest pixels, and EndWarp samples smoothly with the last offsets and writes the result into
 * fOriginal, where the next drag starts. Without a grid, the later steps do nothing.
 */
#include "bitmap/pixels/warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"

namespace pixolan {

namespace {

constexpr int GridStep = 10;

// Limits a point to a range far beyond any image, but small enough to add up a few coordinates.
TPoint WithinReach(TPoint p) {
    // Four times this is 2^29, so the sums and products in BeginWarp still fit an int.
    constexpr int reach = 1 << 27;
    return {std::clamp(p.X, -reach, reach), std::clamp(p.Y, -reach, reach)};
}

// Two neighbours along one axis, and the weight of the second.
struct TNeighbours {
    int First;
    int Second;
    float Weight;
};

// For size 10, offset 3.25 gives the neighbours 3 and 4 with weight 0.25, while 9.5 gives 9 twice,
// where the split makes no difference.
TNeighbours NeighboursOf(double offset, int size) {
    int whole = int(std::floor(offset));
    int first = std::clamp(whole, 0, size - 1), second = std::clamp(whole + 1, 0, size - 1);
    // Outside the image, both neighbours are its edge.
    return {first, second, first == second ? 0.5f : float(offset - whole)};
}

}

TPXWarper::TPXWarper(const TPXBitmap& image) {
    if (image.PixelFormat() != px24RGB && image.PixelFormat() != px32RGB)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    fOriginal.Assign(image);
    // A separate alpha channel needs one byte per pixel and the size of the image, because
    // UpdateWarp and EndWarp index it with the image's own coordinates.
    if (fOriginal.AlphaLocation() == iaRGBA)
        fOriginal.DetachAlphaChannel();
    else if (fOriginal.HasAlphaChannel() &&
             !fOriginal.AlphaChannelOpt()->IsSize(image.Width(), image.Height(), px8g))
        fOriginal.ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*image.FittedAlphaChannel()));
}

void TPXWarper::BeginWarp(TPoint centerPos, TPoint brushSize) {
    centerPos = WithinReach(centerPos);
    brushSize = WithinReach(brushSize);
    fCenter = centerPos;
    // The area reaches two brush sizes to each side, cut at the image: centre 50 and brush 10 give
    // 30 and a width of 40.
    fArea.x = std::max(0, centerPos.X - 2 * brushSize.X);
    fArea.y = std::max(0, centerPos.Y - 2 * brushSize.Y);
    fArea.width = std::max(0, std::min(fOriginal.Width() - fArea.x, 4 * brushSize.X));
    fArea.height = std::max(0, std::min(fOriginal.Height() - fArea.y, 4 * brushSize.Y));
    // An empty grid is the sign that there is nothing to warp, so the old one has to go even when
    // the new area is empty.
    fGrid.clear();
    fOffsets.clear();
    if (fArea.width > 0 && fArea.height > 0)
        StartGrid();
}

bool TPXWarper::ResizeGrid(TPoint point) {
    if (fGrid.empty() || !PointInRectangle({0, 0, fOriginal.Width(), fOriginal.Height()}, point))
        return false;
    if (PointInRectangle(fArea, point))
        return true;
    // The area only grows, and the centre of the drag stays. StartGrid puts the grid at rest
    // again, so UpdateWarp has to follow before the warp shows in the larger area.
    const TRect area = RectangleToRect(fArea);
    fArea = RectToRectangle({std::min(area.Left, point.X), std::min(area.Top, point.Y),
                             std::max(area.Right, point.X + 1), std::max(area.Bottom, point.Y + 1)});
    StartGrid();
    return true;
}

void TPXWarper::StartGrid() {
    // One point more than there are cells, the last cell being narrower if need be: a width of 25
    // has points at 0, 10, 20 and 25.
    fColumns = (fArea.width + GridStep - 1) / GridStep + 1;
    fRows = (fArea.height + GridStep - 1) / GridStep + 1;
    fGrid.resize(size_t(fColumns) * fRows);
    fOffsets.resize(size_t(fArea.width) * fArea.height);
    fWarpedImage.Allocate(fArea.width, fArea.height, fOriginal.PixelFormat());
    fWarpedImage.SetAlphaLocation(fOriginal.AlphaLocation());
    // A drag from the centre to itself moves nothing, so each offset begins as the pixel's own
    // place.
    MoveGrid(fCenter);
}

void TPXWarper::MoveGrid(TPoint to) {
    double right = fArea.x + fArea.width, bottom = fArea.y + fArea.height;
    // Takes the farther edge on each axis and then the shorter of the two: reaches of 20 across
    // and 10 down give a radius of 10.
    float radius = float(std::min(std::max(right - fCenter.X, double(fCenter.X - fArea.x)),
                                  std::max(bottom - fCenter.Y, double(fCenter.Y - fArea.y))));
    for (int row = 0; row < fRows; ++row)
        for (int column = 0; column < fColumns; ++column) {
            TPoint& p = fGrid[size_t(row) * fColumns + column];
            // Each point starts from its place at rest, so successive mouse positions don't add up
            // within a drag.
            p = {fArea.x + std::min(column * GridStep, fArea.width),
                 fArea.y + std::min(row * GridStep, fArea.height)};
            if (row == 0 || column == 0 || radius <= 0)
                continue;
            // Colours are taken from the opposite side, so that the picture follows the drag.
            float pull = float(PointDistance(p, fCenter) / radius) - 1;
            // The pull is -1 at the centre and rises to 0 at the radius. With a drag of 20 to the
            // right, a point halfway out reads from 10 pixels further left; points beyond the
            // radius stay.
            if (pull < 0) {
                p.X += int((to.X - fCenter.X) * pull);
                p.Y += int((to.Y - fCenter.Y) * pull);
            }
        }
    CalcOffsets();
}

// Interpolates between the four corners of each cell, first along its upper and lower edge, then
// between these two.
void TPXWarper::CalcOffsets() {
    auto mix = [](TDPoint a, TDPoint b, double t) {
        return TDPoint(a.X + t * (b.X - a.X), a.Y + t * (b.Y - a.Y));
    };
    for (int row = 0; row + 1 < fRows; ++row)
        for (int column = 0; column + 1 < fColumns; ++column) {
            const TPoint* above = &fGrid[size_t(row) * fColumns + column];
            const TPoint* below = above + fColumns;
            int x = column * GridStep, y = row * GridStep;
            // Dividing by the real size of a cut cell matters, because its far corners lie on the
            // edge of the area. The size is at least 1, as each cell begins inside the area.
            int width = std::min(GridStep, fArea.width - x), height = std::min(GridStep, fArea.height - y);
            for (int k = 0; k < width; ++k) {
                TDPoint top = mix(above[0], above[1], double(k) / width);
                TDPoint bottom = mix(below[0], below[1], double(k) / width);
                for (int l = 0; l < height; ++l)
                    fOffsets[size_t(y + l) * fArea.width + x + k] = mix(top, bottom, double(l) / height);
            }
        }
}

void TPXWarper::UpdateWarp(TPoint mouse) {
    if (fGrid.empty())
        return;
    mouse = WithinReach(mouse);
    // Outside the area, a point on its border stands in for the mouse, which limits the drag.
    MoveGrid(PointInRectangle(fArea, mouse) ? mouse : RectBorderPointTowards(fArea, mouse));
    size_t pixelSize = size_t(fOriginal.BitCount()) / 8;
    const TPXBitmap* alphaFrom = fOriginal.AlphaChannelOpt();
    TPXBitmap* alphaTo = alphaFrom ? fWarpedImage.AlphaChannel() : nullptr;
    // Offsets are stored row by row without gaps, so one pointer can run along with both loops.
    const TDPoint* offset = fOffsets.data();
    for (int y = 0; y < fArea.height; ++y) {
        uint8_t* to = fWarpedImage.Scanline(y);
        uint8_t* alpha = alphaTo ? alphaTo->Scanline(y) : nullptr;
        for (int x = 0; x < fArea.width; ++x, ++offset) {
            // Bent grid points may lie outside the image, where its edge pixels are repeated.
            int fromX = std::clamp(int(offset->X), 0, fOriginal.Width() - 1);
            int fromY = std::clamp(int(offset->Y), 0, fOriginal.Height() - 1);
            std::memcpy(to + x * pixelSize, fOriginal.Scanline(fromY) + fromX * pixelSize, pixelSize);
            if (alpha)
                alpha[x] = alphaFrom->Scanline(fromY)[fromX];
        }
    }
}

void TPXWarper::EndWarp() {
    if (fGrid.empty())
        return;
    const size_t pixelSize = size_t(fOriginal.BitCount()) / 8;
    const bool alphaInPixels = fOriginal.AlphaLocation() == iaRGBA;
    // With alpha in the pixels, the fourth byte is averaged apart from the colours, since it is
    // itself their weight.
    const size_t channels = alphaInPixels ? 3 : pixelSize;
    TPXBitmap* alphaFrom = fOriginal.AlphaChannelOpt();
    TPXBitmap* alphaTo = alphaFrom ? fWarpedImage.AlphaChannel() : nullptr;
    const TDPoint* offset = fOffsets.data();
    for (int y = 0; y < fArea.height; ++y) {
        uint8_t* to = fWarpedImage.Scanline(y);
        for (int x = 0; x < fArea.width; ++x, ++offset, to += pixelSize) {
            const TNeighbours across = NeighboursOf(offset->X, fOriginal.Width());
            const TNeighbours down = NeighboursOf(offset->Y, fOriginal.Height());
            // Colours are weighted by their alpha. Hidden ones get a tiny weight, so that there is a colour
            // even where all are hidden.
            float colors[4] = {}, alpha = 0, weights = 0;
            for (const auto& [row, rowShare] :
                 {std::pair(down.First, 1 - down.Weight), std::pair(down.Second, down.Weight)})
                for (const auto& [column, columnShare] :
                     {std::pair(across.First, 1 - across.Weight), std::pair(across.Second, across.Weight)}) {
                    const uint8_t* pixel = fOriginal.Scanline(row) + column * pixelSize;
                    const uint8_t opacity = alphaInPixels ? pixel[3]
                                            : alphaFrom   ? alphaFrom->Scanline(row)[column]
                                                          : 255;
                    const float share = rowShare * columnShare;
                    // Take two pixels with equal shares, one opaque with value 200 and one hidden
                    // with value 0: the colour stays 200 instead of dropping to 100, and the alpha
                    // becomes 128.
                    const float weight = share * (opacity + 0.0001f);
                    for (size_t i = 0; i < channels; ++i)
                        colors[i] += pixel[i] * weight;
                    alpha += opacity * share;
                    weights += weight;
                }
            for (size_t i = 0; i < channels; ++i)
                to[i] = uint8_t(colors[i] / weights + 0.5f);
            if (alphaInPixels)
                to[3] = uint8_t(alpha + 0.5f);
            else if (alphaTo)
                alphaTo->Scanline(y)[x] = uint8_t(alpha + 0.5f);
        }
    }
    // Copied back only after the whole area is rendered, because the sampling above reads
    // neighbours from fOriginal. The offsets remain, so a second call would warp the result once
    // more.
    for (int y = 0; y < fArea.height; ++y) {
        std::memcpy(fOriginal.Scanline(fArea.y + y) + fArea.x * pixelSize, fWarpedImage.Scanline(y),
                    fArea.width * pixelSize);
        if (alphaTo)
            std::memcpy(alphaFrom->Scanline(fArea.y + y) + fArea.x, alphaTo->Scanline(y),
                        size_t(fArea.width));
    }
}

}
