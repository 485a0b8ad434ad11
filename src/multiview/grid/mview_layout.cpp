// The style of a thumbnail view, the size of its cells, scrolling and zoom.
#include <algorithm>

#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/pxmview.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

// In percent of fThumbSize. SetZoom uses MostZoom only if MaxZoom isn't above LeastZoom.
constexpr double LeastZoom = 20;
constexpr double MostZoom = 800;
// The width of a text beside a picture, in line heights. The smaller value applies if only one column fits.
constexpr int TextLengthInLines = 14;
constexpr int LeastTextLengthInLines = 5;

bool Allows(TScrollStyle bars, TScrollStyle bar) {
    return bars == ssBoth || bars == bar;
}

}

// ---- Style ----

void TPXCustomMView::SetStyle(TPXMStyle style) {
    // The return below only leaves the lambda, so ChangeCells still updates the view if the texts
    // are not adjusted. Resetting fGridWidth to -1 goes back to as many columns as fit.
    ChangeCells([&] {
        fStyle = style;
        if (!AutoAdjustStyle)
            return;
        const std::array<TPXPixolanMViewDefaultText, 3> texts = TextsForStyle(style);
        for (size_t i = 0; i < texts.size(); ++i)
            fDefaultText[TextOrder[i]] = texts[i];
        fGridWidth = -1;
    });
}

void TPXCustomMView::SetModernStyling(bool autoGridWidth, int thumbWidth, int thumbHeight, bool softShadow,
                                      bool darkColors) {
    // One lock spans the direct assignments and both setters, as Update does nothing while
    // fLockUpdate is above 0. A width or height of 0 or less keeps the present one.
    const TControlScope lock = LockedUpdate();
    fStyle = pxmsFlat;
    fBackgroundStyle = pxbsSolid;
    fBackground = fCellColor = darkColors ? TColor(0x303030) : clWindow;
    fSelectedColor = darkColors ? 0x7A5426 : 0xFFE8CC;
    fFillThumbnail = false;
    fCellBorderColor = clNone;
    SoftShadow.Enabled = softShadow;
    if (autoGridWidth)
        fGridWidth = -1;
    if (thumbWidth > 0)
        SetThumbWidth(thumbWidth);
    if (thumbHeight > 0)
        SetThumbHeight(thumbHeight);
}

void TPXCustomMView::SetDisplayMode(TPXMDisplayMode mode) {
    if (std::exchange(fDisplayMode, mode) == mode)
        return;
    Update();
    ScrollIntoView(SelectedImage());
}

// Falls back to the first image if the remembered cell is gone, and to -1 if the list is empty:
// with 5 images the second term is min(4, 0) = 0, with none it is min(-1, 0) = -1.
int TPXCustomMView::VisibleFrame() const {
    return std::max(IndexOf(fVisibleFrame), std::min(ImageCount() - 1, 0));
}

void TPXCustomMView::SetVisibleFrame(int idx) {
    if (!fList->HasIndex(idx))
        return;
    fVisibleFrame = CellAt(idx);
    Update();
}

// The heights are measured on a bitmap of their own, so this works outside painting. They are
// stored because LayoutFor and PartsOf need them at every call, so a changed font has no effect on
// the layout until this has run.
void TPXCustomMView::FontsChanged() {
    TBitmap scratch;
    for (TPXTextPos position : TextOrder) {
        scratch.Canvas().Font() = fFonts[position];
        fLineHeights[position] = scratch.Canvas().TextHeight("Xy");
    }
    Update();
}

// ---- Cells ----

TGridLayout TPXCustomMView::LayoutFor(TSize client) const {
    // The size is a parameter, not read from the window, because UpdateScrollBars tries sizes with
    // and without bars and ViewAfterReflow needs the previous one too.
    TGridLayout layout{.Count = ImageCount()};
    if (fDisplayMode == mdSingle) {
        // One cell fills the window. The lower limit of 1 keeps its size positive even when the
        // window has no room at all.
        layout.Count = std::min(layout.Count, 1);
        layout.Cell = {std::max(client.Width, 1), std::max(client.Height, 1)};
        return layout;
    }
    auto zoomed = [&](int length) {
        return std::clamp(RoundCoordinate(length * fZoom / 100), 1, MaxThumbSide);
    };
    // With a line height of 16, a one-line cell is 16 * 3 / 2 + 2 = 26 high. The header of the
    // column style has the same height.
    const int line = std::ranges::max(fLineHeights), lineCell = line * 3 / 2 + 2;
    layout.Cell = {zoomed(fThumbSize.Width), zoomed(fThumbSize.Height)};
    layout.Spacing = fBorders;
    if (fStyle == pxmsColumns) {
        layout.Cell = {std::max(client.Width, 1), lineCell};
        layout.Spacing = {};
        layout.Header = lineCell;
        return layout;
    }
    // With a line height of 16, the text adds 16 * 14 = 224 to the width. The height always leaves
    // room for three lines, however small the picture is.
    if (fStyle == pxmsFlatAndWide) {
        layout.Cell.Width += line * TextLengthInLines;
        layout.Cell.Height = std::max(layout.Cell.Height, 3 * line + fGaps.Top + fGaps.Bottom);
    } else if (fStyle == pxmsFilenames) {
        layout.Cell = {lineCell + line * TextLengthInLines, lineCell};
        layout.Spacing.Height = 0;
    }

    // One gap is taken off first because a row has one more gap than cells. At a width of 500,
    // with gaps of 10 and a step of 110, (500 - 10) / 110 gives 4 columns.
    const int fitting = (client.Width - layout.Spacing.Width) / layout.Step().Width;
    // A negative fGridWidth means as many columns as fit, 0 puts all cells in one row, and any
    // other value is the number of columns. There is at least one column, even for an empty list
    // or a very narrow window, as later lines divide by it.
    layout.Columns = std::max(fGridWidth < 0 ? fitting : fGridWidth == 0 ? layout.Count : fGridWidth, 1);
    // If there are full rows, the remaining width is divided among the texts beside the pictures, or else
    // among the gaps.
    const int left = client.Width - layout.Content().Width;
    const bool hasTextBeside = fStyle == pxmsFlatAndWide || fStyle == pxmsFilenames;
    // If not even one column fits, the text gives way, by at most 9 line heights. With a line
    // height of 16, a lack of 50 makes the cell 50 narrower, while a lack of 200 makes it 144
    // narrower and the rest has to be scrolled.
    if (hasTextBeside && fGridWidth < 0 && left < 0)
        layout.Cell.Width += std::max(left, line * (LeastTextLengthInLines - TextLengthInLines));
    // Without a full row the cells keep their normal distance, so that a few pictures are not
    // spread over a wide window.
    if (fGridWidth == 0 || layout.Count < layout.Columns || left <= 0)
        return layout;
    // With 60 left and 4 columns, each text gets 15 more, or else each of the 5 gaps gets 12. The
    // remainder of the division stays unused.
    if (hasTextBeside)
        layout.Cell.Width += left / layout.Columns;
    else
        layout.Spacing.Width += left / (layout.Columns + 1);
    return layout;
}

TGridLayout TPXCustomMView::Layout() const {
    // Nothing is stored: the layout is derived from the current fields and window size at each
    // call. Code that needs several values should take them from one copy.
    return LayoutFor(ClientSize());
}

int TPXCustomMView::CalcGridWidth() const {
    return Layout().Columns;
}

int TPXCustomMView::CalcGridHeight() const {
    return Layout().Rows();
}

// Applying it twice gives the first value back, so it converts both ways. In a right-to-left
// window 400 wide, 0 becomes 399.
int TPXCustomMView::Mirrored(int x) const {
    return isRightToLeft() ? ClientWidth() - 1 - x : x;
}

// Right lies just outside the rectangle, so the last column of pixels, Right - 1, becomes the new
// left edge. At a width of 400, the range 0 to 100 becomes 300 to 400 and keeps its width.
TRect TPXCustomMView::Mirrored(const TRect& place) const {
    return isRightToLeft()
               ? TRect{Mirrored(place.Right - 1), place.Top, Mirrored(place.Left - 1), place.Bottom}
               : place;
}

TRect TPXCustomMView::ImageRect(int idx) const {
    if (fDisplayMode == mdSingle)
        return idx >= 0 && idx == VisibleFrame() ? ClientRect() : TRect();
    if (!fList->HasIndex(idx))
        return {};
    // The layout counts from the start of the content and in reading direction. The scroll
    // position is therefore taken off first and the result mirrored last; ImageAtPos goes the
    // opposite way.
    TRect rect = Layout().CellRect(idx);
    rect.Offset(-fView.X, -fView.Y);
    return Mirrored(rect);
}

int TPXCustomMView::ImageAtPos(int x, int y) const {
    const TGridLayout layout = Layout();
    // The header hides the cells scrolled beneath it, so a place on it belongs to no cell.
    if (!ClientRect().Contains({x, y}) || y < layout.Header)
        return -1;
    return fDisplayMode == mdSingle ? VisibleFrame() : layout.IndexAt({Mirrored(x) + fView.X, y + fView.Y});
}

// An empty default text keeps its room, so that the picture doesn't jump when its size becomes known.
TCellParts TPXCustomMView::PartsOf(int idx, const TGridLayout& layout) {
    if (fDisplayMode == mdSingle)
        return {.Picture = ClientRect()};
    TCellMetrics metrics{fStyle, fGaps, fTextMargin,
                         RoundCoordinate(fThumbSize.Width * fZoom / 100) - fGaps.Left - fGaps.Right};
    std::array<QString, 3> texts;
    // fShowText can only hide the texts of the two flat styles. The others always show them.
    const bool showsText = fShowText || (fStyle != pxmsFlat && fStyle != pxmsLargeFlat);
    for (TPXTextPos position : TextOrder) {
        if (!showsText)
            break;
        texts[position] = GetDefaultText(idx, position);
        if (texts[position].isEmpty() && fDefaultText[position] == pxdtNone)
            continue;
        metrics.LineHeights[position] = fLineHeights[position];
        // This style has a single line, so the first position that has a text or a default text is
        // the only one used.
        if (fStyle == pxmsFilenames)
            break;
    }
    // Index -1 borrows the place of the first cell, of which the header only uses the horizontal
    // extent.
    TRect cell = layout.CellRect(std::max(idx, 0));
    cell.Offset(-fView.X, -fView.Y);
    // The cell is divided in reading direction, and only the finished parts are mirrored.
    TCellParts parts = DivideCell(cell, metrics);
    for (TRect* part : {&parts.Picture, &parts.Boxes[0], &parts.Boxes[1], &parts.Boxes[2]})
        *part = Mirrored(*part);
    parts.Texts = std::move(texts);
    return parts;
}

TRect TPXCustomMView::TextRect(int idx, TPXTextPos position) {
    return PartsOf(idx, Layout()).Boxes[position];
}

// ---- Scrolling ----

void TPXCustomMView::Update() {
    if (fShut || fUpdating || fLockUpdate > 0 || fLockPaint > 0)
        return;
    {
        // Resized returns while this is set, so a bar that changes the size of the window area
        // doesn't start another update from within this one.
        const TControlScope updating = Temporarily(fUpdating, true);
        UpdateScrollBars();
    }
    Invalidate();
    // Delayed, so that holding down an arrow key doesn't load every picture on the way.
    if (fViewer && fUserAction)
        fViewerTimer.SetEnabled(true);
    else if (!fViewerTimer.Enabled())
        UpdateAttachedPixolanView(false);
}

// One bar takes room, which may make the other one necessary.
void TPXCustomMView::UpdateScrollBars() {
    const TSize whole{Width() - 2 * BorderWidth(), Height() - 2 * BorderWidth()};
    bool horizontal = false, vertical = false;
    // In a window of 400 x 300 with bars 16 thick, content of 395 x 500 first needs the vertical
    // bar. That leaves a width of 384, so the second round adds the horizontal one. Bars are only
    // ever added here, so the rounds can't switch one on and off in turn.
    for (int round = 0; round < 3; ++round) {
        const TSize client{whole.Width - (vertical ? ScrollBarSize(sbVertical) : 0),
                           whole.Height - (horizontal ? ScrollBarSize(sbHorizontal) : 0)};
        const TSize content = LayoutFor(client).Content();
        horizontal |=
            Allows(fScrollBars, ssHorizontal) && (content.Width > client.Width || fScrollBarsAlwaysVisible);
        vertical |=
            Allows(fScrollBars, ssVertical) && (content.Height > client.Height || fScrollBarsAlwaysVisible);
    }
    ShowScrollBar(sbHorizontal, horizontal);
    ShowScrollBar(sbVertical, vertical);
    const TSize content = Layout().Content();
    // Must come before fLaidOutFor is replaced, as the previous size is needed to find the cell
    // that was in the top row.
    const TPoint view = ViewAfterReflow();
    fLaidOutFor = ClientSize();
    SetViewXY(view.X, view.Y);
    SetScrollInfo(sbHorizontal, content.Width - 1, ClientWidth(), fView.X);
    SetScrollInfo(sbVertical, content.Height - 1, ClientHeight(), fView.Y);
}

// Another width changes the rows. The cell in the middle of the top row stays in the top row.
TPoint TPXCustomMView::ViewAfterReflow() const {
    const TGridLayout old = LayoutFor(fLaidOutFor), now = Layout();
    if (old.Columns == now.Columns || fView.Y == 0)
        return fView;
    // At Y = 450 with rows of 100 and 4 columns, this is 450 / 100 * 4 + 2 = cell 18, in row 4
    // counted from 0. With 6 columns it is in row 3, so the view moves up by 100 to 350. The
    // division must come first, as it drops the part of a row.
    const int idx = fView.Y / old.Step().Height * old.Columns + old.Columns / 2;
    return {fView.X, fView.Y + now.CellRect(idx).Top - old.CellRect(idx).Top};
}

void TPXCustomMView::Resized() {
    if (fUpdating)
        return;
    Update();
    if (SelectedImageAlwaysVisible)
        ScrollIntoView(SelectedImage());
}

void TPXCustomMView::SetViewXY(int x, int y) {
    const TSize content = Layout().Content();
    // Callers may pass any position, even INT_MAX. Content smaller than the window gives an upper
    // limit of 0. If the clamped position is the present one, nothing is repainted or reported.
    const TPoint view{std::clamp(x, 0, std::max(content.Width - ClientWidth(), 0)),
                      std::clamp(y, 0, std::max(content.Height - ClientHeight(), 0))};
    if (std::exchange(fView, view) == view)
        return;
    SetScrollPos(sbHorizontal, view.X);
    SetScrollPos(sbVertical, view.Y);
    Invalidate();
    DoViewChange(0);
}

void TPXCustomMView::ScrollIntoView(int idx) {
    if (!fList->HasIndex(idx) || fDisplayMode == mdSingle)
        return;
    // With a window height of 300, gaps of 10 and a cell from 500 to 600, a view at 0 moves to
    // 310, just far enough, and a view at 550 goes back to 490. The header is taken off as well,
    // since it would cover the cell.
    const TGridLayout layout = Layout();
    const TRect cell = layout.CellRect(idx);
    const TSize around = layout.Spacing;
    // If a cell is larger than the window, its beginning is shown.
    SetViewXY(
        std::min(std::max(fView.X, cell.Right + around.Width - ClientWidth()), cell.Left - around.Width),
        std::min(std::max(fView.Y, cell.Bottom + around.Height - ClientHeight()),
                 cell.Top - around.Height - layout.Header));
}

void TPXCustomMView::KeepingPlace(const std::function<void()>& change) {
    const auto [first, end] = CellsInSight();
    // A view at the very beginning stays there, so that entries added at the front come into
    // sight.
    if (first >= end || fView == TPoint()) {
        change();
        return Update();
    }
    struct TSeen {
        TCellRef Cell;
        TRect Place;
        double EditDate;
    };
    std::vector<TSeen> inSight;
    // All visible cells are noted, as the change may remove some of them. The first one that is
    // still there and unchanged then fixes the view.
    for (int idx = first; idx < end; ++idx)
        inSight.push_back({CellAt(idx), Mirrored(ImageRect(idx)), fList->GetImageInfo(idx)->EditDate});
    // Each file of a download would otherwise move the cells on by one.
    if (const int last = fView == fKeptView ? IndexOf(fKeptCell) : -1; last >= first && last < end)
        std::swap(inSight.front(), inSight[size_t(last - first)]);
    change();
    // The new places can only be measured once Update has adapted the bars and the view to the
    // changed cells.
    Update();
    for (const auto& [cell, old, editDate] : inSight)
        // A file that was written again may now be at the other end of the list.
        if (const int idx = IndexOf(cell); idx >= 0 && fList->GetImageInfo(idx)->EditDate == editDate) {
            const TRect now = Mirrored(ImageRect(idx));
            // If the cell was at 40 and is now at 160, the view moves on by 120 and the cell
            // appears at 40 again. fKeptView is taken after the move, so a later call can tell
            // whether the view was scrolled in the meantime.
            SetViewXY(fView.X + now.Left - old.Left, fView.Y + now.Top - old.Top);
            fKeptCell = cell;
            fKeptView = fView;
            return;
        }
}

// Keeps the selected image visible if it was.
void TPXCustomMView::ChangeCells(const std::function<void()>& change) {
    // Must be found out before the change. A cell that is only partly visible counts too, and
    // without a selection the rectangle is empty.
    const bool wasInSight = !Intersection(ImageRect(SelectedImage()), ClientRect()).IsEmpty();
    KeepingPlace(change);
    if (wasInSight)
        ScrollIntoView(SelectedImage());
}

void TPXCustomMView::ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position) {
    const bool horizontal = kind == sbHorizontal;
    const TPXScrollBarParams& params = horizontal ? HScrollBarParams : VScrollBarParams;
    const TSize step = Layout().Step();
    const int now = horizontal ? fView.X : fView.Y;
    // A step of -1 stands for one cell with its gap, and a page of -1 for the size of the window.
    const int line = params.LineStep == -1 ? (horizontal ? step.Width : step.Height) : params.LineStep;
    const int page = params.PageStep == -1 ? (horizontal ? ClientWidth() : ClientHeight()) : params.PageStep;
    if (code == scEndScroll || (code == scTrack && !params.Tracking))
        return;
    // The wanted position may lie outside the content, as INT_MAX for the end does. It is limited
    // when the view is set.
    const int wanted = code == scLineUp     ? now - line
                       : code == scLineDown ? now + line
                       : code == scPageUp   ? now - page
                       : code == scPageDown ? now + page
                       : code == scTop      ? 0
                       : code == scBottom   ? INT_MAX
                                            : position;
    const TControlScope user = Temporarily(fUserAction, true);
    horizontal ? SetViewX(wanted) : SetViewY(wanted);
}

// ---- Zoom and wheel ----

void TPXCustomMView::SetZoom(double percent) {
    percent = std::clamp(percent, LeastZoom, MaxZoom > LeastZoom ? MaxZoom : MostZoom);
    // NaN is tested separately because it equals nothing, not even itself, and would otherwise
    // become the zoom.
    if (percent == fZoom || std::isnan(percent))
        return;
    ChangeCells([&] { fZoom = percent; });
    DoViewChange(1);
}

void TPXCustomMView::MouseWheelScroll(int direction, int, int) {
    // Ctrl only switches to the other parameters if they have an action. Otherwise the wheel works
    // as it does without Ctrl.
    const bool alternative = CurrentShiftState().Has(ssCtrl) && MouseWheelParamsAlt.Action != pxmwNone;
    const TPXMouseWheelParams params = alternative ? MouseWheelParamsAlt : MouseWheelParams;
    if (params.InvertDirection)
        direction = -direction;
    // An absolute value is the step itself, any other a percentage of the whole: a value of 20 at
    // a window height of 500 moves by 100.
    auto stepOf = [&](double whole) {
        return direction * (params.Variation == pxmwAbsolute ? params.Value : whole * params.Value / 100);
    };
    const TControlScope user = Temporarily(fUserAction, true);
    // A single picture can't be scrolled, so the wheel goes to the next or previous one instead.
    if (params.Action == pxmwNavigate || (params.Action == pxmwVScroll && fDisplayMode == mdSingle)) {
        SelectSeek(direction < 0 ? iskLeft : iskRight);
    } else if (params.Action == pxmwVScroll) {
        // With only one row, the wheel moves along it.
        if (Layout().Rows() > 1)
            SetViewY(RoundCoordinate(fView.Y + stepOf(ClientHeight())));
        else
            SetViewX(RoundCoordinate(fView.X + stepOf(ClientWidth())));
    } else if (params.Action != pxmwNone) {
        // Turning the wheel away from the user enlarges the cells.
        double zoom = fZoom - stepOf(fZoom);
        // At a zoom of 100 with a relative value of 10, a direction of -1 gives 110. The event
        // comes before SetZoom, so it carries a value that is not yet limited.
        Fire(zoom > fZoom ? OnZoomIn : OnZoomOut, *this, zoom);
        SetZoom(zoom);
    }
}

}
