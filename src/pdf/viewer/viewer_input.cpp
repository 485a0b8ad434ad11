// Mouse and keys on the pages. The view itself handles selecting a region and dragging the frame of an item.
#include "foundation/pxsettings.h"
#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "pdf/viewer/find_dialog.h"
#include "viewer/input/shortcuts.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// The mouse may move this far during a click.
constexpr int ClickReach = 3;

// A damaged page has no items, but clicks on it must not cause error messages.
template <typename TFind>
auto OnSoundPage(const TFind& find) -> decltype(find()) {
    try {
        return find();
    } catch (const EPdfError&) {
        // An empty optional or false is the same answer as for a spot with nothing on it, so the
        // callers need no case of their own for damage.
        return {};
    }
}

}

// While items can be picked there are no links for hovering or clicking, so that a click selects
// and doesn't lead away.
std::optional<TPdfAnnotation> TPXPdfViewer::LinkAt(TPoint client) {
    if (PicksItems())
        return std::nullopt;
    const int page = PageAt(client);
    for (const TPdfAnnotation& link : fDocument->Annotations(page)) {
        // A link with an address counts in any case. One to a page counts only if page links are
        // switched on, and a negative target means that it has none.
        const bool leads =
            !link.Address().isEmpty() || (link.TargetPage() >= 0 && fSettings.Options.Has(pxpoPageLinks));
        if (leads && ToQRect(link.GetBounds()).contains(ScreenToPage(page, client)))
            return link;
    }
    return std::nullopt;
}

bool TPXPdfViewer::HasTextAt(TPoint client) const {
    return OnSoundPage([&] { return fDocument->HasTextAt(fPageIndex, ScreenToPage(fPageIndex, client)); });
}

// Mouse

int TPXPdfViewer::ItemUnderMouse() {
    // The point is that of the last press, so a release a few pixels away still finds the same
    // item. The result is -1 both for an empty spot and for a damaged page.
    return OnSoundPage([&] { return std::optional(ItemAt(fPress)); }).value_or(-1);
}

bool TPXPdfViewer::MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    // Stored before the checks below, as ItemUnderMouse and the click test in MouseUpExclusive
    // both start from it.
    fPress = {x, y};
    fIsPicking = false;
    if (button != mbLeft || !DocValid() || fParent.LayersCurrent() > 0)
        return false;
    const bool onGrip = fParent.Selected() && fParent.GetGripAt(x, y) != pxNone;
    if (PicksItems()) {
        // The framed item can be dragged, even if another one is above it. A click selects that one (see
        // MouseUpExclusive).
        const bool onFramed = HasSelectedItem() && fParent.Selected() && fParent.IsPointInsideSelection(x, y);
        // A grip can lie above a neighbouring item, and the press is still meant for the frame, so
        // the selected item is kept.
        const int item = onGrip || onFramed ? fItem : ItemUnderMouse();
        // With item 4 framed, a press on item 7 picks 7, while a press that stays with 4 picks
        // nothing and leaves the frame to be dragged. MouseUpExclusive needs to know which of the
        // two happened.
        fIsPicking = item != fItem || !fParent.Selected();
        if (fIsPicking)
            SelectItem(item);
        return false;
    }
    if (HasSelectedItem())
        FrameItem(-1);
    const TPXMouseInteract mode = fParent.MouseInteractGeneral();
    if (!mode.Has(miPdfSelectText))
        return false;
    // A press beside the text begins a region, and a press on a region drags it.
    if (mode.Has(miPdfSelectRgn) && (onGrip || fParent.IsPointInsideSelection(x, y) || !HasTextAt(fPress))) {
        // The caret pair is empty, which removes the selected text. False then hands the press to
        // the view, which draws or drags the region.
        SelectText({}, {});
        return false;
    }
    // Removes a region too, since text and a region aren't kept selected together.
    FrameItem(-1);
    const auto caret = OnSoundPage([&] { return std::optional(CaretAt(fPress)); });
    if (!caret)
        return false;
    // Shift keeps the end that is farther from the caret's side. With 10 to 20 selected, a press
    // at 5 anchors at 20 and selects 5 to 20, and a press at 30 anchors at 10 and selects 10 to
    // 30. Inside, at 15, the anchor is 10 as well.
    fDragAnchor =
        shift.Has(ssShift) && HasSelectedText() ? (*caret < fTextFrom ? fTextTo : fTextFrom) : *caret;
    // Without Shift both ends are equal, so this clears the old selection until the mouse moves.
    SelectText(*fDragAnchor, *caret);
    return true;
}

bool TPXPdfViewer::MouseMoveExclusive(TShiftState, int x, int y, bool captured) {
    // The mouse can be lost without a release. The drag must end then, or later moves would go on
    // selecting.
    if (!captured)
        fDragAnchor.reset();
    if (!fDragAnchor)
        return false;
    fParent.AutoScrollTowardCursor(TPixolanView::AutoScrollInterval / 4);
    // If no caret can be found, the selection stays as it was and the drag continues.
    if (const auto caret = OnSoundPage([&] { return std::optional(CaretAt({x, y})); }))
        SelectText(*fDragAnchor, *caret);
    return true;
}

void TPXPdfViewer::MouseMove(TShiftState, int x, int y, bool captured) {
    if (captured || !DocValid())
        return;
    TPXUserInteractionEvent hover = pxiPdfHoverOther;
    const int page = PageAt({x, y});
    // For a link this becomes its target page, otherwise it is the page under the mouse.
    int info = page;
    try {
        const TImpatience impatience(*fDocument);
        if (const auto link = LinkAt({x, y})) {
            hover = link->Address().isEmpty() ? pxiPdfHoverPageLink : pxiPdfHoverLink;
            fLinkAddress = link->Address();
            info = link->TargetPage();
        } else if (fParent.MouseInteractGeneral().Has(miPdfSelectText) &&
                   !fParent.IsPointInsideSelection(x, y) &&
                   fDocument->HasTextAt(page, ScreenToPage(page, {x, y}))) {
            hover = pxiPdfHoverText;
        }
    } catch (const EPdfError&) {
        // A damaged page has no links and no text.
    }
    // Events are sent when the kind of thing under the mouse changes, not on every move. The
    // cursor is restored just once, on leaving a link or text.
    const bool changed = std::exchange(fHover, hover) != hover;
    if (hover != pxiPdfHoverOther)
        SetTempCursor(hover == pxiPdfHoverText ? crIBeam : crHandPoint);
    else if (changed)
        RestoreCursor();
    if (changed)
        DoUserInteraction(hover, info);
}

bool TPXPdfViewer::MouseUpExclusive(TMouseButton button, TShiftState, int x, int y) {
    // Cleared before the early return, so that no release leaves the mark behind for the next
    // press.
    const bool wasPicking = std::exchange(fIsPicking, false);
    if (button != mbLeft || !DocValid())
        return false;
    // True if the press was taken for selecting text. The release then belongs to the text as well
    // and is kept from the view.
    const bool selected = std::exchange(fDragAnchor, std::nullopt).has_value();
    // Each direction counts by itself: from (100, 100) to (103, 98) is a click, to (104, 100) is a
    // drag.
    const bool clicked = std::abs(x - fPress.X) <= ClickReach && std::abs(y - fPress.Y) <= ClickReach;
    // The press left the framed item in place in case it would be dragged. It was only a click, so
    // the item that ItemAt prefers at this point is selected now.
    if (clicked && !wasPicking && HasSelectedItem() && PicksItems())
        if (const int item = ItemUnderMouse(); item != fItem)
            SelectItem(item);
    std::optional<TPdfAnnotation> link;
    // Even a drag of less than the click's reach can select a character, and that must not follow
    // a link.
    if (clicked && !HasSelectedText())
        link = OnSoundPage([&] { return LinkAt({x, y}); });
    if (!link)
        return selected;
    fLinkAddress = link->Address();
    // LinkAt lets a link without an address through only if it has a target page, so the index
    // isn't negative here. The page is turned before the event is sent.
    if (fLinkAddress.isEmpty())
        SetPageIndex(link->TargetPage());
    DoUserInteraction(fLinkAddress.isEmpty() ? pxiPdfClickedPageLink : pxiPdfClickedLink, link->TargetPage());
    return true;
}

bool TPXPdfViewer::DoubleClickExclusive(int x, int y) {
    if (HasSelectedItem() && PicksItems()) {
        // FrameItem resets fItem and sets it again only if the view accepts the frame, so the
        // number is kept here.
        const int item = fItem;
        FrameItem(item); // the second press has begun to drag the frame
        fParent.LayersActivateTextEditor(item);
        return true;
    }
    if (!fDragAnchor || !HasTextAt({x, y}))
        return false;
    // Taking the anchor away ends the drag that the second press began. Otherwise a slight move
    // before the release would replace the word by a part of it.
    SelectWordAt(*std::exchange(fDragAnchor, std::nullopt));
    return true;
}

// Keys

void TPXPdfViewer::VirtualKey(uint32_t key, uint32_t, bool keyDown, bool& handled) {
    // RunShortcut comes last because it acts at once. The flag is set but not cleared, so a key
    // that another handler has taken stays taken.
    if (keyDown && DocValid() && fParent.KeyInteract().Has(vkiPdfViewer) && RunShortcut(key))
        handled = true;
}

bool TPXPdfViewer::RunShortcut(uint32_t key) {
    const TShortCut pressed = ShortCutOf(uint16_t(key), CurrentShiftState());
    const auto is = [&](TPXKeyboardShortcut shortcut) {
        // The event is sent only for a matching shortcut, and its handler can veto the command by
        // clearing the flag. The key may then still match a later case.
        bool allow = PXGlobalSettings().KeyboardShortcuts(shortcut) == pressed;
        if (allow)
            fParent.Fire(fParent.OnKeyboardShortcut, fParent, shortcut, allow);
        return allow;
    };
    // Copying, cutting and pasting return their own success, so a key that found nothing to work
    // on is not reported as handled.
    if (is(pxksCopy))
        return CopyToClipboard();
    if (is(pxksCut))
        return CutToClipboard();
    if (is(pxksDelete))
        return CutToClipboard(true);
    if (is(pxksPaste))
        return PasteFromClipboard();
    // From here on a matching key counts as handled whatever it achieves. Find Next opens the
    // dialog if there is none yet. Page Up and Page Down turn the page only when the view didn't
    // scroll and a single page is shown.
    if (is(pxksSelectAll))
        SelectAll();
    else if (is(pxksEditText) && HasSelectedItem())
        fParent.LayersActivateTextEditor(fItem);
    else if (fFindDialog && is(pxksFindNext))
        fFindDialog->StartSearch(false);
    else if (is(pxksFind) || is(pxksFindNext))
        FindDialog();
    else if (key == VK_ESCAPE && CanCopyToClipboard())
        ClearSelection();
    else if (key == VK_HOME || key == VK_END)
        SetPageIndex(key == VK_HOME ? 0 : PageCount() - 1);
    else if (key != VK_PRIOR && key != VK_NEXT)
        return false;
    else if (!fParent.DoVertScroll(key == VK_PRIOR ? pxscPageUp : pxscPageDown, 0) && !fShowAllPages)
        TurnPage(key == VK_PRIOR ? -1 : 1);
    return true;
}

}
