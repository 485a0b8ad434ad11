// Computes where the cells of a grid are. All cells have the same size, so nothing is stored for each of
// them.
#pragma once

#include <array>
#include <utility>

#include "io/multi/attached_mview.h"
#include "multiview/mview_types.h"
#include "platform/geometry.h"

namespace pixolan {

// From top to bottom, and from left to right.
inline constexpr std::array<TPXTextPos, 3> TextOrder{pxtpTop, pxtpInfo, pxtpBottom};

// Positions are relative to the corner of the whole grid, of which the window shows a part.
struct TGridLayout {
    int Count = 0;
    int Columns = 1;
    TSize Cell{1, 1};
    TSize Spacing;  // between cells, and around them
    int Header = 0; // the height of the column titles, which don't scroll

    int Rows() const { return (Count + Columns - 1) / Columns; }
    TSize Step() const { return {Cell.Width + Spacing.Width, Cell.Height + Spacing.Height}; }
    TSize Content() const;
    TRect CellRect(int idx) const;
    int IndexAt(TPoint place) const; // -1 beside the cells
    // Returns the first cell that may touch the area, and the one after the last.
    std::pair<int, int> CellsIn(const TRect& area) const;
};

// A cell's picture and its texts, which are indexed by TPXTextPos. A text without a place has an empty
// rectangle.
struct TCellParts {
    TRect Picture;
    std::array<TRect, 3> Boxes;
    std::array<QString, 3> Texts;
};

struct TCellMetrics {
    TPXMStyle Style;
    TRect Gaps;
    int TextMargin;
    int PictureWidth;               // of pxmsFlatAndWide
    std::array<int, 3> LineHeights; // 0 for a text that takes no room
};
TCellParts DivideCell(const TRect& cell, const TCellMetrics& metrics);

}
