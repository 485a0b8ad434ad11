// The base of the tools that paint with a brush: the brush itself, retouching and cloning.
//
// A stroke is painted dab by dab into an overlay. Before each painting of the view, the overlay is merged
// into the current layer, so what shows while the mouse moves is what stays.
//
//   the brush, its cursor, mouse and pen   cursor_tool.cpp
//   the stroke                             cursor_tool_stroke.cpp
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <QElapsedTimer>

#include "foundation/pxwords.h"
#include "processing/component/operation_codes.h"
#include "viewer/brushes/painted_picture.h"
#include "viewer/brushes/stroke_overlay.h"
#include "viewer/pxxUserInteractions.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

// The brush paints a line along the drag, a finished dab for each move, or a dab for each press.
enum TPXPaintMode : uint8_t { pxpmContinuous, pxpmDiscrete, pxpmStamp };

enum TPXBrushFill : uint8_t {
    pxbfSolid,
    pxbfGradient,
    pxbfSpray,
    pxbfTextured,
    pxbfCenteredTexture,
    pxbfTexturedSpray,
    pxbfImage,
    pxbfEraser,
    pxbfSmartEraser
};

// The effects of a pen's pressure. With enAuto it changes the size while Alt is held, and the opacity while
// Ctrl is held.
struct TPXPenOptions {
    TPXEnabled BrushSizeEnabled = enAuto;
    double BrushSizeStrength = 0.75; // the share that is lost without any pressure
    TPXEnabled OpacityEnabled = enTrue;
    double OpacityStrength = 0.9;
};

// A brush to show. In the last four members, -1 stands for the tool's own value.
struct TPXBrushSample {
    int Width = 1;
    int Height = 1;
    TPXBrushFill Fill = pxbfSolid;
    TPXCursorShape Shape = pxcsCircle;
    TColor Color1 = clBlack;
    TColor Color2 = clNone;
    TPXGDIPlusGradient Gradient = gpgNone;
    double Rotate = 0;
    const TPXBitmap* Image = nullptr; // borrowed
    int Feathering = -1;
    double SprayDensity = -1;
    int TextureAlphaMin = -1;
    int TextureAlphaMax = -1;
};

// Sizes and points of strokes are pixels of the current layer's bitmap.
class TPXCursorToolInteraction : public TPXUserInteraction {
public:
    ~TPXCursorToolInteraction() override;

    // ---- The brush ----------------------------------------------------------------------------------------

    static constexpr int LargestSide = 9999;
    int BrushSize() const; // width * 10000 + height when they differ
    void SetBrushSize(int size);
    int BrushWidth() const { return fBrushSize.Width; }
    void SetBrushWidth(int width) { SetBrushSides(width, fBrushSize.Height); }
    int BrushHeight() const { return fBrushSize.Height; }
    void SetBrushHeight(int height) { SetBrushSides(fBrushSize.Width, height); }
    TPXCursorShape BrushShape() const { return fBrushShape; }
    void SetBrushShape(TPXCursorShape shape); // takes the nearest shape that the tool has
    virtual TPXCursorShape EffectiveBrushShape() const;
    int Feathering() const { return fFeathering; } // pixels over which the edge of a stroke fades
    void SetFeathering(int depth);
    int Transparency = 255; // of the whole stroke; 255 is opaque
    TPXRenderOperation Operation = pxlNormal;
    TPXPaintMode PaintMode = pxpmContinuous;
    TPXPenOptions PenEffects;

    // These include the effects of the pen's pressure.
    double CurrentOpacity() const;
    int CurrentBrushSizeX() const { return CurrentBrushSize().Width; }
    int CurrentBrushSizeY() const { return CurrentBrushSize().Height; }

    // Returns one dab, with an alpha channel.
    std::unique_ptr<TPXBitmap> GetBrushPreview() const { return GetBrushPreview(OwnSample()); }
    std::unique_ptr<TPXBitmap> GetBrushPreview(TPXBrushSample sample) const;
    void UpdateBrushCursor();

    // ---- As a tool ----------------------------------------------------------------------------------------

    bool Active() const { return fActive; }
    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    // Two strokes in quick succession aren't a double click.
    bool DoubleClickExclusive(int, int) override { return fPressed; }
    bool PopupMenuExclusive(TPoint mousePos) override;
    void PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift, int x, int y,
                      int pressure) override;
    void BeforePaintBackBuffer(TPXBitmap& backBuffer) override;
    void ImageChanged(int changeSource) override;
    // Restores the picture from before the stroke. Nothing is painted until the next press.
    void Cancel() override;
    void MakeWay() override;
    void Reset() override;
    TPXInteractionState InteractionState() const override { return fActive ? fKind.State : pxisNone; }

    // Applies the tool's effect to a piece of the stroke before this is merged.
    virtual void ApplyToBrushedArea(TPXBitmap&) {}

protected:
    struct TKind {
        TPXInteractionState State;
        TPXUserInteractionEvent Start, Step, End, Canceled;
    };
    TPXCursorToolInteraction(TPixolanView& parent, const TKind& kind);

    // Each method returns the client rectangle that it has changed, or an empty one when it did nothing.
    virtual TRect BeginStroke(TPoint point, bool userAction);
    virtual TRect ContinueStroke(TPoint point);
    TRect EndStroke();
    void DropStroke();

    // ---- What differs between the tools -------------------------------------------------------------------

    virtual TPXCursorShape NearestShape(TPXCursorShape shape) const;
    virtual TSize CurrentBrushSize() const;
    virtual TPXBrushSample OwnSample() const;
    virtual std::unique_ptr<TPXBitmap> DrawSample(const TPXBrushSample& sample) const;
    virtual void ShowBrushCursor();
    virtual bool ErasesWith(TMouseButton /*button*/, bool /*pen*/) const { return false; }
    virtual void OpacityChanged() {} // called for visible changes

    struct TDabbing {
        TSize Size;
        int Enlargement = 0;    // of single dabs, and of the margin around the stroke
        int Grid = 0;           // from 2 on, dabs snap to it
        int HoldDistance = 0;   // dabs stay where they are until the mouse is farther away than this
        int Spacing = 1;        // pixels from one dab of a line to the next
        bool OnlyAtEnd = false; // one dab at the end of each move
        bool AtRest = false;    // paints even when the mouse stays on its pixel
        bool Direct = false;    // paints into the picture, without the overlay
    };
    virtual TDabbing Dabbing() const { return {CurrentBrushSize()}; }
    virtual std::pair<TMsgLanguageWords, TPXOperation> UndoName() const = 0;
    // Returns the area that the overlay must cover when the stroke needs `wanted`.
    virtual TRect OverlayAreaFor(const TRect& wanted) const;
    virtual void ColorNewArea(const TRect& area);
    virtual void PaintDab(const TRect& dab) = 0;
    // Called before the end of a stroke that was painted directly.
    virtual void FinishDirectStroke() {}
    virtual void FreeStrokeBuffers() {}
    // Returns the area that `ApplyToBrushedArea` needs to get `part` right.
    virtual TRect AreaNeededFor(const TRect& part) const { return part; }
    // Like `AreaNeededFor`, but for a stroke that isn't finished and may be shown less exactly.
    virtual TRect AreaNeededToShow(const TRect& part) const { return AreaNeededFor(part); }
    // Returns the parts of an area that are merged one by one. A long stroke leaves most of its box
    // untouched.
    virtual std::vector<TRect> PartsToMerge(const TRect& area);
    // Called before the effect is applied to the piece of the stroke at `place`.
    virtual void PrepareForEffect(TPXBitmap& /*stroke*/, const TRect& /*place*/) {}
    // Both bitmaps are px24RGB with alpha, and have the same size.
    virtual void MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const;

    // ---- While a stroke is under way ----------------------------------------------------------------------

    struct TStroke {
        TLayerRef Layer;
        TRect PictureRect;
        TPXPixelFormat PictureFormat;
        TStrokeOverlay Overlay;
        TImagePatch Before;   // the picture without the stroke
        TRect Unmerged;       // painted, but not yet merged into the picture
        bool IsRough = false; // some parts were merged less exactly
        TPoint Start;
        TPoint Last;
        std::optional<TPXOperation> UndoStep; // the step that the stroke has saved
        bool Direct = false;
        bool HasGrown = false; // beyond its first dab
    };
    const TPXBitmap& Picture() const;
    // Converts a colour that the user has chosen to the colours of the picture.
    TRGB InPicture(TColor chosen) const;
    bool PictureIsOpaque() const; // has no alpha
    // Returns a part of the picture as it was before the stroke.
    std::unique_ptr<TPXBitmap> PictureBefore(const TRect& area) const;
    int FeatherReach() const;
    // `pixels` must lie within the picture.
    void ChangePicture(TPoint place, const TPXBitmap& pixels);

    std::unique_ptr<TStroke> fStroke;
    TSize fBrushSize{50, 50};
    TPXCursorShape fBrushShape = pxcsCircle;
    int fFeathering = 2;
    bool fTemporaryEraseMode = false;

private:
    static constexpr int FullPressure = 1024;

    void SetBrushSides(int width, int height);
    bool StrokeMouseDown(int x, int y);
    bool StrokeMouseMove(TShiftState shift, int x, int y);
    bool StrokeMouseUp();
    int SnapGrid() const;
    void TakePressure(TShiftState shift, int pressure);

    void OpenStroke(TPoint point);
    bool StrokeHasItsPicture() const;
    TRect PaintStrokeTo(TPoint point);
    void SaveUndoStep();
    void PaintLine(TPoint from, TPoint to, const TDabbing& dabbing);
    enum class TMerging : uint8_t { ToShow, ToKeep };
    void MergeOverlay(TRect area, TMerging merging);
    void MergePart(const TRect& part, const TRect& needed);
    void TellOfChange(const TStroke* stroke);
    TRect ToClient(const TRect& rect) const;
    TRect ShownArea(const TRect& rect) const;

    TKind fKind;
    bool fActive = false;
    bool fPressed = false; // the button is held, and the stroke wasn't cancelled
    TMouseButton fButton = mbLeft;
    bool fTakesMenu = false;
    bool fUndoPending = false; // the step is saved when a dab touches the picture
    // The undo data that all dabs since the press share, as long as nothing else changes the picture.
    std::shared_ptr<TImagePatch> fStep;
    TPoint fSnapOffset;
    std::optional<TPoint> fLastStepPt;
    bool fPenMode = false;
    QElapsedTimer fPenModeLast;
    int fPenCurrentSizePressure = FullPressure;
    int fPenCurrentOpacPressure = FullPressure;
};

}
