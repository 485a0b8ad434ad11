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

double CatmullRomWeight(double distance) {
    double d = std::fabs(distance);
    return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : d < 2 ? ((-0.5 * d + 2.5) * d - 4) * d + 2 : 0;
}
}

TShares WICShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end) {
    double size = double(sourceLength) / targetLength; // of a target pixel in source pixels
    bool reduced = size > 1;
    TShares shares(begin);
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
        size_t first = shares.All.size();
        double sum = 0;
        for (int j = int(std::ceil(center - reach)); j <= int(std::floor(center + reach)); ++j) {
            double weight;
            if (filter == rfWICFant && reduced)
                weight = std::min(j + 1.0, left + size) - std::max(double(j), left);
            else if (filter == rfWICCubic || filter == rfWICCubicHQ)
                weight = CatmullRomWeight((j - center) / stretch);
            else
                weight = 1 - std::fabs(j - center);
            if (filter == rfWICFant && weight <= 1e-9)
                continue;
            shares.Add(std::clamp(j, 0, sourceLength - 1), weight);
            sum += weight;
        }
        for (size_t k = first; k < shares.All.size(); ++k)
            shares.All[k].Weight = float(shares.All[k].Weight / sum);
        shares.EndPixel();
    }
    return shares;
}

namespace {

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

template <typename T, int Channels>
void Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter, const TRect& part,
              const TPercentEvent& onPercent) {
    const TShares columns = WICShares(filter, source.GetWidth(), target.GetWidth(), part.Left, part.Right);
    const TShares rows = WICShares(filter, source.GetHeight(), target.GetHeight(), part.Top, part.Bottom);
    const int first = columns.FirstSource(), count = columns.LastSource() + 1 - first;

    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(std::max(source.GetWidth(), part.Width()),
                                        std::max(source.GetHeight(), part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int bandFirst, int bandEnd) {
        std::vector<TLanes> sums(static_cast<size_t>(count));
        for (int y = bandFirst; y < bandEnd; ++y) {
            std::fill(sums.begin(), sums.end(), TLanes{});
            for (TShare tap : rows[y]) {
                const T* p = ReadRow<T>(source, tap.Source) + int64_t(first) * Channels;
                for (int x = 0; x < count; ++x, p += Channels) {
                    TLanes pixel = LoadPixel<T, Channels>(p, x + 1 < count);
                    sums[size_t(x)] += pixel * tap.Weight;
                }
            }
            T* out = WriteRow<T>(target, y) + int64_t(part.Left) * Channels;
            for (int x = part.Left; x < part.Right; ++x, out += Channels) {
                TLanes pixel{};
                for (TShare tap : columns[x])
                    pixel += sums[size_t(tap.Source - first)] * tap.Weight;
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
                     const TRect& part, const TPercentEvent& onPercent) {
    if (part.IsEmpty())
        return;
    if (filter == rfWICNearestNeighbor)
        return ResampleNearest(source, target, onPercent);
    switch (source.GetPixelFormat()) {
    case px8g:
        return Resample<uint8_t, 1>(source, target, filter, part, onPercent);
    case px16g:
        return Resample<uint16_t, 1>(source, target, filter, part, onPercent);
    case px32f:
        return Resample<float, 1>(source, target, filter, part, onPercent);
    case px24RGB:
        return Resample<uint8_t, 3>(source, target, filter, part, onPercent);
    case px48RGB:
        return Resample<uint16_t, 3>(source, target, filter, part, onPercent);
    case pxCMYK:
    case px32RGB:
        return Resample<uint8_t, 4>(source, target, filter, part, onPercent);
    default:
        return;
    }
}

}
