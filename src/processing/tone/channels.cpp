/*
 * Splits an image into grey images of its channels, joins three such images again, and reorders or
 * moves channels in place. Splitting turns a row of colours into four bytes per pixel first, and
 * the place of a target in the list selects the byte that it shows. Joining checks the three
 * images before it touches the target. Reordering and moving share one template each for 8-bit and
 * 16-bit samples, and leave bitmaps of other formats without a change to their channels.
 */
#include "processing/tone/channels.h"

#include <algorithm>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_passes.h"

namespace pixolan {

namespace {

using TChannelBytes = std::array<uint8_t, 4>;

// Returns four bytes per pixel, in the order of the model. BGR and HSV fill only three of them,
// and the fourth stays 0.
std::vector<TChannelBytes> ChannelsOfRow(std::span<const TRGB> colors, TColorModel model) {
    std::vector<TChannelBytes> channels(colors.size());
    if (model == TColorModel::CMYK) {
        // The conversion writes straight into the byte arrays, which works only while both types
        // have the same size.
        static_assert(sizeof(TCMYK) == sizeof(TChannelBytes));
        ConvertRGBRowToCMYK(colors.data(), reinterpret_cast<TCMYK*>(channels.data()), int(colors.size()));
        return channels;
    }
    std::transform(colors.begin(), colors.end(), channels.begin(), [model](TRGB color) -> TChannelBytes {
        if (model == TColorModel::BGR)
            return {color.b, color.g, color.r};
        const THSV hsv = TRGBToHSV(color);
        // Stretches the ranges 0..359 and 0..99, so that a hue of 359 and a saturation or value of
        // 99 become 255.
        return {ClampByte(hsv.H * 255 / 359), ClampByte(hsv.S * 255 / 99), ClampByte(hsv.V * 255 / 99)};
    });
    return channels;
}

template <typename Pixel>
void Arrange(TPXBitmap& bitmap, const QString& pattern, const TPercentEvent& onPercent) {
    auto sourceOf = [letters = pattern.toUpper()](qsizetype channel) {
        // The place of a letter in "BGR0" is also its index in `sources` below. "RGB" gives 2, 1,
        // 0, so blue reads red and red reads blue, while "0" gives 3, the constant zero.
        const qsizetype named =
            channel < letters.size() ? QStringLiteral("BGR0").indexOf(letters[channel]) : -1;
        return named < 0 ? channel : named;
    };
    const qsizetype blue = sourceOf(0), green = sourceOf(1), red = sourceOf(2);
    ForEachRow(WholeBitmap(bitmap), onPercent, [=, &bitmap](int y) {
        for (Pixel& pixel : PixelsOf<Pixel>(bitmap, y)) {
            // All levels are copied before the first one is written. Otherwise an exchange of two
            // channels would read a level that has already been replaced.
            const decltype(pixel.b) sources[] = {pixel.b, pixel.g, pixel.r, 0};
            pixel.b = sources[blue];
            pixel.g = sources[green];
            pixel.r = sources[red];
        }
    });
}

template <typename Pixel>
void Shift(TPXBitmap& bitmap, TPXChannel channel, TPoint offset, int fillValue,
           const TPercentEvent& onPercent) {
    // Any channel other than red and green is taken as blue.
    const auto sample = channel == pxcRed ? &Pixel::r : channel == pxcGreen ? &Pixel::g : &Pixel::b;
    // Samples are read from a copy, because the bitmap's own rows may already hold moved ones.
    const auto source = CopyPixelsOf(bitmap);
    const int64_t lastX = bitmap.Width() - 1, lastY = bitmap.Height() - 1;
    ForEachRow(WholeBitmap(bitmap), onPercent, [&](int y) {
        // The subtraction is done in 64 bits, so a very large offset can't overflow.
        const int64_t fromY = int64_t(y) - offset.Y, nearestY = std::clamp<int64_t>(fromY, 0, lastY);
        const Pixel* from = source->Row<Pixel>(int(nearestY));
        Pixel* to = bitmap.Row<Pixel>(y);
        for (int64_t x = 0; x <= lastX; ++x) {
            const int64_t fromX = x - offset.X, nearestX = std::clamp<int64_t>(fromX, 0, lastX);
            // A clamped place that differs from the wanted one lies outside the image. With an
            // offset of 2, column 1 wants column -1: it gets the fill value, or the sample of
            // column 0 if the fill value is negative.
            const bool isFilled = fillValue >= 0 && (nearestX != fromX || nearestY != fromY);
            // The fill value is used unscaled, in the units of the samples: up to 255 for px24RGB
            // and 65535 for px48RGB.
            to[x].*sample = isFilled ? decltype(Pixel::r)(fillValue) : from[nearestX].*sample;
        }
    });
}

}

void SplitChannels(const TPXBitmap& source, TColorModel model, std::span<TPXBitmap* const> targets,
                   const TPercentEvent& onPercent) {
    for (TPXBitmap* target : targets)
        if (target && source.IsEmpty())
            target->Clear();
        else if (target) {
            AllocateBitmap(*target, source.Width(), source.Height(), px24RGB);
            target->RemoveAlphaChannel();
        }
    const TOpacities opacities(source);
    ForEachRow(WholeBitmap(source), onPercent, [&](int y) {
        auto channels = ChannelsOfRow(PixelsOf<TRGB>(source, y), model);
        // `MayHide` stands in the loop condition, so that an image without hidden pixels skips the
        // whole loop.
        for (int x = 0; opacities.MayHide() && x < source.Width(); ++x)
            if (opacities.IsHidden(x, y)) // the targets are opaque and would show it
                channels[size_t(x)] = {};
        // The index of the target is the index of the byte, so there may be at most four targets.
        // For BGR and HSV a fourth one becomes black.
        for (size_t i = 0; i < targets.size(); ++i)
            if (targets[i])
                std::transform(channels.begin(), channels.end(), targets[i]->Row<TRGB>(y),
                               [i](const TChannelBytes& pixel) {
                                   return TRGB{pixel[i], pixel[i], pixel[i]};
                               });
    });
}

void CheckChannelImages(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue) {
    if (red.PixelFormat() != px24RGB || green.PixelFormat() != px24RGB || blue.PixelFormat() != px24RGB)
        throw EPXException("Bitmaps are not 24bit");
    if (!green.IsSize(red.Width(), red.Height()) || !blue.IsSize(red.Width(), red.Height()))
        throw EPXException("Bitmaps are not same size");
}

void JoinChannels(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue, TPXBitmap& target,
                  const TPercentEvent& onPercent) {
    CheckChannelImages(red, green, blue);
    // The check has shown that the sizes are equal, so red speaks for all three.
    if (red.IsEmpty())
        return target.Clear();
    AllocateBitmap(target, red.Width(), red.Height(), px24RGB); // keeps the pixels of one of the three
    // The sum is computed as int and can't overflow a byte. A grey pixel gives back its own level.
    auto mean = [](TRGB c) { return uint8_t((c.r + c.g + c.b) / 3); };
    ForEachRow(WholeBitmap(target), onPercent, [&](int y) {
        const TRGB *reds = red.Row<TRGB>(y), *greens = green.Row<TRGB>(y), *blues = blue.Row<TRGB>(y);
        // Blue comes first in the pixel. The three means are computed before the pixel is stored,
        // and each is read at the same place, so the target may share its pixels with an image
        // that is being read.
        for (TRGB& pixel : PixelsOf<TRGB>(target, y))
            pixel = {mean(*blues++), mean(*greens++), mean(*reds++)};
    });
}

void ArrangeChannelsBitmap(TPXBitmap& bitmap, const QString& pattern, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() == px24RGB)
        Arrange<TRGB>(bitmap, pattern, onPercent);
    else if (bitmap.PixelFormat() == px48RGB)
        Arrange<TRGB48>(bitmap, pattern, onPercent);
}

void ShiftChannelBitmap(TPXBitmap& bitmap, TPXChannel channel, TPoint offset, int fillValue,
                        const TPercentEvent& onPercent) {
    SpreadVisibleColors(bitmap); // a moved channel would show its hidden parts
    if (bitmap.PixelFormat() == px24RGB)
        Shift<TRGB>(bitmap, channel, offset, fillValue, onPercent);
    else if (bitmap.PixelFormat() == px48RGB)
        Shift<TRGB48>(bitmap, channel, offset, fillValue, onPercent);
}

}
