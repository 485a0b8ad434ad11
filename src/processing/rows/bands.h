// What all operations on pixels need: regions inside the bitmap, progress by rows, and rows spread over
// threads.
#pragma once

#include <algorithm>
#include <atomic>

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/thread_pool.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Spreads the rows `first` to `end` - 1 over threads; otherwise like RunInBandCount.
inline void RunRowsInBands(int first, int end, int bandCount, const TPXBandWork& work) {
    if (end > first)
        RunInBandCount(bandCount, end - first, [&](int band, int bandFirst, int bandEnd) {
            work(band, first + bandFirst, first + bandEnd);
        });
}

// Returns the part of a region that lies inside the bitmap. Right and bottom are excluded.
inline TRect ClipToBitmap(const TRect& region, const TPXBaseBitmap& bitmap) {
    return Intersection(region, {0, 0, bitmap.GetWidth(), bitmap.GetHeight()});
}

inline TRect WholeBitmap(const TPXBaseBitmap& bitmap) {
    return {0, 0, bitmap.GetWidth(), bitmap.GetHeight()};
}

// Returns the pixels of the target that are needed, excluding right and bottom. `part` includes both; (0, 0,
// -1, -1) and nullptr mean all pixels.
inline TRect NeededPart(const TPXBaseBitmap& target, const TRect* part) {
    if (!part || *part == TRect{0, 0, -1, -1})
        return WholeBitmap(target);
    const int maxX = target.GetWidth() - 1, maxY = target.GetHeight() - 1;
    return {std::clamp(part->Left, 0, maxX), std::clamp(part->Top, 0, maxY),
            std::clamp(part->Right, 0, maxX) + 1, std::clamp(part->Bottom, 0, maxY) + 1};
}

// Reports each percentage once.
class TPercentReporter {
public:
    explicit TPercentReporter(const TPercentEvent& onPercent) : fTellPercent(onPercent) {}

    void operator()(int percent) {
        if (fTellPercent && percent != fLast) {
            fLast = percent;
            fTellPercent(percent);
        }
    }
    void operator()(double percent) { operator()(int(percent)); }

    // Call this after a row of a region. The last rows of a low region report more than 100.
    void RegionRow(int row, const TRect& region) {
        operator()((row - region.Top + 1) * (100 / (region.Height() - 0.5)));
    }
    // Call this after a row of a whole bitmap.
    void BitmapRow(int row, int height) { operator()(int(int64_t(row) * 100 / height)); }

private:
    const TPercentEvent& fTellPercent;
    int fLast = -1;
};

// Calls `work(y)` for the rows of a region, on several threads at once. If one of them raises an exception,
// or `onPercent` cancels the work by raising one, the others end, too.
template <typename Work>
void ForEachRow(const TRect& region, const TPercentEvent& onPercent, Work work) {
    const int bands = GetImageProcThreadCount(region.Width(), region.Height());
    std::atomic<bool> isOver = false;
    RunRowsInBands(region.Top, region.Bottom, bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        try {
            for (int y = first; y < end && !isOver; ++y) {
                work(y);
                if (band == 0)
                    report.RegionRow(y, {0, first, 0, end});
            }
        } catch (...) {
            isOver = true;
            throw;
        }
    });
}

// These return rows of any bitmap for reading.
inline const uint8_t* ReadRow(const TPXBaseBitmap& bitmap, int row) {
    return const_cast<TPXBaseBitmap&>(bitmap).GetScanline(row);
}
template <typename T>
const T* ReadRow(const TPXBaseBitmap& bitmap, int row) {
    return reinterpret_cast<const T*>(ReadRow(bitmap, row));
}
template <typename T>
T* WriteRow(TPXBaseBitmap& bitmap, int row) {
    return reinterpret_cast<T*>(bitmap.GetScanline(row));
}

// Rounds values below 2^31 to the nearest whole number, and halves to the even one.
inline int RoundToEven(double value) {
    constexpr double shift = 6755399441055744.0; // 1.5 * 2^52: the sum has no room for a fraction
    return int((value + shift) - shift);
}

}
