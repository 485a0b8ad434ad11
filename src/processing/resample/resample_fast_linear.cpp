/*
 * Resizes a bitmap by blending two neighbouring pixels along an axis that grows, and by taking
 * means of whole blocks along one that shrinks. MakeSteps turns target columns and rows into
 * source ranges. In each band, a TFastLinear brings source rows to the target's width, keeps two
 * of them, and combines them into target rows. Where CanTakeMeans agrees, px24RGB and px8g go to
 * TakeMeans instead. FastLinearShares gives the weights of the same steps for one axis.
 */
#include "processing/resample/resample_fast_linear.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>
#include <vector>

#include "processing/resample/resample_means.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// The source of a target column or row: a place between two pixels, or the mean of several.
struct TStep {
    int First;
    int Last;
    double Fraction; // of the way from First to Last
};

struct TSteps {
    bool Enlarged = false;
    int Begin = 0; // target index of Steps[0]
    std::vector<TStep> Steps;

    const TStep& operator[](int index) const { return Steps[size_t(index - Begin)]; }
};

// Enlarged images are centred. Their first columns repeat source column 0, and their first rows extrapolate
// source rows 0 and 1.
TSteps MakeSteps(TImageAxis axis, int source, int target, int begin, int end) {
    double scale = double(target) / source;
    TSteps steps{scale > 1, begin, {}};
    int offset = steps.Enlarged ? RoundToEven(scale * 0.5 - 0.5) : 0;
    for (int i = begin; i < end; ++i) {
        if (steps.Enlarged) {
            // From 2 pixels to 8, scale is 4 and offset 2. Target row 0 then lies at -0.5, with
            // First 0 and Fraction -0.5, while column 0 is held at 0. Row 7 lies at 1.25, where
            // First and Last are both 1 and the fraction has no effect.
            double place = (axis == TImageAxis::Columns ? std::max(0, i - offset) : i - offset) / scale;
            int first = std::clamp(int(place), 0, source - 1);
            steps.Steps.push_back({first, std::min(first + 1, source - 1), place - first});
        } else {
            // A block ends just before the next one starts, so no source pixel is skipped or
            // counted twice: 10 pixels to 4 give 0-1, 2-4, 5-6 and 7-9. With a scale of at most 1,
            // no block is empty.
            steps.Steps.push_back({BlockStart(i, source, target), BlockStart(i + 1, source, target) - 1, 0});
        }
    }
    return steps;
}

// Divides many sums by the same number.
class TMean {
public:
    // Rounding the inverse up keeps exact quotients from falling one short. For a count of 3 it is
    // 366503875926, and 9 times that, shifted by 40 bits, is 3; with 366503875925 it would be 2.
    // `count` must not be zero.
    explicit TMean(int count) : fCount(count), fInverse((uint64_t(1) << 40) / uint64_t(count) + 1) {}
    uint32_t operator()(uint64_t sum) const {
        // The inverse is exact enough for 16-bit samples and less than 4096 of them.
        return uint32_t(fCount < 4096 ? sum * fInverse >> 40 : sum / uint64_t(fCount));
    }

private:
    int fCount;
    uint64_t fInverse;
};

// How samples are added up and divided.
template <typename T>
struct TSampleMath {
    using TValue = int32_t; // between the passes over columns and rows
    using TSum = std::conditional_t<sizeof(T) == 1, int32_t, int64_t>;
    using TPixelSum = uint64_t;
    using TDivider = TMean;

    static int32_t Nearest(double value) { return RoundToEven(value); }
    static uint64_t AsPixelSum(TSum sum) { return uint64_t(std::max<TSum>(0, sum)); }
    // Extrapolated rows can leave the range of T: samples of 10 and 250 at a fraction of -0.5 give
    // -110, which becomes 0.
    static T Cut(int32_t value) {
        constexpr int max = std::numeric_limits<T>::max();
        return T(value < 0 ? 0 : value > max ? max : value);
    }
};

template <>
struct TSampleMath<float> {
    using TValue = float;
    using TSum = float;
    using TPixelSum = float;
    struct TDivider {
        float Count;
        explicit TDivider(int count) : Count(float(count)) {}
        float operator()(float sum) const { return sum / Count; }
    };

    static float Nearest(double value) { return float(value); }
    static float AsPixelSum(float sum) { return sum; }
    static float Cut(float value) { return value; }
};

// Makes the target rows of one band. The source and the column steps are held by reference and
// must outlive it. MakeRow changes the kept rows and the sums, so bands can't share an engine.
template <typename T, int Channels>
class TFastLinear {
    using TMath = TSampleMath<T>;
    using TValue = typename TMath::TValue;

public:
    TFastLinear(const TPXBaseBitmap& source, const TSteps& columns) : fSource(source), fColumns(columns) {
        if (!columns.Enlarged)
            for (const TStep& step : columns.Steps)
                fMeans.emplace_back(step.Last - step.First + 1);
        fSamples = columns.Steps.size() * Channels;
        for (TKept& kept : fKept)
            kept.Samples.resize(fSamples);
        fSums.resize(fSamples);
    }

    void MakeRow(const TStep& rows, bool enlarged, T* target) {
        if (enlarged) {
            // Both pointers stay valid, since the second call to Row at most swaps the first row
            // into the other slot. That exchanges the vectors' buffers and doesn't move the
            // samples.
            const TValue* first = Row(rows.First);
            const TValue* last = Row(rows.Last);
            for (size_t i = 0; i < fSamples; ++i)
                target[i] = TMath::Cut(TMath::Nearest(first[i] + (last[i] - first[i]) * rows.Fraction));
            return;
        }
        std::fill(fSums.begin(), fSums.end(), 0);
        for (int y = rows.First; y <= rows.Last; ++y) {
            const TValue* row = Row(y);
            for (size_t i = 0; i < fSamples; ++i)
                fSums[i] += row[i];
        }
        // Integer means are cut off, not rounded, in both passes: a block with the rows 1, 2 and
        // 2, 2 has row means of 1 and 2, and a result of 1.
        const typename TMath::TDivider mean(rows.Last - rows.First + 1);
        for (size_t i = 0; i < fSamples; ++i)
            target[i] = TMath::Cut(TValue(mean(TMath::AsPixelSum(fSums[i]))));
    }

private:
    struct TKept {
        // -1 matches no source row, so a slot is filled before its first use.
        int Row = -1;
        std::vector<TValue> Samples;
    };

    // Returns a source row in the target's width. The last two are kept, as the next target row begins where
    // this one ended.
    const TValue* Row(int y) {
        if (fKept[0].Row != y) {
            // After the swap the row used last is in slot 1. Slot 0 has the older one, which is
            // either the row wanted or free to be overwritten.
            std::swap(fKept[0], fKept[1]);
            if (fKept[0].Row != y) {
                fKept[0].Row = y;
                FillRow(ReadRow<T>(fSource, y), fKept[0].Samples.data());
            }
        }
        return fKept[0].Samples.data();
    }

    void FillRow(const T* source, TValue* out) const {
        if (fColumns.Enlarged) {
            for (const TStep& step : fColumns.Steps) {
                const T* first = source + int64_t(step.First) * Channels;
                const T* last = source + int64_t(step.Last) * Channels;
                for (int c = 0; c < Channels; ++c)
                    *out++ = TMath::Nearest(first[c] + (last[c] - first[c]) * step.Fraction);
            }
            return;
        }
        for (size_t i = 0; i < fColumns.Steps.size(); ++i) {
            const TStep& step = fColumns.Steps[i];
            const T* pixel = source + int64_t(step.First) * Channels;
            typename TMath::TPixelSum sum[Channels] = {};
            for (int n = step.First; n <= step.Last; ++n, pixel += Channels)
                for (int c = 0; c < Channels; ++c)
                    sum[c] += pixel[c];
            for (int c = 0; c < Channels; ++c)
                *out++ = TValue(fMeans[i](sum[c]));
        }
    }

    const TPXBaseBitmap& fSource;
    const TSteps& fColumns;
    std::vector<typename TMath::TDivider> fMeans;
    size_t fSamples = 0;
    std::array<TKept, 2> fKept;
    std::vector<typename TMath::TSum> fSums;
};

template <typename T, int Channels>
void Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
              const TPercentEvent& onPercent) {
    TSteps columns =
        MakeSteps(TImageAxis::Columns, source.GetWidth(), target.GetWidth(), part.Left, part.Right);
    TSteps rows = MakeSteps(TImageAxis::Rows, source.GetHeight(), target.GetHeight(), part.Top, part.Bottom);

    TPercentReporter report(onPercent);
    int sourceRows = rows.Steps.back().Last - rows.Steps[0].First + 1;
    int sourceColumns = columns.Steps.back().Last - columns.Steps[0].First + 1;
    int bands =
        GetImageProcThreadCount(std::max(part.Width(), sourceColumns), std::max(part.Height(), sourceRows));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int first, int end) {
        TFastLinear<T, Channels> engine(source, columns);
        // Only band 0 reports, and the extra 0.5 keeps it below 100: the last of 10 rows gives
        // about 95.2.
        for (int y = first; y < end; ++y) {
            engine.MakeRow(rows[y], rows.Enlarged, WriteRow<T>(target, y) + int64_t(part.Left) * Channels);
            if (band == 0)
                report((y - first + 1) * 100.0 / (end - first + 0.5));
        }
    });
}

}

// Gives weights before any rounding or cutting of samples. Those of a target pixel add up to 1,
// also if it is extrapolated: a fraction of -0.5 gives 1.5 and -0.5. At the far edge of an
// enlarged axis, First and Last are the same pixel, which is then added twice.
TShares FastLinearShares(TImageAxis axis, int sourceLength, int targetLength, int begin, int end) {
    const TSteps steps = MakeSteps(axis, sourceLength, targetLength, begin, end);
    TShares shares(begin);
    for (const TStep& step : steps.Steps) {
        if (steps.Enlarged) {
            shares.Add(step.First, 1 - step.Fraction);
            shares.Add(step.Last, step.Fraction);
        } else {
            for (int i = step.First; i <= step.Last; ++i)
                shares.Add(i, 1.0 / (step.Last - step.First + 1));
        }
        shares.EndPixel();
    }
    return shares;
}

void ResampleFastLinear(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
                        const TPercentEvent& onPercent) {
    if (part.IsEmpty() || source.GetWidth() < 1 || source.GetHeight() < 1)
        return;
    const TPXPixelFormat format = source.GetPixelFormat();
    // Palette images stay out of TakeMeans because it writes three samples for each of their
    // pixels, while the code below writes a single byte.
    if (format != px8p && CanTakeMeans(format, {source.GetWidth(), source.GetHeight()},
                                       {target.GetWidth(), target.GetHeight()}))
        return TakeMeans(source, target, part, onPercent);
    switch (format) {
    case px24RGB:
        Resample<uint8_t, 3>(source, target, part, onPercent);
        break;
    case px8g:
    case px8p:
        Resample<uint8_t, 1>(source, target, part, onPercent);
        break;
    case px16g:
        Resample<uint16_t, 1>(source, target, part, onPercent);
        break;
    case px32f:
        Resample<float, 1>(source, target, part, onPercent);
        break;
    default:
        break;
    }
}

}
