// A frame that is dragged out, sized, moved and turned over the current layer, which is then cut to it.
//
//   the frame under the mouse    crop_tool.cpp, with the geometry of crop_frame.h
//   cutting                      crop_tool_enact.cpp
#pragma once

#include <functional>
#include <span>

#include "viewer/pxxUserInteractions.h"
#include "viewer/tools/crop_frame.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

enum TPXCropToolInteractionState : uint8_t {
    pxctisUNSELECTED,
    pxctisCREATING,
    pxctisSELECTED,
    pxctisTOP_LEFT_SIZE,
    pxctisTOP_SIZE,
    pxctisTOP_RIGHT_SIZE,
    pxctisRIGHT_SIZE,
    pxctisBOTTOM_RIGHT_SIZE,
    pxctisBOTTOM_SIZE,
    pxctisBOTTOM_LEFT_SIZE,
    pxctisLEFT_SIZE,
    pxctisROTATE,
    pxctisMOVING
};

enum TPXCropToolOption : uint8_t {
    pxcoAllowResizing,
    pxcoAllowRotating,
    pxcoAllowMoving,
    pxcoSideGripsRespectLocks,
    pxcoSizeLocksAreMinimums,
    pxcoLimitToBounds,
    pxcoAllowPerspectiveWraps,
    pxcoRotationGrip // without it, a drag anywhere beside the frame turns it
};
using TPXCropToolOptions = TSet<TPXCropToolOption, uint8_t>;

// In perspective each corner moves alone, and the area between the corners is straightened.
enum TPXCropToolInteractionMode : uint8_t { pxctmRectangle, pxctmPerspective };

class TPXCropToolInteraction : public TPXUserInteraction {
public:
    explicit TPXCropToolInteraction(TPixolanView& parent);

    TPXCropToolOptions Options{pxcoAllowResizing, pxcoAllowRotating, pxcoAllowMoving};
    bool DrawGuides = true;      // at the thirds
    double LockAspectRatio = -1; // width / height as seen; these three lock only when they are above 0
    int LockWidth = 0;           // pixels of the picture
    int LockHeight = 0;
    double Rotation = 0; // degrees, counter-clockwise
    TPXAntialiasMode AntialiasMode = pxrFast;
    TPXCropToolInteractionMode Mode() const { return fMode; }
    void SetMode(TPXCropToolInteractionMode mode);

    TPXCropToolInteractionState State() const { return fState; }
    bool Selected() const { return fState == pxctisSELECTED; }
    void SetSelected(bool selected); // false cancels, true does nothing

    // The frame in pixels of the layer's own bitmap, before it is turned. The corners of a rectangle are its
    // outermost pixels, those of a frame in perspective are positions.
    TCropFrame BitmapPolygon() const;
    TRect GetBitmapPolygon() const { return CutRect(); }
    void SetBitmapPolygon(const TRect& rect);
    // Both raise unless there are four points.
    void GetBitmapPolygon(std::span<TDPoint> points) const;
    void SetBitmapPolygon(std::span<const TDPoint> points);
    // The outline of what will be cut: before it is turned, as it is shown, and as it is shown but in pixels
    // of the bitmap. The first two are in client pixels.
    TCropFrame ScreenPolygon() const { return ToScreen(fFrame); }
    TCropFrame RotatedPolygon() const { return Turned(ScreenPolygon(), Rotation); }
    TCropFrame RotatedBitmapPolygon() const { return ToBitmap(RotatedPolygon()); }

    void Crop() { Enact(); }

    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void BeforePaintBackBuffer(TPXBitmap& backBuffer) override { fRendering.PutBack(backBuffer); }
    void PaintBackBuffer(TPXBitmap& backBuffer) override;
    void ImageChanged(int changeSource) override;
    // Also returns false when the corners enclose nothing; the frame then stays.
    bool Enact() override;
    void Cancel() override;
    void Reset() override;
    TPXInteractionState InteractionState() const override {
        return fState != pxctisUNSELECTED ? pxisCropping : pxisNone;
    }

private:
    using TPXUserInteraction::ToBitmap, TPXUserInteraction::ToScreen;
    TCropFrame ToScreen(TCropFrame frame) const;
    TCropFrame ToBitmap(TCropFrame frame) const;
    TDPoint ScreenPixelsPerPixel() const;
    void Select(const TCropFrame& frame);
    void Clear();
    void GiveUp();

    TDPoint BelowFrame(double distance) const;
    TRect RotationGripRect() const;
    TPXCropToolInteractionState HitTest(TPoint point) const;
    void Hover(TPoint point);
    void Create(TShiftState shift, TPoint point);
    void Resize(TShiftState shift, TPoint point);
    void TakeFrame(TCropFrame frame, TPXGrip grip, TShiftState shift);
    void TakePixels();
    double Overhang() const;
    void TakeShare(const std::function<void(double share)>& take);
    void Rotate(TShiftState shift, TPoint point);
    void Move(TPoint point);

    TRect CutRect() const;
    bool CutsQuadrilateral() const;
    bool CutBitmap();

    TPXCropToolInteractionMode fMode = pxctmRectangle;
    TPXCropToolInteractionState fState = pxctisUNSELECTED;
    // The frame's outer edge in pixels of the bitmap. It stays on the picture when the view zooms or scrolls.
    TCropFrame fFrame;
    bool fSelectionValid = false; // a frame has been dragged out
    double fAspectRatio = 1;
    bool fPictureWasCut = false;
    TKeptRendering fRendering;
    TUprightLayer fUpright;

    // The state at the press. Places are kept in the bitmap, as the view may scroll or zoom during a drag.
    TPinnedPoint fPress; // the press that begins a frame
    TDPoint fMouseDownCoords;
    TCropFrame fMouseDownFrame;
    double fMouseDownRotation = 0;
};

}
