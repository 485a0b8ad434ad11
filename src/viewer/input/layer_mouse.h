// Moving, resizing and turning layers with the mouse, and selecting them by a rectangle.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include <QUuid>

#include "platform/controls/input.h"
#include "processing/component/operation_codes.h"
#include "viewer/layout/pinned_point.h"
#include "viewer/view_types.h"

namespace pixolan {

class TGroupTurn;
class TPXLayer;
enum TPXUndoSource : uint8_t;

// The operation of the hint that shows a layer's measurements.
inline constexpr int RulerHintOperation = 800;

// Points are client pixels. A drag changes the view's current layer and all selected ones. This class keeps
// no pointers to them, so a handler may remove layers.
class TLayerMouse {
public:
    explicit TLayerMouse(TPixolanView& view) : fView(view) {}

    void Press(TShiftState shift, TPoint point);
    // Handles a press that only selects a layer.
    void Pick(TShiftState shift, TPoint point);
    // Makes the drag that follows move the selected layers, after a tool has taken the press.
    void StartMoving();
    // Changes `point` where layers snap.
    void Drag(TShiftState shift, TPoint& point);
    void Release(TShiftState shift, TPoint point);
    void Hover(TPoint point);
    // Ends the drag after an undo: the rest of the drag would have no undo step.
    void EndWhenUndone();

    TPXInteractionState State() const { return fState; }
    bool IsTransforming() const { return fState != pxisNone && fState != pxisMovingLayerCenter; }
    // Draws the rectangle that selects layers while the user drags one.
    void PaintRubberBand(TPXBitmap& dest) const;

    // Makes the other arm of an angle turn.
    bool RotatesAlternate = false;

private:
    bool Can(TPXMouseInteractLayerItem item) const;
    bool Wants(TPXLayerOption option) const;
    int LayerAt(TPoint point) const;
    bool IsBesideCorner(TPoint point) const;
    TPoint RotationCenter() const;
    TRect RubberBand() const;

    bool BeginResizing(TPoint point);
    bool BeginRotating(TPoint point);
    void BeginMoving(TShiftState shift, TPoint point);
    void HoldAt(TDPoint held);
    int CopyLayer(int index);

    void SaveUndoOnce(TMsgLanguageWords caption, TPXUndoSource source, TPXOperation operation);
    void EndWhenAnotherIsCurrent();
    void ShowHint(TPXOperation operation, const QString& text, const char* widest, TPoint point);
    void SnapMouseToLayerPos(TPoint& point) const;
    void Move(TPoint& point);
    void MoveSelectedLayers(int dx, int dy);
    void MoveRotationCenter(TPoint point);
    void RotateSelectedLayers(bool snap, TPoint point);
    void Resize(TShiftState shift, TPoint& point);

    // Resizing: layer_resizing.cpp
    struct TStretch;
    // `placed` is the current layer, or a copy of it from before the drag.
    TDPoint HeldGrip(const TPXLayer& placed) const;
    std::shared_ptr<TPXLayer> BeforeResizing(TPXLayer& layer);
    bool KeepsAspect(const TPXLayer& layer, bool modifier) const;
    TStretch StretchOf(const TPXLayer& placed, TPoint point, bool keepAspect,
                       const std::optional<TDRect>& group) const;
    void ResizeLayersByGrip(TPoint point, bool modifier);
    // Returns the area that layers must not leave, if there is one.
    std::optional<TDRect> Limits() const;

    TPixolanView& fView;
    TPXInteractionState fState = pxisNone;
    bool fDragSelectingLayers = false;
    bool fMovResRotLayerStarted = false;
    QUuid fDraggedLayer; // the current layer at the drag's first change
    TPXGrip fLayerResizing = pxNone;
    double fLayersResizingAR = 1; // height / width
    // Copies of layers that are resized together, from before the drag. When the mouse comes back, the layers
    // get their old sizes again.
    std::map<QUuid, std::shared_ptr<TPXLayer>> fBeforeResizing;
    // The distance from the held grip, or from the position of a moved layer, to the pressed point, in pixels
    // of the picture.
    TDPoint fFromHeld;
    TPinnedPoint fRotatingLayerCenter;
    std::shared_ptr<const TGroupTurn> fGroupTurn;
    double fRotatingLayerOffset = 0; // degrees from the layer's angle to the mouse's
};

}
