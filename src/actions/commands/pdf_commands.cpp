// Showing and rearranging the pages of a PDF document.
#include "actions/commands/prompts.h"
#include "actions/pxxActions.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Passes page commands on to the view's PDF viewer and keeps its current page in step with them.
// Moving, deleting and importing each set the page index afterwards, because the pages have
// shifted under it. The helpers don't check bounds themselves: the enabled conditions in the rows
// make sure that there is a page to move past or one to spare. Rotation commands share one class
// and differ only in the value of their row.
void ToggleAllPages(TPixolanView& view) {
    TPXPdfViewer& viewer = view.PdfViewer();
    viewer.SetShowAllPages(!viewer.ShowAllPages());
    // Without a general mode the mouse would have nothing to do among the pages, so the same pair
    // is set that the text selection command uses. Modes already chosen are kept, and switching
    // back to one page doesn't remove the pair.
    if (viewer.ShowAllPages() && view.MouseInteractGeneral().IsEmpty())
        view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
}

// The current index follows the page only if the move succeeds. Moving page 3 by -1 puts it at 2
// and makes 2 current, so repeating the command carries the same page further.
void MovePage(TPXPdfViewer& viewer, int step) {
    if (const int page = viewer.PageIndex(); viewer.MovePages({page}, page + step))
        viewer.SetPageIndex(page + step);
}

// The next page takes its place, so that several pages can be deleted one after the other.
void DeletePage(TPXPdfViewer& viewer) {
    // Remembered before deleting, so the index set afterwards doesn't depend on where the viewer
    // ends up. With pages 0 to 4 and page 2 current, the old page 3 becomes page 2 and is shown.
    const int page = viewer.PageIndex();
    viewer.DeletePages(page);
    viewer.SetPageIndex(page);
}

}

constinit const TViewCommand TPXPdfViewerShowAllPages::Row{
    .image = 244,
    .type = pxaCheckbox,
    .needs = {iapRequiresPdfViewer},
    .caption = PXMsg_ShowAllPages,
    .hint = PXMsg_DisplayAllPagesOfDocument,
    .checked = [](TPixolanView& view) { return view.PdfViewer().ShowAllPages(); },
    .checkRule = TCheckRule::OffWithCommand,
    .silent = true,
    .execute = ToggleAllPages};

// Each rotation row compares its own value with the one rotation of the viewer, so at most one of
// them is checked, though they are checkboxes. The test for an enabled viewer comes first, so that
// the viewer isn't asked without need.
bool TPXPdfViewerBaseRotateView::IsOn(TPixolanView& view) {
    return view.IsPdfViewerEnabled() && view.PdfViewer().ViewRotation() == fRow.value;
}

// Sets the rotation outright instead of adding to it: choosing 90 degrees twice leaves the view at
// 90, and only the row for the normal rotation turns it back.
bool TPXPdfViewerBaseRotateView::Run(TPixolanView& view) {
    view.PdfViewer().SetViewRotation(TPXPdfPageRotation(fRow.value));
    return true;
}

constinit const TViewCommand TPXPdfViewerRotateViewNormal::Row{.image = 240,
                                                               .type = pxaCheckbox,
                                                               .needs = {iapRequiresPdfViewer},
                                                               .caption = PXMsg_Normal,
                                                               .hint = PXMsg_ShowImageWithDefaultRotation,
                                                               .value = pxprNormal,
                                                               .silent = true};

constinit const TViewCommand TPXPdfViewerRotateView90::Row{.image = 241,
                                                           .type = pxaCheckbox,
                                                           .needs = {iapRequiresPdfViewer},
                                                           .caption = PXMsg_RotateRight,
                                                           .hint = PXMsg_RotateTheImage90Clockwise,
                                                           .value = pxpr90Clockwise,
                                                           .silent = true};

constinit const TViewCommand TPXPdfViewerRotateView180::Row{.image = 242,
                                                            .type = pxaCheckbox,
                                                            .needs = {iapRequiresPdfViewer},
                                                            .caption = PXMsg_Rotate180,
                                                            .hint = PXMsg_RotateTheImage180Clockwise,
                                                            .value = pxpr180,
                                                            .silent = true};

// A quarter turn to the left is stored as its clockwise equal, 360 - 90 = 270.
constinit const TViewCommand TPXPdfViewerRotateView270::Row{.image = 243,
                                                            .type = pxaCheckbox,
                                                            .needs = {iapRequiresPdfViewer},
                                                            .caption = PXMsg_RotateLeft,
                                                            .hint = PXMsg_RotateTheImage90CounterClockwise,
                                                            .value = pxpr270Clockwise,
                                                            .silent = true};

constinit const TViewCommand TPXPdfViewerFindDialog::Row{
    .image = 231,
    .needs = {iapRequiresPdfViewer},
    .caption = {PXMsg_Find, "..."},
    .hint = PXMsg_SearchForTextInYourDocument,
    .enabled = [](TPixolanView& view) { return view.PdfViewer().PageCount() > 0; },
    .silent = true};

// Returns true once the dialog call is over, whether or not any text was found.
bool TPXPdfViewerFindDialog::Run(TPixolanView& view) {
    view.PdfViewer().FindDialog({}, AllPages);
    return true;
}

// Importing adds to a document that already has pages, so it is disabled while there are none.
constinit const TViewCommand TPXPdfViewerImportPages::Row{
    .image = 232,
    .needs = {iapRequiresPdfViewer},
    .caption = {PXMsg_ImportPages, "..."},
    .hint = PXMsg_ImportPagesIntoCurrentDocument,
    .enabled = [](TPixolanView& view) { return view.PdfViewer().PageCount() > 0; },
    .silent = true};

bool TPXPdfViewerImportPages::Run(TPixolanView& view) {
    const QString name =
        AskFile(*this, view, {.DefaultFileType = -1, .LimitToFileType = ioPDF, .ShowFormats = pxsfImagesOnly})
            .Name;
    // An empty name means that no file was chosen, which ends the command without a message.
    if (name.isEmpty())
        return false;
    TPXPdfViewer& viewer = view.PdfViewer();
    // -1 stands for the end of the document; otherwise the pages go in at the index of the current
    // page.
    const int place = AppendToEnd ? -1 : viewer.PageIndex();
    // On failure the user is told the name of the file, and the current page stays as it was.
    if (!viewer.ImportPages(name, PageRange, place)) {
        TellFailure(FormatText(LookupMsgWord(PXMsg_UnableToImportPagesFromX), name));
        return false;
    }
    // Shows the place where pages came in. The count is read after the import: adding 3 pages to
    // the end of 5 gives 8 and goes to index 7, the last one, while inserting at 2 goes to index
    // 2.
    viewer.SetPageIndex(place < 0 ? viewer.PageCount() - 1 : place);
    return true;
}

// Page 0 has nothing before it. Requiring an index above 0 keeps the target of MovePage from
// becoming -1.
constinit const TViewCommand TPXPdfViewerPromotePage::Row{
    .image = 233,
    .needs = {iapRequiresPdfViewer},
    .caption = PXMsg_MovePageForward,
    .hint = PXMsg_MovePageTowardStartOfDocument,
    .enabled = [](TPixolanView& view) { return view.PdfViewer().PageIndex() > 0; },
    .silent = true,
    .execute = [](TPixolanView& view) { MovePage(view.PdfViewer(), -1); }};

// With 5 pages, index 3 can still move to 4, but at index 4 the test 4 < 4 fails and the command
// is disabled.
constinit const TViewCommand TPXPdfViewerDemotePage::Row{
    .image = 234,
    .needs = {iapRequiresPdfViewer},
    .caption = PXMsg_MovePageBack,
    .hint = PXMsg_MovePageTowardEndOfDocument,
    .enabled =
        [](TPixolanView& view) { return view.PdfViewer().PageIndex() < view.PdfViewer().PageCount() - 1; },
    .silent = true,
    .execute = [](TPixolanView& view) { MovePage(view.PdfViewer(), 1); }};

// The last page can't be deleted, as no reader opens a document without pages.
constinit const TViewCommand TPXPdfViewerDeletePage::Row{
    .image = 236,
    .needs = {iapRequiresPdfViewer},
    .caption = PXMsg_DeletePage,
    .hint = PXMsg_DeletePageFromDocument,
    .enabled = [](TPixolanView& view) { return view.PdfViewer().PageCount() > 1; },
    .silent = true,
    .execute = [](TPixolanView& view) { DeletePage(view.PdfViewer()); }};

}
