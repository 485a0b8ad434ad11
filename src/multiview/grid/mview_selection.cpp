// What is selected in a thumbnail view.
#include <algorithm>
#include <numeric>

#include "io/pixolanio.h"
#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/pxmview.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Returns all indexes from one to the other. Either of them may be the smaller one.
std::vector<int> Range(int from, int to) {
    std::vector<int> indexes(size_t(std::abs(to - from) + 1));
    std::iota(indexes.begin(), indexes.end(), std::min(from, to));
    return indexes;
}

}

void TPXCustomMView::PruneSelection() const {
    if (std::exchange(fMayHaveLostSelected, false))
        std::erase_if(fSelection, [](const TCellRef& cell) { return cell.expired(); });
}

int TPXCustomMView::SelectedImage() const {
    return IndexOf(fSelected);
}

int TPXCustomMView::KeyImage() const {
    const int idx = IndexOf(fKeyCell);
    return idx >= 0 ? idx : SelectedImage();
}

bool TPXCustomMView::IsSelected(int idx) {
    return fList->HasIndex(idx) && CellAt(idx)->IsSelected;
}

int TPXCustomMView::MultiSelectedImagesCount() const {
    PruneSelection();
    return int(fSelection.size());
}

int TPXCustomMView::MultiSelectedImages(int k) const {
    return k >= 0 && k < MultiSelectedImagesCount() ? IndexOf(fSelection[size_t(k)]) : -1;
}

std::vector<int> TPXCustomMView::MultiSelectedImagesList() const {
    std::vector<int> indexes;
    for (const TCellRef& cell : fSelection)
        if (const int idx = IndexOf(cell); idx >= 0)
            indexes.push_back(idx);
    return indexes;
}

// All changes of the selection go through this method. `current` is one of `indexes`, or -1.
void TPXCustomMView::Select(const std::vector<int>& indexes, int current, bool byItself) {
    fSelectedByItself = byItself;
    fViewerKeeps = (byItself || !fList->HasIndex(current)) && (fViewerKeeps || IsViewerModified());
    for (const TCellRef& each : std::exchange(fSelection, {}))
        if (const auto cell = each.lock())
            cell->IsSelected = false;
    for (int idx : indexes)
        if (fList->HasIndex(idx) && (fEnableMultiSelect || idx == current) &&
            !std::exchange(CellAt(idx)->IsSelected, true))
            fSelection.push_back(CellAt(idx));
    fSelected = IsSelected(current) ? CellAt(current) : fSelection.empty() ? TCellRef() : fSelection.back();
    fHasSelected = !fSelected.expired();
    fKeyCell.reset();
    if (fHasSelected) {
        fVisibleFrame = fSelected;
        FindEntryOfViewer();
    }
    if (fSelection.size() <= 1)
        fAnchor = fSelected;
    if (SelectedImageAlwaysVisible && !fUserAction)
        ScrollIntoView(SelectedImage());
    SelectionChanged();
}

void TPXCustomMView::SelectionChanged() {
    Update();
    CallBitmapChangeEvents(pxctSelection);
}

void TPXCustomMView::SetSelectedImage(int idx) {
    Select({idx}, idx);
}

void TPXCustomMView::SetEnableMultiSelect(bool enable) {
    fEnableMultiSelect = enable;
    if (!enable && MultiSelectedImagesCount() > 1)
        SetSelectedImage(SelectedImage());
}

void TPXCustomMView::SelectImage(int idx) {
    if (!fList->HasIndex(idx))
        return;
    std::vector<int> indexes = MultiSelectedImagesList();
    indexes.push_back(idx);
    Select(indexes, idx);
}

void TPXCustomMView::UnSelectImage(int idx) {
    std::vector<int> indexes = MultiSelectedImagesList();
    if (std::erase(indexes, idx) > 0)
        Select(indexes, idx == SelectedImage() ? -1 : SelectedImage());
}

void TPXCustomMView::SelectAll() {
    if (fEnableMultiSelect && ImageCount() > 0)
        Select(Range(0, ImageCount() - 1), std::max(SelectedImage(), 0));
}

void TPXCustomMView::SetMultiSelectedImagesList(const std::vector<int>& indexes) {
    const bool stays = std::ranges::count(indexes, SelectedImage()) > 0;
    Select(indexes, stays ? SelectedImage() : indexes.empty() ? -1 : indexes.front());
}

void TPXCustomMView::MultiSelectSortList() {
    PruneSelection();
    std::ranges::sort(fSelection, {}, [this](const TCellRef& cell) { return IndexOf(cell); });
}

// Clicks don't scroll; otherwise a second click, or the menu, would meet another cell.
void TPXCustomMView::SelectByUser(int idx, TShiftState shift, bool scroll) {
    {
        const TControlScope user = Temporarily(fUserAction, true);
        const int anchor = IndexOf(fAnchor);
        if (fEnableMultiSelect && shift.Has(ssShift) && anchor >= 0 && idx >= 0) {
            std::vector<int> indexes = shift.Has(ssCtrl) ? MultiSelectedImagesList() : std::vector<int>();
            std::ranges::copy(Range(anchor, idx), std::back_inserter(indexes));
            Select(indexes, idx);
        } else if (fEnableMultiSelect && shift.Has(ssCtrl) && idx >= 0) {
            const TCellRef clicked = CellAt(idx);
            IsSelected(idx) ? UnSelectImage(idx) : SelectImage(idx);
            fAnchor = fKeyCell = clicked;
        } else if (shift.Has(ssRight) && IsSelected(idx)) {
            SelectImage(idx); // the menu also applies to the others
        } else {
            SetSelectedImage(idx);
        }
        if (scroll)
            ScrollIntoView(idx);
    }
    const bool wasModified = IsViewerModified();
    // A program with a handler takes care of unsaved changes itself.
    if (fViewer && OnImageSelect)
        AttachedPixolanView()->IO().AwaitsSave = false;
    {
        // The handler may ask whether to save what the viewer shows, and wait for the answer.
        const TControlScope keepsViewer = Temporarily(fViewerWaits, true);
        Fire(OnImageSelect, *this, SelectedImage());
    }
    if (!fViewer)
        return;
    // The viewer loads the selected file again if it has moved on to another one, or if the user chose not to
    // save: otherwise discarded changes would look as if they were in the file.
    if (IsViewerEmptied() ||
        (!IsViewerModified() && (ViewerHasOtherFile() || (wasModified && ViewerHasSelected())))) {
        fViewerCell.reset();
        fViewerShows = 0;
    }
    fViewerTimer.SetEnabled(true);
}

int TPXCustomMView::SeekTarget(TPXSeek destination) const {
    const int last = ImageCount() - 1;
    const int from = fDisplayMode == mdSingle ? VisibleFrame() : KeyImage();
    if (destination == iskLast || last < 0)
        return last;
    if (destination == iskFirst || from < 0)
        return 0;

    const TGridLayout layout = Layout();
    const bool isStrip = layout.Rows() == 1;
    const int row = isStrip ? 1 : layout.Columns;
    const int page = std::max(isStrip ? ClientWidth() / layout.Step().Width
                                      : (ClientHeight() - layout.Header) / layout.Step().Height,
                              1);
    auto up = [&](int rows) { return std::max(from - rows * row, from % row); };
    // The last row may be short. Its last cell is the target for columns without a cell in that row.
    auto down = [&](int rows) {
        return std::min(from + std::min(rows, last / row - from / row) * row, last);
    };
    switch (destination) {
    case iskLeft:
        return std::max(from - 1, 0);
    case iskRight:
        return std::min(from + 1, last);
    case iskUp:
        return up(1);
    case iskDown:
        return down(1);
    case iskPageUp:
        return up(page);
    default:
        return down(page);
    }
}

void TPXCustomMView::SelectSeek(TPXSeek destination) {
    if (const int idx = SeekTarget(destination); idx >= 0)
        SelectByUser(idx, {}, true);
}

}
