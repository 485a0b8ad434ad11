// Sums over rows that are spread over threads, and progress of work in several passes.
#pragma once

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "processing/rows/bands.h"

namespace pixolan {

// Calls `add(total, y)` for each row. Every thread has a total of its own, which begins as `Total{}`.
template <typename Total, typename Add>
std::vector<Total> GatherRows(const TRect& area, Add add) {
    std::vector<Total> totals(size_t(GetImageProcThreadCount(area.Width(), area.Height())));
    RunRowsInBands(area.Top, area.Bottom, int(totals.size()), [&](int band, int first, int end) {
        Total total{};
        for (int y = first; y < end; ++y)
            add(total, y);
        totals[size_t(band)] = total;
    });
    return totals;
}

// Returns the pixels of a row as a range.
template <typename Pixel, typename Bitmap>
auto PixelsOf(Bitmap& bitmap, int y) {
    return std::span(bitmap.template Row<Pixel>(y), size_t(bitmap.Width()));
}

// Returns a callback for one part of a longer operation, which takes the progress from `first` to `last`
// percent. `onPercent` must outlive it.
inline TPercentEvent PercentRange(const TPercentEvent& onPercent, int first, int last) {
    if (!onPercent)
        return {};
    return [&onPercent, first, last, reported = first](int percent) mutable {
        const int total = first + std::min(percent, 100) * (last - first) / 100;
        if (std::exchange(reported, total) != total)
            onPercent(total);
    };
}

}
