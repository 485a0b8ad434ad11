/*
 * Traces the outlines of set pixels as chain codes on a grid finer than the image. The pixel rows
 * are filled first; then each open cell can start a trace. Traces mark the cells they pass in a
 * bit table that IsOpen() reads, so no cell is traced twice and the result depends on the order of
 * the starts.
 */
#include "processing/analysis/trace_grid.h"

#include <cstring>
#include <string_view>

#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Straight steps come before diagonal ones.
constexpr std::string_view SearchOrder = "02461357";

TPoint Moved(TPoint cell, char code) {
    const TPoint step = TPXChainCode::StepOf(code);
    return {cell.X + step.X, cell.Y + step.Y};
}

// Calculates in 64 bits and refuses sizes whose cell coordinates wouldn't fit the int members of
// TPoint.
int64_t CellCount(int pixels, int scale) {
    const int64_t cells = int64_t(pixels) * scale + 2 * TTraceGrid::Margin;
    if (cells > INT32_MAX)
        throw std::bad_alloc();
    return cells;
}

}

TTraceGrid::TTraceGrid(TSize pixels, int scale, TSide side)
    : fScale(scale), fSide(side), fPixelRowLen(pixels.Width + int64_t(2)),
      fColumns(CellCount(pixels.Width, scale)), fRows(CellCount(pixels.Height, scale)),
      fPixels(fPixelRowLen * (pixels.Height + 2)), fVisited(fColumns * fRows / 8 + 1) {
    // Both buffers must start as zeros: the border around the pixels is read as empty, and a stray
    // visited bit would hide a cell.
    std::memset(fPixels.Data(), 0, size_t(fPixelRowLen * (pixels.Height + 2)));
    std::memset(fVisited.Data(), 0, size_t(fColumns * fRows / 8 + 1));
}

// The margins are checked first, so the division never sees a negative number. At scale 3, column
// 7 belongs to pixel (7 - 2) / 3 = 1.
bool TTraceGrid::IsInside(int column, int row) const {
    return column >= Margin && row >= Margin && column < fColumns - Margin && row < fRows - Margin &&
           PixelRow((row - Margin) / fScale)[(column - Margin) / fScale] != 0;
}

bool TTraceGrid::IsOpen(TPoint cell) const {
    const auto [x, y] = cell;
    const bool inside = fSide == TSide::Inside;
    // An outline cell lies on the wanted side and has at least one of its four direct neighbours
    // on the other.
    return IsInside(x, y) == inside &&
           (IsInside(x - 1, y) != inside || IsInside(x + 1, y) != inside || IsInside(x, y - 1) != inside ||
            IsInside(x, y + 1) != inside) &&
           !GetBufferBit(fVisited.Data(), CellIndex(cell));
}

void TTraceGrid::Visit(TPoint cell) {
    SetBufferBit(fVisited.Data(), CellIndex(cell), true);
}

TPXChainCode TTraceGrid::Trace(TPoint start) {
    TPXChainCode chain(fScale);
    TPoint at = start;
    Visit(start);
    auto tryStep = [&](char code) {
        if (!IsOpen(Moved(at, code)))
            return false;
        at = Moved(at, code);
        Visit(at);
        chain.add(code);
        return true;
    };
    for (char direction = '1';;) {
        // Tries to go on in the last direction first. The result doesn't matter, as the search
        // goes on from wherever the trace is now.
        tryStep(direction);
        const auto next = std::find_if(SearchOrder.begin(), SearchOrder.end(), tryStep);
        if (next == SearchOrder.end())
            break;
        direction = *next;
    }
    // The start is already visited, so the loop above can't return to it. If it is next to the
    // last cell, this step closes the outline.
    for (char code : SearchOrder)
        if (Moved(at, code) == start)
            chain.add(code);
    return chain;
}

}
