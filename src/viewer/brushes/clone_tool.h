// The clone stamp: the first click says where to copy from, the strokes after it where to.
#pragma once

#include "viewer/brushes/cursor_tool.h"

namespace pixolan {

enum TPXCloneToolInteractionState : uint8_t { pxclUnselected, pxclSourceSelected, pxclDestSelected };

class TPXCloneToolInteraction : public TPXCursorToolInteraction {
public:
    explicit TPXCloneToolInteraction(TPixolanView& parent);

    TPXCloneToolInteractionState State() const { return fCloneState; }
    bool SourceSelected() const { return fCloneState != pxclUnselected; }
    // The next stroke begins with what lies there.
    TPoint SourcePoint() const { return fCloneSourcePt; }
    void SetSourcePoint(TPoint point);
    // From where a stroke paints to where it copies from.
    TPoint SourceOffset() const { return fCloneSourceOffset; }
    void SetSourceOffset(TPoint offset);
    // Where the source lies outside the picture nothing is painted, in place of the view's background.
    bool ClipToBounds = false;

    // Cloning from code. True when something has changed.
    bool StartCloning(int bmpX, int bmpY) { return !BeginStroke({bmpX, bmpY}, true).IsEmpty(); }
    bool AddToCloning(int bmpX, int bmpY) { return !ContinueStroke({bmpX, bmpY}).IsEmpty(); }
    bool EndCloning(bool deselectAfter);

    void MouseMove(TShiftState shift, int x, int y, bool captured) override;
    void PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift, int x, int y,
                      int pressure) override;
    void PaintRect(const TRect& updateRect) override;
    void Cancel() override; // forgets the source too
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
    // What the source was chosen in.
    TLayerRef fSourceLayer;
    TSize fSourceSize;
};

}
