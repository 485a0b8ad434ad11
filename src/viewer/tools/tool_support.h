// What the tools share: keys that count as held, the layer that is being worked on, frames and grips, and
// things that hold for the length of a scope.
//
// A new tool also has
//
//   an item of TPXMouseInteractItem ............... view_types.h
//   its place in `Tools`: one mode ends another ... input/interaction_rules.cpp
//   a method of the view that hands it out ........ pixolanview.h
//   a line in `EnableTools` ....................... tools/view_tools.cpp
//   a command, if toolbars are to have it ......... actions/pxxActions.h, actions/menus/catalogue.cpp
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QByteArray>
#include <QPointer>
#include <QUuid>

#include "processing/component/operation_codes.h"
#include "viewer/layout/pinned_point.h"
#include "viewer/pxxUserInteractions.h"

namespace pixolan {

class TCanvas;
class TPXLayer;

// Null while nobody has asked for it.
template <typename Tool>
Tool* FindTool(const TPXUserInteractionList& tools) {
    return static_cast<Tool*>(tools.FindInteraction(typeid(Tool)));
}

// The key that `purpose` belongs to is held, or the view has locked it for that purpose.
bool IsHeldFor(const TPixolanView& view, TShiftState shift, TPXShiftLockItem purpose);

// Raises "<work> only supported for image layers" unless the current layer is one.
void RequireImageLayer(TPixolanView& view, const char* work);

// Unless the newest step is another one by now.
void TakeBackUndoStep(TPixolanView& view, TPXOperation operation);

// Finds a layer again, whatever a handler or a key has done to the stack in the middle of a drag.
class TLayerRef {
public:
    TLayerRef() = default;
    TLayerRef(TPixolanView& view, int index);
    TLayerRef(TPixolanView& view, const TPXLayer& layer); // that may be on its way into the stack

    int Index() const; // -1: it is gone, or there never was one
    bool IsCurrent() const;
    TPXLayer* Layer() const;
    TPXBitmap* Bitmap() const; // of image layers only

private:
    QPointer<TPixolanView> fView;
    QUuid fGuid;
};

// A frame can only be laid over an upright layer. When the user gives the frame up, the layer is turned
// again.
class TUprightLayer {
public:
    // The current layer, unless it is upright already.
    void Make(TPixolanView& view);
    // No step has been saved since, and the layer is as it was made.
    bool IsUnchanged(TPixolanView& view) const;
    // For a picture that nobody has changed since.
    void TakeBack(TPixolanView& view);
    void Keep() { fBefore.reset(); }

private:
    struct TBefore {
        TLayerRef Layer;
        QByteArray Record, Selected;
        int UndoStep = 0;     // none
        unsigned Changes = 0; // of the layer, when it was upright
    };
    std::optional<TBefore> fBefore;
};

// Frames and grips

// Right and bottom belong to it.
TRect GripRectAround(TDPoint center, int halfSize);
// In both of the view's selection colours, so that it shows on every picture.
void DrawTwoToneLine(const TPixolanView& view, TCanvas& canvas, TDPoint from, TDPoint to);

// The back buffer as it was before a tool drew on it. A frame that is dragged is drawn over this, and the
// picture needn't be rendered again.
class TKeptRendering {
public:
    TKeptRendering();
    ~TKeptRendering();

    // Before the view paints, which it does only where the picture has changed.
    void PutBack(TPXBitmap& backBuffer) const;
    // Before the tool draws.
    void Keep(const TPXBitmap& backBuffer);
    // The tool has nothing more to draw.
    void Drop(TPixolanView& view);

private:
    std::unique_ptr<TPXBitmap> fPixels;
};

// Does work in which a handler may destroy the view, and raises EControlDestroyed then.
void Outlive(const TPixolanView& view, const std::function<void()>& work);

// Until the end of the scope

[[nodiscard]] TControlScope WithoutAutoUndo(TPixolanView& view);
[[nodiscard]] TControlScope WithHourglass();

}
