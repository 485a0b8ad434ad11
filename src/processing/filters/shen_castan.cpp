// Edge detection by Shen and Castan: an edge is where the difference between a picture and its smoothed form
// changes its sign.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "processing/filters/edges.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// The picture is surrounded by repetitions of itself. Edges are searched only where the map has `Outline`
// pixels on every side.
constexpr int Outline = 25;
// The map's signs are 0 outside the searched area, which can feign a change of sign on its
// outermost pixels. The 2 extra pixels keep these outside the picture itself.
constexpr int Margin = Outline + 2;
// Half of this window is 25 pixels, just as much as the outline, so a window around any searched
// pixel stays inside the map.
constexpr int MaxWindow = 2 * Outline;

// A table of rows stored without gaps; map[y][x] is one value. Users that rely on zeros fill them
// in themselves.
template <typename T>
class TMap {
public:
    TMap(int width, int height) : fWidth(width), fValues(int64_t(width) * height) {}
    T* operator[](int row) { return fValues.Data() + int64_t(row) * fWidth; }
    const T* operator[](int row) const { return fValues.Data() + int64_t(row) * fWidth; }

private:
    int fWidth;
    TScratch<T> fValues;
};

// Holds the maps that the steps hand on to each other. They must run once each and in the order of
// declaration: FindSigns overwrites the grey values that Smooth reads, the gradients need signs
// and smoothed values, and tracing needs gradients and thresholds.
class TDetector {
public:
    TDetector(const TPXBitmap& source, const TShenCastan& options)
        : fOptions(options), fWidth(source.Width() + 2 * Margin), fHeight(source.Height() + 2 * Margin),
          fBands(GetImageProcThreadCount(fWidth, fHeight)), fGray(fWidth, fHeight), fSmooth(fWidth, fHeight),
          fGradient(fWidth, fHeight) {
        Embed(source);
    }

    void Smooth();
    void FindSigns();
    void FindGradients();
    void FindThresholds();
    // Returns a map in which 0 means no edge.
    TMap<uint8_t> TraceEdges() const;

private:
    void Embed(const TPXBitmap& source);
    bool IsCandidate(int x, int y) const;
    float AdaptiveGradient(int x, int y) const;
    template <typename Work>
    void ForEachInnerRow(Work work) {
        RunRowsInBands(Outline, fHeight - Outline, fBands, [&](int, int first, int end) {
            for (int y = first; y < end; ++y)
                work(y);
        });
    }

    // Only a reference, so the options must outlive the detector.
    const TShenCastan& fOptions;
    int fWidth;
    int fHeight;
    int fBands;
    TMap<uint8_t> fGray; // later 1 where smoothing has brightened the picture, else 0
    TMap<float> fSmooth;
    TMap<float> fGradient;
    double fHigh = 0;
    double fLow = 0;
};

void TDetector::Embed(const TPXBitmap& source) {
    TGrayRows grays(source);
    const int width = source.Width(), height = source.Height();
    // The second remainder brings negative positions into range, also when the picture is smaller
    // than the margin: with size 10, position 0 gives -27 % 10 = -7, then 3.
    auto wrapped = [](int position, int size) { return ((position - Margin) % size + size) % size; };
    std::vector<int> columns(static_cast<size_t>(fWidth));
    for (int x = 0; x < fWidth; ++x)
        columns[size_t(x)] = wrapped(x, width);
    for (int y = 0; y < fHeight; ++y) {
        const uint8_t* row = grays[wrapped(y, height)];
        uint8_t* out = fGray[y];
        for (int x = 0; x < fWidth; ++x)
            out[x] = row[columns[size_t(x)]];
    }
}

// Runs an exponential filter over each line in both directions, first down the columns, then along the rows.
void TDetector::Smooth() {
    // Together, both directions weigh a pixel at distance d by forth * keep^d, which adds up to 1.
    // With `keep` 0.5, the pixel itself counts 1/3, its neighbours 1/6 each and the next ones 1/12
    // each. At `keep` 1 all weights would be 0, hence the limit.
    const double keep = std::clamp(fOptions.Smooth, 0.0, 0.999);
    const double forth = (1 - keep) / (1 + keep), back = keep * forth;
    // A band is a range of columns here, but is walked row by row, with one running value per
    // column.
    RunInBandCount(fBands, fWidth, [&](int, int left, int right) {
        const int count = right - left;
        std::vector<double> passing(static_cast<size_t>(count));
        for (int y = 0; y < fHeight; ++y) {
            const uint8_t* gray = fGray[y] + left;
            float* smooth = fSmooth[y] + left;
            for (int x = 0; x < count; ++x) {
                const double value = forth * gray[x] + keep * passing[size_t(x)];
                passing[size_t(x)] = value;
                smooth[x] = float(value);
            }
        }
        std::fill(passing.begin(), passing.end(), 0);
        for (int y = fHeight - 1; y >= 0; --y) {
            const uint8_t* gray = fGray[y] + left;
            float* smooth = fSmooth[y] + left;
            for (int x = 0; x < count; ++x) {
                // The running value is added before the pixel joins it, since the pass downwards
                // has already counted the pixel itself.
                const double value = passing[size_t(x)];
                smooth[x] += float(value);
                passing[size_t(x)] = back * gray[x] + keep * value;
            }
        }
    });
    RunInBandCount(fBands, fHeight, [&](int, int first, int end) {
        std::vector<double> line(static_cast<size_t>(fWidth));
        for (int y = first; y < end; ++y) {
            float* row = fSmooth[y];
            double value = 0;
            for (int x = 0; x < fWidth; ++x)
                line[size_t(x)] = value = forth * row[x] + keep * value;
            value = 0;
            for (int x = fWidth - 1; x >= 0; --x) {
                // `row[x]` is still the input of this pass until the last line of the loop, so the
                // result has to wait in `sum`.
                const double sum = line[size_t(x)] + value;
                value = back * row[x] + keep * value;
                row[x] = float(sum);
            }
        }
    });
}

void TDetector::FindSigns() {
    // Rounding errors must not look like edges in an even area.
    constexpr float hair = 1e-3f;
    RunInBandCount(fBands, fHeight, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            // The grey values are replaced in place: each one is compared with its smoothed value
            // and then gives way to the sign.
            uint8_t* signs = fGray[y];
            const float* smooth = fSmooth[y];
            const bool isInner = y >= Outline && y < fHeight - Outline;
            for (int x = 0; x < fWidth; ++x)
                signs[x] = isInner && x >= Outline && x < fWidth - Outline && smooth[x] - signs[x] > hair;
        }
    });
}

// Accepts only the brightened side of a change of sign, so that an edge isn't found twice. The
// first neighbour with sign 0, in the order below, right, above, left, decides alone: the smoothed
// picture must get brighter towards it. If the right one decides, 80 on the left and 120 on the
// right make a candidate.
bool TDetector::IsCandidate(int x, int y) const {
    const uint8_t *signs = fGray[y] + x, *above = fGray[y - 1] + x, *below = fGray[y + 1] + x;
    if (!signs[0])
        return false;
    const float down = fSmooth[y + 1][x] - fSmooth[y - 1][x], across = fSmooth[y][x + 1] - fSmooth[y][x - 1];
    return !below[0]    ? down > 0
           : !signs[1]  ? across > 0
           : !above[0]  ? down < 0
           : !signs[-1] ? across < 0
                        : false;
}

// Returns how much the two sides of a change of sign differ within the window.
float TDetector::AdaptiveGradient(int x, int y) const {
    // An even window size grows by one: both 6 and 7 give half 3 and 7 * 7 pixels.
    const int half = std::clamp(fOptions.WindowSize, 0, MaxWindow) / 2, size = 2 * half + 1;
    double sum = 0, brightened = 0;
    int count = 0;
    for (int row = y - half; row <= y + half; ++row) {
        const uint8_t* signs = fGray[row] + x - half;
        const float* smooth = fSmooth[row] + x - half;
        for (int i = 0; i < size; ++i) {
            sum += smooth[i];
            brightened += float(signs[i]) * smooth[i];
            count += signs[i];
        }
    }
    // This is the mean of the pixels with sign 0 minus that of the brightened ones; a side without
    // pixels counts as 0. Means of 120 and 80 give 40.
    const double others = sum - brightened;
    const int otherCount = size * size - count;
    return float((otherCount ? others / otherCount : 0) - (count ? brightened / count : 0));
}

void TDetector::FindGradients() {
    // Tracing takes 0 for "no candidate" and also looks at pixels just outside the searched area,
    // so the whole map is cleared.
    for (int y = 0; y < fHeight; ++y)
        std::fill_n(fGradient[y], fWidth, 0.0f);
    ForEachInnerRow([this](int y) {
        for (int x = Outline; x < fWidth - Outline; ++x)
            if (IsCandidate(x, y))
                fGradient[y][x] = AdaptiveGradient(x, y);
    });
}

// Sets the high threshold so that the share `Ratio` of the gradients, the strongest ones, lies above it.
void TDetector::FindThresholds() {
    float lowest = 0, highest = 0;
    for (int y = Outline; y < fHeight - Outline; ++y) {
        const auto [low, high] = std::minmax_element(fGradient[y] + Outline, fGradient[y] + fWidth - Outline);
        lowest = std::min(lowest, *low);
        highest = std::max(highest, *high);
    }
    // The added 1 keeps the highest gradient below bin 256, and avoids a division by 0 if all
    // gradients are equal. A range of 0 to 255 gives scale 1 and bins 0 to 255.
    const double scale = 256 / (double(highest) - lowest + 1);
    std::array<int64_t, 256> histogram{};
    for (int y = Outline; y < fHeight - Outline; ++y)
        for (int x = Outline; x < fWidth - Outline; ++x)
            ++histogram[size_t((double(fGradient[y][x]) - lowest) * scale)];
    // The share refers to the whole map with its margins, and the histogram also counts pixels
    // without a gradient. For 100 * 100 pixels the map has 154 * 154, so a ratio of 0.1 asks for
    // 2371.
    const double wanted = std::trunc(fHeight * fOptions.Ratio * fWidth);
    int bin = 255;
    int64_t count = histogram[255];
    // If even all bins hold too few, `bin` ends at -1 and the threshold falls below the lowest
    // gradient.
    while (bin >= 0 && double(count) < wanted)
        if (--bin >= 0)
            count += histogram[size_t(bin)];
    fHigh = bin / scale + lowest;
    fLow = fOptions.Hysteresis ? fHigh / 2 : fHigh;
}

TMap<uint8_t> TDetector::TraceEdges() const {
    constexpr uint8_t edge = 1, rejected = 255;
    static constexpr std::array<TPoint, 8> ways{
        {{1, 0}, {-1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, -1}, {0, -1}, {1, -1}}};
    TMap<uint8_t> marks(fWidth, fHeight);
    for (int y = 0; y < fHeight; ++y)
        std::fill_n(marks[y], fWidth, uint8_t(0));

    // Follows one chain, taking the first unvisited neighbour with a gradient in the order of
    // `ways`. Pixels at or below the low threshold are rejected but don't stop the chain. Each
    // step marks a new pixel, so it comes to an end.
    auto follow = [&](TPoint at) {
        for (int64_t step = 0;; ++step) {
            marks[at.Y][at.X] = fGradient[at.Y][at.X] > fLow ? edge : rejected;
            // Gradients are 0 outside the outline, so a chain never leaves the map.
            const auto way = std::find_if(ways.begin(), ways.end(), [&](TPoint w) {
                return marks[at.Y + w.Y][at.X + w.X] == 0 && fGradient[at.Y + w.Y][at.X + w.X] != 0;
            });
            if (way == ways.end())
                return;
            // With a factor of 3, steps 0, 3, 6 and so on can stay edges and those between are
            // rejected. The last pixel of a chain is never thinned out, as the loop has returned
            // by then.
            if (step > 0 && fOptions.ThinFactor > 0 && step % fOptions.ThinFactor != 0)
                marks[at.Y][at.X] = rejected;
            at = {at.X + way->X, at.Y + way->Y};
        }
    };
    // The high threshold can be negative, so pixels without a gradient have to be excluded
    // explicitly.
    for (int y = Outline; y < fHeight - Outline; ++y)
        for (int x = Outline; x < fWidth - Outline; ++x)
            if (fGradient[y][x] > fHigh && fGradient[y][x] != 0 && marks[y][x] == 0)
                follow({x, y});
    // Rejected marks only served to prevent second visits; the caller takes any mark other than 0
    // for an edge.
    for (int y = 0; y < fHeight; ++y)
        std::replace(marks[y], marks[y] + fWidth, rejected, uint8_t(0));
    return marks;
}

}

void ShenCastanEdges(const TPXBitmap& source, TPXBitmap& target, const TShenCastan& options,
                     const TPercentEvent& onPercent) {
    if (source.IsEmpty())
        return;
    const int width = source.Width(), height = source.Height();
    TPercentReporter report(onPercent);
    TDetector detector(source, options);
    report(16);
    detector.Smooth();
    report(33);
    detector.FindSigns();
    report(50);
    detector.FindGradients();
    report(66);
    detector.FindThresholds();
    const TMap<uint8_t> marks = detector.TraceEdges();
    report(83);

    // Starts all white, and each edge pixel clears its bit to black. The margin is cut off by
    // shifting the position in the map.
    TPXBitmap edges;
    AllocateBitmap(edges, width, height, px1g, 255);
    // The first column and the last row never show edges.
    for (int y = 0; y < height - 1; ++y)
        for (int x = 1; x < width; ++x)
            if (marks[y + Margin][x + Margin] != 0)
                SetBufferBit(edges.Scanline(y), x, false);
    target.TakePixels(edges);
    report(100);
}

}
