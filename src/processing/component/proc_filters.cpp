// TPixolanProc: blurring, sharpening, noise and edges.

#include "foundation/pxwords.h"
#include "processing/filters/blur.h"
#include "processing/filters/edges.h"
#include "processing/filters/noise.h"
#include "processing/pixolanproc.h"

namespace pixolan {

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
