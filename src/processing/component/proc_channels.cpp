// TPixolanProc: channels, colour ranges and colour cubes.

#include <algorithm>

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "processing/tone/channels.h"
#include "processing/tone/color_cubes.h"
#include "processing/tone/color_ranges.h"
#include "processing/tone/white_balance.h"

namespace pixolan {

namespace {

// Returns false if the pixel format is refused.
bool Split(TPixolanProc& proc, TColorModel model, std::array<TPXBitmap*, 4> targets) {
    auto analysis = proc.BeginWholeImageAnalysis({px24RGB});
    if (!analysis)
        return false;
    SplitChannels(analysis.Bitmap(), model, targets, proc.OnPercent());
    analysis.Commit();
    return true;
}

std::unique_ptr<TPXBitmap> SplitOff(TPixolanProc& proc, TColorModel model, int channel) {
    auto image = std::make_unique<TPXBitmap>();
    std::array<TPXBitmap*, 4> targets{};
    targets[size_t(channel)] = image.get();
    return Split(proc, model, targets) ? std::move(image) : nullptr;
}

}

// ---- Channels as images ----

std::unique_ptr<TPXBitmap> TPixolanProc::GetRGBChannel(TPXChannel channel, double* percentage) {
    auto image = GetRGBChannel(channel == pxcRed ? 2 : channel == pxcGreen ? 1 : 0);
    if (percentage)
        *percentage = image ? CalcChannelMeans(*image).Red * 100 / 255 : 0;
    return image;
}

std::unique_ptr<TPXBitmap> TPixolanProc::GetRGBChannel(int byteIndex) {
    return SplitOff(*this, TColorModel::BGR, std::clamp(byteIndex, 0, 2));
}

void TPixolanProc::GetRGBChannelAll(TPXBitmap& red, TPXBitmap& green, TPXBitmap& blue) {
    Split(*this, TColorModel::BGR, {&blue, &green, &red});
}

std::unique_ptr<TPXBitmap> TPixolanProc::GetHSVChannel(int channel) {
    return SplitOff(*this, TColorModel::HSV, channel == 1 || channel == 2 ? channel : 0);
}

void TPixolanProc::GetHSVChannelAll(TPXBitmap& hue, TPXBitmap& saturation, TPXBitmap& value) {
    Split(*this, TColorModel::HSV, {&hue, &saturation, &value});
}

std::unique_ptr<TPXBitmap> TPixolanProc::GetCMYKChannels(int channel) {
    return SplitOff(*this, TColorModel::CMYK, channel >= 0 && channel <= 2 ? channel : 3);
}

void TPixolanProc::GetCMYKChannels(TPXBitmap& cyan, TPXBitmap& magenta, TPXBitmap& yellow, TPXBitmap& black) {
    Split(*this, TColorModel::CMYK, {&cyan, &magenta, &yellow, &black});
}

void TPixolanProc::SetFromRGBChannels(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue) {
    CheckChannelImages(red, green, blue);
    ProcessWholeImage({}, PXMsg_AdjustRgb, pxopSetFromRGBChannels,
                      [&](TPXBitmap& bitmap) { JoinChannels(red, green, blue, bitmap, OnPercent()); });
}

// ---- Order and place of channels ----

void TPixolanProc::DisposeChannels(const QString& order) {
    Process({px24RGB, px48RGB}, PXMsg_ReorderColorChannels, pxopDisposeChannels,
            [&](TPXBitmap& bitmap, const TRect&) { ArrangeChannelsBitmap(bitmap, order, OnPercent()); });
}

void TPixolanProc::ShiftChannel(int offsetX, int offsetY, TPXChannel channel, int fillValue) {
    if (channel != pxcRed && channel != pxcGreen && channel != pxcBlue)
        return;
    Process({px24RGB, px48RGB}, PXMsg_ShiftChannel, pxopShiftChannel, [&](TPXBitmap& bitmap, const TRect&) {
        ShiftChannelBitmap(bitmap, channel, {offsetX, offsetY}, fillValue, OnPercent());
    });
}

// ---- Replacing colours ----

void TPixolanProc::CastColorRange(TRGB beginColor, TRGB endColor, TRGB castColor) {
    Process({px24RGB}, PXMsg_CastColorRange, pxopCastColorRange, [&](TPXBitmap& bitmap, const TRect& region) {
        CastColorRangeBitmap(bitmap, region, beginColor, endColor, castColor, OnPercent());
    });
}

void TPixolanProc::CastColorRange(TColor beginColor, TColor endColor, TColor castColor) {
    CastColorRange(ColorToTRGB(beginColor), ColorToTRGB(endColor), ColorToTRGB(castColor));
}

void TPixolanProc::CastColorRange(TRGB oldColor, TRGB newColor, int tolerance) {
    tolerance = std::clamp(tolerance, -255, 255);
    CastColorRange(OffsetTRGB(oldColor, -tolerance), OffsetTRGB(oldColor, tolerance), newColor);
}

int TPixolanProc::MatchHSVRange(int hueBegin, int hueEnd, int satBegin, int satEnd, int valBegin, int valEnd,
                                std::optional<TRGB> matchColor, std::optional<TRGB> nonMatchColor) {
    const THSVRange range{{hueBegin, satBegin, valBegin}, {hueEnd, satEnd, valEnd}};
    int64_t count = 0;
    if (matchColor || nonMatchColor) {
        Process({px24RGB}, PXMsg_MatchHsvRange, pxopMatchHSVRange,
                [&](TPXBitmap& bitmap, const TRect& region) {
                    count = ReplaceHSVRange(bitmap, region, range, matchColor, nonMatchColor, OnPercent());
                });
    } else if (TAnalysis analysis = BeginImageAnalysis({px24RGB})) {
        count = CountHSVRange(analysis.Bitmap(), analysis.Region(), range, OnPercent());
        analysis.Commit();
    }
    return int(std::min<int64_t>(count, INT32_MAX));
}

void TPixolanProc::MapGrayToColor(std::span<const TRGB> map) {
    if (map.empty())
        return;
    // `map` may be the palette of the image, which the conversion removes.
    const std::vector<TRGB> colors(map.begin(), map.end());
    Process({px24RGB}, PXMsg_MapGrayToColor, pxopMapGrayToColor,
            [&](TPXBitmap& bitmap, const TRect& region) { MapGrayToColorBitmap(bitmap, region, colors); });
}

void TPixolanProc::RemoveRedEyes() {
    Process({px24RGB}, PXMsg_RemoveRedEyes, pxopRemoveRedEyes, [&](TPXBitmap& bitmap, const TRect& region) {
        RemoveRedEyesBitmap(bitmap, region, OnPercent());
    });
}

void TPixolanProc::ApplyCubeLUT(const TPX3DLutArray& table, bool interpolate) {
    if (table.Size() < 1)
        return;
    Process({px24RGB}, PXMsg_AdjustColors, pxopApplyCubeLUT, [&](TPXBitmap& bitmap, const TRect& region) {
        ApplyCubeLUTBitmap(bitmap, region, table, interpolate, OnPercent());
    });
}

void TPixolanProc::ApplyCubeLUT(const QString& fileName, bool interpolate) {
    ApplyCubeLUT(LoadCubeFile(fileName), interpolate);
}

}
