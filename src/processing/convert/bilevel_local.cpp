// Conversion to black and white with a separate threshold for every pixel.

#include <cstring>
#include <vector>

#include "processing/convert/bilevel.h"
#include "processing/geometry/turning.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// The grey values of a window that moves along a row.
class TWindow {
public:
    void Add(int gray) {
        ++fCounts[size_t(gray)];
        ++fTotal;
    }
    void Remove(int gray) {
        --fCounts[size_t(gray)];
        --fTotal;
    }
    // Returns the value that would be at this index if all were sorted. The search begins at the last result,
    // which is near.
    int At(int index) {
        while (fBelow > index)
            fBelow -= fCounts[size_t(--fLevel)];
        while (fBelow + fCounts[size_t(fLevel)] <= index)
            fBelow += fCounts[size_t(fLevel++)];
        return fLevel;
    }
    void AddBelow(int gray, int change) { fBelow += gray < fLevel ? change : 0; }
    int Total() const { return fTotal; }
    int Lowest() const { return int(std::find_if(fCounts.begin(), fCounts.end(), Used) - fCounts.begin()); }
    int Highest() const {
        return 255 - int(std::find_if(fCounts.rbegin(), fCounts.rend(), Used) - fCounts.rbegin());
    }

private:
    static bool Used(int count) { return count > 0; }

    std::array<int, 256> fCounts{};
    int fTotal = 0;
    int fLevel = 0;
    int fBelow = 0; // values below fLevel
};

// Calculates the thresholds of a row from the sorted values of the windows.
void RankThresholds(const std::vector<const uint8_t*>& rows, int width, int half, TPXThreshMode mode,
                    std::vector<int>& thresholds) {
    TWindow window;
    auto change = [&](int column, int sign) {
        for (const uint8_t* row : rows) {
            int gray = row[column];
            if (sign > 0)
                window.Add(gray);
            else
                window.Remove(gray);
            window.AddBelow(gray, sign);
        }
    };
    for (int x = 0; x < std::min(half, width); ++x)
        change(x, 1);
    for (int x = 0; x < width; ++x) {
        if (x + half < width)
            change(x + half, 1);
        if (x - half >= 0)
            change(x - half, -1);
        thresholds[size_t(x)] =
            mode == pxtMedian ? window.At(window.Total() / 2) : (window.Lowest() + window.Highest()) / 2;
    }
}

}

void LocalThresholdTo1Bit(const TPXBitmap& source, TPXBitmap& target, int windowSize, TPXThreshMode mode,
                          int offset, const TPercentEvent& onPercent) {
    int width = source.Width(), height = source.Height();
    if (source.IsEmpty())
        return;
    TScratch<uint8_t> grays(int64_t(width) * height);
    TGrayRows grayRows(source);
    for (int y = 0; y < height; ++y)
        std::memcpy(grays.Data() + int64_t(y) * width, grayRows[y], size_t(width));
    TPXBitmap result;
    AllocateBitmap(result, width, height, px1g);

    // The window of a pixel reaches one row and one column further down and right than up and left.
    int half = std::clamp(windowSize / 2, 1, std::max(width, height));
    TPercentReporter report(onPercent);
    RunRowsInBands(0, height, GetImageProcThreadCount(width, height), [&](int band, int first, int end) {
        std::vector<int> thresholds(static_cast<size_t>(width));
        std::vector<int64_t> columnSums(static_cast<size_t>(width));
        std::vector<const uint8_t*> rows;
        int summedFrom = first, summedTo = first; // the rows that are in columnSums
        auto add = [&](int y, int sign) {
            const uint8_t* row = grays.Data() + int64_t(y) * width;
            for (int x = 0; x < width; ++x)
                columnSums[size_t(x)] += sign * row[x];
        };
        for (int y = first; y < end; ++y) {
            int top = std::max(0, y - half + 1), bottom = std::min(height, y + half + 1);
            if (mode == pxtMean) {
                if (y == first)
                    summedFrom = summedTo = top;
                while (summedTo < bottom)
                    add(summedTo++, 1);
                while (summedFrom < top)
                    add(summedFrom++, -1);
                int64_t sum = 0;
                int left = 0, right = 0;
                for (int x = 0; x < width; ++x) {
                    while (right < std::min(width, x + half + 1))
                        sum += columnSums[size_t(right++)];
                    while (left < x - half + 1)
                        sum -= columnSums[size_t(left++)];
                    thresholds[size_t(x)] = int(sum / (int64_t(right - left) * (bottom - top)));
                }
            } else {
                rows.clear();
                for (int r = top; r < bottom; ++r)
                    rows.push_back(grays.Data() + int64_t(r) * width);
                RankThresholds(rows, width, half, mode, thresholds);
            }
            const uint8_t* gray = grays.Data() + int64_t(y) * width;
            uint8_t* out = result.Scanline(y);
            std::memset(out, 0, size_t(result.RowLen()));
            for (int x = 0; x < width; ++x)
                if (thresholds[size_t(x)] - gray[x] <= offset)
                    SetBufferBit(out, x, true);
            if (band == 0)
                report.BitmapRow(y - first, end - first);
        }
    });
    target.TakePixels(result);
}

}
