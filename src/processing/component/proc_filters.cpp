// TPixolanProc: convolution, blurring, sharpening, filters by rank, noise and edges.

#include "foundation/pxwords.h"
#include "processing/filters/blur.h"
#include "processing/filters/convolution.h"
#include "processing/filters/deinterlacing.h"
#include "processing/filters/edges.h"
#include "processing/filters/hidden_colors.h"
#include "processing/filters/morphology.h"
#include "processing/filters/noise.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// ---- Convolution ----

void TPixolanProc::Convolve(std::span<const double> kernel, int kernelWidth, int kernelHeight,
                            double factor) {
    // The kernel is bundled with its size and factor, so that one test covers the lot before any
    // pixel is touched.
    const TKernel weights{kernel, {kernelWidth, kernelHeight}, factor};
    // An unusable kernel never gets as far as Process, but the call still ends through
    // DoFinishWork.
    if (!weights.IsUsable())
        return DoFinishWork();
    // The lambda refers to the local weights and to the arguments, so it must run before Process
    // returns and must not be kept for later. The same holds for the other lambdas passed to
    // Process here.
    Process({px24RGB}, PXMsg_Convolve, pxopConvolve, [&](TPXBitmap& bitmap, const TRect& region) {
        ConvolveBitmap(bitmap, region, weights, OnPercent());
    });
}

void TPixolanProc::ApplyFilter(const TGraphFilter& filter) {
    Process({px24RGB}, PXMsg_Filter, pxopApplyFilter, [&](TPXBitmap& bitmap, const TRect& region) {
        ApplyFilterToBitmap(bitmap, region, filter, OnPercent());
    });
}

// Goes through ApplyFilter, so a preset shares its caption, operation code and accepted pixel
// format with a filter that the caller makes up.
void TPixolanProc::ApplyFilterPreset(int preset) {
    ApplyFilter(GetFilterPreset(preset));
}

// ---- Blurring and sharpening ----

void TPixolanProc::Blur(double radius) {
    // The region is left unnamed because GaussianBlurBitmap has no parameter for it: the blur
    // works on the bitmap as Process hands it over. AutoSharp and MotionBlur do the same, while
    // Sharpen and UnsharpMask pass the region on.
    Process({px8g, px24RGB}, PXMsg_Blur, pxopBlur,
            [&](TPXBitmap& bitmap, const TRect&) { GaussianBlurBitmap(bitmap, radius, OnPercent()); });
}

void TPixolanProc::Sharpen(int intensity, int neighbourhood) {
    Process({px24RGB, px32RGB}, PXMsg_Sharpen, pxopSharpen, [&](TPXBitmap& bitmap, const TRect& region) {
        SharpenBitmap(bitmap, region, intensity, neighbourhood, OnPercent());
    });
}

void TPixolanProc::UnsharpMask(double radius, double amount, double threshold) {
    Process({px24RGB}, PXMsg_Unsharpen, pxopUnsharpMask, [&](TPXBitmap& bitmap, const TRect& region) {
        // The braces fill the settings by position. All three are doubles, so swapping two of them
        // would still compile.
        UnsharpMaskBitmap(bitmap, region, {radius, amount, threshold}, OnPercent());
    });
}

void TPixolanProc::AutoSharp(int intensity, double rate) {
    Process({px24RGB}, PXMsg_AutoSharpen, pxopAutoSharp,
            [&](TPXBitmap& bitmap, const TRect&) { AutoSharpBitmap(bitmap, intensity, rate, OnPercent()); });
}

void TPixolanProc::MotionBlur(double angle, int radius, int sigma) {
    Process({px8g, px24RGB}, PXMsg_MotionBlur, pxopMotionBlur, [&](TPXBitmap& bitmap, const TRect&) {
        MotionBlurBitmap(bitmap, angle, radius, sigma, OnPercent());
    });
}

// ---- Filters of the pixels in a window ----

void TPixolanProc::MedianFilter(int windowX, int windowY, int brightness, int contrast, int multiplier,
                                int threshold, TPXMedFilType kind) {
    // Six ints in a row are matched to the fields of TMedianFilter by position; a new field there
    // must be added here in the same place.
    const TMedianFilter filter{windowX, windowY, brightness, contrast, multiplier, threshold, kind};
    // Tested before Process, as in Convolve, so that refused settings change no pixels.
    if (!filter.IsUsable())
        return DoFinishWork();
    Process({px24RGB}, PXMsg_MedianFilter, pxopMedianFilter, [&](TPXBitmap& bitmap, const TRect& region) {
        MedianFilterBitmap(bitmap, region, filter, OnPercent());
    });
}

void TPixolanProc::WallisFilter(int windowWidth, int windowHeight, int mean, int standardDeviation,
                                int innerGain, int edge, int limit, bool thresholding) {
    Process({px24RGB}, PXMsg_WallisFilter, pxopWallisFilter, [&](TPXBitmap& bitmap, const TRect& region) {
        // Seven ints and a flag go in by position, so their order has to follow the fields of the
        // settings type and not the wording of the call.
        WallisFilterBitmap(
            bitmap, region,
            {windowWidth, windowHeight, mean, standardDeviation, innerGain, edge, limit, thresholding},
            OnPercent());
    });
}

// Holds the common body of Maximum, Minimum, Opening and Closing, which differ just in the kind,
// the caption and the operation code. As a free function it reaches the component through proc, so
// it can use public members only.
static void RunMorphology(TPixolanProc& proc, TMorphology kind, int windowSize, TMsgLanguageWords caption,
                          int code) {
    // A window of 0 or less ends the work at once; 1 is the smallest size that reaches
    // ApplyMinMaxFilter.
    if (windowSize < 1)
        return proc.DoFinishWork();
    proc.Process({px1g, px24RGB}, caption, code, [&](TPXBitmap& bitmap, const TRect& region) {
        ApplyMinMaxFilter(bitmap, region, windowSize, kind, proc.OnPercent());
    });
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
    // The same lower limit as for the windows of RunMorphology: a radius of 0 or less changes
    // nothing.
    if (radius < 1)
        return DoFinishWork();
    Process({px24RGB}, PXMsg_Smoothing, pxopSymmetricNearestNeighbour, [&](TPXBitmap& bitmap, const TRect&) {
        SymmetricNearestNeighbourBitmap(bitmap, radius, OnPercent());
    });
}

// Takes the whole image, whatever is selected.
void TPixolanProc::Deinterlace(TPXDeinterlaceMode mode) {
    // Has to come before the next line, which reads the pixels through fPXBitmap.
    CheckActiveLayerBitmap();
    // The picture is examined for pxdIntelliMerge alone; with another mode the left side is false
    // and LooksInterlaced isn't called. The mode decides nothing further down, as DiscardOneField
    // isn't given it.
    if (mode == pxdIntelliMerge && !LooksInterlaced(*fPXBitmap))
        return DoFinishWork();
    ProcessWholeImage({px24RGB}, PXMsg_Deinterlace, pxopDeinterlace,
                      [&](TPXBitmap& bitmap) { DiscardOneField(bitmap); });
}

// ---- Noise ----

// A `noiseColor` of 0 or 1 stands for black or white in a 1-bit image, any other value for specks of all
// colours.
void TPixolanProc::RemoveIsolatedPixels(int noiseColor, int pixelsCount, bool checkDiagonals) {
    // With a count of 0 the picture isn't even offered for a change of pixel format.
    if (pixelsCount == 0)
        return;
    // Settles both the pixel format asked for and the routine that runs, and these must agree. A
    // noiseColor of 1 asks for px1g and the 1-bit routine; 5 asks for px24RGB and the colour
    // routine.
    const bool isBilevel = noiseColor == 0 || noiseColor == 1;
    Process({isBilevel ? px1g : px24RGB}, PXMsg_RemoveIsolatedPixels, pxopRemoveIsolatedPixels,
            [&](TPXBitmap& bitmap, const TRect& region) {
                // In this branch noiseColor can be only 0 or 1, so the comparison with 1 passes
                // true for white and false for black.
                if (isBilevel)
                    RemoveIsolatedPixels1Bit(bitmap, region, noiseColor == 1, pixelsCount, checkDiagonals,
                                             OnPercent());
                else
                    RemoveIsolatedPixelsBitmap(bitmap, region, pixelsCount, checkDiagonals, OnPercent());
            });
}

void TPixolanProc::RemoveNoise(int iterations, bool invertImage) {
    CheckActiveLayerBitmap();
    // The test follows the check of the layer, so that check is made even if there is nothing to
    // do.
    if (iterations == 0)
        return;
    Process({px1g}, PXMsg_RemoveNoise, pxopRemoveNoise, [&](TPXBitmap& bitmap, const TRect&) {
        // Just the two settings below come from the caller; the other fields of TKFill, if it has
        // more, keep their defaults.
        TKFill fill;
        fill.Invert = invertImage;
        fill.Iterations = iterations;
        KFillBitmap(bitmap, fill);
    });
}

// ---- Edges: the whole image, whatever is selected ----

void TPixolanProc::EdgeDetect_Sobel() {
    ProcessWholeImage({}, PXMsg_EdgeDetect, pxopEdgeDetect_Sobel,
                      [&](TPXBitmap& bitmap) { SobelBitmap(bitmap, OnPercent()); });
}

void TPixolanProc::EdgeDetect_ShenCastan(double ratio, double smooth, int windowSize, int thinFactor,
                                         bool doHysteresis) {
    ProcessWholeImage({px24RGB}, PXMsg_EdgeDetect, pxopEdgeDetect_ShenCastan, [&](TPXBitmap& bitmap) {
        // Must run before the edge search, which takes its colours from this same bitmap;
        // afterwards it would alter the edges found instead of the colours searched.
        SpreadVisibleColors(bitmap);
        // The bitmap is passed twice, as one argument for each of the first two parameters, so the
        // search works in place and must not count on two separate pictures.
        ShenCastanEdges(bitmap, bitmap, {ratio, smooth, windowSize, thinFactor, doHysteresis}, OnPercent());
    });
}

}
