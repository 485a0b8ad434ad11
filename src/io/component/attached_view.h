// What the IO component asks and tells the view that it is attached to. The viewer control implements it.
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

// The kinds of notification of an IO operation.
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

// What the component tells the view. From its own thread it arrives later, on the GUI thread.
inline constexpr uint32_t PXM_IO_UPDATE = 8024;     // WParam: a loaded picture is there, not a change
inline constexpr uint32_t PXM_IO_NOTIFY = 8026;     // WParam: TPXIOWorkType
inline constexpr uint32_t PXM_IO_BACKGROUND = 8029; // WParam: TColor
inline constexpr uint32_t PXM_IO_MOVELAYER = 8030;  // WParam, LParam: x, y
// These two stay with the component, whose own handlers hear of them.
inline constexpr uint32_t PXM_IO_PROGRESS = 8046; // WParam: percent
inline constexpr uint32_t PXM_IO_FINISHED = 8047; // WParam: TPXIOWorkType

// The document that a view shows in place of its bitmap.
class TPXAttachedPdfViewer {
public:
    virtual ~TPXAttachedPdfViewer() = default;

    virtual bool NeedSync() = 0;
    virtual void SyncToBitmap() = 0;
    // The current page, with all that lies over it, as fine as a scan. The answer is its pixels an inch.
    virtual double MakePicture(TPXBitmap& picture) = 0;
    virtual void Close() = 0;
    virtual int PageCount() const = 0;
    virtual int PageIndex() const = 0;
    virtual void SetPageIndex(int index) = 0;
    virtual bool Print(const QString& taskName) = 0;
};

// All methods are called on the GUI thread, except those marked so.
class TPXAttachedView {
public:
    virtual ~TPXAttachedView() = default;

    // Where posted messages go; 0 while the view has no parent: then it hears of no start and end of work.
    virtual TControlNumber MessageNumber() = 0;

    // The one that files are read into and written from: that of the current layer, or of layer 0 where the
    // current one has none.
    virtual TPXBitmap* FileBitmap() = 0;
    // What the view's only layer makes of that bitmap, such as soft edges; so it is saved. False where the
    // layer shows the bitmap as it is, and where there are several.
    virtual bool GetLookOfOnlyLayer(TPXBitmap& /*look*/) { return false; }
    // That bitmap is to stay a TBitmap, whatever is loaded. Also called on worker threads.
    virtual bool LegacyBitmap() const { return false; }
    // The background, where that bitmap is a picture over it: what is loaded there gets its colours.
    virtual const TPXBitmap* BackgroundBelowFile() { return nullptr; }
    // Of its background: see TPXTurns::Picture.
    virtual int ShownPicture() { return 0; }
    // Called after each change of that bitmap, and with `destroying` before the view goes. The result ends
    // the subscription.
    virtual void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) = 0;
    virtual void UnsubscribeBitmapChange(void* subscription) = 0;

    // Whether files are loaded on a worker thread, and waiting for those that are on their way.
    virtual bool AsyncLoading() = 0;
    virtual void WaitForImageReady() = 0;

    virtual int LayersCount() = 0;
    virtual int LayersCurrent() = 0;
    // The layer of that bitmap.
    virtual void MoveFileLayer(int x, int y) = 0;
    // Called before a loaded picture is put in. Alone in the view, its layer is to show it as it is.
    virtual void BeginPicture() {}
    // Called in its place for another document: what belongs to the old one goes, and layer 0 is as in a new
    // view.
    virtual void BeginDocument() {}

    virtual void DoIONotify(TPXIOWorkType workType) = 0;
    // Also called on worker threads.
    virtual void SetProgressTask(TPXTask task) = 0;
    // `Update` with the reason pxurIO.
    virtual void UpdateAfterIO() = 0;
    virtual void ImageChange() = 0;
    // Tells of a loaded picture. `SetModified` has said by then whether the view counts as changed, as
    // whoever hears of the picture may edit it at once.
    virtual void PictureLoaded() = 0;
    virtual void SetModified(bool modified) = 0;
    // From now on a file may hold something else than it did.
    virtual void FileMayHaveChanged() {}
    // May change the index that a seek goes to.
    virtual void DoImageSeek(TPXIOSeekDestination destination, const QString& fileName, int& newIndex) = 0;

    virtual TColor Background() = 0;
    virtual void SetBackground(TColor color) = 0;

    // nullptr unless the view shows a document now.
    virtual TPXAttachedPdfViewer* AttachedPdfViewer() = 0;
};

// Does what a posted message stands for. False for messages that are none of these.
bool HandleIOMessage(TPXAttachedView& view, const TMessage& message);

}
