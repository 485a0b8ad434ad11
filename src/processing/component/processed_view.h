// What the processing component asks and tells the view that it is attached to. The viewer implements it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include <QByteArray>
#include <QUuid>

#include "foundation/pxxDefs.h"
#include "platform/events.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;
class TPXView;
class TStream;
enum TPXTask : uint8_t;

// The clipboard commands of a document that a view shows in place of its bitmap.
class TPXDocumentClipboard {
public:
    virtual ~TPXDocumentClipboard() = default;

    virtual bool CanCopy() = 0;
    virtual bool Copy() = 0;
    virtual bool CanCut() = 0;
    virtual bool Cut(bool deleteOnly) = 0;
    virtual bool CanPaste() = 0;
    virtual bool Paste() = 0;
};

// Mirrored first, then turned by so many degrees counter-clockwise.
struct TPXTurn {
    double Angle = 0;
    bool FlipHorizontal = false, FlipVertical = false;
};

// All methods are called on the GUI thread.
class TPXProcessedView {
public:
    virtual ~TPXProcessedView() = default;

    virtual TPXView* View() = 0;
    // The bitmap of the current layer; nullptr when it has none.
    virtual TPXBitmap* GetPXBitmap() = 0;
    // Called after that bitmap was replaced, and with `destroying` before the view goes. The result ends the
    // subscription.
    virtual void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) = 0;
    virtual void UnsubscribeBitmapChange(void* subscription) = 0;
    // Nothing has been put into it yet.
    virtual bool IsBlank() { return true; }
    // Returns when files that are on their way have arrived and no tool is busy.
    virtual void WaitForImageReady() {}

    // A view that has lent a copy takes it back, changed. Raises where there is no room for it: then all
    // stays as it was.
    virtual void TakeEdited() {}
    // The same when an operation is complete. What it raises calls the operation off.
    virtual void TakeChange() { TakeEdited(); }
    // The image was edited: the view resets the effects chain of its bitmap and paints anew.
    virtual void ImageEdited() = 0;
    // Before a change, an undo or a redo: what the user is still typing becomes a step of its own before the
    // latter two.
    virtual void StepBegins() {}
    virtual void EndEditing() {}
    // An operation works on the polygon that the user is still clicking together as it stands, and an undo
    // keeps it so for a redo.
    virtual void EndSelecting() {}
    // Until the end of the scope nobody hears of a change, and then only when the view is updated.
    [[nodiscard]] virtual TControlScope HeldNotices() { return {std::weak_ptr<const void>(), {}}; }
    // An undo or redo has ended.
    virtual void UndoneOrRedone() = 0;
    // An operation has ended early. `isBack`: the image is as it was before; else there was no room to keep
    // that.
    virtual void CalledOff(bool /*isBack*/) {}
    virtual void SetProgressTask(TPXTask) {}

    virtual TColor Background() = 0;
    virtual void SetBackground(TColor color) = 0;
    // The bitmap is going to take a pixel format that a TBitmap doesn't have.
    virtual void LeaveLegacyBitmap() {}

    // Turns the page of a document that the view shows in place of its bitmap. False when there is none.
    virtual bool RotatePage(int /*clockwiseQuarters*/) { return false; }
    // Other layers lie on the picture or below it, or it is shown resized, turned or mirrored, or with pixels
    // that aren't square, or it comes from a microscope, whose resolution follows the pixels. The next three
    // put all layers in place, and leave it to their caller to update the view.
    virtual bool LiesAmongLayers() { return false; }
    // By the width, of a fax that nothing lies on: whatever does has made its pixels square.
    virtual double PixelHeight() { return 1; }
    // Gives a fax more of them, or a layer that was stretched: whoever turns it or cuts it at a slant asks
    // for that before.
    virtual void MakePixelsSquare() {}
    // Runs `change`, which turns its pixels. It is seen to turn that way, and keeps its scale, and its middle
    // among other layers. What lies on a background goes with that.
    virtual void TurnPicture(const TPXTurn&, const std::function<void()>& change) { change(); }
    // Runs `change`, which cuts the picture or adds to its sides: its pixel at `corner` becomes the first
    // one. What remains of it stays where it was, seen from the other layers. A frame that was turned about
    // its middle by `rotation` degrees comes out straight, and what lies on a background turns with that.
    virtual void FramePicture(TDPoint /*corner*/, double /*rotation*/, const std::function<void()>& change) {
        change();
    }
    // Runs `change`, which gives the picture more or fewer pixels. What lies on a background is sized with
    // it.
    virtual void ResizePicture(const std::function<void()>& change) { change(); }
    // nullptr when there is none.
    virtual TPXDocumentClipboard* DocumentClipboard() { return nullptr; }
    virtual void Deselect() = 0;
    // Paints the pixels within `radius` of a point of the image anew.
    virtual void RepaintAround(TPoint /*center*/, int /*radius*/) {}

    // The selection: its mask also while nothing is selected, and the points of its outline.
    virtual bool Selected() = 0;
    virtual TPXMask* SelectionMask() = 0;
    virtual std::vector<TPoint> SelectionPolygon() = 0;

    // Snapshots for undo. `HasLayers` says whether the view has what the others need.
    virtual bool HasLayers() = 0;
    virtual int LayersCurrent() = 0;
    // By its identity a layer is found wherever it lies. Null for an index outside the stack.
    virtual QUuid LayerIdentity(int index) = 0;
    virtual bool HasLayer(const QUuid& layer) = 0;
    virtual TPXBitmap* LayerBitmap(const QUuid& layer) = 0; // nullptr when it has none
    virtual void SaveSelection(TStream& stream) = 0;
    virtual void LoadSelection(TStream& stream) = 0;
    // Which layers, and which part of the picture, are selected, and whether there is a picture at all.
    virtual QByteArray SaveSelected() { return {}; }
    virtual void LoadSelected(const QByteArray&) {}
    // The properties of every layer, without images. Loading finds the layers by their identity and leaves
    // out those that are gone. `loadMore` brings back what else belongs to them, before anybody hears of it.
    virtual void SaveLayerRecords(TStream& stream) = 0;
    virtual void LoadLayerRecords(TStream& stream, const std::function<void()>& loadMore) = 0;
    virtual void SaveLayers(TStream& stream) = 0;
    virtual void LoadLayers(TStream& stream, int operation) = 0; // that of the step
};

}
