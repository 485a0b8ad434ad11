// Adapts each pixel to the light around it, twice, as a retina does.
//
// The blurs are narrow, so the image is processed in tiles. Each tile has a margin, and what lies beyond has
// less effect than a float can show. This takes one byte per pixel instead of twelve.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/color_passes.h"
#include "processing/rows/row_passes.h"
#include "processing/tone/enhancement.h"
#include "processing/tone/hue_saturation.h"

namespace pixolan {

namespace {

constexpr int TileSide = 384;
constexpr double FirstSigma = 3, SecondSigma = 1.5;
constexpr int FirstReach = 40, SecondReach = 20; // pixels

// A recursive Gaussian of the third order (van Vliet, Young and Verbeek), for lines that continue with their
// end values (Triggs and Sdika).
class TEdgeRepeatingGauss {
public:
    explicit TEdgeRepeatingGauss(double sigma) {
        const double q = sigma < 3.556 ? 0.0561 * sigma * sigma + 0.5784 * sigma - 0.2568
                                       : 0.9804 * (sigma - 3.556) + 2.5091;
        const double c = (q * q + 2.21566 * q + 3.2037296485) * (q + 1.1668);
        const double a1 = q * (3 * q * q + 6.76492 * q + 5.7889617365) / c;
        const double a2 = -q * q * (3 * q + 3.38246) / c;
        const double a3 = q * q * q / c;
        fFeedback = {a1, a2, a3};
        fGain = 3.7381117538698 / c;
        const double e = 1 / ((1 + a1 - a2 + a3) * (1 - a1 - a2 - a3) * (1 + a2 + (a1 - a3) * a3));
        fTurn[0] = {e * (1 - a1 * a3 - a2 - a3 * a3), e * (a1 + a3) * (a2 + a1 * a3),
                    e * a3 * (a1 + a2 * a3)};
        fTurn[1] = {e * (a1 + a2 * a3), -e * (a2 - 1) * (a2 + a1 * a3),
                    -e * a3 * (a1 * a3 + a3 * a3 + a2 - 1)};
        fTurn[2] = {e * (a1 * a3 + a2 + a1 * a1 - a2 * a2),
                    e * (a1 * a2 + a3 * a2 * a2 - a1 * a3 * a3 - a3 * a3 * a3 - a3 * a2 + a3),
                    e * a3 * (a1 + a2 * a3)};
    }

    // Works in place on `length` values that lie `step` apart.
    void Blur(float* line, ptrdiff_t length, ptrdiff_t step) const {
        const auto [a1, a2, a3] = fFeedback;
        const double forwardLimit = line[(length - 1) * step] / (1 - a1 - a2 - a3);
        const double backwardLimit = forwardLimit / (1 - a1 - a2 - a3), gain = fGain * fGain;
        double last = line[0] / fGain, second = last, third = last;
        auto next = [&](double input) {
            const double result = input + fFeedback[2] * third + fFeedback[1] * second + fFeedback[0] * last;
            third = second;
            second = last;
            return float(last = result);
        };
        for (ptrdiff_t i = 0; i < length; ++i)
            line[i * step] = next(line[i * step]);

        const std::array rest{last - forwardLimit, second - forwardLimit, third - forwardLimit};
        auto turn = [&](size_t row) {
            return gain * std::inner_product(rest.begin(), rest.end(), fTurn[row].begin(), backwardLimit);
        };
        last = turn(0);
        second = turn(1);
        third = turn(2);
        line[(length - 1) * step] = float(last);
        for (ptrdiff_t i = length - 2; i >= 0; --i)
            line[i * step] = next(gain * line[i * step]);
    }

private:
    std::array<double, 3> fFeedback;
    double fGain;
    // Converts the last results of the forward pass to the first ones of the backward pass.
    std::array<std::array<double, 3>, 3> fTurn;
};

// The luminances, from 0 to 1, of a tile and of `margin` pixels around it.
class TTile {
public:
    TTile(const TPXBitmap& lumas, const TRect& tile, int margin)
        : fArea(ClipToBitmap(Inflated(tile, margin), lumas)),
          fValues(size_t(fArea.Width()) * size_t(fArea.Height())) {
        auto value = fValues.begin();
        for (int y = fArea.Top; y < fArea.Bottom; ++y)
            value = std::transform(lumas.Scanline(y) + fArea.Left, lumas.Scanline(y) + fArea.Right, value,
                                   [](uint8_t luma) { return float(luma) / 255; });
    }

    // Takes coordinates of the whole image.
    float At(int x, int y) const { return fValues[size_t((y - fArea.Top) * fArea.Width() + x - fArea.Left)]; }

    // `ambient` is the light that every pixel has besides that of its neighbours.
    void Adapt(double sigma, double ambient) {
        const TEdgeRepeatingGauss gauss(sigma);
        const int width = fArea.Width(), height = fArea.Height();
        std::vector<float> blurred = fValues;
        for (int y = 0; y < height; ++y)
            gauss.Blur(blurred.data() + y * width, width, 1);
        for (int x = 0; x < width; ++x)
            gauss.Blur(blurred.data() + x, height, width);
        for (size_t i = 0; i < fValues.size(); ++i) {
            const double own = fValues[i], around = blurred[i] + ambient;
            fValues[i] = own + around > 0 ? float(own * (around + 1) / (own + around)) : 0;
        }
    }

private:
    TRect fArea;
    std::vector<float> fValues;
};

// Calls `work(tile)` on several threads, and adds up what it returns.
template <typename Work>
double SumOverTiles(const TPXBitmap& lumas, const TPercentEvent& onPercent, Work work) {
    const int columns = (lumas.Width() - 1) / TileSide + 1, rows = (lumas.Height() - 1) / TileSide + 1;
    std::vector<double> results(size_t(columns) * size_t(rows));
    RunInBandCount(
        GetImageProcThreadCount(lumas.Width(), lumas.Height()), int(results.size()),
        [&](int band, int first, int end) {
            TPercentReporter report(onPercent);
            for (int i = first; i < end; ++i) {
                results[size_t(i)] = work(ClipToBitmap(
                    Bounds(i % columns * TileSide, i / columns * TileSide, TileSide, TileSide), lumas));
                if (band == 0)
                    report.BitmapRow(i + 1, end);
            }
        });
    return std::accumulate(results.begin(), results.end(), 0.0);
}

template <typename Value>
double SumOver(const TRect& area, Value value) {
    double sum = 0;
    for (int y = area.Top; y < area.Bottom; ++y)
        for (int x = area.Left; x < area.Right; ++x)
            sum += value(x, y);
    return sum;
}

TByteTable GammaTable(double gamma) {
    return MakeByteTable(
        [=](int level) { return ClampByte(RoundCoordinate(std::pow(level / 255.0, 1 / gamma) * 255)); });
}

}

void TAdaptiveLuminance::Check() const {
    if (!(Gamma > 0))
        throw EPXException("Invalid Gamma value");
}

void AdaptLuminanceBitmap(TPXBitmap& bitmap, const TAdaptiveLuminance& options,
                          const TPercentEvent& onPercent) {
    options.Check();
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return;
    SpreadVisibleColors(bitmap);
    const auto lumas = NewBitmap(bitmap.Width(), bitmap.Height(), px8g);
    ForEachRow(WholeBitmap(bitmap), PercentRange(onPercent, 0, 9), [&](int y) {
        const auto colors = PixelsOf<TRGB>(bitmap, y);
        std::transform(colors.begin(), colors.end(), lumas->Scanline(y),
                       [](TRGB color) { return uint8_t(TRGBToYCbCr(color).Y); });
    });

    // The ambient light of each step is half the mean of its input.
    const double ambientShare = 0.5 / lumas->Width() / lumas->Height();
    const double firstAmbient = ambientShare / 255 * SumOverTiles(*lumas, {}, [&](const TRect& tile) {
                                    return SumOver(tile, [&](int x, int y) { return lumas->Scanline(y)[x]; });
                                });
    const double secondAmbient =
        ambientShare * SumOverTiles(*lumas, PercentRange(onPercent, 9, 36), [&](const TRect& tile) {
            TTile adapted(*lumas, tile, FirstReach);
            adapted.Adapt(FirstSigma, firstAmbient);
            return SumOver(tile, [&](int x, int y) { return adapted.At(x, y); });
        });

    TByteTable encode = GammaTable(2.2);
    encode[0] = 1; // used as a divisor
    const TByteTable decode = GammaTable(options.Gamma);
    SumOverTiles(*lumas, PercentRange(onPercent, 36, 90), [&](const TRect& tile) {
        TTile adapted(*lumas, tile, FirstReach + SecondReach);
        adapted.Adapt(FirstSigma, firstAmbient);
        adapted.Adapt(SecondSigma, secondAmbient);
        for (int y = tile.Top; y < tile.Bottom; ++y)
            for (int x = tile.Left; x < tile.Right; ++x) {
                const double ratio = adapted.At(x, y) * 255.0 / encode[lumas->Scanline(y)[x]];
                auto light = [&](uint8_t level) {
                    return decode[ClampByte(int(encode[level] * ratio + 1e-9))];
                };
                TRGB& color = bitmap.Row<TRGB>(y)[x];
                color = {light(color.b), light(color.g), light(color.r)};
            }
        return 0.0;
    });
    if (options.Saturation != 100)
        AdjustSaturationBitmap(bitmap, options.Saturation, PercentRange(onPercent, 90, 100));
}

}
