#include "multiview/grid/grid_layout.h"

#include <algorithm>

namespace pixolan {

namespace {

// Limits a position, so that the size of a cell or a window can be added to it.
int Limited(int64_t place) {
    return int(std::min<int64_t>(place, 1 << 30));
}

void DivideFlat(TRect inner, const TCellMetrics& metrics, TCellParts& parts) {
    const std::array<int, 3>& heights = metrics.LineHeights;
    parts.Boxes[pxtpTop] = Bounds(inner.Left, inner.Top, inner.Width(), heights[pxtpTop]);
    if (heights[pxtpTop] > 0)
        inner.Top += heights[pxtpTop] + metrics.TextMargin;
    for (TPXTextPos position : {pxtpBottom, pxtpInfo}) {
        inner.Bottom -= heights[position];
        parts.Boxes[position] = Bounds(inner.Left, inner.Bottom, inner.Width(), heights[position]);
    }
    if (heights[pxtpBottom] + heights[pxtpInfo] > 0)
        inner.Bottom -= metrics.TextMargin;
    parts.Picture = inner;
}

void DivideWide(const TRect& inner, const TCellMetrics& metrics, TCellParts& parts) {
    const std::array<int, 3>& heights = metrics.LineHeights;
    parts.Picture = {inner.Left, inner.Top, inner.Left + metrics.PictureWidth, inner.Bottom};
    const int left = parts.Picture.Right + metrics.Gaps.Right + metrics.TextMargin;
    int y = inner.Top + (inner.Height() - heights[0] - heights[1] - heights[2]) / 2;
    for (TPXTextPos position : TextOrder) {
        parts.Boxes[position] = {left, y, inner.Right, y + heights[position]};
        y += heights[position];
    }
}

// The first column is twice as wide as each other one.
void DivideLine(const TRect& cell, const TCellMetrics& metrics, TCellParts& parts) {
    const int pad = cell.Height() / 4;
    parts.Picture = Bounds(cell.Left + 2, cell.Top + 1, cell.Height() - 2, cell.Height() - 2);
    const int shares = 1 + int(std::ranges::count_if(metrics.LineHeights, [](int h) { return h > 0; }));
    const int room = cell.Right - parts.Picture.Right;
    int used = 0;
    for (TPXTextPos position : TextOrder) {
        if (metrics.LineHeights[position] == 0)
            continue;
        const int left = parts.Picture.Right + room * used / shares;
        used += used == 0 ? 2 : 1;
        parts.Boxes[position] = {left + pad, cell.Top, parts.Picture.Right + room * used / shares - pad,
                                 cell.Bottom};
    }
}

}

TSize TGridLayout::Content() const {
    if (Count == 0)
        return {};
    return {Limited(int64_t(std::min(Columns, Count)) * Step().Width + Spacing.Width),
            Limited(int64_t(Rows()) * Step().Height + Spacing.Height + Header)};
}

TRect TGridLayout::CellRect(int idx) const {
    return Bounds(Limited(int64_t(idx % Columns) * Step().Width + Spacing.Width),
                  Limited(int64_t(idx / Columns) * Step().Height + Spacing.Height + Header), Cell.Width,
                  Cell.Height);
}

int TGridLayout::IndexAt(TPoint place) const {
    const int64_t idx = int64_t((place.Y - Header) / Step().Height) * Columns + place.X / Step().Width;
    return idx >= 0 && idx < Count && CellRect(int(idx)).Contains(place) ? int(idx) : -1;
}

std::pair<int, int> TGridLayout::CellsIn(const TRect& area) const {
    auto limited = [&](int64_t idx) { return int(std::clamp<int64_t>(idx, 0, Count)); };
    if (Rows() == 1)
        return {limited(area.Left / Step().Width), limited((area.Right - 1) / Step().Width + 1)};
    return {limited(int64_t((area.Top - Header) / Step().Height) * Columns),
            limited(int64_t((area.Bottom - 1 - Header) / Step().Height + 1) * Columns)};
}

TCellParts DivideCell(const TRect& cell, const TCellMetrics& metrics) {
    const TRect& gaps = metrics.Gaps;
    const TRect inner{cell.Left + gaps.Left, cell.Top + gaps.Top, cell.Right - gaps.Right,
                      cell.Bottom - gaps.Bottom};
    TCellParts parts;
    if (metrics.Style == pxmsFlat || metrics.Style == pxmsLargeFlat)
        DivideFlat(inner, metrics, parts);
    else if (metrics.Style == pxmsFlatAndWide)
        DivideWide(inner, metrics, parts);
    else
        DivideLine(cell, metrics, parts);
    return parts;
}

}
