// The interface between the multi-image IO component and the view that it is attached to. The thumbnail view
// implements it. All methods are called on the GUI thread.
#pragma once

#include <functional>
#include <vector>

#include "bitmap/lists/multi_bitmap.h"
#include "foundation/definitions/tasks.h"
#include "foundation/text/texts.h"

namespace pixolan {

class TFont;

// The three texts of a thumbnail
enum TPXTextPos : uint8_t { pxtpTop, pxtpBottom, pxtpInfo };

class TPXAttachedMView {
public:
    virtual ~TPXAttachedMView() = default;

    virtual TPXCustomMultiBitmap& PXMBitmap() = 0;
    // `handler` is called before the view is destroyed. The result is used to end the subscription.
    virtual void* SubscribeDestroying(std::function<void()> handler) = 0;
    virtual void UnsubscribeDestroying(void* subscription) = 0;

    // Selection

    virtual int SelectedImage() const = 0; // -1: none
    // Returns the selected images in the order in which they were selected. Without multi-selection, there is
    // only the selected image.
    virtual std::vector<int> MultiSelectedImagesList() const = 0;
    // Returns the frame that a view of single images shows, or -1 for a grid.
    virtual int SingleVisibleFrame() const = 0;
    virtual bool SelectsOnAdd() const = 0;

    // Entries

    virtual void InsertImageEx(int idx, bool select) = 0;
    virtual void DeleteImage(int idx) = 0;
    // The entry keeps the pixels at full size, as there may be no file to load them from again.
    virtual void SetPXBitmapEx(int idx, const TPXBitmap& bitmap) = 0;
    virtual bool SetImageFromFile(int idx, const QString& fileName, int sourceImageIndex,
                                  TIOFileType fileFormat) = 0;
    virtual bool SetImageFromStream(int idx, TStream& stream, int sourceImageIndex,
                                    TIOFileType fileFormat) = 0;
    // An entry without pixels is loaded from this file when it is shown.
    virtual void SetImageFileName(int idx, const QString& fileName) = 0;
    // With `fullResolution` these never use a thumbnail. If there are no pixels, the first method raises
    // EPXException and the second returns null.
    virtual void CopyToPXBitmap(int idx, TPXBitmap& bitmap, bool fullResolution) = 0;
    virtual TPXBitmap* GetTPXBitmap(int idx, bool fullResolution) = 0;
    virtual void ReleaseBitmap(int idx, bool saveChanges) = 0;

    // Notices

    virtual void LockPaint() = 0;
    virtual int UnlockPaint() = 0;
    virtual void SetProgressTask(TPXTask task) = 0;
    virtual void DoImageLoaded(int idx) = 0;
    // Calls `Update` with the reason pxurIO, then `ImageChange`.
    virtual void UpdateAfterIO() = 0;

    // How cells look, for contact sheets

    virtual int ThumbWidth() const = 0;
    virtual int ThumbHeight() const = 0;
    virtual const TFont& TextFont(TPXTextPos position) const = 0;
    virtual TPXShortenSide TextTruncSide() const = 0;
    // Returns the text that the cell shows there: the entry's own, or else the view's default text.
    virtual QString GetDefaultText(int idx, TPXTextPos position) = 0;
};

}
