// The clone stamp: the first click chooses the source, and later strokes copy from there.
#pragma once

#include "viewer/brushes/cursor_tool.h"

namespace pixolan {

enum TPXCloneToolInteractionState : uint8_t { pxclUnselected, pxclSourceSelected, pxclDestSelected };

class TPXCloneToolInteraction : public TPXCursorToolInteraction {
public:
    explicit TPXCloneToolInteraction(TPixolanView& parent);

    TPXCloneToolInteractionState State() const { return fCloneState; }
    bool SourceSelected() const { return fCloneState != pxclUnselected; }
    // The next stroke begins to copy from this point.
    TPoint SourcePoint() const { return fCloneSourcePt; }
    void SetSourcePoint(TPoint point);
    // The distance from where a stroke paints to where it copies from.
    TPoint SourceOffset() const { return fCloneSourceOffset; }
    void SetSourceOffset(TPoint offset);
    // Paints nothing, instead of the view's background, where the source lies outside the picture.
    bool ClipToBounds = false;

    // Cloning from code. Each method returns true when something has changed.
    bool StartCloning(int bmpX, int bmpY) { return !BeginStroke({bmpX, bmpY}, true).IsEmpty(); }
    bool AddToCloning(int bmpX, int bmpY) { return !ContinueStroke({bmpX, bmpY}).IsEmpty(); }
    bool EndCloning(bool deselectAfter);

    void MouseMove(TShiftState shift, int x, int y, bool captured) override;
    void PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift, int x, int y,
                      int pressure) override;
    void PaintRect(const TRect& updateRect) override;
    void Cancel() override; // also forgets the source
    void ImageChanged(int changeSource) override;

protected:
    TRect BeginStroke(TPoint point, bool userAction) override;
    TRect ContinueStroke(TPoint point) override;
    std::pair<TMsgLanguageWords, TPXOperation> UndoName() const override {
        return {PXMsg_CloneBrushTool, pxopCloneBrush};
    }
    TRect OverlayAreaFor(const TRect& wanted) const override;
    void PaintDab(const TRect& dab) override;

private:
    void ChooseSource(TPXCloneToolInteractionState state);
    bool HasItsSource() const;
    TPoint MarkerCenter() const;
    TSize MarkerSize() const;
    void MoveMarker(TPoint mouse);

    TPXCloneToolInteractionState fCloneState = pxclUnselected;
    TPoint fCloneSourcePt;
    TPoint fCloneSourceOffset;
    TPoint fMouse;              // client pixels
    TRect fCloneLastSourceRect; // where the marker was drawn
    // The layer in which the source was chosen, and the size of its picture.
    TLayerRef fSourceLayer;
    TSize fSourceSize;
};

}
