// Lines, polylines and angles point by point: draws new ones, measures with them, and edits existing ones.
//
//   mouse, keys, stopping   layer_points.cpp
//   drawing and measuring   layer_points_creating.cpp
//   editing                 layer_points_editing.cpp
#pragma once

#include <memory>

#include "viewer/pxxUserInteractions.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

class TMemoryStream;
class TPXAngleLayer;
class TPXLineLayer;
class TPXPolylineLayer;

class TPXLayerPointsInteraction : public TPXUserInteraction {
public:
    explicit TPXLayerPointsInteraction(TPixolanView& parent);
    ~TPXLayerPointsInteraction() override;

    // The view sets these by its mouse mode.
    TPXLayerKind LayerKind = pxlkLine;
    bool Continuous = false; // a polyline follows the drag instead of going from click to click
    bool CanCreate = false;
    bool CanEdit = false;
    bool IsRuler = false;

    bool Active() const { return fTask == TTask::Creating || fTask == TTask::Editing; }
    const TDraftLayer& Draft() const { return fDraft; }
    int EditingLayerPoint() const { return fEditingLayerPt; } // -1: none
    // Whether the clicked points make a figure without the point that follows the mouse.
    bool HasFigure() const;

    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    void MouseMove(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) override;
    bool DoubleClickExclusive(int x, int y) override;
    bool PopupMenuExclusive(TPoint mousePos) override;
    void PaintRect(const TRect& updateRect) override;
    bool NeedLayerBox(int layer) override;
    bool ImageChangedExclusive(int changeSource) override;
    bool Enact() override;
    void Cancel() override; // also restores an edited layer
    void Leave() override;
    void MakeWay() override;
    void Reset() override;
    TPXInteractionState InteractionState() const override;

private:
    enum class TTask : uint8_t { None, Creating, Editing, Bending };

    TPoint ClampToBackground(TPoint point) const;
    TPoint ToPicture(TPoint point) const;
    bool Snaps(TShiftState shift) const;
    void ShowHint(TPXLayer& layer, bool editing);
    void DeletePoint();
    void ClosePolyline(TPXPolylineLayer& polyline);
    void StopPoints();

    // Creating
    void StartCreating(TPoint point);
    void FixPoint(TPoint point);
    bool CreationStep(TShiftState shift, TPoint point);
    void TellOfCreating();
    bool FollowWithPolyline(TPXPolylineLayer& polyline, bool snap);
    bool FollowWithAngle(TPXAngleLayer& angle, bool snap);
    bool EndsAtRelease(TPoint point) const;
    bool IsWholeFigure() const;
    bool FinishCreating();

    // Editing
    bool PressToEdit(TShiftState shift, TPoint point);
    bool StartBending(TShiftState shift, TPoint point);
    void Bend(TShiftState shift, TPoint point);
    void BeginChanging(TTask task, int layer);
    void StartEditing(int layer, int pointIndex, TShiftState shift, TPoint point);
    void InsertAndEdit(int layer, int afterIndex, TPoint point);
    bool EditStep(TShiftState shift, TPoint point);
    void MovePolylinePoint(TPXPolylineLayer& polyline, TShiftState shift);
    bool EndEditing();
    void UndoEditing();

    TTask fTask = TTask::None;
    TPinnedPoint fScreenPt1;    // where the drawing or the drag began
    TPoint fScreenPt2;          // where the mouse is
    TPinnedPoint fScreenPtPrev; // the last point that was fixed
    std::optional<TPoint> fLastMousePos;
    bool fTakesMenu = false;

    TDraftLayer fDraft;
    int fCreatingPtCount = 0;          // fixed points; one more follows the mouse
    bool fCreatingPtConfirmed = false; // no point follows the mouse

    TLayerRef fEdited;
    int fEditingLayerPt = -1;
    int fCurvePointCount = 0; // points of the curve that replaces the edited point
    bool fHasMoved = false;   // since the press
    bool fHasChanged = false; // any point has been changed
    std::unique_ptr<TMemoryStream> fBeforeEditing;
    bool fSavedUndo = false;
};

}
