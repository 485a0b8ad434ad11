// TPixolanProc: transparent colours, chroma key and soft alpha edges.

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/analysis/statistics.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

void TPixolanProc::SetTransparentColors(TRGB minColor, TRGB maxColor, int alpha) {
    TOperation operation = BeginImageProcessing(
        {px1g, px24RGB, px32RGB}, LookupMsgWord(PXMsg_TransparentColor), pxopSetTransparentColors);
    if (!operation)
        return;
    SetTransparentColorRange(operation.Bitmap(), operation.Region(), minColor, maxColor, alpha, OnPercent());
    operation.Commit();
}

void TPixolanProc::SetTransparentColors(TColor minColor, TColor maxColor, int alpha) {
    SetTransparentColors(ColorToTRGB(minColor), ColorToTRGB(maxColor), alpha);
}

void TPixolanProc::SetTransparentColorsAround(TRGB color, int tolerance, int alpha) {
    SetTransparentColors(OffsetTRGB(color, -tolerance), OffsetTRGB(color, tolerance), alpha);
}

// The pixel is counted from the corner of the selection; -1 for both looks for the backdrop.
void TPixolanProc::RemoveChromaKey(int keyPixelX, int keyPixelY, double tolerance, int saturation,
                                   int featherEdges, int hueReduction, bool removeNoise) {
    const TSize box = WorkingSize();
    const bool guess = keyPixelX == -1 && keyPixelY == -1;
    if (!guess && !TRect{0, 0, box.Width, box.Height}.Contains({keyPixelX, keyPixelY}))
        return;
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_RemoveChromaKey), pxopRemoveChromaKey);
    if (!operation)
        return;
    const TRGB key = guess ? DetectChromaKeyColor(operation.Bitmap(), false).Color
                           : operation.Bitmap().Pixels(keyPixelX, keyPixelY);
    ChromaKeyToAlpha(operation.Bitmap(),
                     {key, tolerance, saturation, featherEdges, hueReduction, removeNoise}, OnPercent());
    operation.Commit();
}

void TPixolanProc::RemoveChromaKey(TRGB keyColor, double tolerance, int saturation, int featherEdges,
                                   int hueReduction, bool removeNoise) {
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_RemoveChromaKey), pxopRemoveChromaKey);
    if (!operation)
        return;
    ChromaKeyToAlpha(operation.Bitmap(),
                     {keyColor, tolerance, saturation, featherEdges, hueReduction, removeNoise}, OnPercent());
    operation.Commit();
}

TRGB TPixolanProc::GuessChromaKeyColor() {
    double tolerance;
    return GuessChromaKeyColor(tolerance);
}

// The colour of the selection, if there is one.
TRGB TPixolanProc::GuessChromaKeyColor(double& tolerance) {
    constexpr int samples = 225;
    tolerance = 210;
    if (!PrepareProcBitmap({}))
        return {};
    if (!fView || !fView->Selected()) {
        const TGuessedKey guessed = DetectChromaKeyColor(*fPXBitmap, true);
        tolerance = guessed.Tolerance;
        return guessed.Color;
    }
    TOperation operation = BeginImageAnalysis({px24RGB});
    if (!operation)
        return {};
    const TPXMask* mask = operation.IsCopy() ? operation.Mask() : nullptr;
    const TRGB key =
        CalcAverageColorSampled(operation.Bitmap(), operation.Region(), samples, false, mask).Color;
    tolerance = EstimateChromaTolerance(operation.Bitmap(), mask, operation.Region(), key);
    operation.Commit();
    return key;
}

void TPixolanProc::FeatherAlphaEdges(int depth) {
    TOperation operation =
        BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_FeatherEdges), pxopFeatherAlphaEdges);
    if (!operation)
        return;
    fPXBitmap->FeatherAlphaEdges(depth, false);
    operation.Commit();
}

}
