// TPixolanProc: distortions, drawings, noise and shadows.

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>

#include "bitmap/mask/mask.h"
#include "bitmap/mask/mask_copy.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/component/selection_box.h"
#include "processing/effects/distortion.h"
#include "processing/effects/pencil_sketch.h"
#include "processing/effects/stylizing.h"
#include "processing/pixolanproc.h"
#include "processing/transparency/shadows.h"

namespace pixolan {

// Runs `work` on the whole image and takes over only the masked part. This is for effects that need the
// pixels around the selection, too.
static void ChangeThroughMask(TPXBitmap& bitmap, const TPXMask* mask,
                              const std::function<void(TPXBitmap&)>& work) {
    if (!mask || mask->IsEmpty())
        return work(bitmap);
    TPXBitmap changed(bitmap);
    work(changed);
    CopyThroughMask(*CopyOfBox(changed, {mask->X1, mask->Y1, mask->X2 + 1, mask->Y2 + 1}), bitmap, *mask);
}

// ---- Distortions ----

void TPixolanProc::BumpMapping(int lightX, int lightY, int lampX, int lampY, int percentage, TRGB color) {
    Process({px24RGB}, PXMsg_BumpMap, pxopBumpMapping, [&](TPXBitmap& bitmap, const TRect& region) {
        BumpMappingBitmap(bitmap, region, {{lightX, lightY}, {lampX, lampY}, percentage, color}, OnPercent());
    });
}

void TPixolanProc::Lens(int centerX, int centerY, int width, int height, double refraction) {
    Process({px24RGB}, PXMsg_Lens, pxopLens, [&](TPXBitmap& bitmap, const TRect&) {
        LensBitmap(bitmap, {centerX, centerY}, {width, height}, refraction, OnPercent());
    });
}

void TPixolanProc::Wave(int amplitude, int waveLength, int phase, bool reflective) {
    Process({px8g, px24RGB, pxCMYK, px32RGB}, PXMsg_Wave, pxopWave, [&](TPXBitmap& bitmap, const TRect&) {
        WaveBitmap(bitmap, {amplitude, waveLength, phase, reflective}, OnPercent());
    });
}

void TPixolanProc::Swirl(double twists) {
    TOperation operation = BeginImageProcessing({px24RGB}, PXMsg_Swirl, pxopSwirl, TExtract::WholeImage);
    if (!operation)
        return;
    const TRect& box = operation.Region();
    const TDPoint center{box.Left + box.Width() / 2.0, box.Top + box.Height() / 2.0};
    ChangeThroughMask(operation.Bitmap(), operation.Mask(), [&](TPXBitmap& bitmap) {
        SwirlBitmap(bitmap, center, std::min(box.Width(), box.Height()) / 2.0, twists, OnPercent());
    });
    operation.Commit();
}

void TPixolanProc::Swirl(int centerX, int centerY, int radius, double twists) {
    auto swirl = [&](TPXBitmap& bitmap, const TRect&) {
        SwirlBitmap(bitmap, TDPoint(centerX, centerY), radius, twists, OnPercent());
    };
    Process({px24RGB}, PXMsg_Swirl, pxopSwirl, swirl, TExtract::WholeImage);
}

void TPixolanProc::RadialStretch(double aRed, double bRed, double cRed, double dRed, double aGreen,
                                 double bGreen, double cGreen, double dGreen, double aBlue, double bBlue,
                                 double cBlue, double dBlue) {
    Process({px24RGB}, PXMsg_RadialStretch, pxopRadialStretch, [&](TPXBitmap& bitmap, const TRect&) {
        RadialStretchBitmap(bitmap, {aRed, bRed, cRed, dRed}, {aGreen, bGreen, cGreen, dGreen},
                            {aBlue, bBlue, cBlue, dBlue}, OnPercent());
    });
}

void TPixolanProc::RoundImage(int roundWidth, int roundHeight) {
    Process({}, PXMsg_RoundImage, pxopRoundImage, [&](TPXBitmap& bitmap, const TRect&) {
        RoundBitmapCorners(bitmap, {roundWidth, roundHeight});
    });
}

void TPixolanProc::Warp(TPoint origin, TPoint target, int brushSize) {
    Process({px24RGB, px32RGB}, PXMsg_Warp, pxopWarp,
            [&](TPXBitmap& bitmap, const TRect&) { WarpBitmap(bitmap, origin, target, brushSize); });
}

void TPixolanProc::Warp(TPoint origin, int warpX, int warpY, int brushSize) {
    Warp(origin, {RoundCoordinate(double(origin.X) + warpX), RoundCoordinate(double(origin.Y) + warpY)},
         brushSize);
}

void TPixolanProc::Reflection(int minAlpha, int maxAlpha, int percentage) {
    ProcessWholeImage({px24RGB}, PXMsg_Reflection, pxopReflection, [&](TPXBitmap& bitmap) {
        ReflectBitmap(bitmap, {minAlpha, maxAlpha, percentage}, OnPercent());
    });
}

// ---- Drawings, coarse pixels, noise ----

void TPixolanProc::PencilSketch(bool grayScale, int levelSteps, int maxTextures, int edgeBlurAmount,
                                double edgeAmount, double lineThickness, double darkeningFactor,
                                double lineAlpha, double lineDensity, double lightness,
                                bool antialiasedLines) {
    const TPencilSketch sketch{grayScale,   levelSteps,    maxTextures,     edgeBlurAmount,
                               edgeAmount,  lineThickness, darkeningFactor, lineAlpha,
                               lineDensity, lightness,     antialiasedLines};
    if (!sketch.CanDraw())
        return;
    Process({px24RGB}, PXMsg_PencilSketch, pxopPencilSketch,
            [&](TPXBitmap& bitmap, const TRect&) { PencilSketchBitmap(bitmap, sketch, OnPercent()); });
}

void TPixolanProc::Cartoonify(int radius, int removeNoiseSize, int thresholdWindowSize, int thresholdOffset,
                              int contrastLevel) {
    const TCartoon cartoon{radius, removeNoiseSize, thresholdWindowSize, thresholdOffset, contrastLevel};
    auto draw = [&](TPXBitmap& bitmap, const TRect&) { CartoonifyBitmap(bitmap, cartoon); };
    Process({px24RGB}, PXMsg_Cartoonify, pxopCartoonify, draw, TExtract::WholeImage);
}

void TPixolanProc::Cartoonify(TColor lineColor, bool overlay, int radius, int removeNoiseSize,
                              int thresholdWindowSize, int thresholdOffset, int contrastLevel) {
    const TCartoon cartoon{radius, removeNoiseSize, thresholdWindowSize, thresholdOffset, contrastLevel};
    auto draw = [&](TPXBitmap& bitmap, const TRect&) {
        CartoonifyLinesBitmap(bitmap, cartoon, lineColor, overlay);
    };
    Process({}, PXMsg_Cartoonify, pxopCartoonify, draw, TExtract::WholeImage);
}

void TPixolanProc::Pixelize(double amount, bool amountIsPercentage) {
    if (!(amount > 0))
        return;
    TOperation operation =
        BeginImageProcessing({px24RGB}, PXMsg_Pixelize, pxopPixelize, TExtract::WholeImage);
    if (!operation)
        return;
    const TPXBitmap& image = operation.Bitmap();
    const double side = amountIsPercentage ? amount * (double(image.Width()) + image.Height()) / 2 : amount;
    ChangeThroughMask(operation.Bitmap(), operation.Mask(), [&](TPXBitmap& bitmap) {
        PixelizeBitmap(bitmap, operation.Region(), RoundCoordinate(std::ceil(side)), OnPercent());
    });
    operation.Commit();
}

void TPixolanProc::Random(double mean, double standardDeviation) {
    Process({px1g, px8g, px24RGB}, PXMsg_Randomize, pxopRandom, [&](TPXBitmap& bitmap, const TRect& region) {
        AddRandomNoise(bitmap, region, mean, standardDeviation);
    });
}

// ---- Shadows ----

// Both shadows take the whole image, whatever is selected.

void TPixolanProc::AddSoftShadow(double radius, int offsetX, int offsetY, bool adaptSize, TColor color,
                                 int intensity, int alphaThreshold) {
    ProcessWholeImage({}, PXMsg_AddSoftShadow, pxopAddSoftShadow, [&](TPXBitmap& bitmap) {
        ApplySoftShadow(bitmap, {offsetX, offsetY, radius, ColorToTRGB(color)},
                        {intensity, adaptSize, alphaThreshold}, OnPercent());
    });
}

void TPixolanProc::AddSoftShadow(double radius, int offset, TPXShadowPosition position, bool adaptSize,
                                 TColor color, int intensity, int alphaThreshold) {
    if (position == pxspInner)
        return AddInnerShadow(radius, 0, 0, color);
    const int distance = position == pxspAll ? 0 : std::abs(offset);
    const bool isLeft = position == pxspTopLeft || position == pxspBottomLeft;
    const bool isTop = position == pxspTopLeft || position == pxspTopRight;
    AddSoftShadow(radius, isLeft ? -distance : distance, isTop ? -distance : distance, adaptSize, color,
                  intensity, alphaThreshold);
}

void TPixolanProc::AddInnerShadow(double radius, int offsetX, int offsetY, TColor color) {
    ProcessWholeImage({}, PXMsg_AddInnerShadow, pxopAddInnerShadow, [&](TPXBitmap& bitmap) {
        ApplyInnerShadow(bitmap, {offsetX, offsetY, radius, ColorToTRGB(color)}, OnPercent());
    });
}

}
