// The selected text, and searching.
#include "pdf/pdf_viewer.h"
#include "pdf/viewer/find_dialog.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// The ends may come in either order, as a drag can go backwards: 30 and 10 select 10 to 30.
void TPXPdfViewer::SelectText(TPdfCaret from, TPdfCaret to) {
    if (to < from)
        std::swap(from, to);
    // Equal ends or a page outside the document mean no selection, which is stored in one form
    // only, so that the comparison below recognises it.
    if (from == to || from.Page < 0 || to.Page >= PageCount())
        from = to = {};
    // Dragging within the same character calls this again and again, and must neither repaint nor
    // send events.
    if (from == fTextFrom && to == fTextTo)
        return;
    fTextFrom = from;
    fTextTo = to;
    fTextIsHit = false;
    // The boxes belong to the old selection and would otherwise be painted for the new one.
    fTextBoxes.clear();
    fParent.SetUpdateReason(pxurSelectionChanged);
    fParent.Update();
    // Comes last, so that handlers see the finished selection. A handler may also close the
    // document, so callers that go on must check for that, as FindStep does.
    DoUserInteraction(pxiPdfSelChanged, 0);
}

void TPXPdfViewer::SelectAll() {
    if (!DocValid())
        return;
    FrameItem(-1);
    // On a page without text both ends are 0, so nothing is selected.
    SelectText({fPageIndex, 0}, {fPageIndex, int(fDocument->PageText(fPageIndex).Text.size())});
}

void TPXPdfViewer::SelectWordAt(TPdfCaret caret) {
    const QString text = fDocument->PageText(caret.Page).Text;
    int first = caret.Index, end = caret.Index;
    // A caret stands before the character of its index. In "the cat sat", caret 5 spreads to 4 and
    // 7, which is "cat". Between two characters that are neither letters nor digits both ends stay
    // equal, and the selection becomes empty.
    while (first > 0 && text[first - 1].isLetterOrNumber())
        --first;
    while (end < text.size() && text[end].isLetterOrNumber())
        ++end;
    SelectText({caret.Page, first}, {caret.Page, end});
}

void TPXPdfViewer::ClearSelection() {
    FrameItem(-1);
    SelectText({}, {});
}

TPdfTextRange TPXPdfViewer::SelectedRange(int page) const {
    // A selection from character 40 on page 2 to 15 on page 4 takes page 2 from 40 on, page 3 as a
    // whole and the first 15 of page 4. An open end is a count up to INT32_MAX, less the first
    // index so that their sum can't overflow.
    const int first = page == fTextFrom.Page ? std::max(fTextFrom.Index, 0) : 0;
    return {first, (page == fTextTo.Page ? std::max(fTextTo.Index, first) : INT32_MAX) - first};
}

QString TPXPdfViewer::SelectedText() const {
    QStringList pages;
    // Without a selection the loop doesn't start. The huge count of an open end is harmless, as
    // mid stops at the end of the text.
    for (int page = fTextFrom.Page; HasSelectedText() && page <= fTextTo.Page; ++page)
        pages << fDocument->PageText(page).Text.mid(SelectedRange(page).First, SelectedRange(page).Count);
    // Removes the engine's marks for a hyphenated word.
    return pages.join('\n').remove('\r').remove(QChar(2)).remove(QChar(0xFFFE));
}

TPdfCaret TPXPdfViewer::CaretAt(TPoint client) const {
    const int page = PageAt(client);
    return {page, fDocument->CaretAt(page, ScreenToPage(page, client))};
}

// Searching

void TPXPdfViewer::ScrollIntoView(int page, const QRectF& box) {
    // Computed anew at each call, because the box has another place on the screen after scrolling.
    const auto place = [&] { return PageToScreen(page).mapRect(box).toAlignedRect(); };
    const auto onDesktop = [&] {
        // The view works in device pixels, the desktop in logical ones.
        const double ratio = fParent.devicePixelRatioF();
        return QRect(fParent.mapToGlobal(place().topLeft() / ratio), place().size() / ratio);
    };
    const QRect seen = place(), client = fParent.AreaInsideRulers().ToQt();
    // The distance that brings the middle of the box to the middle of the view. Sideways it is
    // used only if the box doesn't fit, so that the lines don't jump while searching.
    const QPoint away = seen.center() - client.center();
    const bool fitsAcross = seen.left() >= client.left() && seen.right() <= client.right();
    if (!client.contains(seen) || (fFindDialog && fFindDialog->Covers(onDesktop())))
        fParent.SetViewXY(fParent.ViewX() + (fitsAcross ? 0 : away.x()), fParent.ViewY() + away.y());
    if (fFindDialog)
        fFindDialog->MakeWayFor(onDesktop()); // if the page couldn't be scrolled away
}

bool TPXPdfViewer::FindStep(const TPdfSearch& search, int step) {
    if (!DocValid())
        return false;
    // Wraps around at both ends. With 10 pages, step 5 backwards from page 2 gives (2 + 10 - 5) %
    // 10 = 7.
    const int page =
        (fPageIndex + (search.Backwards ? PageCount() - step % PageCount() : step)) % PageCount();
    int from = search.Backwards ? INT32_MAX : 0;
    // Forwards, the search begins one character after the start of the selection, or it would find
    // the same hit again.
    if (step == 0 && HasSelectedText() && fTextFrom.Page == page)
        from = fTextFrom.Index + !search.Backwards;
    const std::optional<TPdfTextRange> hit = fDocument->Find(page, search, from);
    if (!hit)
        return false;
    FrameItem(-1);
    if (page != fPageIndex)
        SetPageIndex(page);
    SelectText({page, hit->First}, {page, hit->First + hit->Count});
    if (!HasSelectedText())
        return false; // a handler has closed the document
    // Set after SelectText, which clears it for a new selection. It gives the hit its own colour
    // when painted.
    fTextIsHit = true;
    if (const TPdfText found = fDocument->TextOf(page, *hit); !found.Boxes.empty())
        ScrollIntoView(page, found.Boxes.front());
    return true;
}

bool TPXPdfViewer::Find(const TPdfSearch& search, bool allPages) {
    // The last step comes back to the current page and searches it from its end or beginning,
    // which finds hits that step 0 skipped because of the selection. For a single page there are
    // just these two steps. The minimum of 1 ends the loop when there are no pages.
    for (int step = 0; step <= PageCount(); step += allPages ? 1 : std::max(PageCount(), 1))
        if (FindStep(search, step))
            return true;
    return false;
}

void TPXPdfViewer::FindDialog(const QString& text, bool allPages) {
    if (!fFindDialog)
        fFindDialog = new TPdfFindDialog(*this, &fParent);
    fFindDialog->Open(text, allPages);
}

}
