// TPixolanProc: transparent colours, chroma key and soft alpha edges.

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/analysis/statistics.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"
#include "processing/rows/pixel_rows.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

void TPixolanProc::SetTransparentColors(TRGB minColor, TRGB maxColor, int alpha) {
    Process({px1g, px24RGB, px32RGB}, PXMsg_TransparentColor, pxopSetTransparentColors,
            [&](TPXBitmap& bitmap, const TRect& region) {
                SetTransparentColorRange(bitmap, region, minColor, maxColor, alpha, OnPercent());
            });
}

void TPixolanProc::SetTransparentColors(TColor minColor, TColor maxColor, int alpha) {
    SetTransparentColors(ColorToTRGB(minColor), ColorToTRGB(maxColor), alpha);
}

void TPixolanProc::SetTransparentColorsAround(TRGB color, int tolerance, int alpha) {
    SetTransparentColors(OffsetTRGB(color, -tolerance), OffsetTRGB(color, tolerance), alpha);
}

// The pixel is relative to the corner of the selection. If both coordinates are -1, the backdrop is detected.
void TPixolanProc::RemoveChromaKey(int keyPixelX, int keyPixelY, double tolerance, int saturation,
                                   int featherEdges, int hueReduction, bool removeNoise) {
    const TSize box = WorkingSize();
    const bool guess = keyPixelX == -1 && keyPixelY == -1;
    if (!guess) {
        const TPXMask* mask = ViewMask();
        const TPoint corner = mask ? TPoint{mask->X1, mask->Y1} : TPoint{};
        if (!TRect{0, 0, box.Width, box.Height}.Contains({keyPixelX, keyPixelY}) ||
            TOpacities(*fPXBitmap).IsHidden(corner.X + keyPixelX, corner.Y + keyPixelY))
            return;
    }
    Process({px24RGB}, PXMsg_RemoveChromaKey, pxopRemoveChromaKey, [&](TPXBitmap& bitmap, const TRect&) {
        const TRGB key =
            guess ? DetectChromaKeyColor(bitmap, false).Color : bitmap.Pixels(keyPixelX, keyPixelY);
        ChromaKeyToAlpha(bitmap, {key, tolerance, saturation, featherEdges, hueReduction, removeNoise},
                         OnPercent());
    });
}

void TPixolanProc::RemoveChromaKey(TRGB keyColor, double tolerance, int saturation, int featherEdges,
                                   int hueReduction, bool removeNoise) {
    Process({px24RGB}, PXMsg_RemoveChromaKey, pxopRemoveChromaKey, [&](TPXBitmap& bitmap, const TRect&) {
        ChromaKeyToAlpha(bitmap, {keyColor, tolerance, saturation, featherEdges, hueReduction, removeNoise},
                         OnPercent());
    });
}

TRGB TPixolanProc::GuessChromaKeyColor() {
    double tolerance;
    return GuessChromaKeyColor(tolerance);
}

// Returns the mean colour of the selection, if there is one.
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
    TAnalysis analysis = BeginImageAnalysis({px24RGB});
    if (!analysis)
        return {};
    const TPXBitmap& bitmap = analysis.Bitmap();
    const TRGB key =
        CalcAverageColorSampled(bitmap, analysis.Region(), samples, false, analysis.Mask()).Color;
    tolerance = EstimateChromaTolerance(bitmap, analysis.Mask(), analysis.Region(), key);
    analysis.Commit();
    return key;
}

void TPixolanProc::FeatherAlphaEdges(int depth) {
    ProcessWholeImage({}, PXMsg_FeatherEdges, pxopFeatherAlphaEdges,
                      [&](TPXBitmap& bitmap) { bitmap.FeatherAlphaEdges(depth, false); });
}

}
