// Bends the picture so that it follows each of the grips on the outline of a rectangle. Needs the vision
// library.
#pragma once

#include <memory>
#include <vector>

#include "viewer/tools/crop_tool.h"

namespace pixolan {

// What fills the places that the picture has left.
enum TPXTransformToolFillMode : uint8_t { pxtfFixedColor, pxtfReplicate };

class TPXTransformToolInteraction : public TPXUserInteraction {
public:
    explicit TPXTransformToolInteraction(TPixolanView& parent);
    ~TPXTransformToolInteraction() override;

    bool DrawGuides = false; // between opposite grips
    bool LiveUpdate = false; // the picture follows while a grip is dragged, not only when it is let go
    int GripCount() const { return fGripCount; }
    void SetGripCount(int count); // 4, 8 or 12; starts again
    TPXTransformToolFillMode FillMode() const { return fFillMode; }
    void SetFillMode(TPXTransformToolFillMode mode);
    TColor FillColor() const { return fFillColor; }
    void SetFillColor(TColor color);

    // Returns unselected, creating or selected.
    TPXCropToolInteractionState State() const { return fState; }
    bool Selected() const { return fState == pxctisSELECTED; }
    void SetSelected(bool selected); // false cancels, true does nothing
    // Pixels of the layer's own bitmap. Less than 10 across or down selects nothing.
    void SetSelection(int x1, int y1, int x2, int y2);
    // The middle of a grip in client pixels. Grips are numbered clockwise from the top left; both methods
    // raise for other indexes.
    TPoint GetGripRect(int index) const;
    void SetGripRect(int index, TPoint point);

    // Raises without the vision library, and stays off without a picture.
    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void BeforePaintBackBuffer(TPXBitmap& backBuffer) override { fRendering.PutBack(backBuffer); }
    void PaintBackBuffer(TPXBitmap& backBuffer) override;
    bool Enact() override;  // keeps the bent picture
    void Cancel() override; // restores the old picture
    void Leave() override;
    void Reset() override;
    TPXInteractionState InteractionState() const override {
        return fState != pxctisUNSELECTED ? pxisTransforming : pxisNone;
    }

private:
    void PlaceGrips(const TDRect& corners);
    size_t CheckedGrip(int index) const;
    TRect GripRect(size_t index) const;
    int GripAt(TPoint point) const;
    void ApplyWarp();
    void GiveUp();

    TPXCropToolInteractionState fState = pxctisUNSELECTED;
    bool fSelectionValid = false; // there are grips to draw
    int fGripCount = 12;
    std::vector<TDPoint> fGripsSrc; // the places before any was dragged
    std::vector<TDPoint> fGrips;
    int fActiveGrip = -1;
    TPinnedPoint fPress;      // the press that begins a frame
    TDPoint fMouseDownCoords; // in the bitmap, like the grips
    TPXTransformToolFillMode fFillMode = pxtfReplicate;
    TColor fFillColor = clBlack;
    // The picture from before the first warp, from which every warp starts.
    std::unique_ptr<TPXBitmap> fOriginalBitmap;
    bool fSavedUndo = false;
    TLayerRef fLayer;
    TUprightLayer fUpright;
    TKeptRendering fRendering;
};

}
