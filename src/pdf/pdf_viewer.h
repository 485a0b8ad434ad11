// Shows a PDF document in a view, and lets the user read, search, print and rearrange it.
//
//   view.PdfViewer().SetEnabled(true);
//   view.IO().LoadFromFile(name, true);
//
// Members by subject, with their source files in viewer/:
//   document, pages, changes to them      pdf_viewer.cpp
//   layout, coordinates, painting         viewer_painting.cpp
//   mouse and keys                        viewer_input.cpp
//   selected text, searching              viewer_text.cpp, find_dialog.cpp
//   objects, annotations                  viewer_items.cpp
//   clipboard                             viewer_clipboard.cpp
//   printing                              viewer_printing.cpp
//
// A handler of `OnUserInteraction` may destroy the view: see `platform/events.h`.
#pragma once

#include <compare>
#include <functional>
#include <map>
#include <optional>
#include <set>

#include <QPointer>
#include <QTimer>

#include "foundation/settings/settings_groups.h"
#include "io/editing/way_back.h"
#include "pdf/pxxPdfiumCore.h"
#include "viewer/services/covered_picture.h"
#include "viewer/services/view_document.h"

namespace pixolan {

class TPdfFindDialog;

// A place between two letters.
struct TPdfCaret {
    int Page = 0;
    int Index = 0;

    friend auto operator<=>(const TPdfCaret&, const TPdfCaret&) = default;
};

// While the viewer is enabled and has a document, the view paints the visible parts of the pages at its zoom,
// and its bitmap stays empty. A document replaces everything that the view shows. Loading a picture into the
// view, or disabling the viewer, closes the document.
class TPXPdfViewer final : public TPXViewDocument, public TSignable {
public:
    explicit TPXPdfViewer(TPixolanView& parent);
    ~TPXPdfViewer() override;

    void SetEnabled(bool enabled) override;
    // Colours, options and resolution, which are initially those of the settings.
    const TPXPdfViewerDefaults& Settings() const { return fSettings; }
    void SetSettings(const TPXPdfViewerDefaults& settings);
    // The view's layers above layer 0 are notes on the current page. When the user leaves the page, or its
    // place or size changes, they become part of it. Saved files and prints always include them.
    bool AllowLayers() const override { return fAllowLayers; }
    void SetAllowLayers(bool allow);

    // ---- The document ----

    // These raise if the document can't be read, and then keep the current one.
    void LoadFromStream(TStream& stream, const QString& password = {});
    void LoadFromFile(const QString& fileName, const QString& password = {});
    // `taken` is called when the document is in place, before any event handler.
    void ShowDocument(std::unique_ptr<TPdfDocument> document, int page = 0,
                      const std::function<void()>& taken = {});
    void Close() override;
    bool DocValid() const { return fDocument->Active(); }
    TPdfDocument& Document() { return *fDocument; }
    void SaveToStream(TStream& stream);
    // Whether parts of the pages are hidden by pasted pictures, by filled figures of other programs, or by
    // notes that were drawn on the pages. In the saved file, other people can remove these. `sinceSaved`
    // counts only what was added since the document was opened or saved.
    bool HidesPartOfPages(bool sinceSaved);
    // The notes that hide parts of the current page and can still be moved.
    THidingLayers HidingNotes();
    bool HidesForGood = false; // pages with hidden parts are saved as pictures
    // Call this after such pages have been saved, so that no later file gets what they hid.
    void ShowSavedPictures();
    void MarkSaved(const QString& fileName);
    bool LosesSignature() override;
    void CopyMetaDataToParams(TIOParams& params) const { fDocument->CopyMetaDataToParams(params); }
    // Whether the order, number or rotation of the pages has changed.
    bool DocModified() const override { return fDocument->ArePagesChanged(); }
    bool PageModified() const { return fPageModified; } // the contents of a page
    bool FormModified() const { return false; }         // forms are shown, not filled in

    // `SyncToBitmap` renders the current page at 100 % into the view's bitmap.
    bool NeedSync() override { return DocValid() && !fSynced; }
    void SyncToBitmap() override;
    double MakePicture(TPXBitmap& picture) override;

    // ---- Pages ----

    int PageCount() const override { return fDocument->PageCount(); }
    int PageIndex() const override { return fPageIndex; }
    void SetPageIndex(int index) override; // an invalid index selects the nearest page
    // Goes on to another page while the user reads. If pages are shown one at a time, the next one begins at
    // its top, and the previous one at its bottom.
    void TurnPage(int step);
    bool ShowAllPages() const override { return fShowAllPages; }
    void SetShowAllPages(bool all);
    // Turns only the display, not the document, and only until that is closed.
    TPXPdfPageRotation ViewRotation() const { return fViewRotation; }
    void SetViewRotation(TPXPdfPageRotation rotation);
    // Makes the page that fills most of the window the current one, unless the current page is still
    // completely visible, or visible with something selected on it.
    void SetPageToScrollPos(bool scrollingDown);

    TPXPdfPageRotation GetPageRotation(int page) const { return fDocument->GetPageRotation(page); }
    void SetPageRotation(int page, TPXPdfPageRotation rotation);
    // Returns false and changes nothing if the file can't be read or a page doesn't exist. Ranges have the
    // form "1,3,5-7"; an index of -1 appends.
    bool ImportPages(const QString& fileName, const QString& importRange, int insertIndex,
                     const QString& password = {});
    bool MovePages(const std::vector<int>& pages, int destIndex);
    bool DeletePages(int page); // the only page can't be deleted

    // ---- Coordinates ----

    // The corner of a page in pixels at 100 %, relative to all pages that are shown.
    TPoint PageOrigin(int page) const;
    // Converts page points to the client area.
    QTransform PageToScreen(int page) const;
    // Returns the page nearest to a point of the client area.
    int PageAt(TPoint client) const;

    // ---- Selecting and searching ----

    void SelectText(TPdfCaret from, TPdfCaret to);
    void SelectAll(); // the text of the current page
    QString SelectedText() const;
    // Indexes in the document's lists for the current page; -1 if none is selected.
    int SelectedObject() const {
        return fItem < FirstPdfAnnotation && fItem >= 0 ? fItem - FirstPdfObject : -1;
    }
    void SelectObject(int index) { SelectItem(index < 0 ? -1 : FirstPdfObject + index); }
    int SelectedAnnotation() const { return fItem >= FirstPdfAnnotation ? fItem - FirstPdfAnnotation : -1; }
    void SelectAnnotation(int index) { SelectItem(index < 0 ? -1 : FirstPdfAnnotation + index); }
    void ClearSelection();
    // The address of the link that was clicked or is under the mouse. The program must open it itself.
    const QString& LinkAddress() const { return fLinkAddress; }

    // Selects and shows the next match, and continues at the other end of the document. Returns false if
    // there is none.
    bool Find(const TPdfSearch& search, bool allPages = true);
    // Searches one page, so that the caller can do other things between pages. Step 0 is the rest of the
    // current page; step `PageCount` is the whole current page again.
    bool FindStep(const TPdfSearch& search, int step);
    // Returns at once, while the dialog stays open beside the view.
    void FindDialog(const QString& text = {}, bool allPages = true);

    // ---- Clipboard ----

    // Copies the selected text, or else the selected region as a picture.
    bool CanCopyToClipboard();
    bool CopyToClipboard();
    // Cuts the selected object or annotation.
    bool CanCutToClipboard();
    bool CutToClipboard(bool deleteOnly = false);
    // Pastes text or a picture with its top left corner at these points of the current page. With -1, it goes
    // into the selected region, or else into the visible part. It is then selected: a picture as an
    // annotation, a text as an object, or as an annotation if others cover the page.
    bool CanPasteFromClipboard();
    bool PasteFromClipboard(int x = -1, int y = -1);

    // ---- Printing ----

    // `autoOrient` turns a page if it then fits the paper better. Returns false if nothing was printed.
    bool Print(bool showPrintDialog, const QString& taskName, bool autoOrient);

private:
    // Used for painting and hovering: during its lifetime, the window waits at most a second for a page. A
    // call that needs more raises EPdfBusy, and must be repeated later.
    struct TImpatience {
        explicit TImpatience(TPdfDocument& document) : Document(document) { document.SetPatience(1000); }
        ~TImpatience() { Document.SetPatience({}); }

        TPdfDocument& Document;
    };
    struct TRenderedPart {
        int Page;
        TSize Size; // of the whole page
        TRect Part;
        QImage Image;
    };

    // For the view
    TRect DocumentRect() const override { return fDocumentRect; }
    TRect PageRect() const override { return RectOfPage(fPageIndex); }
    int PixelsPerInch() const override { return fSettings.DPI; }
    TSize LargestPageSize() const override { return fLargestPage; }
    void PaintPages(TPXBitmap& dest, const TRect& area) override;
    void PickPageAt(TPoint client) override;
    void RotateCurrentPage(int clockwiseQuarters) override;
    void NotePagesSaved() override { fDocument->NotePagesSaved(); }
    bool HasSelectedItem() const override { return fItem >= 0; }
    bool IsSelectedItemLocked() override;
    bool HasSelectedItemGrips() const override { return !fIsPicking; }
    void SelectionEdited() override;
    std::optional<TItemText> ItemText(int item) override;
    void SetItemText(int item, const QString& text) override;
    bool Print(const QString& taskName) override { return Print(true, taskName, true); }
    bool CanCopy() override { return CanCopyToClipboard(); }
    bool Copy() override { return CopyToClipboard(); }
    bool CanCut() override { return CanCutToClipboard(); }
    bool Cut(bool deleteOnly) override { return CutToClipboard(deleteOnly); }
    bool CanPaste() override { return CanPasteFromClipboard(); }
    bool Paste() override { return PasteFromClipboard(); }

    bool MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) override;
    void MouseMove(TShiftState shift, int x, int y, bool captured) override;
    bool MouseUpExclusive(TMouseButton button, TShiftState shift, int x, int y) override;
    bool DoubleClickExclusive(int x, int y) override;
    void VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) override;
    void ViewChanged(int change) override;

    // Document
    void Load(const std::function<void()>& load);
    void DocumentChanged(int page);
    void Rearrange();
    void ApplyMouseModes();
    void UpdateButtons();
    void MakeCurrent(int page);
    bool LeavePage(); // false if the notes can't be drawn on it
    bool HasNotes() const;
    void DrawNotes(TPdfDocument& document);
    std::unique_ptr<TPdfDocument> CopyWithNotes();
    // Copies of the document, which are made once for all pages.
    struct TNotesApart {
        std::unique_ptr<TPdfDocument> Hiding; // only with the notes that may hide something
        std::unique_ptr<TPdfDocument> Below;  // with everything else
    };
    bool HidesPartOfPage(int page, bool sinceSaved, TNotesApart& apart);
    std::vector<int> HidingPages();
    bool DoesNoteHidePart(int page, TNotesApart& apart);
    void RenderWithNotes(TSize size, TPXBitmap& picture);
    void ScrollToCurrentPage();
    bool IsWorkInSight();

    // Layout and painting
    void LayOutPages();
    TRect RectOfPage(int page) const;
    TRect ScreenRectOfPage(int page) const;
    QTransform PageOnto(int page, const TRect& rect) const;
    QTransform PageToPixels() const; // for the current page, to the pixels of the view's selection
    QPointF ScreenToPage(int page, TPoint client) const;
    std::vector<int> PagesIn(const TRect& client) const;
    TPdfDocument::TRendering RenderingAt(TSize size) const;
    std::optional<TRenderedPart> Rendered(int page, const TRect& screen, const TRect& needed);
    void PaintSelectedText(TPXBitmap& dest, int page, const TRect& visible);

    // Text, items, links
    bool HasSelectedText() const { return fTextFrom != fTextTo; }
    TPdfTextRange SelectedRange(int page) const;
    TPdfCaret CaretAt(TPoint client) const;
    bool HasTextAt(TPoint client) const; // on the current page
    void SelectWordAt(TPdfCaret caret);
    void ScrollIntoView(int page, const QRectF& box);
    bool PicksItems() const;
    int ItemUnderMouse(); // where the button was pressed; -1: none
    int ItemAt(TPoint client);
    std::optional<TPdfObject> ObjectOf(int item);
    std::optional<TPdfAnnotation> AnnotationOf(int item);
    std::optional<QRectF> BoundsOf(int item);
    void SelectItem(int item);
    void FrameItem(int item);
    std::optional<TPdfAnnotation> LinkAt(TPoint client);
    QRectF PlaceToPaste(bool hasRegion);
    bool RunShortcut(uint32_t key);

    std::unique_ptr<TPdfDocument> fDocument; // never null
    TPXPdfViewerDefaults fSettings;
    int fPageIndex = 0;
    bool fShowAllPages = false;
    bool fAllowLayers = false;
    TPXPdfPageRotation fViewRotation = pxprNormal;
    bool fPageModified = false;
    // The numbers of the pages on which hiding notes were drawn when the user left them. Then the numbers of
    // the pages that have got new hiding notes, or on which pictures were pasted or moved, since the document
    // was saved.
    std::set<int> fPartlyHidden, fPastedUpon;
    bool fSynced = false;
    bool fNotesStay = false; // they can't be drawn, so scrolling doesn't try that again
    bool fShowsButtons = false;
    bool fArranging = false; // the view scrolls because the pages have moved

    std::vector<TRect> fPageRects; // of all pages, or of the current one
    TRect fDocumentRect;
    TSize fLargestPage;
    std::vector<TRenderedPart> fRendered; // what the last painting used
    QTimer fPaintsLater;                  // for pages that weren't ready in time
    int fLastViewY = 0;

    TPdfCaret fTextFrom; // never after fTextTo
    TPdfCaret fTextTo;
    bool fTextIsHit = false;
    std::map<int, std::vector<QRectF>> fTextBoxes; // by page, computed when the page is painted
    std::optional<TPdfCaret> fDragAnchor;
    int fItem = -1;          // FirstPdfObject or FirstPdfAnnotation, plus its index
    TRect fItemRect;         // the view's selection as it was set for the item
    bool fIsPicking = false; // the button that has selected the item is still pressed
    TPoint fPress;
    TPXUserInteractionEvent fHover = pxiPdfHoverOther;
    QString fLinkAddress;
    QPointer<TPdfFindDialog> fFindDialog; // a child of the view
};

}
