/*
 * Resizes a bitmap with filter kernels, in two passes over bands of rows. NarrowRows loads four
 * source rows at a time into lanes, mirrors pixels beyond the left and right edges, and stores
 * weighted sums at the needed target columns. MixRows then blends these narrowed rows into target
 * rows. ResampleWithKernel gets the weights and source ranges from KernelTaps and picks the path
 * by format; px24RGB, px8g and px8p go on to ResampleBytes.
 */
#include "processing/resample/resample_kernels.h"

#include <algorithm>
#include <vector>

#include "processing/resample/resample_bytes.h"
#include "processing/resample/resample_taps.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// Decimals of integer samples are cut off, so callers add AboveRounding<T> first. The limits are
// applied before the conversion, as T can't hold values outside them. Float samples pass
// unchanged.
template <typename T>
T CutToSample(float value) {
    if constexpr (std::is_floating_point_v<T>)
        return value;
    constexpr float max = sizeof(T) == 1 ? 255 : 65535;
    return T(value <= 0 ? 0 : value >= max ? max : value);
}

// These types load the rows of a pixel format into lanes, and store them again.

template <typename T>
struct TSingleRows {
    using TSample = T;
    static constexpr int RowsAtOnce = 4;

    static void Load(const TPXBaseBitmap& source, int row, int rowCount, TLanes* pixels) {
        const T* p[4];
        // If fewer than four rows are left, the last one fills the other lanes, so nothing past
        // the band is read. Two rows load as 0, 1, 1, 1, and Store writes only the first two.
        for (int i = 0; i < 4; ++i)
            p[i] = ReadRow<T>(source, row + std::min(i, rowCount - 1));
        for (int x = 0, width = source.GetWidth(); x < width; ++x)
            pixels[x] = TLanes{float(p[0][x]), float(p[1][x]), float(p[2][x]), float(p[3][x])};
    }
    static void Store(TLanes value, int column, T* const* rows, int rowCount) {
        for (int i = 0; i < rowCount; ++i)
            rows[i][column] = CutToSample<T>(value[i]);
    }
};

struct TBitRows : TSingleRows<uint8_t> {
    static void Load(const TPXBaseBitmap& source, int row, int rowCount, TLanes* pixels) {
        const uint8_t* p[4];
        for (int i = 0; i < 4; ++i)
            p[i] = ReadRow(source, row + std::min(i, rowCount - 1));
        // The leftmost pixel is the highest bit: column 10 is in byte 1 under the mask 0x80 >> 2 =
        // 0x20. The shift binds tighter than `&`. Set bits count as 255, so their means become
        // grey levels.
        auto sample = [](const uint8_t* bits, int x) {
            return bits[x >> 3] & 0x80 >> (x & 7) ? 255.0f : 0.0f;
        };
        for (int x = 0, width = source.GetWidth(); x < width; ++x)
            pixels[x] = TLanes{sample(p[0], x), sample(p[1], x), sample(p[2], x), sample(p[3], x)};
    }
};

// The needed source rows, already resampled to the needed target columns.
template <typename T>
struct TNarrowedRows {
    int First = 0; // source row
    int Count = 0;
    int64_t RowSamples = 0;
    TScratch<T> Samples;

    TNarrowedRows(int first, int end, int64_t rowSamples)
        : First(first), Count(end - first), RowSamples(rowSamples), Samples(Count * rowSamples) {}
    T* Row(int sourceRow) { return Samples.Data() + (sourceRow - First) * RowSamples; }
};

template <typename TRows>
void NarrowRows(const TPXBaseBitmap& source, const TTaps& taps, int first, int end,
                TNarrowedRows<typename TRows::TSample>& narrowed, const std::function<void(int)>& afterRow) {
    int width = source.GetWidth();
    // The margins let the tap loop read outside the image without testing each index. With a
    // SourceFirst of -3 and a SourceEnd of width + 2, the line gets 3 more pixels on the left and
    // 2 on the right.
    int left = std::max(0, -taps.SourceFirst);
    int right = std::max(0, taps.SourceEnd - width);
    std::vector<TLanes> line(size_t(left) + width + right);
    TLanes* pixels = line.data() + left;
    for (int row = first; row < end; row += TRows::RowsAtOnce) {
        int rowCount = std::min(TRows::RowsAtOnce, end - row);
        TRows::Load(source, row, rowCount, pixels);
        for (int x = -left; x < 0; ++x)
            pixels[x] = pixels[MirroredIndex(x, width)];
        for (int x = width; x < width + right; ++x)
            pixels[x] = pixels[MirroredIndex(x, width)];

        typename TRows::TSample* out[4];
        for (int i = 0; i < rowCount; ++i)
            out[i] = narrowed.Row(row + i);
        for (size_t column = 0; column < taps.Ranges.size(); ++column) {
            const TTapRange& range = taps.Ranges[column];
            const float* weight = taps.Weights.data() + range.Weights;
            const TLanes* pixel = pixels + range.First;
            // Even and odd taps have separate sums, so their additions don't depend on each other.
            // Another grouping could change the last bits of float results.
            TLanes sum{}, odd{};
            int i = 0;
            for (; i + 1 < range.Count; i += 2) {
                sum += pixel[i] * weight[i];
                odd += pixel[i + 1] * weight[i + 1];
            }
            if (i < range.Count)
                sum += pixel[i] * weight[i];
            TRows::Store((sum + odd) / range.Divisor + AboveRounding<typename TRows::TSample>, int(column),
                         out, rowCount);
        }
        afterRow(row + rowCount - 1);
    }
}

// Mixes one target row from the narrowed ones. Each sample is written `Spread` times: 3 for grey in three
// channels.
template <typename T, int Spread>
void MixRows(TNarrowedRows<T>& narrowed, int sourceHeight, const TTaps& taps, const TTapRange& range,
             T* target) {
    constexpr int block = 16;
    int64_t count = narrowed.RowSamples;
    // Taps beyond the top or bottom use mirrored rows, which must be among the narrowed ones.
    // Resample ensures this by mirroring in the same way when it looks for the first and last row.
    std::vector<const T*> rows(size_t(range.Count));
    for (int i = 0; i < range.Count; ++i)
        rows[size_t(i)] = narrowed.Row(MirroredIndex(range.First + i, sourceHeight));
    const float* weight = taps.Weights.data() + range.Weights;
    // Full blocks have an inner loop of fixed length, and the rest is handled apart: a row of 40
    // samples has blocks at 0 and 16, and 8 samples left from 32.
    for (int64_t x = 0; x < count; x += block) {
        float sum[block] = {};
        if (x + block <= count) {
            for (int i = 0; i < range.Count; ++i) {
                const T* p = rows[size_t(i)] + x;
                float w = weight[i];
                for (int k = 0; k < block; ++k)
                    sum[k] += w * float(p[k]);
            }
        } else {
            for (int i = 0; i < range.Count; ++i)
                for (int k = 0; k < count - x; ++k)
                    sum[k] += weight[i] * float(rows[size_t(i)][x + k]);
        }
        int used = int(std::min<int64_t>(block, count - x));
        for (int k = 0; k < used; ++k) {
            T value = CutToSample<T>(sum[k] / range.Divisor + AboveRounding<T>);
            for (int copy = 0; copy < Spread; ++copy)
                target[(x + k) * Spread + copy] = value;
        }
    }
}

template <typename TRows, int Spread = 1>
void Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TTaps& columns, const TTaps& rows,
              const TRect& part, const TPercentEvent& onPercent) {
    using T = typename TRows::TSample;
    // The range starts out empty and widens to each row that the taps touch. Rows in between are
    // narrowed too, even if no tap uses them.
    int first = source.GetHeight();
    int end = 0;
    for (const TTapRange& range : rows.Ranges)
        for (int i = 0; i < range.Count; ++i) {
            int row = MirroredIndex(range.First + i, source.GetHeight());
            first = std::min(first, row);
            end = std::max(end, row + 1);
        }
    TNarrowedRows<T> narrowed(first, end, part.Width());

    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(source.GetWidth(), source.GetHeight());
    // Both passes share one scale, and the 0.5 keeps the sum of all steps below 100. Band 0
    // reports for all bands: with 4 of them, its row at offset 10 counts as 41 rows done.
    double step = 100 / (narrowed.Count + part.Height() + 0.5);
    RunRowsInBands(first, end, bands, [&](int band, int bandFirst, int bandEnd) {
        NarrowRows<TRows>(source, columns, bandFirst, bandEnd, narrowed, [&](int row) {
            if (band == 0)
                report((bands * (row - first) + 1) * step);
        });
    });
    // This pass reads rows that other bands have narrowed, so it can begin only when the whole
    // first pass has ended.
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int bandFirst, int bandEnd) {
        for (int row = bandFirst; row < bandEnd; ++row) {
            T* out = WriteRow<T>(target, row) + int64_t(part.Left) * Spread;
            MixRows<T, Spread>(narrowed, source.GetHeight(), rows, rows[row], out);
            if (band == 0)
                report((narrowed.Count + bands * (row - part.Top) + 1) * step);
        }
    });
}

}

void ResampleWithKernel(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                        const TRect& part, const TPercentEvent& onPercent) {
    // Without target rows there would be no ranges, and the search for source rows would end in a
    // negative count.
    if (part.IsEmpty())
        return;
    const TTaps columns = KernelTaps(filter, source.GetWidth(), target.GetWidth(), part.Left, part.Right);
    const TTaps rows = KernelTaps(filter, source.GetHeight(), target.GetHeight(), part.Top, part.Bottom);
    switch (source.GetPixelFormat()) {
    case px24RGB:
    case px8g:
    case px8p:
        return ResampleBytes(source, target, columns, rows, part, onPercent);
    case px16g:
        return Resample<TSingleRows<uint16_t>>(source, target, columns, rows, part, onPercent);
    case px32f:
        return Resample<TSingleRows<float>>(source, target, columns, rows, part, onPercent);
    // Three equal samples are written for each pixel, so the target must be px24RGB.
    case px1g:
        return Resample<TBitRows, 3>(source, target, columns, rows, part, onPercent);
    default:
        return;
    }
}

}
