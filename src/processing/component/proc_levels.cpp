// TPixolanProc: levels, histograms, white balance and automatic enhancement.

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "processing/tone/enhancement.h"
#include "processing/tone/levels.h"
#include "processing/tone/tone.h"
#include "processing/tone/white_balance.h"

namespace pixolan {

// ---- Levels and histograms ----

void TPixolanProc::HistEqualize(TRGB lowThreshold, TRGB highThreshold) {
    // ProcessLevels lets the work see a px48RGB image, or a px16g one without a window, at full
    // depth when fAutoConvertFormat is on, and converts to the listed formats only afterwards. The
    // work function therefore has to cope with px48RGB although the list doesn't name it.
    ProcessLevels({px24RGB, px32RGB}, PXMsg_Equalization, pxopHistEqualize,
                  [&](TPXBitmap& bitmap, const TRect& region) {
                      HistEqualizeBitmap(bitmap, region, lowThreshold, highThreshold, OnPercent());
                  });
}

void TPixolanProc::HistAutoEqualize() {
    // px32RGB is not listed, so such an image is converted if fAutoConvertFormat is on. If it is
    // off, the image is refused before an undo snapshot is taken.
    ProcessLevels(
        {px24RGB}, PXMsg_HistAutoEqualize, pxopHistAutoEqualize,
        [&](TPXBitmap& bitmap, const TRect& region) { HistAutoEqualizeBitmap(bitmap, region, OnPercent()); });
}

void TPixolanProc::AdjustLevels(int shadow, int midTone, int highlight, int outShadow, int outHighlight) {
    ProcessLevels({px24RGB, px32RGB}, PXMsg_Levels, pxopAdjustLevels,
                  [&](TPXBitmap& bitmap, const TRect& region) {
                      // The five values are matched to the options by position: three for the
                      // input, then two for the output. Swapping two of them would still compile,
                      // as they are all int.
                      AdjustLevelsBitmap(bitmap, region,
                                         {shadow, midTone, highlight, outShadow, outHighlight}, OnPercent());
                  });
}

void TPixolanProc::Threshold(TRGB downLimit, TRGB upLimit, TRGB downValue, TRGB upValue) {
    // Process converts a 16-bit image before the work starts, where ProcessLevels would do so
    // after it. The TRGB limits are thus compared with pixels of a listed format.
    Process({px24RGB, px32RGB}, PXMsg_Threshold, pxopThresholdColors,
            [&](TPXBitmap& bitmap, const TRect& region) {
                ThresholdBitmap(bitmap, region, {downLimit, upLimit, downValue, upValue}, OnPercent());
            });
}

void TPixolanProc::Threshold(int lowThreshold, int highThreshold, bool red, bool green, bool blue) {
    // The three flags become one channel set, so this overload takes the same two limits for each
    // chosen channel, while the TRGB overload carries separate limits per channel.
    Process({px24RGB}, PXMsg_Threshold, pxopThresholdLevels, [&](TPXBitmap& bitmap, const TRect& region) {
        ThresholdLevelsBitmap(bitmap, region, lowThreshold, highThreshold, ChannelSet(red, green, blue),
                              OnPercent());
    });
}

void TPixolanProc::Threshold2(int lowThreshold, int highThreshold, bool red, bool green, bool blue) {
    // Goes through the overload with flags, so both share the caption and the undo code
    // pxopThresholdLevels.
    Threshold(lowThreshold, highThreshold, red, green, blue);
}

void TPixolanProc::Contrast2(double amount) {
    // The region can be ignored when the selection's box was taken out as a copy:
    // NarrowToSelection then makes the region the whole of that copy, and Commit puts it back
    // through the mask.
    Process({px24RGB}, PXMsg_Contrast, pxopContrast2,
            [&](TPXBitmap& bitmap, const TRect&) { EqualizeValueBitmap(bitmap, amount, OnPercent()); });
}

void TPixolanProc::AdjustLumSatHistogram(double saturation, double luminance) {
    Process({px24RGB}, PXMsg_AdjustLuminanceSaturation, pxopAdjustLumSatHistogram,
            [&](TPXBitmap& bitmap, const TRect&) {
                EqualizeSaturationAndValueBitmap(bitmap, saturation, luminance, OnPercent());
            });
}

// ---- White balance ----

void TPixolanProc::WhiteBalance_Coef(double red, double green, double blue) {
    // Designated initializers have to follow the order in which the fields are declared, hence
    // blue first although the parameters begin with red.
    Process({px24RGB}, PXMsg_WhiteBalance, pxopWhiteBalance_Coef, [&](TPXBitmap& bitmap, const TRect&) {
        ApplyChannelGainsBitmap(bitmap, {.Blue = blue, .Green = green, .Red = red}, OnPercent());
    });
}

void TPixolanProc::WhiteBalance_GrayWorld() {
    Process({px24RGB}, PXMsg_WhiteBalance, pxopWhiteBalance_GrayWorld,
            [&](TPXBitmap& bitmap, const TRect&) { WhiteBalanceGrayWorldBitmap(bitmap, OnPercent()); });
}

void TPixolanProc::WhiteBalance_WhiteAt(int whiteX, int whiteY) {
    // With a selection, WorkingSize gives the size of the mask's box, so the point counts from the
    // corner of that box and not from that of the image. A point outside returns before Process,
    // so there is no undo step and no event.
    const auto [width, height] = WorkingSize();
    if (!TRect{0, 0, width, height}.Contains({whiteX, whiteY}))
        return;
    Process({px24RGB}, PXMsg_WhiteBalance, pxopWhiteBalance_WhiteAt, [&](TPXBitmap& bitmap, const TRect&) {
        WhiteBalanceWhiteAtBitmap(bitmap, {whiteX, whiteY}, OnPercent());
    });
}

void TPixolanProc::WhiteBalance_AutoWhite() {
    Process({px24RGB}, PXMsg_WhiteBalance, pxopWhiteBalance_AutoWhite,
            [&](TPXBitmap& bitmap, const TRect&) { WhiteBalanceAutoWhiteBitmap(bitmap, OnPercent()); });
}

void TPixolanProc::AdjustGainOffset() {
    // px48RGB is listed, so a 16-bit image is worked on as it is and keeps its depth, which it
    // would lose in the neighbouring methods that list px24RGB alone.
    Process({px24RGB, px48RGB}, PXMsg_AdjustGainOffset, pxopAdjustGainOffset,
            [&](TPXBitmap& bitmap, const TRect&) { AdjustGainOffsetBitmap(bitmap, OnPercent()); });
}

void TPixolanProc::AdjustTemperature(int kelvin) {
    Process({px24RGB}, PXMsg_AdjustTemperature, pxopAdjustTemperature,
            [&](TPXBitmap& bitmap, const TRect& region) {
                AdjustTemperatureBitmap(bitmap, region, kelvin, OnPercent());
            });
}

// ---- Enhancement ----

void TPixolanProc::AutoImageEnhance1(int subsampledSize, int slope, int cut, int neighbour) {
    const TColorEqualization options{subsampledSize, slope, cut, neighbour};
    // Invalid options end the call before an operation begins, so the image, the undo list and the
    // listeners notice nothing.
    if (!options.IsValid())
        return;
    ProcessLevels({px24RGB}, PXMsg_AutoEnhance, pxopAutoImageEnhance1, [&](TPXBitmap& bitmap, const TRect&) {
        // This happens when ProcessLevels has chosen the deep path. The gain and offset are then
        // stretched on 16 bits per channel, before the conversion below rounds to 8.
        if (bitmap.PixelFormat() == px48RGB) {
            if (subsampledSize > 1) // else there is nothing to compare, and the colours stay
                AdjustGainOffsetBitmap(bitmap);
            // EqualizeColorsBitmap gets px24RGB on both paths. The format check that ProcessLevels
            // makes afterwards then finds an allowed format.
            bitmap.SetPixelFormat(px24RGB);
        }
        // Only this step is given OnPercent. The stretch above runs without it, so that the
        // percentage doesn't run through twice.
        EqualizeColorsBitmap(bitmap, options, OnPercent());
    });
}

void TPixolanProc::AutoImageEnhance2(int scaleCount, int scaleCurve, double variance, int scaleHigh,
                                     bool luminance) {
    const TRetinex options{scaleCount, scaleCurve, variance, scaleHigh, luminance};
    if (!options.IsValid())
        return;
    Process({px24RGB}, PXMsg_AutoEnhance, pxopAutoImageEnhance2,
            [&](TPXBitmap& bitmap, const TRect&) { RetinexBitmap(bitmap, options, OnPercent()); });
}

void TPixolanProc::AutoImageEnhance3(double gamma, int saturation) {
    const TAdaptiveLuminance options{gamma, saturation};
    // Stands before Process, so that an exception thrown here leaves no snapshot and no half-open
    // operation behind.
    options.Check();
    Process({px24RGB}, PXMsg_AutoEnhance, pxopAutoImageEnhance3,
            [&](TPXBitmap& bitmap, const TRect&) { AdaptLuminanceBitmap(bitmap, options, OnPercent()); });
}

}
