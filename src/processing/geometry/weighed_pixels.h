// A variant of MixPixels for work that makes each new pixel from a few old ones: it mixes all channels in one
// pass, without a plane for each.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>
#include <vector>

#include "bitmap/pixels/color_mixing.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// The colours of a pixel, multiplied by its weight, and the weight itself.
struct TWeighedPixel {
    TLanes Colors;
    float Weight;

    TWeighedPixel operator+(TWeighedPixel other) const {
        return {Colors + other.Colors, Weight + other.Weight};
    }
    TWeighedPixel operator-(TWeighedPixel other) const {
        return {Colors - other.Colors, Weight - other.Weight};
    }
    TWeighedPixel operator*(float factor) const { return {Colors * factor, Weight * factor}; }
};

// Reads weighted pixels and writes their means. The first sample may have another type than the others.
template <typename TFirst, int Channels, int Samples = Channels, typename TOther = TFirst>
class TWeighedPixels {
public:
    // If the target has no alpha, every pixel weighs the same.
    TWeighedPixels(const TPXBitmap& source, const TPXBitmap* alpha, const TPXBitmap& background,
                   int backgroundAlpha, TPXBitmap& target)
        : fWeights(WeightsOfAlpha()), fTarget(target), fTargetAlpha(target.AlphaChannelOpt()),
          fWidth(source.Width()), fHeight(source.Height()) {
        if (!IsWeighed())
            fWeights.fill(1);
        for (int y = 0; y < fHeight; ++y) {
            fRows.push_back(source.Scanline(y));
            fAlphas.push_back(AlphaRowOf(source, alpha, y));
        }
        fBackground = Weighed(background.Scanline(0), fWeights[size_t(backgroundAlpha)]);
    }

    // Returns the background for places outside the picture.
    TWeighedPixel At(int x, int y) const {
        return x >= 0 && y >= 0 && x < fWidth && y < fHeight ? Inside(x, y) : fBackground;
    }
    // Reads a pixel without checking the borders.
    TWeighedPixel Inside(int x, int y) const {
        return Weighed(fRows[size_t(y)] + int64_t(x) * PixelSize, fWeights[fAlphas[size_t(y)][x]]);
    }

    // Opaque pixels of three bytes all weigh the same, so that they can be blended without weights.
    bool HasOpaqueBytes() const { return IsPlainRGB && IsOpaque(fAlphas); }
    const uint8_t* const* Rows() const { return fRows.data(); }
    uint8_t* OpaqueRow(int y, int first, int end) const {
        if (fTargetAlpha)
            std::fill(fTargetAlpha->Scanline(y) + first, fTargetAlpha->Scanline(y) + end, 255);
        return fTarget.Scanline(y);
    }

    void PutBackground(int y, int first, int end) const {
        if (first >= end)
            return;
        Writer(y)(first, fBackground);
        uint8_t* row = fTarget.Scanline(y);
        for (int x = first + 1; x < end; ++x)
            std::memcpy(row + int64_t(x) * PixelSize, row + int64_t(first) * PixelSize, PixelSize);
        if (fTargetAlpha)
            std::fill_n(fTargetAlpha->Scanline(y) + first, end - first, fTargetAlpha->Scanline(y)[first]);
    }
    // Returns a function that writes the pixels of a row.
    auto Writer(int y) const {
        return [this, row = fTarget.Scanline(y),
                alphas = fTargetAlpha ? fTargetAlpha->Scanline(y) : nullptr](int x, TWeighedPixel pixel) {
            uint8_t* out = row + int64_t(x) * PixelSize;
            TLanes colors = pixel.Colors;
            if (IsWeighed()) {
                // The sum of kernels with negative weights may be too small to divide by.
                const bool isEmpty = std::fabs(pixel.Weight) < HiddenPixelWeight / 16;
                colors = isEmpty ? TLanes{} : colors / pixel.Weight;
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
    static constexpr int PixelSize = Samples * int(sizeof(TFirst));
    static constexpr bool IsPlainRGB =
        Samples == 3 && std::is_same_v<TFirst, uint8_t> && std::is_same_v<TOther, uint8_t>;

    static bool IsOpaque(const std::vector<TAlphaRow>& alphas) {
        return alphas.empty() || (alphas[0].Step == 0 && *alphas[0].First == 255);
    }

    bool IsWeighed() const { return AlphaIsInPixels || fTargetAlpha; }

    static TWeighedPixel Weighed(const uint8_t* pixel, float weight) {
        TLanes colors{float(*reinterpret_cast<const TFirst*>(pixel))};
        for (int c = 1; c < Channels; ++c)
            colors[c] = float(reinterpret_cast<const TOther*>(pixel)[c]);
        return {colors * weight, weight};
    }

    template <typename T>
    static T Nearest(float value) {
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

// Calls `draw` with the source's pixels. It must write all pixels of a picture of this size, which becomes
// the target. px1g and px8p pictures become px24RGB.
template <typename TDraw>
void MixInOnePass(const TPXBitmap& source, const TPXBitmap* alpha, TPXBitmap& target, TSize size,
                  TUncovered uncovered, TDraw draw) {
    const TPXPixelFormat format = source.PixelFormat();
    if (format == px1g || format == px8p)
        return MixInOnePass(*CopyTo24Bit(source), alpha, target, size, uncovered, draw);
    const bool alphaInPixels = source.AlphaLocation() == iaRGBA;
    const bool isWeighed = alphaInPixels || alpha || uncovered.Alpha < 255;
    if (!HasSamplesOfLight(format) && !isWeighed) {
        // Uncovered pixels are transparent until the background is laid under them.
        MixInOnePass(source, nullptr, target, size, {uncovered.Color, 0}, draw);
        return target.RemoveAlphaChannel(true, uncovered.Color);
    }

    const int room = uncovered.Room;
    const auto mixed = NewBitmap(size.Width + room, size.Height + room, format);
    if (isWeighed && !alphaInPixels)
        mixed->ReplaceAlphaChannel(NewBitmap(mixed->Width(), mixed->Height(), px8g));
    const int corner = room / 2;
    TPXVirtualClippedBitmap inner(
        *mixed, {corner, corner, corner + size.Width - 1, corner + size.Height - 1}); // included
    TPXBitmap background(1, 1, format);
    background.SetPixels(0, 0, ColorToTRGB(uncovered.Color));
    const auto drawAs = [&]<typename TPixels>(std::type_identity<TPixels>) {
        draw(TPixels(source, alpha, background, uncovered.Alpha, room > 0 ? inner : *mixed));
    };
    switch (format) {
    case px8g:
        drawAs(std::type_identity<TWeighedPixels<uint8_t, 1>>());
        break;
    case px24RGB:
        drawAs(std::type_identity<TWeighedPixels<uint8_t, 3>>());
        break;
    case px32RGB:
        if (alphaInPixels)
            drawAs(std::type_identity<TWeighedPixels<uint8_t, 3, 4>>());
        else
            drawAs(std::type_identity<TWeighedPixels<uint8_t, 4>>());
        break;
    case pxCMYK:
        drawAs(std::type_identity<TWeighedPixels<uint8_t, 4>>());
        break;
    case pxCIELab:
        drawAs(std::type_identity<TWeighedPixels<uint8_t, 3, 3, int8_t>>());
        break;
    case px16g:
        drawAs(std::type_identity<TWeighedPixels<uint16_t, 1>>());
        break;
    case px48RGB:
        drawAs(std::type_identity<TWeighedPixels<uint16_t, 3>>());
        break;
    case px32f:
        drawAs(std::type_identity<TWeighedPixels<float, 1>>());
        break;
    default:
        return;
    }

    std::unique_ptr<TPXBitmap> mixedAlpha = mixed->DetachAlphaChannel();
    target.TakePixels(*mixed);
    if (mixedAlpha) {
        mixedAlpha->SyncFull();
        target.ReplaceAlphaChannel(std::move(mixedAlpha));
    }
    if (alphaInPixels)
        target.SetAlphaLocation(iaRGBA);
}

}
