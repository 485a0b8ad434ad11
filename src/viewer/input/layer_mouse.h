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

// Of the hint that shows what a layer measures.
inline constexpr int RulerHintOperation = 800;

// Points are client pixels. What is dragged is the view's current layer with all that are selected, so a
// handler that removes layers leaves nothing dangling here.
class TLayerMouse {
public:
    explicit TLayerMouse(TPixolanView& view) : fView(view) {}

    void Press(TShiftState shift, TPoint point);
    // A press that only chooses the layer.
    void Pick(TShiftState shift, TPoint point);
    // In place of a press that a tool has taken: the drag that follows moves the selected layers.
    void StartMoving();
    // `point` is snapped where layers snap.
    void Drag(TShiftState shift, TPoint& point);
    void Release(TShiftState shift, TPoint point);
    void Hover(TPoint point);
    // What the mouse moved from then on would have no undo step.
    void EndWhenUndone();

    TPXInteractionState State() const { return fState; }
    bool IsTransforming() const { return fState != pxisNone && fState != pxisMovingLayerCenter; }
    // Draws the rectangle that is selecting layers, if one is.
    void PaintRubberBand(TPXBitmap& dest) const;

    // The other arm of an angle is the one that turns.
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

    // layer_resizing.cpp
    struct TStretch;
    // `placed`: the current layer, or how that was before.
    TDPoint HeldGrip(const TPXLayer& placed) const;
    std::shared_ptr<TPXLayer> BeforeResizing(TPXLayer& layer);
    bool KeepsAspect(const TPXLayer& layer, bool modifier) const;
    TStretch StretchOf(const TPXLayer& placed, TPoint point, bool keepAspect,
                       const std::optional<TDRect>& group) const;
    void ResizeLayersByGrip(TPoint point, bool modifier);
    // What layers must stay within, if anything.
    std::optional<TDRect> Limits() const;

    TPixolanView& fView;
    TPXInteractionState fState = pxisNone;
    bool fDragSelectingLayers = false;
    bool fMovResRotLayerStarted = false;
    QUuid fDraggedLayer; // since then
    TPXGrip fLayerResizing = pxNone;
    double fLayersResizingAR = 1; // height / width
    // Layers that are resized together, as they were when that began: they come back to it with the mouse.
    std::map<QUuid, std::shared_ptr<TPXLayer>> fBeforeResizing;
    // From the grip that is held, or from the position of a layer that is moved, to where the mouse took
    // hold, in pixels of the picture.
    TDPoint fFromHeld;
    TPinnedPoint fRotatingLayerCenter;
    std::shared_ptr<const TGroupTurn> fGroupTurn;
    double fRotatingLayerOffset = 0; // from the layer's angle to that of the mouse
};

}
