#include "processing/resample/resample_wic.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <vector>

#include "processing/resample/resampling.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

struct TTap {
    int Source;
    float Weight;
};

struct TTaps {
    std::vector<TTap> Taps;
    std::vector<size_t> FirstOf; // tap of each index from Begin on, and one more for the end
    int Begin;

    std::span<const TTap> operator[](int index) const {
        size_t first = FirstOf[size_t(index - Begin)];
        return {Taps.data() + first, FirstOf[size_t(index - Begin) + 1] - first};
    }
};

// Catmull-Rom
double CubicWeight(double distance) {
    double d = std::fabs(distance);
    return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : d < 2 ? ((-0.5 * d + 2.5) * d - 4) * d + 2 : 0;
}

TTaps MakeTaps(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end) {
    double size = double(sourceLength) / targetLength; // of a target pixel in source pixels
    bool reduced = size > 1;
    TTaps taps{{}, {0}, begin};
    for (int i = begin; i < end; ++i) {
        double left = i * size;
        double center = left + size / 2 - 0.5;
        double reach, stretch = 1;
        if (filter == rfWICFant && reduced)
            reach = size / 2 + 0.5;
        else if (filter == rfWICCubic || filter == rfWICCubicHQ)
            reach = 2 * (stretch = filter == rfWICCubicHQ && reduced ? size : 1);
        else
            reach = 1;
        size_t first = taps.Taps.size();
        double sum = 0;
        for (int j = int(std::ceil(center - reach)); j <= int(std::floor(center + reach)); ++j) {
            double weight;
            if (filter == rfWICFant && reduced)
                weight = std::min(j + 1.0, left + size) - std::max(double(j), left);
            else if (filter == rfWICCubic || filter == rfWICCubicHQ)
                weight = CubicWeight((j - center) / stretch);
            else
                weight = 1 - std::fabs(j - center);
            if (filter == rfWICFant && weight <= 1e-9)
                continue;
            taps.Taps.push_back({std::clamp(j, 0, sourceLength - 1), float(weight)});
            sum += weight;
        }
        for (size_t k = first; k < taps.Taps.size(); ++k)
            taps.Taps[k].Weight = float(taps.Taps[k].Weight / sum);
        taps.FirstOf.push_back(taps.Taps.size());
    }
    return taps;
}

template <typename T, int Channels>
TLanes LoadPixel(const T* p, bool hasNeighbour) {
    if constexpr (sizeof(T) == 1 && Channels >= 3)
        if (Channels == 4 || hasNeighbour)
            return FourBytes(p);
    TLanes pixel{};
    for (int c = 0; c < Channels; ++c)
        pixel[c] = float(p[c]);
    return pixel;
}

template <typename T, int Channels, bool Alpha>
void Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter, const TRect& part,
              const TPercentEvent& onPercent) {
    TTaps columns = MakeTaps(filter, source.GetWidth(), target.GetWidth(), part.Left, part.Right);
    TTaps rows = MakeTaps(filter, source.GetHeight(), target.GetHeight(), part.Top, part.Bottom);
    auto bySource = [](const TTap& a, const TTap& b) { return a.Source < b.Source; };
    auto [lowest, highest] = std::minmax_element(columns.Taps.begin(), columns.Taps.end(), bySource);
    int first = lowest->Source;
    int count = highest->Source - first + 1;

    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(std::max(source.GetWidth(), part.Width()),
                                        std::max(source.GetHeight(), part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int bandFirst, int bandEnd) {
        std::vector<TLanes> sums(static_cast<size_t>(count));
        for (int y = bandFirst; y < bandEnd; ++y) {
            std::fill(sums.begin(), sums.end(), TLanes{});
            for (TTap tap : rows[y]) {
                const T* p = ReadRow<T>(source, tap.Source) + int64_t(first) * Channels;
                for (int x = 0; x < count; ++x, p += Channels) {
                    TLanes pixel = LoadPixel<T, Channels>(p, x + 1 < count);
                    if constexpr (Alpha)
                        pixel *= TLanes{pixel[3], pixel[3], pixel[3], 1};
                    sums[size_t(x)] += pixel * tap.Weight;
                }
            }
            T* out = WriteRow<T>(target, y) + int64_t(part.Left) * Channels;
            for (int x = part.Left; x < part.Right; ++x, out += Channels) {
                TLanes pixel{};
                for (TTap tap : columns[x])
                    pixel += sums[size_t(tap.Source - first)] * tap.Weight;
                if constexpr (Alpha) {
                    float inverse = pixel[3] > 0 ? 1 / pixel[3] : 0;
                    pixel *= TLanes{inverse, inverse, inverse, 1};
                }
                for (int c = 0; c < Channels; ++c) {
                    if constexpr (std::is_floating_point_v<T>) {
                        out[c] = pixel[c];
                    } else {
                        constexpr float min = std::numeric_limits<T>::min();
                        constexpr float max = std::numeric_limits<T>::max();
                        out[c] = T(std::floor(std::clamp(pixel[c], min, max) + 0.5f));
                    }
                }
            }
            if (band == 0)
                report((y - bandFirst + 1) * 100.0 / (bandEnd - bandFirst));
        }
    });
}

}

void ResampleWithWIC(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                     bool alphaInPixels, const TRect& part, const TPercentEvent& onPercent) {
    if (part.IsEmpty())
        return;
    if (filter == rfWICNearestNeighbor)
        return ResampleNearest(source, target, onPercent);
    switch (source.GetPixelFormat()) {
    case px8g:
        return Resample<uint8_t, 1, false>(source, target, filter, part, onPercent);
    case px16g:
        return Resample<uint16_t, 1, false>(source, target, filter, part, onPercent);
    case px32f:
        return Resample<float, 1, false>(source, target, filter, part, onPercent);
    case px24RGB:
        return Resample<uint8_t, 3, false>(source, target, filter, part, onPercent);
    case px48RGB:
        return Resample<uint16_t, 3, false>(source, target, filter, part, onPercent);
    case pxCMYK:
        return Resample<uint8_t, 4, false>(source, target, filter, part, onPercent);
    case px32RGB:
        return alphaInPixels ? Resample<uint8_t, 4, true>(source, target, filter, part, onPercent)
                             : Resample<uint8_t, 4, false>(source, target, filter, part, onPercent);
    default:
        return;
    }
}

}
