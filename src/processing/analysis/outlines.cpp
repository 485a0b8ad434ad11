// The outlines of a mask, and the chain codes in which they are traced.

#include <algorithm>
#include <string_view>

#include "bitmap/mask/mask.h"
#include "processing/analysis/regions.h"
#include "processing/analysis/trace_grid.h"

namespace pixolan {

TPoint TPXChainCode::StepOf(char code) {
    // Y grows downwards, so north is {0, -1}. The mask with 7 keeps the index inside the table.
    static constexpr TPoint Steps[] = {{1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}};
    return Steps[(code - '0') & 7];
}

// A pixel is `fScale` cells wide, so this many equal steps lead to the next pixel. One step fewer only runs
// along a side of the same pixel.
TPXChainCode TPXChainCode::postProcess() const {
    // With a scale of 4, a run of four equal steps becomes one step, a run of three is dropped,
    // and a shorter run gives one step for each of its own. So "00000222" becomes "00": four cells
    // east, one more east, and a side of the same pixel. With a scale of 1 the code is copied
    // unchanged.
    TPXChainCode reduced(fScale);
    const size_t whole = size_t(std::max(fScale, 1));
    for (size_t at = 0; at < fCode.size();) {
        const std::string_view ahead = std::string_view(fCode).substr(at, whole);
        const size_t run = std::min(ahead.find_first_not_of(ahead[0]), ahead.size());
        if (run != whole - 1)
            reduced.add(ahead[0]);
        at += run >= whole - 1 ? run : 1;
    }
    return reduced;
}

// A corner is the position before a step that changes direction; the starts of the first and last
// step are added as well. The position after the last step isn't. A chain without steps gives an
// empty list.
static std::vector<TPoint> CornersOf(const TPXChainCode& chain, TPoint at) {
    std::vector<TPoint> corners;
    const std::string& code = chain.Code();
    for (size_t i = 0; i < code.size(); ++i) {
        if (i == 0 || i + 1 == code.size() || code[i] != code[i - 1])
            corners.push_back(at);
        const TPoint step = TPXChainCode::StepOf(code[i]);
        at = {at.X + step.X, at.Y + step.Y};
    }
    return corners;
}

std::vector<std::vector<TPoint>> TraceMaskOutlines(const TPXMask& mask, const TRect& rect, int scale) {
    // Right and bottom are included, so equal left and right still mean one column; hence the + 1
    // in the sizes below.
    const TRect box{std::max(rect.Left, 0), std::max(rect.Top, 0), std::min(rect.Right, mask.Width() - 1),
                    std::min(rect.Bottom, mask.Height() - 1)};
    if (box.Right < box.Left || box.Bottom < box.Top)
        return {};
    scale = std::max(scale, 1);
    const int width = box.Width() + 1, height = box.Height() + 1;
    TTraceGrid grid({width, height}, scale, TTraceGrid::TSide::Inside);
    for (int y = 0; y < height; ++y) {
        uint8_t* row = grid.PixelRow(y);
        for (int x = 0; x < width; ++x)
            row[x] = mask.IsPointInside(box.Left + x, box.Top + y);
    }

    std::vector<std::vector<TPoint>> outlines;
    std::vector<int> borderPixels; // outlines can't begin in the cells of other pixels
    for (int y = 0; y < height; ++y) {
        // The tests below also read row -1, row `height` and the columns beside the row, so they
        // rely on the grid's margin around the pixels.
        const uint8_t *above = grid.PixelRow(y - 1), *row = grid.PixelRow(y), *below = grid.PixelRow(y + 1);
        borderPixels.clear();
        for (int x = 0; x < width; ++x)
            if (row[x] && !(row[x - 1] && row[x + 1] && above[x] && below[x]))
                borderPixels.push_back(x);
        for (int down = 0; down < scale; ++down)
            for (int x : borderPixels)
                for (int across = 0; across < scale; ++across) {
                    // With a scale of 4, pixel column 2 covers the cells 8 to 11, shifted by the
                    // margin.
                    const TPoint cell{x * scale + across + TTraceGrid::Margin,
                                      y * scale + down + TTraceGrid::Margin};
                    if (grid.IsOpen(cell))
                        outlines.push_back(
                            CornersOf(grid.Trace(cell).postProcess(), {box.Left + x, box.Top + y}));
                }
    }
    return outlines;
}

}
