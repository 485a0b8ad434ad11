// Paints with a colour, a gradient, a spray, a texture or a picture, or erases.
#pragma once

#include "viewer/brushes/cursor_tool.h"

namespace pixolan {

struct TGrain;

constexpr bool IsEraser(TPXBrushFill fill) {
    return fill == pxbfEraser || fill == pxbfSmartEraser;
}

// Whether a stroke is painted over the picture, or replaces it together with its transparency.
enum TPXTransparencyMode : uint8_t { pxtmCompositing, pxtmReplace };

class TPXBrushToolInteraction : public TPXCursorToolInteraction {
public:
    explicit TPXBrushToolInteraction(TPixolanView& parent);

    TPXBrushFill BrushFill() const { return fBrushFill; }
    void SetBrushFill(TPXBrushFill fill);
    // Returns the eraser while the right button erases, and solid when the brush's picture is missing.
    TPXBrushFill EffectiveBrushFill() const;
    TPXCursorShape EffectiveBrushShape() const override;
    double BrushRotate() const { return fBrushRotate; } // degrees
    void SetBrushRotate(double angle);
    bool BrushPreview() const { return fBrushPreview; } // the cursor shows a dab
    void SetBrushPreview(bool preview);
    TPXBitmap& BrushImage() { return fBrushImage; }

    TColor BrushColor = clBlack;
    TColor BrushColor2 = clSilver;
    TPXGDIPlusGradient BrushGradient = gpgVertical;
    bool BrushImageSizeLocked = true; // the picture keeps its own size
    bool AntiAlias = true;
    // Above 1: dabs snap to a grid of this many pixels. Below -1: they keep that distance.
    int BrushStep = 0;
    TPXTransparencyMode TransparencyMode = pxtmCompositing;
    double SprayDensity = 1.8; // points of a dab for each pixel of its smaller side
    int AlphaTextureMin = 12;
    int AlphaTextureMax = 84;
    double EraserOpacity = 1;
    TColor EraserColor = clDefault; // of erased pixels; clDefault: the view's background, clNone: unchanged
    TPXEnabled RightButtonEraser = enAuto;

    // Painting from code. Each method returns the client rectangle that it has changed.
    TRect StartPainting(int bmpX, int bmpY) { return BeginStroke({bmpX, bmpY}, true); }
    TRect AddToPainting(int bmpX, int bmpY) { return ContinueStroke({bmpX, bmpY}); }
    TRect EndPainting() { return EndStroke(); }

protected:
    TRect BeginStroke(TPoint point, bool userAction) override;
    TRect ContinueStroke(TPoint point) override;
    TPXCursorShape NearestShape(TPXCursorShape shape) const override { return shape; }
    TSize CurrentBrushSize() const override;
    TPXBrushSample OwnSample() const override;
    std::unique_ptr<TPXBitmap> DrawSample(const TPXBrushSample& sample) const override;
    void ShowBrushCursor() override;
    bool ErasesWith(TMouseButton button, bool pen) const override;
    void OpacityChanged() override { fBrushTempSrc.reset(); }
    TDabbing Dabbing() const override;
    std::pair<TMsgLanguageWords, TPXOperation> UndoName() const override;
    TRect OverlayAreaFor(const TRect& wanted) const override { return wanted; }
    void ColorNewArea(const TRect& area) override;
    void PaintDab(const TRect& dab) override;
    void FreeStrokeBuffers() override { fBrushTempSrc.reset(); }
    void MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const override;

private:
    bool LacksItsImage() const;
    bool IsTurnedShape() const;
    bool HasSoftEdge() const { return AntiAlias || fBrushShape == pxcsRoundRect; }
    TRGB PaintColor() const;
    TGrain Grain(TPXCursorShape shape, TRGB color, int alphaMin, int alphaMax) const;
    std::unique_ptr<TPXBitmap> DrawGrainySample(const TPXBrushSample& sample) const;
    const TPXBitmap& DabSource(TSize size);
    void SampleEraserKey(TPoint point);
    void EraseKeyColor(const TRect& dab);

    TPXBrushFill fBrushFill = pxbfSolid;
    double fBrushRotate = 0;
    bool fBrushPreview = false;
    TPXBitmap fBrushImage;
    TRGB fEraserKeyColor{};
    std::unique_ptr<TPXBitmap> fBrushTempSrc; // the dab of this stroke
};

}
