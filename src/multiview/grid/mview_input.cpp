// Mouse, keys, menus and hints of a thumbnail view.
#include <QApplication>
#include <QHelpEvent>
#include <QMenu>
#include <QToolTip>

#include "foundation/pxsettings.h"
#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/pxmview.h"
#include "platform/controls/reading_order.h"

namespace pixolan {

namespace {

// Stays null until SetMViewMenuBuilder is called, and then serves every view. While it is null,
// ContextPopup can only show a menu set as PopupMenu.
TPXMViewMenuBuilder gMenuBuilder = nullptr;

// StepInRow is asked first, and the sign of its step decides between left and right. The table
// covers the other keys. A key that moves nothing yields no value, which lets KeyDown leave it
// alone.
std::optional<TPXSeek> SeekOfKey(uint16_t key, const QWidget& view) {
    if (const int step = StepInRow(key, view))
        return step < 0 ? iskLeft : iskRight;
    constexpr std::pair<TVirtualKey, TPXSeek> Keys[] = {{VK_UP, iskUp},        {VK_DOWN, iskDown},
                                                        {VK_HOME, iskFirst},   {VK_END, iskLast},
                                                        {VK_PRIOR, iskPageUp}, {VK_NEXT, iskPageDown}};
    for (const auto& [code, seek] : Keys)
        if (code == key)
            return seek;
    return std::nullopt;
}

}

void SetMViewMenuBuilder(TPXMViewMenuBuilder builder) {
    gMenuBuilder = builder;
}

// ---- Mouse ----

void TPXCustomMView::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    const int idx = ImageAtPos(x, y);
    const bool modified = shift.Has(ssCtrl) || shift.Has(ssShift);
    if (y < Layout().Header) {
        if (button == mbLeft)
            ClickHeader(x);
    } else if (button != mbMiddle) {
        // A press on a selected entry may start dragging the whole selection, or open a menu for it.
        const bool keeps = IsSelected(idx) && (!modified || button == mbRight);
        // The press keeps the cell itself, not its index, so that MouseMove and MouseUp still find
        // the right entry if the list changes in between. The view position is kept as the
        // starting point for scrolling.
        if (button == mbLeft)
            fPress = {{x, y}, fView, idx >= 0 ? CellAt(idx) : nullptr, keeps};
        const bool deselects = fEnableMultiSelect && !modified && button == mbLeft;
        // Some commands of the menu work on one picture, which must be the one that was clicked.
        const bool makesCurrent = button == mbRight && idx != SelectedImage();
        // A plain left press on one of several selected entries changes nothing yet, and MouseUp
        // selects that entry alone if no drag followed. A press beside the cells gets through only
        // as an unmodified left click with multiple selection enabled.
        if (MouseInteract.Has(mmiSelect) && (!keeps || makesCurrent) && (idx >= 0 || deselects))
            SelectByUser(idx, button == mbLeft ? shift : TShiftState{ssRight});
    }
    TPXView::MouseDown(button, shift, x, y);
}

void TPXCustomMView::MouseMove(TShiftState shift, int x, int y) {
    TPXView::MouseMove(shift, x, y);
    if (!fPress || !shift.Has(ssLeft))
        return;
    // Both ends are mirrored, so the way is measured in reading direction. In a right-to-left
    // view, going from x = 100 to 80 gives +20.
    const TPoint way{Mirrored(x) - Mirrored(fPress->Place.X), y - fPress->Place.Y};
    // Once set, this stays set. Returning to the starting point doesn't turn a drag back into a
    // click.
    fPress->HasMoved |= way.ToQt().manhattanLength() >= QApplication::startDragDistance();
    if (!fPress->HasMoved)
        return;
    if (MouseInteract.Has(mmiScroll)) {
        const TControlScope user = Temporarily(fUserAction, true);
        // Counted from the view position at the press, not from the last move, so clamping at an
        // edge doesn't add up. If the view was at 200 and the mouse went down by 30, it is now at
        // 170.
        SetViewXY(fPress->View.X - way.X, fPress->View.Y - way.Y);
    } else if (IsSelected(IndexOf(std::exchange(fPress, std::nullopt)->Cell))) {
        DragSelection();
    }
}

void TPXCustomMView::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    // Taking the press out ends it, whether or not anything is selected. The selection put off by
    // MouseDown is made up for here.
    if (button == mbLeft)
        if (const auto press = std::exchange(fPress, std::nullopt);
            press && press->SelectsAtRelease && !press->HasMoved && MouseInteract.Has(mmiSelect) &&
            SelectsAnew())
            SelectByUser(IndexOf(press->Cell), {});
    TPXView::MouseUp(button, shift, x, y);
}

// Tells whether selecting an entry again that is already selected would have an effect. If it is
// the only one and none of the viewer's conditions holds, MouseUp skips the selection.
bool TPXCustomMView::SelectsAnew() {
    return MultiSelectedImagesCount() > 1 || fViewerKeeps || ViewerHasOtherFile() || IsViewerEmptied() ||
           (fSelectedByItself && !fViewer);
}

// A second click reverses the order.
void TPXCustomMView::ClickHeader(int x) {
    // Index -1 yields the boxes of the columns without belonging to an entry. PaintHeader places
    // the titles by the same boxes, so titles and clicks agree.
    const TCellParts columns = PartsOf(-1, Layout());
    TPXPixolanMViewSortBy key = pxsbNone;
    // The loop doesn't stop at a match, so the last column starting at or before x wins. With
    // columns starting at 30, 200 and 300, a click at 250 takes the second. Left of the first
    // column nothing is sorted.
    for (TPXTextPos position : TextOrder)
        if (!columns.Boxes[position].IsEmpty() && Mirrored(x) >= Mirrored(columns.Boxes[position]).Left)
            key = SortKeyOfColumn(fDefaultText[position]);
    if (key != pxsbNone && !fList->IsVirtual()) // the program orders a virtual list
        Sort(key, key != fSortOrder || fSortOptions.Has(pxsDescending), fSortOptions.Has(pxsCaseSensitive));
}

// ---- Keys ----

void TPXCustomMView::KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) {
    TPXView::KeyDown(key, keyData, shift);
    const std::optional<TPXSeek> seek = SeekOfKey(key, *this);
    // With Ctrl, the arrows move to a cell without selecting it, and the space bar selects or deselects it.
    const bool adds = fEnableMultiSelect && fDisplayMode == mdGrid && shift.Has(ssCtrl);
    const bool toggles = adds && key == VK_SPACE;
    if ((!seek && !toggles) || !KeyInteract.Has(mkiMoveSelected) || shift.Has(ssAlt))
        return;
    // The key counts as handled even if there is no cell to go to, for example in an empty list.
    key = 0;
    const int idx = toggles ? KeyImage() : SeekTarget(*seek);
    if (idx < 0)
        return;
    // Ctrl with an arrow skips this branch and only moves fKeyCell. Ctrl+Shift with an arrow
    // selects with both keys held, and Ctrl+Space with Ctrl alone. Without multiple selection,
    // Ctrl is dropped and the arrow selects as usual.
    if (toggles || !adds || shift.Has(ssShift)) {
        const TShiftState held = toggles ? TShiftState{ssCtrl} : shift * TShiftState{ssShift};
        return SelectByUser(idx, adds ? held + TShiftState{ssCtrl} : held, true);
    }
    fKeyCell = CellAt(idx);
    ScrollIntoView(idx);
    Update();
    CallBitmapChangeEvents(pxctView);
}

// ---- Menus and hints ----

bool TPXCustomMView::ContextPopup(TPoint mousePos) {
    if (TPXView::ContextPopup(mousePos))
        return true;
    const bool byKey = mousePos == TPoint{-1, -1};
    const int idx = byKey ? SelectedImage() : ImageAtPos(mousePos.X, mousePos.Y);
    // The cell is scrolled into view first, as the menu opens at its middle. Without a selection
    // the rectangle is empty and the menu opens in the top left corner.
    if (byKey) {
        ScrollIntoView(idx);
        const TRect cell = ImageRect(idx);
        mousePos = {(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2};
    }
    const TPXMViewMenu kind = idx >= 0 && PopupMenus.Has(pxmvSelection) ? pxmvSelection : pxmvDefault;
    QMenu* menu = PopupMenu;
    if (!menu && gMenuBuilder && PopupMenus.Has(kind)) {
        menu = new QMenu(this);
        // The menu exists until the next one opens, as its command runs after it has closed, and may show a
        // dialog.
        delete std::exchange(fOwnMenu, menu);
        gMenuBuilder(*menu, *this, kind);
    }
    if (!menu || menu->isEmpty())
        return false;
    menu->popup(mapToGlobal(ToWidget(QRect(mousePos.ToQt(), QSize(1, 1))).topLeft()));
    return true;
}

// The hint shows the texts of a cell at full length.
bool TPXCustomMView::event(QEvent* event) {
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::LayoutDirectionChange)
        Invalidate();
    if (event->type() != QEvent::ToolTip || !toolTip().isEmpty())
        return TPXView::event(event);
    const auto& help = *static_cast<QHelpEvent*>(event);
    const TPoint place = ToClient(help.pos());
    const int idx = ImageAtPos(place.X, place.Y);
    QStringList lines;
    // The lines are escaped because the hint is shown as rich text, where a name containing "<" or
    // "&" would be garbled. An empty string hides a hint that is still showing.
    for (TPXTextPos position : TextOrder)
        if (const QString text = GetDefaultText(idx, position); !text.isEmpty())
            lines << text.toHtmlEscaped();
    QToolTip::showText(help.globalPos(),
                       lines.isEmpty() ? QString() : "<p style='white-space:pre'>" + lines.join("<br>"), this,
                       ToWidget(ImageRect(idx).ToQt()), PXGlobalSettings().CustomHintTimeout());
    return true;
}

}
