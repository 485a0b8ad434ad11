// Shared code of the tools: keys that count as held, the layer that is being worked on, frames and grips, and
// settings for the length of a scope.
//
// A new tool also needs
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

// Returns null while the tool hasn't been made.
template <typename Tool>
Tool* FindTool(const TPXUserInteractionList& tools) {
    return static_cast<Tool*>(tools.FindInteraction(typeid(Tool)));
}

// Whether the key for `purpose` is held, or the view has locked it for that purpose.
bool IsHeldFor(const TPixolanView& view, TShiftState shift, TPXShiftLockItem purpose);

// Raises "<work> only supported for image layers" unless the current layer is one.
void RequireImageLayer(TPixolanView& view, const char* work);

// Takes back the newest undo step if it belongs to this operation.
void TakeBackUndoStep(TPixolanView& view, TPXOperation operation);

// Finds a layer again, whatever a handler or a key has done to the stack in the middle of a drag.
class TLayerRef {
public:
    TLayerRef() = default;
    TLayerRef(TPixolanView& view, int index);
    TLayerRef(TPixolanView& view, const TPXLayer& layer); // the layer may not be in the stack yet

    int Index() const; // -1: the layer is gone, or there never was one
    bool IsCurrent() const;
    TPXLayer* Layer() const;
    TPXBitmap* Bitmap() const; // null unless it is an image layer

private:
    QPointer<TPixolanView> fView;
    QUuid fGuid;
};

// Makes a layer upright, as a frame can't be laid over a turned one. When the user gives up the frame, the
// layer is turned back.
class TUprightLayer {
public:
    // Makes the current layer upright unless it already is.
    void Make(TPixolanView& view);
    // Whether since `Make` no undo step was saved and the layer hasn't changed.
    bool IsUnchanged(TPixolanView& view) const;
    // Turns the layer back. The picture must not have changed since `Make`.
    void TakeBack(TPixolanView& view);
    void Keep() { fBefore.reset(); }

private:
    struct TBefore {
        TLayerRef Layer;
        QByteArray Record, Selected;
        int UndoStep = 0;     // 0: none
        unsigned Changes = 0; // the layer's counter after it was made upright
    };
    std::optional<TBefore> fBefore;
};

// Frames and grips

// The right column and the bottom row belong to the grip.
TRect GripRectAround(TDPoint center, int halfSize);
// Draws a line in both selection colours of the view, so that it shows on every picture.
void DrawTwoToneLine(const TPixolanView& view, TCanvas& canvas, TDPoint from, TDPoint to);

// Keeps the back buffer as it was before a tool drew on it. While a frame is dragged, the picture needn't be
// rendered again.
class TKeptRendering {
public:
    TKeptRendering();
    ~TKeptRendering();

    // Must be called before the view paints, as it renders only what has changed.
    void PutBack(TPXBitmap& backBuffer) const;
    // Must be called before the tool draws.
    void Keep(const TPXBitmap& backBuffer);
    // Must be called when the tool has nothing more to draw.
    void Drop(TPixolanView& view);

private:
    std::unique_ptr<TPXBitmap> fPixels;
};

// Does the work, and raises EControlDestroyed if a handler has destroyed the view.
void Outlive(const TPixolanView& view, const std::function<void()>& work);

// Both last until the end of the scope.

[[nodiscard]] TControlScope WithoutAutoUndo(TPixolanView& view);
[[nodiscard]] TControlScope WithHourglass();

}
