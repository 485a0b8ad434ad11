// Draws a new layer by dragging, or a rectangle or an ellipse that shows its area while the button is held.
#pragma once

#include "viewer/layers/fax.h"
#include "viewer/pxxUserInteractions.h"
#include "viewer/tools/draft_layer.h"

namespace pixolan {

class TPXLayerCreateInteraction : public TPXUserInteraction {
public:
    explicit TPXLayerCreateInteraction(TPixolanView& parent) : TPXUserInteraction(parent), fDraft(parent) {}

    // The view sets these two by its mouse mode.
    TPXLayerKind LayerKind = pxlkShape;
    bool IsRuler = false;
    // Pixels of the picture. Sizes above 0 are locked, unless LockAspectRatio is above 0, which has no other
    // effect.
    int LockWidth = 0;
    int LockHeight = 0;
    double LockAspectRatio = -1;
    // The state before the last text was drawn. It comes back when nothing is written.
    struct TBeforeText {
        TFax Fax; // its `Newcomer` is the text
        QByteArray Selected;
    };
    TBeforeText BeforeText;

    bool Active() const { return fDraft.Exists(); }
    // Whether a press at `point` begins a new layer, and isn't meant for an existing one.
    bool BeginsAt(TPoint point) const { return fEnabled && !IsForLayerHandling(point); }
    const TDraftLayer& Draft() const { return fDraft; }
    int CreatingLayerIndex() const { return fDraft.Index(); } // -1: none
    // The area that has been dragged out, in pixels of the picture.
    int SelX() const { return Sel().x; }
    int SelY() const { return Sel().y; }
    int SelWidth() const { return Sel().width; }
    int SelHeight() const { return Sel().height; }
    void SetSel(int x, int y, int width, int height); // the drag keeps its direction

    void SetEnabled(bool enabled) override;
    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) override;
    bool NeedLayerBox(int layer) override { return !IsRuler && layer == fDraft.Index(); }
    bool ImageChangedExclusive(int changeSource) override {
        return changeSource == pxicLayers && Active() && !fDraft.HaveOthersChanged();
    }
    bool Enact() override;
    void Cancel() override;
    void MakeWay() override;
    void Reset() override;
    TPXInteractionState InteractionState() const override;

private:
    bool Wants(TPXLayerOption option) const;
    bool Stamps() const { return !IsRuler && Wants(loStampMode); }
    double CreationAspectRatio() const;
    TPXRectangle Sel() const;
    bool IsForLayerHandling(TPoint point) const;
    void ApplyLocks();
    TPoint Snapped(TPoint point) const;
    void Step();
    TDRect TargetBox(const TPXLayer& layer) const;
    void ReportStep();
    bool IsBigEnough() const;
    bool LoadChosenImage();
    void GiveUp();
    void StopCreating();

    TDraftLayer fDraft;
    bool fCreatingLayer = false; // from the press on
    TPoint fScreenPt1;           // where the drag began
    TPoint fScreenPt2;
    TPinnedPoint fAnchor; // keeps fScreenPt1 on its pixel of the picture between two steps
    TPoint fLastMousePos;
    TShiftState fLastShift;
    int fPreviousLayer = 0;
};

}
