// The grid on which outlines are traced: every pixel is a square of cells, with two empty cells all around.
#pragma once

#include <cstdint>
#include <vector>

#include "processing/analysis/regions.h"
#include "processing/rows/scratch.h"

namespace pixolan {

class TTraceGrid {
public:
    static constexpr int Margin = 2;

    // Which cells belong to an outline: those along the edges of the set pixels, on the inside or on the
    // outside.
    enum class TSide : uint8_t { Inside, Outside };

    TTraceGrid(TSize pixels, int scale, TSide side);

    // Returns one byte per pixel, 0 at first. Any other value sets the pixel. Empty pixels surround the
    // image.
    uint8_t* PixelRow(int y) { return fPixels.Data() + (y + int64_t(1)) * fPixelRowLen + 1; }
    const uint8_t* PixelRow(int y) const { return const_cast<TTraceGrid*>(this)->PixelRow(y); }

    // Whether the cell is on an outline and wasn't traced yet.
    bool IsOpen(TPoint cell) const;
    // Follows the outline from an open cell until no neighbour is open.
    TPXChainCode Trace(TPoint start);

private:
    bool IsInside(int column, int row) const;
    int64_t CellIndex(TPoint cell) const { return cell.Y * fColumns + cell.X; }
    void Visit(TPoint cell);

    int fScale;
    TSide fSide;
    int64_t fPixelRowLen, fColumns, fRows;
    TScratch<uint8_t> fPixels;
    TScratch<uint8_t> fVisited; // a bit for each cell
};

}
