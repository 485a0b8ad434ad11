// How the pixels that a turn blends are read and written, for every format and with transparency.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

// The opaque pictures of 24 bits.
class TOpaquePixels {
public:
    // Keeps pointers to the rows of the source and a reference to the target. Both bitmaps must
    // outlive this object, and the source must keep its pixels where they are.
    TOpaquePixels(const TPXBitmap& source, TRGB background, TPXBitmap& target)
        : fBackground(background), fTarget(target), fWidth(source.Width()), fHeight(source.Height()) {
        for (int y = 0; y < fHeight; ++y)
            fRows.push_back(source.Row<TRGB>(y));
    }

    // Outside the picture there is background.
    TLanes At(int x, int y) const {
        const bool isInside = x >= 0 && y >= 0 && x < fWidth && y < fHeight;
        const TRGB color = isInside ? fRows[size_t(y)][x] : fBackground;
        return TLanes{float(color.b), float(color.g), float(color.r), 0};
    }
    // Of a pixel that has another one behind it.
    TLanes Inside(int x, int y) const { return FourBytes(&fRows[size_t(y)][x].b); }

    void PutBackground(int y, int first, int end) const {
        std::fill(fTarget.Row<TRGB>(y) + first, fTarget.Row<TRGB>(y) + end, fBackground);
    }
    // For the pixels of a row.
    auto Writer(int y, TPXAntialiasMode mode) const {
        // Bicubic weights can be negative, so a blend may leave the range 0 to 255 and has to be
        // clamped. Other blends lie between their neighbours and need only the small push upwards:
        // 99.9998 becomes 100.0003 and is cut to 100, not to 99.
        return [row = fTarget.Row<TRGB>(y), isRounded = mode == pxrBicubic](int x, TLanes color) {
            if (isRounded)
                for (int c = 0; c < 3; ++c)
                    color[c] = float(std::clamp(RoundToEven(color[c]), 0, 255));
            else
                color += 5e-4f; // blended bytes lie a little below whole numbers at times, and are cut
            const uint32_t bytes = CutToBytes(color);
            // Three bytes of the four are written, so the next pixel stays as it is.
            std::memcpy(static_cast<void*>(row + x), &bytes, 3);
        };
    }

private:
    std::vector<const TRGB*> fRows;
    TRGB fBackground;
    TPXBitmap& fTarget;
    int fWidth, fHeight;
};

// The colours of a pixel as far as it can be seen, and how far that is.
struct TWeighedPixel {
    // Colors are already multiplied by Weight. So blends can be added up, and a division at the
    // end gives the colour. Half of a visible pixel of 200 with weight 1 and half of one with a
    // weight near 0 give about 100 / 0.5 = 200, so a hidden colour hardly shows.
    TLanes Colors;
    float Weight;

    // The operators treat colours and weight alike. If one of them left out the weight, the
    // division in Writer would give wrong colours.
    TWeighedPixel operator+(TWeighedPixel other) const {
        return {Colors + other.Colors, Weight + other.Weight};
    }
    TWeighedPixel operator-(TWeighedPixel other) const {
        return {Colors - other.Colors, Weight - other.Weight};
    }
    TWeighedPixel operator*(float factor) const { return {Colors * factor, Weight * factor}; }
};

// All others. The first sample of a pixel may be of another type than the rest.
template <typename TFirst, int Channels, int Samples = Channels, typename TOther = TFirst>
class TWeighedPixels {
public:
    // Where the target has no alpha every pixel weighs the same.
    TWeighedPixels(const TPXBitmap& source, const TPXBitmap* alpha, const TPXBitmap& background,
                   int backgroundAlpha, TPXBitmap& target)
        : fWeights(WeightsOfAlpha()), fTarget(target), fTargetAlpha(target.AlphaChannelOpt()),
          fWidth(source.Width()), fHeight(source.Height()) {
        // With all weights at 1 the colours stay as they are, and Writer can skip the division.
        // This has to happen before the background below takes its weight from the table.
        if (!IsWeighed())
            fWeights.fill(1);
        for (int y = 0; y < fHeight; ++y) {
            fRows.push_back(source.Scanline(y));
            fAlphas.push_back(AlphaRowOf(source, alpha, y));
        }
        // The background passes through the same weighing as any pixel. Its alpha is an index into
        // the table and must lie between 0 and 255.
        fBackground = Weighed(background.Scanline(0), fWeights[size_t(backgroundAlpha)]);
    }

    TWeighedPixel At(int x, int y) const {
        return x >= 0 && y >= 0 && x < fWidth && y < fHeight ? Inside(x, y) : fBackground;
    }
    // Doesn't check the place, so x and y must lie inside the source. The alpha byte of the pixel
    // picks its weight from the table.
    TWeighedPixel Inside(int x, int y) const {
        return Weighed(fRows[size_t(y)] + int64_t(x) * PixelSize, fWeights[fAlphas[size_t(y)][x]]);
    }

    void PutBackground(int y, int first, int end) const {
        // The mode makes no difference, since this Writer ignores it. Going through it writes the
        // alpha of the background along with its colours.
        const auto put = Writer(y, pxrBilinear);
        for (int x = first; x < end; ++x)
            put(x, fBackground);
    }
    auto Writer(int y, TPXAntialiasMode) const {
        // The returned function keeps `this`, so it must not be used after the object is gone.
        return [this, row = fTarget.Scanline(y),
                alphas = fTargetAlpha ? fTargetAlpha->Scanline(y) : nullptr](int x, TWeighedPixel pixel) {
            uint8_t* out = row + int64_t(x) * PixelSize;
            TLanes colors = pixel.Colors;
            if (IsWeighed()) {
                // Kernels with negative parts may leave nothing to divide by.
                const bool isEmpty = std::fabs(pixel.Weight) < HiddenPixelWeight / 16;
                colors = isEmpty ? TLanes{} : colors / pixel.Weight;
                // The weight of a hidden pixel is taken off again: HiddenPixelWeight + 0.2 gives
                // an alpha of 51. Nearest clamps what lies below 0 or above 255.
                const auto alpha = Nearest<uint8_t>((pixel.Weight - HiddenPixelWeight) * 255);
                (AlphaIsInPixels ? out[Channels] : alphas[x]) = alpha;
            }
            *reinterpret_cast<TFirst*>(out) = Nearest<TFirst>(colors[0]);
            for (int c = 1; c < Channels; ++c)
                reinterpret_cast<TOther*>(out)[c] = Nearest<TOther>(colors[c]);
        };
    }

private:
    static constexpr bool AlphaIsInPixels = Samples > Channels;
    // Counts all samples in the size of the first one, so TOther must be as large as TFirst.
    static constexpr int PixelSize = Samples * int(sizeof(TFirst));

    bool IsWeighed() const { return AlphaIsInPixels || fTargetAlpha; }

    static TWeighedPixel Weighed(const uint8_t* pixel, float weight) {
        TLanes colors{float(*reinterpret_cast<const TFirst*>(pixel))};
        for (int c = 1; c < Channels; ++c)
            colors[c] = float(reinterpret_cast<const TOther*>(pixel)[c]);
        return {colors * weight, weight};
    }

    template <typename T>
    static T Nearest(float value) {
        // Floats pass unchanged. Integers are clamped before the conversion, because a value
        // outside the range of T can't be converted: 260 becomes 255 for a byte, and -3 becomes 0.
        if constexpr (std::is_floating_point_v<T>)
            return value;
        else
            return T(RoundToEven(std::clamp(value, float(std::numeric_limits<T>::min()),
                                            float(std::numeric_limits<T>::max()))));
    }

    std::vector<const uint8_t*> fRows;
    std::vector<TAlphaRow> fAlphas;
    std::array<float, 256> fWeights;
    TWeighedPixel fBackground;
    TPXBitmap& fTarget;
    TPXBitmap* fTargetAlpha;
    int fWidth, fHeight;
};

// Calls `draw` with the pixels of the source, which go to the target. Without an alpha there the source has
// none that counts.
template <typename TDraw>
void WithPixels(const TPXBitmap& source, const TPXBitmap* alpha, TUncovered uncovered, TPXBitmap& target,
                TDraw draw) {
    // A bitmap of a single pixel in the format of the source turns the colour into that format's
    // samples, so the classes above can read it like any other pixel.
    TPXBitmap background(1, 1, source.PixelFormat());
    background.SetPixels(0, 0, ColorToTRGB(uncovered.Color));
    // The type comes in through an empty type_identity object, as a lambda's template argument
    // can't be named easily in a call.
    const auto drawWeighed = [&]<typename TPixels>(std::type_identity<TPixels>) {
        draw(TPixels(source, alpha, background, uncovered.Alpha, target));
    };
    switch (source.PixelFormat()) {
    case px24RGB:
        if (target.HasAlphaChannel())
            drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 3>>());
        else
            draw(TOpaquePixels(source, background.Pixels(0, 0), target));
        break;
    case px32RGB:
        // Only with iaRGBA is the fourth byte an alpha. Otherwise it is blended like a colour, so
        // that it isn't lost.
        if (target.AlphaLocation() == iaRGBA)
            drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 3, 4>>());
        else
            drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 4>>());
        break;
    case pxCMYK:
        drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 4>>());
        break;
    case pxCIELab:
        // The first sample is unsigned and the other two are signed, which is why the class takes
        // two types.
        drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 3, 3, int8_t>>());
        break;
    case px8g:
        drawWeighed(std::type_identity<TWeighedPixels<uint8_t, 1>>());
        break;
    case px16g:
        drawWeighed(std::type_identity<TWeighedPixels<uint16_t, 1>>());
        break;
    case px48RGB:
        drawWeighed(std::type_identity<TWeighedPixels<uint16_t, 3>>());
        break;
    case px32f:
        drawWeighed(std::type_identity<TWeighedPixels<float, 1>>());
        break;
    // For the remaining formats `draw` isn't called, and the target stays as it was.
    default:
        break;
    }
}

}
