// The interface through which the processing component talks to the view that it is attached to.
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

// The picture is mirrored first, then turned by `Angle` degrees counter-clockwise.
struct TPXTurn {
    double Angle = 0;
    bool FlipHorizontal = false, FlipVertical = false;
};

// All methods are called on the GUI thread.
class TPXProcessedView {
public:
    virtual ~TPXProcessedView() = default;

    virtual TPXView* View() = 0;
    // Returns the bitmap of the current layer; nullptr if it has none.
    virtual TPXBitmap* GetPXBitmap() = 0;
    // The handler is called after the bitmap was replaced, and with `destroying` before the view is
    // destroyed. UnsubscribeBitmapChange takes the result.
    virtual void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) = 0;
    virtual void UnsubscribeBitmapChange(void* subscription) = 0;
    // Whether nothing was put into the view yet.
    virtual bool IsBlank() { return true; }
    // Waits until files that are being loaded have arrived and no tool is busy.
    virtual void WaitForImageReady() {}

    // Makes a view that has lent a copy take over the changes. Raises an exception if there is no room for
    // them; then everything stays as it was.
    virtual void TakeEdited() {}
    // Does the same when an operation is complete. An exception cancels the operation.
    virtual void TakeChange() { TakeEdited(); }
    // Called after the image was edited. The view resets the effects chain of its bitmap and repaints.
    virtual void ImageEdited() = 0;
    // StepBegins is called before a change, an undo or a redo. Before an undo or redo, EndEditing makes what
    // the user is still typing a step of its own.
    virtual void StepBegins() {}
    virtual void EndEditing() {}
    // Closes a selection polygon that the user is still drawing, so that an operation works on it as it is,
    // and a redo finds it again after an undo.
    virtual void EndSelecting() {}
    // Holds back notifications of changes until the scope ends. After that, only an update of the view sends
    // them.
    [[nodiscard]] virtual TControlScope HeldNotices() { return {std::weak_ptr<const void>(), {}}; }
    // Called after an undo or redo.
    virtual void UndoneOrRedone() = 0;
    // Called after an operation has ended early. `isBack` tells whether the former image was restored;
    // otherwise there was no room to keep it.
    virtual void CalledOff(bool /*isBack*/) {}
    virtual void SetProgressTask(TPXTask) {}

    virtual TColor Background() = 0;
    virtual void SetBackground(TColor color) = 0;
    // Called before the bitmap takes a pixel format that a TBitmap doesn't have.
    virtual void LeaveLegacyBitmap() {}

    // Turns the page of a document that the view shows in place of its bitmap. Returns false if there is
    // none.
    virtual bool RotatePage(int /*clockwiseQuarters*/) { return false; }
    // Whether turning, framing or resizing the picture concerns more than its pixels: other layers lie on it
    // or below it, it is shown resized, turned or mirrored, its pixels aren't square, or it comes from a
    // microscope, whose resolution follows the pixels. TurnPicture, FramePicture and ResizePicture then put
    // all layers in place. Their caller updates the view.
    virtual bool LiesAmongLayers() { return false; }
    // Relative to the width. It differs from 1 only for a fax without other layers, as adding a layer makes
    // its pixels square.
    virtual double PixelHeight() { return 1; }
    // Gives a fax or a stretched layer square pixels. Needed before turning it by anything but quarter turns,
    // and before cutting it at a slant.
    virtual void MakePixelsSquare() {}
    // Runs `change`, which turns the pixels of the picture. The user sees the picture turn in the same
    // direction, even if its layer is mirrored. It keeps its scale and, among other layers, its centre.
    // Layers on a background turn with it.
    virtual void TurnPicture(const TPXTurn&, const std::function<void()>& change) { change(); }
    // Runs `change`, which crops the picture or adds to its sides: its pixel at `corner` becomes the first
    // one. What remains keeps its place relative to the other layers. A frame that was turned about its
    // centre by `rotation` degrees is straightened, and layers on a background turn with it.
    virtual void FramePicture(TDPoint /*corner*/, double /*rotation*/, const std::function<void()>& change) {
        change();
    }
    // Runs `change`, which gives the picture more or fewer pixels. Layers on a background are resized with
    // it.
    virtual void ResizePicture(const std::function<void()>& change) { change(); }
    // Returns nullptr if the view shows no document.
    virtual TPXDocumentClipboard* DocumentClipboard() { return nullptr; }
    virtual void Deselect() = 0;
    // Repaints the pixels within `radius` of a point of the image.
    virtual void RepaintAround(TPoint /*center*/, int /*radius*/) {}

    // The selection, its mask and the points of its outline. A view with layers has a mask even while nothing
    // is selected.
    virtual bool Selected() = 0;
    virtual TPXMask* SelectionMask() = 0;
    virtual std::vector<TPoint> SelectionPolygon() = 0;

    // Snapshots for undo. `HasLayers` tells whether the view supports the other methods.
    virtual bool HasLayers() = 0;
    virtual int LayersCurrent() = 0;
    // Returns an identity that finds the layer even after it has moved in the stack; null for an index
    // outside the stack.
    virtual QUuid LayerIdentity(int index) = 0;
    virtual bool HasLayer(const QUuid& layer) = 0;
    virtual TPXBitmap* LayerBitmap(const QUuid& layer) = 0; // nullptr when it has none
    virtual void SaveSelection(TStream& stream) = 0;
    virtual void LoadSelection(TStream& stream) = 0;
    // Saves which layers and which part of the picture are selected, and whether there is a picture at all.
    virtual QByteArray SaveSelected() { return {}; }
    virtual void LoadSelected(const QByteArray&) {}
    // The properties of all layers, without images. Loading finds the layers by their identity and skips
    // those that no longer exist. `loadMore` restores what else belongs to them before anybody is notified.
    virtual void SaveLayerRecords(TStream& stream) = 0;
    virtual void LoadLayerRecords(TStream& stream, const std::function<void()>& loadMore) = 0;
    virtual void SaveLayers(TStream& stream) = 0;
    virtual void LoadLayers(TStream& stream, int operation) = 0; // `operation` is that of the step
};

}
