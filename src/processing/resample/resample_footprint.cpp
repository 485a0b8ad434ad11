/*
 * Resizes a bitmap by cutting the span of each target pixel into pieces that lie within single
 * source pixels, and averaging these by area. CutSpans makes the pieces of each axis once, and
 * TFootprintEngine sums them up row by row. Along an axis that grows, a piece takes a linear or
 * cubic blend of neighbours instead of the plain pixel. The bands share one constant engine and
 * bring their own buffers for sums. FootprintShares derives the weights of one axis from the same
 * pieces.
 */
#include "processing/resample/resample_footprint.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>
#include <vector>

#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// The part of a target pixel's span that lies within one source pixel.
struct TSegment {
    int Source;
    double Length;
    double Fraction; // place of its end within the source pixel
};

struct TFootprint {
    double Size; // of one target pixel in source pixels
    std::vector<TSegment> Segments;
    std::vector<size_t> FirstOf; // first segment of each target pixel, and one more for the end

    bool Enlarged() const { return Size < 1; }
};

TFootprint CutSpans(int source, int target) {
    TFootprint footprint{double(source) / target, {}, {0}};
    double size = footprint.Size;
    int pixel = 0;
    double boundary = 0;
    double position = 0;
    // FirstOf gains an entry for each finished target pixel, so it ends with target + 1 of them.
    // From 3 pixels to 2, the size is 1.5 and the segments are {0, 1, 1}, {1, 0.5, 0.5}, {1, 0.5,
    // 1} and {2, 1, 1}, with FirstOf 0, 2, 4.
    while (int(footprint.FirstOf.size()) <= target) {
        // The tolerance absorbs rounding errors that build up in `boundary` and could leave a
        // sliver for the next source pixel. The last source pixel closes all spans that remain, so
        // `pixel` stays inside the image.
        bool targetEnds = boundary + size <= pixel + 1 + 0.0001 || pixel == source - 1;
        double end = targetEnds ? boundary + size : pixel + 1;
        // If a target pixel ended exactly at the edge of a source pixel, the next segment has
        // length 0. It adds nothing to the sums and only leads on to the next source pixel.
        footprint.Segments.push_back({pixel, end - position, targetEnds ? end - pixel : 1});
        position = end;
        if (targetEnds) {
            boundary = end;
            footprint.FirstOf.push_back(footprint.Segments.size());
        } else {
            ++pixel;
        }
    }
    return footprint;
}

// The weights of the four neighbours add up to 1. Halfway between two pixels they are -0.125,
// 0.625, 0.625 and -0.125. At distances 1 and 2 the curve is 0, so a place right on a pixel takes
// that pixel alone.
double CubicWeight(double distance) {
    double d = std::fabs(distance);
    return d < 1 ? d * d * d - 2 * d * d + 1 : d < 2 ? -d * d * d + 5 * d * d - 8 * d + 4 : 0;
}

// The four neighbours of a place. Their indexes stay inside the image.
struct TNeighbours {
    std::array<int, 4> Index;
    std::array<double, 4> Weight; // cubic

    TNeighbours(const TSegment& segment, int length) {
        int k = segment.Source;
        int next = std::min(k + 1, length - 1);
        // Entry 1 is the pixel itself and entry 2 the next one; the linear blend needs no others.
        // At an edge the outermost pixel is repeated: in a length of 5, pixel 4 gets 3, 4, 4, 4.
        Index = {std::max(k - 1, 0), k, next, k + 2 < length ? k + 2 : next};
        double t = segment.Fraction;
        Weight = {CubicWeight(t + 1), CubicWeight(t), CubicWeight(t - 1), CubicWeight(t - 2)};
    }
};

template <typename T, int Channels>
class TFootprintEngine {
    // Samples that aren't floats are rounded and limited to their range.
    static double Whole(double value) { return std::is_floating_point_v<T> ? value : std::nearbyint(value); }
    static double Clamped(double value) {
        return std::is_floating_point_v<T> ? value
                                           : std::clamp(value, 0.0, double(std::numeric_limits<T>::max()));
    }

public:
    TFootprintEngine(const TPXBaseBitmap& source, bool bicubic, int targetWidth, int targetHeight)
        : fSource(source), fBicubic(bicubic), fX(CutSpans(source.GetWidth(), targetWidth)),
          fY(CutSpans(source.GetHeight(), targetHeight)) {
        // fColumns runs parallel to fX.Segments, so one index serves both.
        for (const TSegment& segment : fX.Segments)
            fColumns.emplace_back(segment, source.GetWidth());
    }

    // `target` points at column `left`, not at the start of the row. `sums` is scratch space from
    // the caller, which keeps the engine constant and lets rows reuse the memory.
    void MakeRow(int row, int left, int right, T* target, std::vector<double>& sums) const {
        sums.assign(size_t(right - left) * Channels, 0);
        for (size_t y = fY.FirstOf[size_t(row)]; y < fY.FirstOf[size_t(row) + 1]; ++y) {
            const TSegment& vertical = fY.Segments[y];
            TNeighbours lines(vertical, fSource.GetHeight());
            const T* rows[4];
            for (int i = 0; i < 4; ++i)
                rows[i] = ReadRow<T>(fSource, lines.Index[i]);
            double* sum = sums.data();
            for (int column = left; column < right; ++column, sum += Channels)
                for (size_t x = fX.FirstOf[size_t(column)]; x < fX.FirstOf[size_t(column) + 1]; ++x) {
                    double area = fX.Segments[x].Length * vertical.Length;
                    std::array<double, Channels> value = Sample(x, vertical.Fraction, lines, rows);
                    for (int c = 0; c < Channels; ++c)
                        sum[c] += value[c] * area;
                }
        }
        // The areas within one target pixel add up to the product of both sizes, 2.25 if each is
        // 1.5, so dividing by it gives the mean.
        double factor = 1 / (fX.Size * fY.Size);
        for (double sum : sums)
            *target++ = T(Clamped(Whole(sum * factor)));
    }

private:
    // The cubic curve can overshoot: 0, 255, 255, 0 gives 318.75 halfway, which is limited to 255
    // for 8-bit samples before another pass uses it.
    static double Cubic(double a, double b, double c, double d, const std::array<double, 4>& weight) {
        return Clamped(a * weight[0] + b * weight[1] + c * weight[2] + d * weight[3]);
    }

    // Gives the value of one piece. `at` takes positions among the neighbours, where 1 is the
    // source pixel itself. A size of exactly 1 doesn't count as enlarged, so that axis takes plain
    // pixels.
    std::array<double, Channels> Sample(size_t x, double ty, const TNeighbours& lines,
                                        const T* const* rows) const {
        const TNeighbours& columns = fColumns[x];
        double tx = fX.Segments[x].Fraction;
        std::array<double, Channels> value;
        auto at = [&](int row, int column, int c) {
            return double(rows[row][int64_t(columns.Index[size_t(column)]) * Channels + c]);
        };
        if (!fX.Enlarged() && !fY.Enlarged()) {
            for (int c = 0; c < Channels; ++c)
                value[c] = at(1, 1, c);
        } else if (fBicubic) {
            for (int c = 0; c < Channels; ++c) {
                double line[4];
                for (int row = 0; row < 4; ++row)
                    line[row] = fX.Enlarged() ? Cubic(at(row, 0, c), at(row, 1, c), at(row, 2, c),
                                                      at(row, 3, c), columns.Weight)
                                              : at(row, 1, c);
                // If both axes grow, the four line values are rounded between the passes, as if
                // stored as samples. Results would differ without this step.
                if (fX.Enlarged() && fY.Enlarged())
                    for (double& v : line)
                        v = Whole(v);
                value[c] = fY.Enlarged() ? Cubic(line[0], line[1], line[2], line[3], lines.Weight) : line[1];
            }
        } else if (!fY.Enlarged()) {
            for (int c = 0; c < Channels; ++c)
                value[c] = (1 - tx) * at(1, 1, c) + tx * at(1, 2, c);
        } else if (!fX.Enlarged()) {
            for (int c = 0; c < Channels; ++c)
                value[c] = (1 - ty) * at(1, 1, c) + ty * at(2, 1, c);
        } else {
            for (int c = 0; c < Channels; ++c)
                value[c] = (1 - ty) * ((1 - tx) * at(1, 1, c) + tx * at(1, 2, c)) +
                           ty * ((1 - tx) * at(2, 1, c) + tx * at(2, 2, c));
        }
        return value;
    }

    const TPXBaseBitmap& fSource;
    bool fBicubic;
    TFootprint fX, fY;
    std::vector<TNeighbours> fColumns;
};

template <typename T, int Channels>
bool Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool bicubic, const TRect& part,
              const TPercentEvent& onPercent) {
    TFootprintEngine<T, Channels> engine(source, bicubic, target.GetWidth(), target.GetHeight());
    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(std::max(source.GetWidth(), part.Width()),
                                        std::max(source.GetHeight(), part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int first, int end) {
        std::vector<double> sums;
        for (int row = first; row < end; ++row) {
            T* out = WriteRow<T>(target, row) + int64_t(part.Left) * Channels;
            engine.MakeRow(row, part.Left, part.Right, out, sums);
            if (band == 0)
                report((row - first + 1) * 100.0 / (end - first));
        }
    });
    return true;
}

}

// Gives weights before any rounding or limiting. A segment has the share Length / Size, so from 3
// pixels to 2 the first target pixel takes 2/3 of pixel 0 and 1/3 of pixel 1. Near an edge the
// same index can be added more than once.
TShares FootprintShares(bool bicubic, int sourceLength, int targetLength, int begin, int end) {
    const TFootprint footprint = CutSpans(sourceLength, targetLength);
    TShares shares(begin);
    for (int i = begin; i < end; ++i) {
        for (size_t k = footprint.FirstOf[size_t(i)]; k < footprint.FirstOf[size_t(i) + 1]; ++k) {
            const TSegment& segment = footprint.Segments[k];
            const double share = segment.Length / footprint.Size;
            const TNeighbours neighbours(segment, sourceLength);
            if (!footprint.Enlarged()) {
                shares.Add(segment.Source, share);
            } else if (bicubic) {
                for (size_t n = 0; n < 4; ++n)
                    shares.Add(neighbours.Index[n], share * neighbours.Weight[n]);
            } else {
                shares.Add(neighbours.Index[1], share * (1 - segment.Fraction));
                shares.Add(neighbours.Index[2], share * segment.Fraction);
            }
        }
        shares.EndPixel();
    }
    return shares;
}

bool ResampleFootprint(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool bicubic, const TRect& part,
                       const TPercentEvent& onPercent) {
    // No format is converted: if the two differ, or the format isn't listed below, the target
    // stays untouched.
    if (source.GetPixelFormat() != target.GetPixelFormat())
        return false;
    switch (source.GetPixelFormat()) {
    case px8g:
        return Resample<uint8_t, 1>(source, target, bicubic, part, onPercent);
    case px24RGB:
        return Resample<uint8_t, 3>(source, target, bicubic, part, onPercent);
    case px32RGB:
        return Resample<uint8_t, 4>(source, target, bicubic, part, onPercent);
    case px16g:
        return Resample<uint16_t, 1>(source, target, bicubic, part, onPercent);
    case px48RGB:
        return Resample<uint16_t, 3>(source, target, bicubic, part, onPercent);
    case px32f:
        return Resample<float, 1>(source, target, bicubic, part, onPercent);
    default:
        return false;
    }
}

}
