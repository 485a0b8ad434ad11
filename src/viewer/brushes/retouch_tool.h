// Applies an effect where it is brushed.
//
// For most effects the stroke holds the unchanged picture, and its dabs are the mask through which the effect
// shows; it changes colours, never the transparency. Smudging carries colour from dab to dab; inpainting and
// warping change the picture at once.
#pragma once

#include <array>
#include <map>
#include <memory>

#include "viewer/brushes/cursor_tool.h"

namespace pixolan {

class TPXWarper;

enum TPXRetouchMode : uint8_t {
    pxrmSmudge,
    pxrmBlur,
    pxrmMotionBlur,
    pxrmAutoSharpen,
    pxrmSharpen,
    pxrmUnsharpen,
    pxrmSmooth,
    pxrmPixelize,
    pxrmBrightness,
    pxrmSaturation,
    pxrmWave,
    pxrmPencilSketch,
    pxrmPXVisionInpaint,
    pxrmPXVisionSmooth,
    pxrmWarp,
    pxrmSwirl,
    pxrmCustom
};

class TPXRetouchToolInteraction : public TPXCursorToolInteraction {
public:
    explicit TPXRetouchToolInteraction(TPixolanView& parent);
    ~TPXRetouchToolInteraction() override;

    // Without the vision library, inpainting smudges, and a simpler filter does the smoothing.
    TPXRetouchMode RetouchMode() const { return fRetouchMode; }
    void SetRetouchMode(TPXRetouchMode mode);
    TPXCursorShape EffectiveBrushShape() const override;

    int SmudgePressure = 15; // from 20 on, the first colour is carried all the way
    double SmudgeBlur = 1;
    double BlurRadius = 5;
    double MotionBlurAngle = -1; // degrees; negative: along the stroke
    int MotionBlurRadius = 8;
    int MotionBlurSigma = 7;
    int AutoSharpenIntensity = 68;
    double AutoSharpenRate = 0.035;
    int SharpenIntensity = 10;
    int SharpenNeighbourhood = 4;
    double UnsharpenRadius = 4;
    double UnsharpenAmount = 1;
    double UnsharpenThreshold = 0.05;
    int SmoothRadius = 6;
    int PixelizeBlockSize = 10;
    int BrightnessAdjustment = 10;
    int SaturationAmount = 30; // percent more
    int WaveAmplitude = 10;
    int WaveLength = 10;
    int WavePhase = 0;
    bool PencilSketchGray = false;
    int PencilSketchLevels = 2;
    double PencilSketchThickness = 1;
    double PencilSketchAlpha = 0.1;
    double PencilSketchDensity = 0.5;
    int InpaintRangeSize = 4;
    int InpaintMethod = 0; // see InpaintBitmap
    double DenoiseFilterStrength = 10;
    double SwirlTwists = 1;

    // Retouching from code. Each method returns the client rectangle that it has changed.
    TRect StartPainting(int bmpX, int bmpY) { return BeginStroke({bmpX, bmpY}, true); }
    TRect AddToPainting(int bmpX, int bmpY) { return ContinueStroke({bmpX, bmpY}); }
    TRect EndPainting() { return EndStroke(); }

    void ApplyToBrushedArea(TPXBitmap& bitmap) override;

protected:
    TRect BeginStroke(TPoint point, bool userAction) override;
    TPXCursorShape NearestShape(TPXCursorShape shape) const override;
    TSize CurrentBrushSize() const override;
    TDabbing Dabbing() const override;
    std::pair<TMsgLanguageWords, TPXOperation> UndoName() const override {
        return {PXMsg_Retouch, pxopRetouch};
    }
    TRect OverlayAreaFor(const TRect& wanted) const override;
    void ColorNewArea(const TRect& area) override;
    void PaintDab(const TRect& dab) override;
    void FinishDirectStroke() override;
    void FreeStrokeBuffers() override;
    TRect AreaNeededFor(const TRect& part) const override;
    TRect AreaNeededToShow(const TRect& part) const override;
    std::vector<TRect> PartsToMerge(const TRect& area) override;
    void PrepareForEffect(TPXBitmap& stroke, const TRect& place) override;
    void MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const override;

private:
    TPXRetouchMode EffectiveMode() const;
    int BlockSize() const; // of the effects that work in blocks
    TRect WholeBlocks(const TRect& rect) const;
    std::optional<double> EffectReach() const;
    double MotionAngle() const;
    void ApplyEffect(TPXBitmap& colors);
    void ApplyCustomEffect(TPXBitmap& bitmap);
    void Sketch(TPXBitmap& block) const;
    void DrawSketch(TPXBitmap& block, TPoint place) const;
    void SketchAtOnce(const std::vector<TRect>& blocks);
    void Smudge(const TRect& dab);
    void ClearHiddenColorsUnder(const TRect& dab);
    int InpaintRange() const { return std::clamp(InpaintRangeSize, 1, LargestSide); }
    void Inpaint(const TRect& dab);
    void InpaintStroke();
    std::unique_ptr<TPXBitmap> Inpainted(const TRect& area, const TStrokeOverlay& hole) const;
    void Warp(const TRect& dab);
    void ShowWarp();

    TPXRetouchMode fRetouchMode = pxrmSmudge;
    bool fHasVision = false;
    std::unique_ptr<TPXBitmap> fCarried; // the colour on the smudging finger
    TPoint fSmudgePreviousPt;
    std::unique_ptr<TPXWarper> fWarper;
    TPoint fWarpOrigin; // the top left corner of the warper's part of the picture
    bool fHasWarped = false;
    TPoint fEffectPlace; // of the piece that the effect is applied to
    std::map<std::array<int, 4>, std::unique_ptr<TPXBitmap>> fSketches; // of this stroke, by place and size
};

}
