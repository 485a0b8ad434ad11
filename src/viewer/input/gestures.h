// Touch gestures of the views, and their settings.
#pragma once

#include <cfloat>
#include <cstdint>

#include "platform/geometry.h"
#include "platform/set.h"

namespace pixolan {

enum TPXGestureFlag : uint8_t { pxgfBegin, pxgfInertia, pxgfEnd };
using TPXGestureFlags = TSet<TPXGestureFlag, uint8_t>;

enum TPXGestureID : uint8_t {
    pxgiBegin,
    pxgiEnd,
    pxgiZoom,
    pxgiPan,
    pxgiRotate,
    pxgiTwoFingerTap,
    pxgiPressAndTap
};

struct TPXGesture {
    TPXGestureFlags Flags;
    TPXGestureID ID = pxgiPan;
    TPoint Location; // screen pixels
    // For zooming, the distance of the fingers. For turning, the angle since the beginning,
    // counter-clockwise: 0 to 65535 stand for -2 pi to 2 pi.
    int Value = 0;
    TPoint Inertia; // pixels a second
};

struct TPXGestureOptions {
    bool Inertia = false; // the movement goes on after a flick
    double Multiplier = 1;
    bool SnapValues = true;
    double SnapDelta = 5;
};

struct TPXGesturePanOptions : TPXGestureOptions {
    TRect BoundingBox{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    bool PanWithSingleFingerVertically = true;
    bool PanWithSingleFingerHorizontally = true;
};

struct TPXGestureZoomOptions : TPXGestureOptions {
    double Min = 1; // percent
    double Max = 8000;
    bool ZoomAtPinch = true;
    double ApplySnap(double percent) const; // snaps to 100
};

struct TPXGestureLayerRotateOptions : TPXGestureOptions {
    double Min = -DBL_MAX; // degrees
    double Max = DBL_MAX;
    double ApplySnap(double degrees) const; // snaps to multiples of 45
};

struct TPXGestureLayerMoveOptions : TPXGestureOptions {
    TRect BoundingBox{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX};
    double ApplySnap(double position) const; // snaps to 0
};

// All gestures are off at first.
class TPXViewerGestures {
public:
    TPXGesturePanOptions Pan{{.Inertia = true, .SnapValues = false, .SnapDelta = 0}};
    TPXGestureZoomOptions Zoom{{.Inertia = true}};
    TPXGestureLayerRotateOptions LayerRotate;
    TPXGestureLayerMoveOptions LayerMove;

    bool ZoomEnabled = false;
    bool LayerRotateEnabled = false;
    // The same movement pans the view or moves a layer, so enabling one switches the other off.
    bool PanEnabled() const { return fDrag == TDrag::Pans; }
    void SetPanEnabled(bool enabled) { SetDrag(TDrag::Pans, enabled); }
    bool LayerMoveEnabled() const { return fDrag == TDrag::MovesLayer; }
    void SetLayerMoveEnabled(bool enabled) { SetDrag(TDrag::MovesLayer, enabled); }
    bool Enabled() const { return ZoomEnabled || LayerRotateEnabled || fDrag != TDrag::DoesNothing; }

private:
    enum class TDrag : uint8_t { DoesNothing, Pans, MovesLayer };
    void SetDrag(TDrag drag, bool enabled) {
        fDrag = enabled ? drag : fDrag == drag ? TDrag::DoesNothing : fDrag;
    }

    TDrag fDrag = TDrag::DoesNothing;
};

}
