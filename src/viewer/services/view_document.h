// A document that the view shows in place of its picture, as the view knows it. TPXPdfViewer is the one.
#pragma once

#include <optional>

#include "io/component/attached_view.h"
#include "platform/graphics/graphics.h"
#include "processing/component/processed_view.h"
#include "viewer/pxxUserInteractions.h"

namespace pixolan {

// Where the index of a layer with text is asked for, these plus an index name an item of the current page.
inline constexpr int FirstPdfObject = 1000000000;
inline constexpr int FirstPdfAnnotation = 2000000000;

// The pages that are shown lie below each other in the document's pixels, which the view zooms and scrolls.
// What the view calls pixels of the picture, and selects, are those of the current page.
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

    // The page under a press becomes the current one.
    virtual void PickPageAt(TPoint client) = 0;
    virtual void RotateCurrentPage(int clockwiseQuarters) = 0;
    // Whether its pages are others than in the file, or lie otherwise. One that was moved or turned back
    // doesn't.
    virtual bool DocModified() const = 0;
    virtual void NotePagesSaved() = 0;

    // An object or annotation is selected by the view's own selection, and follows it.
    virtual bool HasSelectedItem() const = 0;
    virtual bool IsSelectedItemLocked() = 0;
    // Not for the press that selects it: who drags a line of text at once means to move it.
    virtual bool HasSelectedItemGrips() const = 0;
    virtual void SelectionEdited() = 0;

    struct TItemText {
        QString Text;
        TFont Font; // for client pixels
        TRect ClientBox;
    };
    // Nothing when there is no such item, or its text can't be changed.
    virtual std::optional<TItemText> ItemText(int item) = 0;
    virtual void SetItemText(int item, const QString& text) = 0;
};

}
