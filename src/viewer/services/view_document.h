// The view's interface to a document that it shows in place of its picture. TPXPdfViewer implements it.
#pragma once

#include <optional>

#include "io/component/attached_view.h"
#include "platform/graphics/graphics.h"
#include "processing/component/processed_view.h"
#include "viewer/pxxUserInteractions.h"

namespace pixolan {

// Where a function takes the index of a layer with text, these numbers plus an index stand for an item of the
// current page.
inline constexpr int FirstPdfObject = 1000000000;
inline constexpr int FirstPdfAnnotation = 2000000000;

// The shown pages lie below each other in the document's pixels, which the view zooms and scrolls. The view's
// selection and what it calls pixels of the picture belong to the current page.
class TPXViewDocument : public TPXUserInteraction, public TPXAttachedPdfViewer, public TPXDocumentClipboard {
public:
    using TPXUserInteraction::TPXUserInteraction;

    virtual bool ShowAllPages() const = 0;
    virtual bool AllowLayers() const = 0;

    virtual TRect DocumentRect() const = 0;
    virtual TRect PageRect() const = 0; // of the current page
    virtual int PixelsPerInch() const = 0;
    virtual TSize LargestPageSize() const = 0;
    virtual void PaintPages(TPXBitmap& dest, const TRect& area) = 0;

    // Makes the page under a press the current one.
    virtual void PickPageAt(TPoint client) = 0;
    virtual void RotateCurrentPage(int clockwiseQuarters) = 0;
    // Whether the pages, their order or their rotation differ from the file. A page that was moved or turned
    // back is unchanged.
    virtual bool DocModified() const = 0;
    virtual void NotePagesSaved() = 0;

    // Whether an object or annotation is selected. The view's own selection marks it, and it follows the
    // selection.
    virtual bool HasSelectedItem() const = 0;
    virtual bool IsSelectedItemLocked() = 0;
    // There are no grips during the press that selects the item: a line of text that is dragged at once must
    // be moved.
    virtual bool HasSelectedItemGrips() const = 0;
    virtual void SelectionEdited() = 0;

    struct TItemText {
        QString Text;
        TFont Font; // its height is in client pixels
        TRect ClientBox;
    };
    // Returns nothing when there is no such item, or its text can't be changed.
    virtual std::optional<TItemText> ItemText(int item) = 0;
    virtual void SetItemText(int item, const QString& text) = 0;
};

}
