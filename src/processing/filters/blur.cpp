// The Gaussian blur.
#include "processing/filters/blur.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

// The weights are whole numbers in units of 1/65536. All sums of weighted bytes stay below 2^24, where floats
// hold every whole number, so they are exact in any order.
class TGaussian {
public:
    explicit TGaussian(double sigma);

    int Radius() const { return int(fWeights.size()) - 1; }
    bool ChangesNothing() const { return fChangesNothing; }

    // Blurs `count` consecutive samples. Their neighbours lie `step` samples apart, Radius of them on each
    // side. Reads up to 15 samples more than it blurs.
    void Blur(const float* samples, int64_t step, int count, uint8_t* out) const;
    void Blur(const float* samples, int64_t step, int count, float* out) const;

private:
    // Calls `store` with the index of every 16 sums and with the sums, in units of 1/65536.
    template <typename TStore>
    void AddUp(const float* samples, int64_t step, int count, float start, TStore store) const;

    std::vector<float> fWeights; // the centre first, then one side
    bool fChangesNothing = false;
};

TGaussian::TGaussian(double sigma) {
    constexpr int maxRadius = 100;
    std::vector<double> profile;
    double sum = 0;
    for (int i = 0; i <= maxRadius; ++i) {
        profile.push_back(std::exp(-(i / sigma) * (i / sigma) / 2));
        sum += i == 0 ? profile[0] : 2 * profile.back();
    }
    for (double value : profile)
        fWeights.push_back(float(std::nearbyint(value * 65536 / sum)));
    while (fWeights.size() > 2 && fWeights.back() == 0)
        fWeights.pop_back();
    // The neighbours together can't reach half a level.
    fChangesNothing = fWeights[0] > 65536 - 64;
}

template <typename TStore>
void TGaussian::AddUp(const float* samples, int64_t step, int count, float start, TStore store) const {
    using TLoose [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;
    auto load = [](const float* p) { return TLanes(*reinterpret_cast<const TLoose*>(p)); };
    for (int i = 0; i < count; i += 16) {
        const float* p = samples + i;
        const float centre = fWeights[0];
        TLanes a = load(p) * centre + start, b = load(p + 4) * centre + start;
        TLanes c = load(p + 8) * centre + start, d = load(p + 12) * centre + start;
        const float *before = p, *behind = p;
        for (size_t t = 1; t < fWeights.size(); ++t) {
            before -= step;
            behind += step;
            const float weight = fWeights[t];
            a += (load(before) + load(behind)) * weight;
            b += (load(before + 4) + load(behind + 4)) * weight;
            c += (load(before + 8) + load(behind + 8)) * weight;
            d += (load(before + 12) + load(behind + 12)) * weight;
        }
        store(i, a, b, c, d);
    }
}

void TGaussian::Blur(const float* samples, int64_t step, int count, uint8_t* out) const {
    constexpr float half = 32768, unit = 1 / 65536.0f;
    AddUp(samples, step, count, half, [&](int i, TLanes a, TLanes b, TLanes c, TLanes d) {
        const uint32_t blurred[4] = {CutToBytes(a * unit), CutToBytes(b * unit), CutToBytes(c * unit),
                                     CutToBytes(d * unit)};
        std::memcpy(out + i, blurred, size_t(std::min(16, count - i)));
    });
}

void TGaussian::Blur(const float* samples, int64_t step, int count, float* out) const {
    constexpr float unit = 1 / 65536.0f;
    AddUp(samples, step, count, 0, [&](int i, TLanes a, TLanes b, TLanes c, TLanes d) {
        const TLanes blurred[4] = {a * unit, b * unit, c * unit, d * unit};
        std::memcpy(out + i, blurred, size_t(std::min(16, count - i)) * sizeof(float));
    });
}

// Whether each of these samples equals the one `step` before it. Blurring then changes no byte, and most of a
// mask is flat.
template <typename T>
bool IsFlat(const T* samples, int64_t step, int64_t count) {
    return std::is_same_v<T, uint8_t> && std::memcmp(samples, samples - step, size_t(count)) == 0;
}

// Returns `count` samples and 16 more, whose values don't matter.
const float* AsFloats(const uint8_t* bytes, int count, std::vector<float>& room) {
    room.resize(size_t(count) + 16);
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        const TLanes four = FourBytes(bytes + i);
        std::memcpy(&room[size_t(i)], &four, sizeof(four));
    }
    for (; i < count; ++i)
        room[size_t(i)] = bytes[i];
    return room.data();
}

const float* AsFloats(const float* samples, int, std::vector<float>&) {
    return samples;
}

template <typename T>
struct TBlurRoom {
    std::vector<T> Samples; // before blurring
    std::vector<float> Floats;
};

// Blurs `count` samples of one row, of which every `channels`-th belongs to the same channel. Beyond the
// ends, the first and the last pixel are repeated.
template <typename T>
void BlurRow(const TGaussian& gaussian, T* row, int count, int channels, TBlurRoom<T>& room) {
    constexpr int samplesAtOnce = 256;
    const int border = gaussian.Radius() * channels;
    room.Samples.resize(size_t(count) + 2 * border + 16);
    T* samples = room.Samples.data() + border;
    std::copy_n(row, count, samples);
    for (int i = 1; i <= border; ++i)
        samples[-i] = samples[channels - i];
    for (int i = count; i < count + border; ++i)
        samples[i] = samples[i - channels];
    for (int i = 0; i < count; i += samplesAtOnce) {
        const int part = std::min(samplesAtOnce, count - i);
        const T* first = samples + i - border;
        if (!IsFlat(first + channels, channels, part + 2 * border - channels))
            gaussian.Blur(AsFloats(first, part + 2 * border, room.Floats) + border, channels, part, row + i);
    }
}

// The number of samples side by side that are blurred downwards at once.
constexpr int StripWidth = 64;

template <typename T>
void BlurStrip(const TGaussian& gaussian, TPXBaseBitmap& bitmap, const TRect& area, int first, int count,
               TBlurRoom<T>& room) {
    constexpr int rowsAtOnce = 128;
    const int radius = gaussian.Radius();
    std::vector<T>& window = room.Samples;
    window.resize(size_t(rowsAtOnce + 2 * radius) * StripWidth);
    int loaded = area.Top - radius;
    for (int top = area.Top; top < area.Bottom; top += rowsAtOnce) {
        // The window begins `radius` rows above `top`. It keeps the old samples of rows that are blurred
        // already.
        if (top > area.Top)
            std::memmove(window.data(), &window[size_t(rowsAtOnce) * StripWidth],
                         size_t(2 * radius) * StripWidth * sizeof(T));
        const int end = std::min(top + rowsAtOnce, area.Bottom);
        for (; loaded < end + radius; ++loaded) {
            const int row = std::clamp(loaded, area.Top, area.Bottom - 1);
            std::copy_n(ReadRow<T>(bitmap, row) + first, count,
                        &window[size_t(loaded - top + radius) * StripWidth]);
        }
        const int samples = (end - top + 2 * radius) * StripWidth;
        if (IsFlat(&window[StripWidth], StripWidth, samples - StripWidth))
            continue;
        const float* rows = AsFloats(window.data(), samples, room.Floats);
        for (int y = top; y < end; ++y)
            gaussian.Blur(rows + int64_t(y - top + radius) * StripWidth, StripWidth, count,
                          WriteRow<T>(bitmap, y) + first);
    }
}

template <typename T>
void BlurRegion(TPXBaseBitmap& bitmap, const TRect& area, double sigma, const TPercentEvent& onPercent) {
    const TGaussian gaussian(sigma);
    if (area.IsEmpty() || gaussian.ChangesNothing())
        return;
    const int channels = bitmap.GetPixelFormat() == px24RGB ? 3 : 1;
    const int first = area.Left * channels, count = area.Width() * channels;
    constexpr int smallRadius = 8; // takes a few nanoseconds a pixel, and most of a mask is flat
    const int bands = GetImageProcThreadCount(area.Width(), area.Height(), gaussian.Radius() <= smallRadius);
    TPercentReporter report(onPercent);
    const double lines = double(area.Width()) + area.Height();

    RunRowsInBands(area.Top, area.Bottom, bands, [&](int band, int top, int end) {
        TBlurRoom<T> room;
        for (int y = top; y < end; ++y) {
            BlurRow(gaussian, WriteRow<T>(bitmap, y) + first, count, channels, room);
            if (band == 0)
                report(double(y - top) / (end - top) * area.Height() * 100 / lines);
        }
    });
    const int strips = (count + StripWidth - 1) / StripWidth;
    RunInBandCount(bands, strips, [&](int band, int begin, int end) {
        TBlurRoom<T> room;
        for (int strip = begin; strip < end; ++strip) {
            const int left = strip * StripWidth;
            BlurStrip<T>(gaussian, bitmap, area, first + left, std::min(StripWidth, count - left), room);
            if (band == 0)
                report((double(strip - begin) / (end - begin) * area.Width() + area.Height()) * 100 / lines);
        }
    });
}

}

void GaussianBlurBitmap(TPXBitmap& bitmap, double radius, const TPercentEvent& onPercent) {
    if (!(radius > 0) || (bitmap.PixelFormat() != px8g && bitmap.PixelFormat() != px24RGB))
        return;
    if (!IsTranslucent(bitmap))
        return BlurRegion<uint8_t>(bitmap, WholeBitmap(bitmap), radius, onPercent);
    auto blur = [radius](const TMixedChannel& channel) {
        BlurRegion<float>(channel.Samples, WholeBitmap(channel.Samples), radius, channel.OnPercent);
    };
    MixPixels(bitmap, blur, {}, onPercent);
}

void GaussianBlurGray8Rect(TPXBaseBitmap& bitmap, const TRect& region, double radius) {
    if (radius >= 1 && bitmap.GetPixelFormat() == px8g)
        BlurRegion<uint8_t>(bitmap, ClipToBitmap(region, bitmap), radius, {});
}

}
