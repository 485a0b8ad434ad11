// TPixolanProc: convolution, blurring, sharpening, filters by rank, noise and edges.

#include "foundation/pxwords.h"
#include "processing/filters/blur.h"
#include "processing/filters/convolution.h"
#include "processing/filters/deinterlacing.h"
#include "processing/filters/edges.h"
#include "processing/filters/morphology.h"
#include "processing/filters/noise.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Convolution ----

void TPixolanProc::Convolve(std::span<const double> kernel, int kernelWidth, int kernelHeight,
                            double factor) {
    const TKernel weights{kernel, {kernelWidth, kernelHeight}, factor};
    if (!weights.IsUsable())
        return DoFinishWork();
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Convolve), pxopConvolve);
    if (!operation)
        return;
    ConvolveBitmap(operation.Bitmap(), operation.Region(), weights, OnPercent());
    operation.Commit();
}

void TPixolanProc::ApplyFilter(const TGraphFilter& filter) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Filter), pxopApplyFilter);
    if (!operation)
        return;
    ApplyFilterToBitmap(operation.Bitmap(), operation.Region(), filter, OnPercent());
    operation.Commit();
}

void TPixolanProc::ApplyFilterPreset(int preset) {
    ApplyFilter(GetFilterPreset(preset));
}

// ---- Blurring and sharpening ----

void TPixolanProc::Blur(double radius) {
    TOperation operation = BeginImageProcessing({px8g, px24RGB}, LookupMsgWord(PXMsg_Blur), pxopBlur);
    if (!operation)
        return;
    GaussianBlurBitmap(operation.Bitmap(), radius, OnPercent());
    operation.Commit();
}

void TPixolanProc::Sharpen(int intensity, int neighbourhood) {
    TOperation operation =
        BeginImageProcessing({px24RGB, px32RGB}, LookupMsgWord(PXMsg_Sharpen), pxopSharpen);
    if (!operation)
        return;
    SharpenBitmap(operation.Bitmap(), operation.Region(), intensity, neighbourhood, OnPercent());
    operation.Commit();
}

void TPixolanProc::UnsharpMask(double radius, double amount, double threshold) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Unsharpen), pxopUnsharpMask);
    if (!operation)
        return;
    UnsharpMaskBitmap(operation.Bitmap(), operation.Region(), {radius, amount, threshold}, OnPercent());
    operation.Commit();
}

void TPixolanProc::AutoSharp(int intensity, double rate) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_AutoSharpen), pxopAutoSharp);
    if (!operation)
        return;
    AutoSharpBitmap(operation.Bitmap(), intensity, rate, OnPercent());
    operation.Commit();
}

void TPixolanProc::MotionBlur(double angle, int radius, int sigma) {
    TOperation operation =
        BeginImageProcessing({px8g, px24RGB}, LookupMsgWord(PXMsg_MotionBlur), pxopMotionBlur);
    if (!operation)
        return;
    MotionBlurBitmap(operation.Bitmap(), angle, radius, sigma, OnPercent());
    operation.Commit();
}

// ---- Windows that are ranked or measured ----

void TPixolanProc::MedianFilter(int windowX, int windowY, int brightness, int contrast, int multiplier,
                                int threshold, TPXMedFilType kind) {
    const TMedianFilter filter{windowX, windowY, brightness, contrast, multiplier, threshold, kind};
    if (!filter.IsUsable())
        return DoFinishWork();
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_MedianFilter), pxopMedianFilter);
    if (!operation)
        return;
    MedianFilterBitmap(operation.Bitmap(), operation.Region(), filter, OnPercent());
    operation.Commit();
}

void TPixolanProc::WallisFilter(int windowWidth, int windowHeight, int mean, int standardDeviation,
                                int innerGain, int edge, int limit, bool thresholding) {
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_WallisFilter), pxopWallisFilter);
    if (!operation)
        return;
    WallisFilterBitmap(
        operation.Bitmap(), operation.Region(),
        {windowWidth, windowHeight, mean, standardDeviation, innerGain, edge, limit, thresholding},
        OnPercent());
    operation.Commit();
}

static void RunMorphology(TPixolanProc& proc, TMorphology kind, int windowSize, TMsgLanguageWords caption,
                          int code) {
    if (windowSize < 1)
        return proc.DoFinishWork();
    auto operation = proc.BeginImageProcessing({px1g, px24RGB}, LookupMsgWord(caption), code);
    if (!operation)
        return;
    ApplyMinMaxFilter(operation.Bitmap(), operation.Region(), windowSize, kind, proc.OnPercent());
    operation.Commit();
}

void TPixolanProc::Maximum(int windowSize) {
    RunMorphology(*this, TMorphology::Maximum, windowSize, PXMsg_Maximum, pxopMaximum);
}

void TPixolanProc::Minimum(int windowSize) {
    RunMorphology(*this, TMorphology::Minimum, windowSize, PXMsg_Minimum, pxopMinimum);
}

void TPixolanProc::Opening(int windowSize) {
    RunMorphology(*this, TMorphology::Opening, windowSize, PXMsg_Opening, pxopOpening);
}

void TPixolanProc::Closing(int windowSize) {
    RunMorphology(*this, TMorphology::Closing, windowSize, PXMsg_Closing, pxopClosing);
}

void TPixolanProc::SymmetricNearestNeighbour(int radius) {
    if (radius < 1)
        return DoFinishWork();
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Smoothing), pxopSymmetricNearestNeighbour);
    if (!operation)
        return;
    SymmetricNearestNeighbourBitmap(operation.Bitmap(), radius, OnPercent());
    operation.Commit();
}

// The whole image, whatever is selected.
void TPixolanProc::Deinterlace(TPXDeinterlaceMode mode) {
    CheckActiveLayerBitmap();
    if (mode == pxdIntelliMerge && !LooksInterlaced(*fPXBitmap))
        return DoFinishWork();
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Deinterlace), pxopDeinterlace);
    if (!operation)
        return;
    DiscardOneField(operation.Bitmap());
    operation.Commit();
}

// ---- Noise ----

// The colours 0 and 1 are the black and the white of 1-bit images, any other stands for specks of all
// colours.
void TPixolanProc::RemoveIsolatedPixels(int noiseColor, int pixelsCount, bool checkDiagonals) {
    if (pixelsCount == 0)
        return;
    const bool isBilevel = noiseColor == 0 || noiseColor == 1;
    TOperation operation = BeginImageProcessing(
        {isBilevel ? px1g : px24RGB}, LookupMsgWord(PXMsg_RemoveIsolatedPixels), pxopRemoveIsolatedPixels);
    if (!operation)
        return;
    if (isBilevel)
        RemoveIsolatedPixels1Bit(operation.Bitmap(), operation.Region(), noiseColor == 1, pixelsCount,
                                 checkDiagonals, OnPercent());
    else
        RemoveIsolatedPixelsBitmap(operation.Bitmap(), operation.Region(), pixelsCount, checkDiagonals,
                                   OnPercent());
    operation.Commit();
}

void TPixolanProc::RemoveNoise(int iterations, bool invertImage) {
    CheckActiveLayerBitmap();
    if (iterations == 0)
        return;
    TOperation operation = BeginImageProcessing({px1g}, LookupMsgWord(PXMsg_RemoveNoise), pxopRemoveNoise);
    if (!operation)
        return;
    TKFill fill;
    fill.Invert = invertImage;
    fill.Iterations = iterations;
    KFillBitmap(operation.Bitmap(), fill);
    operation.Commit();
}

// ---- Edges: the whole image, whatever is selected ----

void TPixolanProc::EdgeDetect_Sobel() {
    TOperation operation =
        BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_EdgeDetect), pxopEdgeDetect_Sobel);
    if (!operation)
        return;
    SobelBitmap(*fPXBitmap, OnPercent());
    operation.Commit();
}

void TPixolanProc::EdgeDetect_ShenCastan(double ratio, double smooth, int windowSize, int thinFactor,
                                         bool doHysteresis) {
    TOperation operation =
        BeginWholeImageProcessing({px24RGB}, LookupMsgWord(PXMsg_EdgeDetect), pxopEdgeDetect_ShenCastan);
    if (!operation)
        return;
    ShenCastanEdges(*fPXBitmap, *fPXBitmap, {ratio, smooth, windowSize, thinFactor, doHysteresis},
                    OnPercent());
    operation.Commit();
}

}
