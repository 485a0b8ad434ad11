// The interface between the IO component and the view that it is attached to. The viewer control implements
// it.
#pragma once

#include <cstdint>
#include <functional>

#include <QString>

#include "foundation/definitions/tasks.h"
#include "platform/controls/messages.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TPXBitmap;
class TStream;

// The kinds of notice about the work of an IO component
enum TPXIOWorkType : uint8_t {
    pxftBeforeLoad,
    pxftAfterLoad,
    pxftBeforeSave,
    pxftAfterSave,
    pxftBeforeAcquire,
    pxftAfterAcquire,
    pxftBeforeOther,
    pxftAfterOther,
    pxftAborted,
};

enum TPXIOSeekDestination : uint8_t { pxioSeekFirst, pxioSeekPrior, pxioSeekNext, pxioSeekLast };

// Messages of the component to the view. Those of its own thread are delivered later, on the GUI thread.
inline constexpr uint32_t PXM_IO_UPDATE = 8024; // WParam: whether a picture was loaded, rather than changed
inline constexpr uint32_t PXM_IO_NOTIFY = 8026; // WParam: TPXIOWorkType
inline constexpr uint32_t PXM_IO_BACKGROUND = 8029; // WParam: TColor
inline constexpr uint32_t PXM_IO_MOVELAYER = 8030;  // WParam, LParam: x, y
// These two are handled by the component itself, which then calls its own handlers.
inline constexpr uint32_t PXM_IO_PROGRESS = 8046; // WParam: percent
inline constexpr uint32_t PXM_IO_FINISHED = 8047; // WParam: TPXIOWorkType

// A document that the view shows instead of its bitmap
class TPXAttachedPdfViewer {
public:
    virtual ~TPXAttachedPdfViewer() = default;

    virtual bool NeedSync() = 0;
    virtual void SyncToBitmap() = 0;
    // Draws the current page, with everything that lies over it, at the resolution of a scan. Returns that
    // resolution in pixels per inch.
    virtual double MakePicture(TPXBitmap& picture) = 0;
    virtual void Close() = 0;
    virtual int PageCount() const = 0;
    virtual int PageIndex() const = 0;
    virtual void SetPageIndex(int index) = 0;
    virtual bool Print(const QString& taskName) = 0;
};

// All methods are called on the GUI thread, except where a comment says otherwise.
class TPXAttachedView {
public:
    virtual ~TPXAttachedView() = default;

    // Returns the number that messages are posted to, or 0 while the view has no parent. The view then isn't
    // told when work starts and ends.
    virtual TControlNumber MessageNumber() = 0;

    // Returns the bitmap that files are read into and written from: that of the current layer, or of layer 0
    // if the current layer has none.
    virtual TPXBitmap* FileBitmap() = 0;
    // Gets the file bitmap as the view's only layer shows it, for example with soft edges, so that it can be
    // saved. Returns False when the layer shows the bitmap as it is, and when there are several layers.
    virtual bool GetLookOfOnlyLayer(TPXBitmap& /*look*/) { return false; }
    // Whether the file bitmap must stay a TBitmap, whatever is loaded. Also called on worker threads.
    virtual bool LegacyBitmap() const { return false; }
    // Returns the background when the file bitmap is a picture on top of it; pictures loaded there are
    // converted to its colours. Otherwise null.
    virtual const TPXBitmap* BackgroundBelowFile() { return nullptr; }
    // Returns the PictureNumber of the background.
    virtual int ShownPicture() { return 0; }
    // `handler` is called after the file bitmap has been replaced, and with `destroying` before the view is
    // destroyed. The result is used to end the subscription.
    virtual void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) = 0;
    virtual void UnsubscribeBitmapChange(void* subscription) = 0;

    // Whether files are loaded on a worker thread. `WaitForImageReady` waits for those that are being loaded.
    virtual bool AsyncLoading() = 0;
    virtual void WaitForImageReady() = 0;

    virtual int LayersCount() = 0;
    virtual int LayersCurrent() = 0;
    // Moves the layer of the file bitmap.
    virtual void MoveFileLayer(int x, int y) = 0;
    // Called before a loaded picture is put in. If the view has no other layers, the layer is reset to show
    // the picture as it is.
    virtual void BeginPicture() {}
    // Called instead of `BeginPicture` for another document. Removes everything that belongs to the old one,
    // and leaves layer 0 as in a new view.
    virtual void BeginDocument() {}

    virtual void DoIONotify(TPXIOWorkType workType) = 0;
    // Also called on worker threads.
    virtual void SetProgressTask(TPXTask task) = 0;
    // Calls `Update` with the reason pxurIO.
    virtual void UpdateAfterIO() = 0;
    virtual void ImageChange() = 0;
    // Tells the view that a picture was loaded. `SetModified` is called before, as a handler of this event
    // may edit the picture at once.
    virtual void PictureLoaded() = 0;
    virtual void SetModified(bool modified) = 0;
    // Called when the content of a file may have changed, so that the view forgets what it has saved.
    virtual void FileMayHaveChanged() {}
    // May change the index of the picture that a seek loads.
    virtual void DoImageSeek(TPXIOSeekDestination destination, const QString& fileName, int& newIndex) = 0;

    virtual TColor Background() = 0;
    virtual void SetBackground(TColor color) = 0;

    // Returns nullptr unless the view is showing a document.
    virtual TPXAttachedPdfViewer* AttachedPdfViewer() = 0;
};

// Carries out a posted message. Returns False for other messages than those above.
bool HandleIOMessage(TPXAttachedView& view, const TMessage& message);

}
