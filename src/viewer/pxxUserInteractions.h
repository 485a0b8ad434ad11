// The tools that the user works with in a view, and the list through which the view drives them.
//
//   the base and the list ......... pxxUserInteractions.cpp
//   brush, retouching, cloning .... brushes/
//   all other tools ............... tools/; what a new one needs: tools/tool_support.h
#pragma once

#include <memory>
#include <typeinfo>
#include <vector>

#include "platform/controls/cursors.h"
#include "platform/controls/input.h"
#include "platform/events.h"
#include "viewer/view_types.h"

namespace pixolan {

class TPXBitmap;
class TPixolanView;

// The view passes each event to every enabled tool, in the order of the list.
//
// The "Exclusive" methods return true when the tool has taken the event: the view's own behaviour and the
// exclusive methods of later tools then don't run. Coordinates are client pixels.
class TPXUserInteraction {
public:
    explicit TPXUserInteraction(TPixolanView& parent) : fParent(parent) {}
    virtual ~TPXUserInteraction() = default;
    TPXUserInteraction(const TPXUserInteraction&) = delete;
    TPXUserInteraction& operator=(const TPXUserInteraction&) = delete;

    bool Enabled() const { return fEnabled; }
    virtual void SetEnabled(bool enabled) { fEnabled = enabled; }
    // Whether the tool's work is cancelled when the user takes another tool.
    bool CancelOnModeChange() const { return fCancelOnModeChange; }

    virtual bool MouseDownExclusive(TMouseButton, TShiftState, int /*x*/, int /*y*/) { return false; }
    virtual void MouseDown(TMouseButton, TShiftState, int /*x*/, int /*y*/) {}
    virtual bool MouseMoveExclusive(TShiftState, int /*x*/, int /*y*/, bool /*captured*/) { return false; }
    virtual void MouseMove(TShiftState, int /*x*/, int /*y*/, bool /*captured*/) {}
    virtual bool MouseUpExclusive(TMouseButton, TShiftState, int /*x*/, int /*y*/) { return false; }
    virtual void MouseUp(TMouseButton, TShiftState, int /*x*/, int /*y*/) {}
    virtual void MouseLeave() {}
    // The Enter key enacts and Escape cancels, if the view's KeyInteract allows that.
    virtual void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled);
    virtual bool DoubleClickExclusive(int /*x*/, int /*y*/) { return false; }
    virtual bool PopupMenuExclusive(TPoint /*mousePos*/) { return false; }
    // `pressure` is 0 to 1024.
    virtual void PointerEvent(TPXPointerEventType, TMouseButton, TShiftState, int /*x*/, int /*y*/,
                              int /*pressure*/) {}

    // Painting, in the order in which it happens.
    virtual bool NeedBackBufferUpdate() { return false; }
    virtual void BeforePaintBackBuffer(TPXBitmap& /*backBuffer*/) {}
    virtual bool PaintBackgroundExclusive(TPXBitmap& /*dest*/) { return false; }
    virtual bool PaintLayerExclusive(TPXBitmap& /*dest*/, int /*layer*/) { return false; }
    virtual bool NeedLayerBox(int /*layer*/) { return false; }
    virtual void PaintBackBuffer(TPXBitmap& /*backBuffer*/) {}
    virtual bool PaintRectExclusive(const TRect& /*updateRect*/) { return false; }
    virtual void PaintRect(const TRect& /*updateRect*/) {}

    // Resets the tool, unless the change is its own.
    virtual void ImageChanged(int changeSource);
    virtual bool ImageChangedExclusive(int /*changeSource*/) { return false; }
    virtual void ImageZoomed(bool /*resetViewY*/) {}
    virtual void ImageScrolled(bool /*horizontal*/, bool /*forward*/) {}
    virtual void ControlUpdated() {}
    virtual void SelectionChanged(bool /*sized*/) {}
    virtual void ViewChanged(int /*change*/) {}
    virtual void WaitForImageReady() {}

    // Carries out what the user has prepared. Returns false when there was nothing to do.
    virtual bool Enact() { return false; }
    virtual void Cancel() {}
    // Called when the user goes on to something else. Tools keep what the user has already made with them;
    // others are cancelled, if `CancelOnModeChange` says so.
    virtual void Leave();
    // Called before something else changes the document. What has been made so far stays. Temporary things
    // are removed: a ruler, a rough preview, or a figure that has only been begun.
    virtual void MakeWay() {}
    virtual void Reset() {}

    // Returns what the user is doing with the tool.
    virtual TPXInteractionState InteractionState() const { return pxisNone; }

    void Refresh();

protected:
    void DoUserInteraction(TPXUserInteractionEvent event, int info);
    void SetTempCursor(TCursor cursor);
    void RestoreCursor();
    // Until the end of the scope, changes of the picture count as the tool's own, but not those of handlers.
    [[nodiscard]] TControlScope OwnChanges();
    // Like `OwnChanges`, but changes of handlers count as the tool's own too.
    [[nodiscard]] TControlScope JointChanges();
    // Whether a change at this moment is the tool's own. Handlers may move captions, so changes of layers
    // always are while the tool is changing the picture.
    bool IsOwnChange(int changeSource = pxicPixels) const;

    // These convert client pixels to pixels of the current layer's own bitmap and back.
    TDPoint ToBitmap(TDPoint point) const;
    TDPoint ToScreen(TDPoint point) const;

    TPixolanView& fParent;
    bool fEnabled = false;
    int fOwnDepth = -1; // changes in handlers nested deeper than this aren't the tool's own
    bool fCancelOnModeChange = false;
};

class TPXUserInteractionList {
public:
    TPXUserInteraction& Add(std::unique_ptr<TPXUserInteraction> tool);
    int Count() const { return int(fItems.size()); }
    TPXUserInteraction& Items(int index) const { return *fItems.at(size_t(index)); }
    // Returns the first tool of exactly this class.
    TPXUserInteraction* FindInteraction(const std::type_info& type) const;
    void CancelTools();
    void LeaveTools();
    void MakeWay();
    // Enacts all enabled tools. Returns true when one of them had something to do.
    bool EnactCurrentTool();
    // Returns the state of the first enabled tool that is in use.
    TPXInteractionState InteractionState();

    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y);
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y);
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured);
    void MouseMove(TShiftState shift, int x, int y, bool captured);
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y);
    void MouseUp(TMouseButton button, TShiftState shift, int x, int y);
    void MouseLeave();
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled);
    bool DoubleClickExclusive(int x, int y);
    bool PopupMenuExclusive(TPoint mousePos);
    void PointerEvent(TPXPointerEventType event, TMouseButton button, TShiftState shift, int x, int y,
                      int pressure);
    bool NeedBackBufferUpdate();
    void BeforePaintBackBuffer(TPXBitmap& backBuffer);
    bool PaintBackgroundExclusive(TPXBitmap& dest);
    bool PaintLayerExclusive(TPXBitmap& dest, int layer);
    bool NeedLayerBox(int layer);
    void PaintBackBuffer(TPXBitmap& backBuffer);
    bool PaintRectExclusive(const TRect& updateRect);
    void PaintRect(const TRect& updateRect);
    void ImageChanged(int changeSource);
    bool ImageChangedExclusive(int changeSource);
    void ImageZoomed(bool resetViewY);
    void ImageScrolled(bool horizontal, bool forward);
    void ControlUpdated();
    void SelectionChanged(bool sized);
    void ViewChanged(int change);
    void WaitForImageReady();

private:
    template <typename Call>
    void ForEach(Call&& call);
    template <typename Call>
    bool Any(Call&& call);

    std::vector<std::unique_ptr<TPXUserInteraction>> fItems;
};

}
