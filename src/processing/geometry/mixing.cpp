/*
 * Runs linear work on a picture one channel at a time. MixPixels makes a px32f plane of samples
 * times weights, hands it to the caller's work, divides the outcome by the weights that went
 * through the same work, and writes rounded samples into a new bitmap that the target takes over
 * at the end. The weights are mixed first, because PutChannel needs them for each channel, and
 * PutAlpha turns them back into alpha last. BlendOver lays a background under a picture without
 * that path, but reaches the samples through the same VisitChannel.
 */
#include "processing/geometry/mixing.h"

#include <algorithm>
#include <cmath>
#include <type_traits>
#include <vector>

#include "bitmap/pixels/color_mixing.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "processing/convert/color_reduction.h"
#include "processing/convert/nearest_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Calls `visit` with the first sample of a channel in the row, and the number of samples per pixel.
template <typename TByte, typename TVisit>
void VisitChannel(TPXPixelFormat format, TByte* row, int channel, TVisit visit) {
    // The first argument only carries the sample type, and TSample repeats the constness of the
    // row, so one switch serves reading and writing. Channel 1 of px48RGB starts at the second
    // uint16_t and goes on in steps of 3.
    auto samples = [&]<typename T>(T, int step) {
        using TSample = std::conditional_t<std::is_const_v<TByte>, const T, T>;
        visit(reinterpret_cast<TSample*>(row) + channel, step);
    };
    switch (format) {
    case px8g:
        return samples(uint8_t(), 1);
    case px24RGB:
        return samples(uint8_t(), 3);
    case pxCMYK:
    case px32RGB:
        return samples(uint8_t(), 4);
    case pxCIELab:
        return channel == 0 ? samples(uint8_t(), 3) : samples(int8_t(), 3);
    case px16g:
        return samples(uint16_t(), 1);
    case px48RGB:
        return samples(uint16_t(), 3);
    case px32f:
        return samples(float(), 1);
    default:
        return;
    }
}

// Clamps before the conversion, because a float outside the range of T has no defined integer
// value, and kernels with negative weights can overshoot: 260.3 becomes 255 for uint8_t, and -4
// becomes 0. Float samples pass unchanged.
template <typename T>
T NearestSample(float value) {
    if constexpr (std::is_floating_point_v<T>)
        return value;
    else
        return T(RoundToEven(
            std::clamp(value, float(std::numeric_limits<T>::min()), float(std::numeric_limits<T>::max()))));
}

using TWeights = std::array<float, 256>; // of pixels, by their alpha

std::unique_ptr<TPXBitmap> TakeWeights(const TPXBitmap& colors, const TPXBitmap* alpha,
                                       const TWeights& weights) {
    auto plane = NewBitmap(colors.Width(), colors.Height(), px32f);
    ForEachRow(WholeBitmap(*plane), {}, [&](int y) {
        const TAlphaRow alphas = AlphaRowOf(colors, alpha, y);
        float* out = plane->Row<float>(y);
        for (int x = 0; x < plane->Width(); ++x)
            out[x] = weights[alphas[x]];
    });
    return plane;
}

// Multiplies in place on the plane of weights, so a sample of 200 under alpha 51 becomes about 40.
std::unique_ptr<TPXBitmap> TakeChannel(const TPXBitmap& colors, const TPXBitmap* alpha,
                                       const TWeights& weights, int channel) {
    auto plane = TakeWeights(colors, alpha, weights);
    ForEachRow(WholeBitmap(*plane), {}, [&](int y) {
        float* out = plane->Row<float>(y);
        VisitChannel(colors.PixelFormat(), colors.Scanline(y), channel, [&](const auto* samples, int step) {
            for (int x = 0; x < plane->Width(); ++x)
                out[x] *= float(samples[int64_t(x) * step]);
        });
    });
    return plane;
}

// Undoes the weighting after the work. The mean of an opaque 200 and a transparent 0 arrives as
// about 100 with a mixed weight of about 0.5, which gives 200 again and no dark edge. Without
// weights the samples are only rounded.
void PutChannel(const TPXBitmap& plane, const TPXBitmap* weights, TPXBitmap& target, int channel) {
    ForEachRow(WholeBitmap(target), {}, [&](int y) {
        const float* in = plane.Row<float>(y);
        const float* weight = weights ? weights->Row<float>(y) : nullptr;
        VisitChannel(target.PixelFormat(), target.Scanline(y), channel, [&]<typename T>(T* out, int step) {
            for (int x = 0; x < target.Width(); ++x) {
                // The sum of kernels with negative weights may be too small to divide by.
                const bool isEmpty = weight && std::fabs(weight[x]) < HiddenPixelWeight / 16;
                out[int64_t(x) * step] = NearestSample<T>(isEmpty ? 0 : weight ? in[x] / weight[x] : in[x]);
            }
        });
    });
}

void PutAlpha(const TPXBitmap& weights, TPXBitmap& target, bool intoPixels) {
    TPXBitmap* alpha = intoPixels ? nullptr : target.AlphaChannel();
    ForEachRow(WholeBitmap(target), {}, [&](int y) {
        for (int x = 0; x < target.Width(); ++x) {
            // Taking off HiddenPixelWeight reverses WeightsOfAlpha: alpha 51 had the weight 0.2
            // plus that constant and returns as 51.
            const auto value = NearestSample<uint8_t>((weights.Row<float>(y)[x] - HiddenPixelWeight) * 255);
            (alpha ? alpha->Scanline(y)[x] : target.Row<TRGBA>(y)[x].a) = value;
        }
    });
    if (alpha)
        alpha->SyncFull();
}

}

std::array<float, 256> WeightsOfAlpha() {
    std::array<float, 256> weights;
    for (size_t alpha = 0; alpha < weights.size(); ++alpha)
        weights[alpha] = float(alpha) / 255 + HiddenPixelWeight;
    return weights;
}

// Alpha inside the pixels takes precedence over the channel passed in. For an opaque picture the
// step is 0, so each x reads the one static value, which outlives the call.
TAlphaRow AlphaRowOf(const TPXBitmap& colors, const TPXBitmap* alpha, int y) {
    static constexpr uint8_t opaque = 255;
    if (colors.AlphaLocation() == iaRGBA)
        return {&colors.Row<TRGBA>(y)->a, 4};
    return alpha ? TAlphaRow{alpha->Scanline(y), 1} : TAlphaRow{&opaque, 0};
}

double BackgroundSample(TPXBitmap& picture, TColor color, int alpha) {
    const TRGB wanted = ColorToTRGB(color);
    const int gray = PXGlobalSettings().RGBToGray(wanted);
    if (picture.PixelFormat() == px8p) {
        if (alpha == 0) // an invisible colour needs no entry of its own
            return TNearestColors(UsedEntries(picture))(wanted);
        // A picture of one pixel is matched to the palette, so that its only pixel then holds the
        // index of the colour. If the picture has left px8p, the switch below goes by its new
        // format.
        TPXBitmap sample(1, 1, wanted.ToColor());
        MatchPixelFormat(sample, picture, true);
        if (picture.PixelFormat() == px8p)
            return sample.Pixels_px8(0, 0);
    }
    switch (picture.PixelFormat()) {
    case px1g:
        return gray >= 128;
    case px8g:
        return gray;
    case px16g:
        return gray * 257;
    case px32f:
        return gray / 255.0;
    case px32RGB:
        return double(wanted.ToColor() | TColor(alpha) << 24);
    default:
        return wanted.ToColor();
    }
}

bool IsTranslucent(const TPXBitmap& bitmap) {
    if (bitmap.AlphaLocation() == iaRGBA) {
        for (int y = 0; y < bitmap.Height(); ++y)
            if (const TRGBA* row = bitmap.Row<TRGBA>(y);
                std::any_of(row, row + bitmap.Width(), [](TRGBA pixel) { return pixel.a != 255; }))
                return true;
        return false;
    }
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    // A channel marked as full counts as opaque without a look at its values, so code that writes
    // lower alphas must clear the mark.
    if (!alpha || alpha->Full())
        return false;
    for (int y = 0; y < alpha->Height(); ++y)
        if (const uint8_t* row = alpha->Scanline(y);
            std::any_of(row, row + alpha->Width(), [](uint8_t value) { return value != 255; }))
            return true;
    return false;
}

void BlendOver(TPXBitmap& picture, const TPXBitmap& alpha, TColor background) {
    if (picture.PixelFormat() == px8p) { // soft edges need more colours
        // Palette indexes can't be averaged, so the blending happens in 24 bits and the result is
        // matched to the picture's palette afterwards.
        const auto colors = CopyTo24Bit(picture);
        BlendOver(*colors, alpha, background);
        MatchPixelFormat(*colors, picture, true);
        return picture.TakePixels(*colors);
    }
    const double sample = BackgroundSample(picture, background);
    const TPXPixelFormat format = picture.PixelFormat();
    const TPXBitmap ground(picture.Width(), 1, format, sample);
    ForEachRow(WholeBitmap(picture), {}, [&](int y) {
        const uint8_t* weights = alpha.Scanline(y);
        uint8_t* row = picture.Scanline(y);
        if (format == px1g) {
            for (int x = 0; x < picture.Width(); ++x)
                if (weights[x] < 128)
                    SetBufferBit(row, x, ground.Pixels_px1g(0, 0));
            return;
        }
        if (!HasSamplesOfLight(format)) {
            // MixAsLight gets the share of the background in 256ths: weight 0 gives 256, 128 gives
            // 127 and 255 gives 0.
            std::vector<uint16_t> shares(size_t(picture.Width()));
            std::transform(weights, weights + picture.Width(), shares.begin(),
                           [](uint8_t weight) { return uint16_t((255 - weight) * 256 / 255); });
            return MixAsLight(format, ground.Scanline(0), row, shares);
        }
        for (int channel = 0; channel < PixelFormatChannelCount(format); ++channel) {
            float below = 0;
            VisitChannel(format, ground.Scanline(0), channel,
                         [&](const auto* sample, int) { below = float(*sample); });
            VisitChannel(format, row, channel, [&]<typename T>(T* samples, int step) {
                // Weight 51 leaves a fifth of the picture's sample: 200 over 100 becomes 120.
                // Samples with weight 255 are skipped and stay exactly as they are.
                for (int x = 0; x < picture.Width(); ++x)
                    if (T& sample = samples[int64_t(x) * step]; weights[x] < 255)
                        sample = NearestSample<T>(below + (float(sample) - below) * float(weights[x]) / 255);
            });
        }
    });
}

void MixPixels(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, const TChannelWork& work,
               TUncovered uncovered, const TPercentEvent& onPercent) {
    if (source.Width() < 1 || source.Height() < 1)
        return;
    const TPXPixelFormat format = source.PixelFormat();
    if (format == px1g || format == px8p)
        return MixPixels(*CopyTo24Bit(source), alpha, target, work, uncovered, onPercent);

    if (!HasSamplesOfLight(format) && !alpha && uncovered.Alpha == 255) {
        TPXBitmap mixed; // uncovered pixels are transparent until the background is laid under them
        // Alpha 0 makes the inner call weighted, so that edges average covered colours only, and
        // keeps it from entering this branch again.
        MixPixels(source, nullptr, mixed, work, {uncovered.Color, 0}, onPercent);
        mixed.RemoveAlphaChannel(true, uncovered.Color);
        return target.TakePixels(mixed);
    }

    const bool alphaInPixels = source.AlphaLocation() == iaRGBA;
    const bool isWeighed = alphaInPixels || alpha || uncovered.Alpha < 255;
    const int channels = alphaInPixels ? 3 : PixelFormatChannelCount(format);
    TWeights weights = WeightsOfAlpha();
    if (!isWeighed)
        weights.fill(1);
    const float uncoveredWeight = weights[size_t(uncovered.Alpha)];
    TPXBitmap pixel(1, 1, format); // an uncovered pixel
    pixel.SetPixels(0, 0, ColorToTRGB(uncovered.Color));

    int done = 0;
    // The callback handed to the work lives only for this run. Progress is spread over the runs:
    // px24RGB with alpha has four, so 50 percent of the second reports (100 + 50) / 4 = 37.
    auto mix = [&](std::unique_ptr<TPXBitmap> plane, float uncoveredSample) {
        TPercentEvent ofThisOne;
        if (onPercent)
            ofThisOne = [&](int percent) { onPercent((done * 100 + percent) / (channels + isWeighed)); };
        work({*plane, uncoveredSample, ofThisOne});
        ++done;
        return plane;
    };
    const auto mixedWeights = isWeighed ? mix(TakeWeights(source, alpha, weights), uncoveredWeight) : nullptr;
    TPXBitmap result;
    for (int channel = 0; channel < channels; ++channel) {
        float sample = 0;
        VisitChannel(format, pixel.Scanline(0), channel,
                     [&](const auto* first, int) { sample = float(*first); });
        // The uncovered sample is weighted like the others, so that the division in PutChannel
        // returns the plain colour.
        const auto plane = mix(TakeChannel(source, alpha, weights, channel), sample * uncoveredWeight);
        // The work may change the size of its plane, so the result can't be allocated before the
        // first channel is through. Later channels must come out at the same size.
        if (channel == 0)
            AllocateBitmap(result, plane->Width(), plane->Height(), format);
        PutChannel(*plane, mixedWeights.get(), result, channel);
    }
    if (isWeighed)
        PutAlpha(*mixedWeights, result, alphaInPixels);

    // The target may be the source itself, as in the overload below, so it is replaced only after
    // the last channel has been read. That is also why alphaInPixels was noted at the start.
    std::unique_ptr<TPXBitmap> resultAlpha = result.DetachAlphaChannel();
    target.TakePixels(result);
    if (resultAlpha)
        target.ReplaceAlphaChannel(std::move(resultAlpha));
    if (alphaInPixels)
        target.SetAlphaLocation(iaRGBA);
}

void MixPixels(TPXBitmap& bitmap, const TChannelWork& work, TUncovered uncovered,
               const TPercentEvent& onPercent) {
    const auto alpha = bitmap.FittedAlphaChannel();
    MixPixels(bitmap, alpha.get(), bitmap, work, uncovered, onPercent);
}

}
