// Evens out lightness and contrast by the mean and the deviation in a large window.

#include <algorithm>
#include <cmath>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/filters/local_filters.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// The window moves over the image and a border that repeats its outermost pixels. Pixels whose window would
// leave the border, too, aren't filtered.
constexpr int Border = 15;
constexpr int SmallestSide = 21;

constexpr TRGB PaperWhite{255, 255, 255};

// Sums of the largest plus the smallest channel, which is 510 times the lightness. With whole numbers, no
// errors add up.
struct TLightnessSums {
    int64_t Plain = 0, Squares = 0;

    void Add(const TLightnessSums& other, int sign) {
        Plain += sign * other.Plain;
        Squares += sign * other.Squares;
    }
};

// The sums of each column over a run of rows. Positions count from the corner of the border.
class TColumnSums {
public:
    TColumnSums(const TPXBitmap& source, int rows)
        : fSource(source), fRows(rows), fSums(size_t(source.Width()) + 2 * Border) {}

    // Moves only downwards.
    void MoveTo(int top) {
        if (top >= fEnd) {
            std::fill(fSums.begin(), fSums.end(), TLightnessSums());
            fTop = fEnd = top;
        }
        while (fTop < top)
            CountRow(fTop++, -1);
        while (fEnd < top + fRows)
            CountRow(fEnd++, 1);
    }
    const TLightnessSums& operator[](int column) const { return fSums[size_t(column)]; }

private:
    void CountRow(int row, int sign) {
        const TRGB* pixels = fSource.Row<TRGB>(std::clamp(row - Border, 0, fSource.Height() - 1));
        for (int column = 0, last = fSource.Width() - 1; column < int(fSums.size()); ++column) {
            const TRGB c = pixels[std::clamp(column - Border, 0, last)];
            const int lightness = std::max({c.r, c.g, c.b}) + std::min({c.r, c.g, c.b});
            fSums[size_t(column)].Add({lightness, lightness * lightness}, sign);
        }
    }

    const TPXBitmap& fSource;
    int fRows;
    int fTop = 0, fEnd = 0;
    std::vector<TLightnessSums> fSums;
};

TRGB Equalized(TRGB color, const TLightnessSums& sums, double count, const TWallisFilter& filter) {
    const double wantedMean = filter.Mean / 100.0, wantedDeviation = filter.StandardDeviation * 3.0 / 100;
    const double gain = filter.InnerGain, edge = filter.Edge / 100.0;
    const double mean = double(sums.Plain) / 510 / count;
    const double deviation = std::min(std::sqrt(double(sums.Squares) / (510 * 510) / count - mean * mean + 1),
                                      filter.Limit * 6.0 / 100);
    const double stretch = gain * wantedDeviation / (gain * deviation + wantedDeviation + 0.00001);
    THSL hsl = TRGBToHSL(color);
    hsl.L = (hsl.L - mean) * stretch + (1 - edge) * mean + edge * wantedMean;
    if (filter.Thresholding)
        return hsl.L > 0.5 ? PaperWhite : TRGB{};
    hsl.L = hsl.L > 0 ? std::min(hsl.L, 1.0) : 0;
    return HSLToTRGB(hsl);
}

}

void WallisFilterBitmap(TPXBitmap& bitmap, const TRect& region, const TWallisFilter& filter,
                        const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || area.IsEmpty())
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    SpreadVisibleColors(bitmap, area);
    const auto source = CopyTo24Bit(bitmap);

    const int64_t shorter = std::min(width, height) + 2 * Border - 1;
    auto side = [shorter](int percent) {
        return int(std::clamp<int64_t>(percent * shorter / 100, SmallestSide, INT32_MAX / 2));
    };
    const TSize window{side(filter.WindowWidth), side(filter.WindowHeight)};
    const int left = (window.Width + 1) / 2, above = (window.Height + 1) / 2;
    // The last row and column of the image are treated like the far end of the border after them: the row
    // gets the last window that fits, and the column none.
    const int lastTop = height + 2 * Border - 1 - 2 * above;
    const int firstX = std::max(left - Border, area.Left);
    const int endX = std::min({width + Border - left, width - 1, area.Right});

    const int bands = GetImageProcThreadCount(area.Width(), area.Height());
    RunRowsInBands(area.Top, area.Bottom, bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        TColumnSums columns(*source, window.Height);
        for (int y = first; y < end; ++y) {
            if (band == 0)
                report.BitmapRow(y - first + 1, end - first);
            TRGB* out = bitmap.Row<TRGB>(y);
            if (filter.Thresholding)
                std::fill(out + area.Left, out + area.Right, PaperWhite);
            const int top = y == height - 1 && above <= Border ? lastTop : y + Border - above;
            if (top < 0 || top > lastTop || firstX >= endX)
                continue;
            columns.MoveTo(top);
            TLightnessSums sums;
            int column = firstX + Border - left;
            for (int i = 0; i < window.Width; ++i)
                sums.Add(columns[column + i], 1);
            for (int x = firstX; x < endX; ++x, ++column) {
                out[x] =
                    Equalized(source->Row<TRGB>(y)[x], sums, double(window.Width) * window.Height, filter);
                sums.Add(columns[column + window.Width], 1);
                sums.Add(columns[column], -1);
            }
        }
    });
}

}
