// TPixolanProc: brightness, contrast, gamma and negatives.

#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/analysis/statistics.h"
#include "processing/component/operation_codes.h"
#include "processing/pixolanproc.h"
#include "processing/tone/channel_tables.h"
#include "processing/tone/tone.h"

namespace pixolan {

namespace {

void MapChannels(TPXBitmap& bitmap, const TByteTable& table, TPXChannels channels,
                 const TPercentEvent& onPercent) {
    const TByteTable same = MakeByteTable([](int i) { return uint8_t(i); });
    auto tableOf = [&](TPXChannel channel) { return channels.Has(channel) ? table : same; };
    ApplyChannelTables(bitmap, WholeBitmap(bitmap), {tableOf(pxcBlue), tableOf(pxcGreen), tableOf(pxcRed)},
                       onPercent);
}

void GammaCorrect48(TPXBitmap& bitmap, double exponent, TPXChannels channels,
                    const TPercentEvent& onPercent) {
    std::vector<uint16_t> table(65536);
    for (int i = 0; i < 65536; ++i)
        table[i] = ClampWord(RoundCoordinate(std::pow(i / 65535.0, exponent) * 65535));
    TPercentReporter report(onPercent);
    for (int y = 0; y < bitmap.Height(); ++y) {
        for (TRGB48& pixel : std::span(bitmap.Row<TRGB48>(y), size_t(bitmap.Width()))) {
            if (channels.Has(pxcRed))
                pixel.r = table[pixel.r];
            if (channels.Has(pxcGreen))
                pixel.g = table[pixel.g];
            if (channels.Has(pxcBlue))
                pixel.b = table[pixel.b];
        }
        report.BitmapRow(y, bitmap.Height());
    }
}

// Returns what is added to each level: nothing outside the limits, and the whole change in their middle.
std::array<int, 256> TriangleOffsets(int lowLimit, int highLimit, int change, std::array<int, 256>& levels) {
    std::array<int, 256> offsets{};
    const int middle = (highLimit - lowLimit) / 2 + lowLimit;
    const double step = double(change) / (middle - lowLimit);
    double sum = 0;
    for (int i = lowLimit; i <= highLimit; ++i) {
        sum += i <= middle ? step : -step;
        levels[i] = TruncCoordinate(i + sum);
        offsets[i] = TruncCoordinate(sum);
    }
    return offsets;
}

}

void TPixolanProc::Contrast(double change, bool keepsGrays) {
    ProcessLevels({px24RGB, px32RGB}, PXMsg_Contrast, pxopContrast,
                  [&](TPXBitmap& bitmap, const TRect& region) {
                      // Use the means of the whole image, so that a selection fits its surroundings.
                      const auto [red, green, blue] = CalcAverageRGBAll(*fPXBitmap);
                      const int mean = (red + green + blue) / 3;
                      const TChannelValues middles =
                          keepsGrays ? TChannelValues{mean, mean, mean} : TChannelValues{red, green, blue};
                      AdjustContrastBitmap(bitmap, region, middles, change, OnPercent());
                  });
}

void TPixolanProc::Contrast3(int change, int midpoint, bool doRed, bool doGreen, bool doBlue) {
    if (change == 0)
        return;
    change = ClampInt(change, -255, 255);
    const int pivot = ClampInt(midpoint, -100, 100) + 100;
    const double factor = change > 0 ? 1 + change / 50.0 : 1 / (5 - (change + 100) / 25.0);
    const TByteTable levels =
        MakeByteTable([=](int i) { return ClampByte(TruncCoordinate((i - pivot) * factor + pivot)); });
    Process({px24RGB}, PXMsg_Contrast, pxopContrast3, [&](TPXBitmap& bitmap, const TRect&) {
        MapChannels(bitmap, levels, ChannelSet(doRed, doGreen, doBlue), OnPercent());
    });
}

void TPixolanProc::AdjustBrightnessContrastSaturation(int brightness, int contrast, int saturation) {
    auto factor256 = [](int percent) {
        return TruncCoordinate((ClampInt(percent, -1000, 1000) / 100.0 + 1) * 256);
    };
    const int brightnessFactor = factor256(brightness), saturationFactor = factor256(saturation);
    contrast = ClampInt(contrast, -100, 99);
    const double contrastFactor =
        contrast > 0 ? 1 / std::cos(contrast * M_PI / 200) : std::cos(contrast * 0.015708);
    constexpr int pivot = 170;
    const TByteTable contrasts = MakeByteTable(
        [=](int i) { return ClampByte(RoundCoordinate((i - pivot) * contrastFactor + pivot)); });
    const TByteTable levels =
        MakeByteTable([&](int i) { return contrasts[ClampByte(((i - 1) * brightnessFactor + 256) / 256)]; });
    std::array<int, 256> saturated;
    for (int i = 0; i < 256; ++i)
        saturated[i] = (saturationFactor * (i + 1)) >> 8;
    Process({px24RGB}, PXMsg_AdjustBrightnessContrastSaturation, pxopAdjustBrightnessContrastSaturation,
            [&](TPXBitmap& bitmap, const TRect&) {
                ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) {
                    const int mean = (c.r + c.g + c.b) / 3, gray = mean - saturated[mean];
                    auto channel = [&](uint8_t value) { return levels[ClampByte(gray + saturated[value])]; };
                    c = {channel(c.b), channel(c.g), channel(c.r)};
                });
            });
}

void TPixolanProc::IntensityRGBAll(int red, int green, int blue) {
    ProcessLevels({px24RGB, px32RGB}, PXMsg_AdjustRgb, pxopIntensityRGBAll,
                  [&](TPXBitmap& bitmap, const TRect& region) {
                      AdjustIntensityRGB(bitmap, region, {red, green, blue}, OnPercent());
                  });
}

void TPixolanProc::Intensity(int lowLimit, int highLimit, int change, bool useAverageRGB, bool doRed,
                             bool doGreen, bool doBlue) {
    lowLimit = ClampInt(lowLimit, 0, 255);
    highLimit = ClampInt(highLimit, 0, 255);
    if (change == 0 || highLimit - lowLimit < 2)
        return;
    std::array<int, 256> levels;
    for (int i = 0; i < 256; ++i)
        levels[i] = i;
    const auto offsets = TriangleOffsets(lowLimit, highLimit, ClampInt(change, -65536, 65536), levels);
    const TPXChannels channels = ChannelSet(doRed, doGreen, doBlue);
    Process({px24RGB}, PXMsg_Intensity, pxopIntensity, [&](TPXBitmap& bitmap, const TRect&) {
        if (useAverageRGB) {
            ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) {
                const int offset = offsets[(c.r + c.g + c.b) / 3];
                if (doRed)
                    c.r = ClampByte(c.r + offset);
                if (doGreen)
                    c.g = ClampByte(c.g + offset);
                if (doBlue)
                    c.b = ClampByte(c.b + offset);
            });
        } else {
            MapChannels(bitmap, MakeByteTable([&](int i) { return ClampByte(levels[i]); }), channels,
                        OnPercent());
        }
    });
}

void TPixolanProc::GammaCorrect(double gamma, TPXChannels channels) {
    if (!(gamma > 0))
        return;
    if (channels.IsEmpty())
        channels = {pxcRed, pxcGreen, pxcBlue};
    Process({px24RGB, px48RGB, px32RGB}, PXMsg_GammaCorrection, pxopGammaCorrect,
            [&](TPXBitmap& bitmap, const TRect&) {
                if (bitmap.PixelFormat() == px48RGB)
                    GammaCorrect48(bitmap, 1 / gamma, channels, OnPercent());
                else
                    MapChannels(bitmap, MakeByteTable([=](int i) {
                                    return ClampByte(RoundCoordinate(std::pow(i / 255.0, 1 / gamma) * 255));
                                }),
                                channels, OnPercent());
            });
}

void TPixolanProc::Negative() {
    Negative({pxcRed, pxcGreen, pxcBlue});
}

void TPixolanProc::Negative(TPXChannels channels) {
    Process({}, PXMsg_Negative, pxopNegative, [&](TPXBitmap& bitmap, const TRect& region) {
        InvertBitmapColors(bitmap, region, channels, OnPercent());
    });
}

}
