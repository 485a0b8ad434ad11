// How the cells of a thumbnail view are painted.
#include <QApplication>
#include <QStyle>

#include "bitmap/pxxShellThumbnails.h"
#include "foundation/pxxThemes.h"
#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/loading/entry_reader.h"
#include "multiview/pxmview.h"
#include "platform/graphics/bitmap.h"
#include "processing/transparency/shadows.h"
#include "viewer/painting/background.h"

namespace pixolan {

namespace {

// Multiplied by the device pixel ratio, so that icons keep their apparent size: at a ratio of 2
// the limit is 192 pixels.
constexpr int MaxIconSide = 96;

bool IsDark(TColor color) {
    return qGray(ToQColor(color).rgb()) < 128;
}

// The brush is cleared first, as the rectangle would otherwise be filled and cover the picture and
// texts already painted.
void Frame(TCanvas& canvas, const TRect& rect, TColor color) {
    canvas.Brush().SetStyle(bsClear);
    canvas.Pen().SetColor(color);
    canvas.Rectangle(rect);
}

void Fill(TCanvas& canvas, const TRect& rect, TColor color) {
    canvas.Brush().SetColor(color);
    canvas.FillRect(rect);
}

void DrawCentered(const TPXBitmap& picture, TPXBitmap& target, const TRect& box, bool withAlpha,
                  const TRect* clip = nullptr) {
    // The picture is drawn pixel by pixel, without scaling. One 61 wide starts 19 from the left of
    // a box 100 wide, and one larger than the box extends beyond it on both sides unless clip cuts
    // it off.
    const int width = picture.Width(), height = picture.Height();
    picture.RenderToTPXBitmap(
        target, {box.Left + (box.Width() - width) / 2, box.Top + (box.Height() - height) / 2, width, height},
        {0, 0, width, height}, {.EnableAlpha = withAlpha, .UpdRect = clip});
}

// Works on a copy, so the thumbnail can be styled anew for another look. The shadow comes after
// the resampling, so its offset and radius are in pixels of the window and don't shrink with the
// picture.
std::unique_ptr<TPXBitmap> Styled(const TPXBitmap& thumbnail, const TPXCell::TLook& look) {
    auto shown = std::make_unique<TPXBitmap>(thumbnail);
    if (!look.WithAlpha)
        shown->RemoveAlphaChannel();
    if (!shown->IsSize(look.Size.Width, look.Size.Height))
        shown->Resample(look.Size.Width, look.Size.Height, look.Filter);
    if (const TPXVSoftShadow& shadow = look.Shadow; shadow.Enabled)
        ApplySoftShadow(*shown, {shadow.OffsetX(), shadow.OffsetY(), shadow.Radius, shadow.ShadowColor},
                        {.Intensity = shadow.Intensity, .CutOut = true});
    return shown;
}

}

void TPXCustomMView::Paint() {
    const TRect area = Intersection(Canvas().ClipRect(), ClientRect());
    if (area.IsEmpty() || fLockPaint > 0)
        return;
    if (!fBackBuffer->IsSize(ClientWidth(), ClientHeight()))
        fBackBuffer->Allocate(ClientWidth(), ClientHeight(), px24RGB);
    TBitmap& buffer = fBackBuffer->VclBitmap();
    buffer.Canvas().SetClip(QRegion(area.ToQt()));
    // The theme's colours are put into a local copy, so that the view's own settings survive a
    // change of the theme.
    TPXBackground background = BaseBackground();
    background.Color = GetThemedColor(palette(), tcrEdit, background.Color);
    background.GradientEndColor = GetThemedColor(palette(), tcrGradientBase, background.GradientEndColor);
    DrawStyledBackground(buffer.Canvas(), &buffer, background, ClientRect(), {}, true);

    // PaintPicture stores this number in each cell it paints, so cells with the latest number
    // belong to the latest pass.
    ++fPaintCount;
    // Workers read while this thread paints. A single picture is requested afterwards, as painting may
    // already reduce it.
    if (fDisplayMode == mdGrid)
        RequestThumbnails();
    const TGridLayout layout = Layout();
    // ImageCount is asked again at each turn, so the loop ends in time even if the list gets
    // shorter while a cell is painted.
    for (auto [idx, end] = CellsInSight(); idx < std::min(end, ImageCount()); ++idx)
        if (!Intersection(ImageRect(idx), area).IsEmpty())
            PaintCell(idx, layout);
    // Painted after the cells, to cover those that are partly scrolled beneath it.
    if (layout.Header > 0)
        PaintHeader(layout);
    CopyFrom(buffer, area);
    PaintDebugInfo(0);
    PaintVersionText(0);
    if (fDisplayMode == mdSingle)
        RequestThumbnails();
}

void TPXCustomMView::FocusChanged(bool focused) {
    TPXView::FocusChanged(focused);
    // The frame of the cell with the keys depends on the focus, so only this cell has to be
    // painted again.
    InvalidateRect(ImageRect(KeyImage()));
    CallBitmapChangeEvents(pxctView);
}

void TPXCustomMView::PaintCell(int idx, const TGridLayout& layout) {
    // The index is tested after the texts were fetched, so an entry that disappeared meanwhile
    // isn't accessed below.
    const TCellParts parts = PartsOf(idx, layout);
    if (!fList->HasIndex(idx))
        return;
    TCanvas& canvas = fBackBuffer->Canvas();
    const TRect cell = ImageRect(idx);
    const bool inGrid = fDisplayMode == mdGrid, selected = inGrid && IsSelected(idx);
    const bool filled = selected || (inGrid && fFillThumbnail);
    const TColor chosen = filled ? fCellColor : fBackground;
    // If the theme leaves the cell colour as it is, the view's own selection colour applies. If
    // the theme replaces it, the view's own is kept only if it is dark.
    const TColor cellColor = GetThemedColor(palette(), tcrEdit, chosen);
    // The view's own colour for selected cells only suits light cells.
    const TColor selectedColor = cellColor == chosen || IsDark(fSelectedColor)
                                     ? fSelectedColor
                                     : GetThemedColor(palette(), tcrGridSelectedCell, clHighlight);
    // PaintText gets this colour even if the cell isn't filled, as it judges by it whether the
    // text must be light.
    const TColor below = selected ? selectedColor : cellColor;
    if (filled)
        Fill(canvas, cell, below);

    PaintPicture(idx, parts.Picture);
    const bool centered = fStyle == pxmsFlat || fStyle == pxmsLargeFlat;
    for (TPXTextPos position : TextOrder)
        PaintText(parts.Texts[position], parts.Boxes[position], fFonts[position], below, centered);

    // The frame of the cell with the keys takes precedence over that of the selection, and both
    // over the ordinary border. A single picture gets none of them.
    const bool hasKeys = inGrid && hasFocus() && idx == KeyImage();
    if (selected || hasKeys)
        Frame(canvas, cell, hasKeys ? clHighlight : clSkyBlue);
    else if (inGrid && fCellBorderColor != clNone)
        Frame(canvas, cell, fCellBorderColor);
}

void TPXCustomMView::PaintPicture(int idx, const TRect& box) {
    if (box.IsEmpty())
        return;
    TPXCell& cell = *CellAt(idx);
    cell.LastPainted = fPaintCount;
    // A single picture is reduced at once, even if that takes a while.
    if (fDisplayMode == mdSingle && HasPixels(idx) && !IsThumbnailReady(idx))
        MakeThumbnail(idx, {box.Width(), box.Height()});
    if (!cell.Thumbnail) {
        // While a single picture is loading, no icon is shown in its place.
        if (!HasPixels(idx) && !ImageFileName(idx).isEmpty() && (fDisplayMode == mdGrid || cell.IsUnreadable))
            DrawCentered(
                IconOf(idx, std::min({box.Width(), box.Height(), qRound(MaxIconSide * devicePixelRatioF())})),
                *fBackBuffer, box, true);
        return;
    }

    TPXCell::TLook look{.Filter = fDisplayFilter, .Shadow = SoftShadow, .WithAlpha = fEnableAlpha};
    // The styles with one line per entry have no room for a shadow, and a single picture is shown
    // without one.
    look.Shadow.Enabled &= fDisplayMode == mdGrid && fStyle != pxmsColumns && fStyle != pxmsFilenames;
    TSize room{box.Width(), box.Height()};
    if (look.Shadow.Enabled) {
        // An extent of 12 takes 12 * 2 / 3 = 8 off the width and height, so a box of 110 x 90
        // leaves 102 x 82 for the picture. At least one pixel remains, however small the box is.
        const int extent = CalcShadowExtent(SoftShadow.OffsetX(), SoftShadow.OffsetY(), SoftShadow.Radius);
        // The outer part of the shadow's border is too faint to be visible.
        room = {std::max(room.Width - extent * 2 / 3, 1), std::max(room.Height - extent * 2 / 3, 1)};
    }
    const TSize own{cell.Thumbnail->Width(), cell.Thumbnail->Height()};
    // A thumbnail already reduced for this room is used as it is if it fills one side. Fitting it
    // again could differ by a pixel through rounding and blur it by a needless resampling.
    const bool isMadeForThis = room == cell.ThumbnailBox && !cell.ThumbnailIsWhole;
    look.Size = isMadeForThis && (own.Width == room.Width || own.Height == room.Height)
                    ? own
                    : FitThumbnail(own, room, fStretchSmall || !cell.ThumbnailIsWhole);
    // The thumbnail needs neither scaling nor a shadow, so no second bitmap is made for the cell.
    if (look.Size == own && !look.Shadow.Enabled)
        return DrawCentered(*cell.Thumbnail, *fBackBuffer, box, fEnableAlpha);
    // The styled copy is reused until the size, filter, shadow or alpha setting differs. A
    // replaced thumbnail with the same look isn't noticed here, so code that replaces it must also
    // reset Shown.
    if (!cell.Shown || cell.ShownLook != look) {
        cell.Shown = Styled(*cell.Thumbnail, look);
        cell.ShownLook = look;
    }
    // The shadow may extend beyond the box, and is cut off at the cell so that it doesn't reach
    // its neighbours.
    const TRect within = ImageRect(idx);
    const TRect clip{within.Left, within.Top, within.Right - 1, within.Bottom - 1};
    DrawCentered(*cell.Shown, *fBackBuffer, box, true, &clip);
}

void TPXCustomMView::PaintText(const QString& text, const TRect& box, const TFont& font, TColor below,
                               bool centered) {
    if (text.isEmpty() || box.IsEmpty())
        return;
    TCanvas& canvas = fBackBuffer->Canvas();
    canvas.Font() = font;
    // Only the default text colour is turned white on a dark ground. A colour chosen for the font
    // stays as it is.
    if (font.Color() == clWindowText && IsDark(below))
        canvas.Font().SetColor(clWhite);
    // Line breaks become spaces before the control characters go, or else the words on both sides
    // would be joined.
    QString line = RemoveControlChars(QString(text).replace(u'\n', u' '));
    TSize size = canvas.TextExtent(line);
    if (size.Width > box.Width()) {
        line = ShortenTextToWidth(line, fTruncSide, canvas, box.Width());
        size = canvas.TextExtent(line);
    }
    canvas.Brush().SetStyle(bsClear);
    // Accents may extend above the line.
    const int top = box.Top + (box.Height() - size.Height) / 2;
    // For a box from 100 to 116 and a text 20 high, top is 98 and the room grows to 98 to 118.
    // Otherwise two pixels would be cut off at each edge.
    const TRect room{box.Left, std::min(box.Top, top), box.Right, std::max(box.Bottom, top + size.Height)};
    // The unused width goes half to each side of a centered text, and otherwise to the end of the
    // line, which is on the left in a right-to-left view.
    const int rest = box.Width() - size.Width;
    canvas.TextRect(room, box.Left + (centered ? rest / 2 : isRightToLeft() ? rest : 0), top, line);
}

void TPXCustomMView::PaintHeader(const TGridLayout& layout) {
    TCanvas& canvas = fBackBuffer->Canvas();
    const TColor background = GetThemedColor(palette(), tcrPanel, clBtnFace);
    Fill(canvas, {0, 0, ClientWidth(), layout.Header}, background);
    Fill(canvas, {0, layout.Header - 1, ClientWidth(), layout.Header},
         IsDark(background) ? clGray : clSilver);
    const TCellParts columns = PartsOf(-1, layout);
    for (TPXTextPos position : TextOrder) {
        const TRect& column = columns.Boxes[position];
        QString title = GetMViewColumnName(fDefaultText[position]);
        // Without the first test, a column that can't be sorted, whose key is pxsbNone, would get
        // an arrow in an unsorted view.
        if (fSortOrder != pxsbNone && fSortOrder == SortKeyOfColumn(fDefaultText[position]))
            title += fSortOptions.Has(pxsDescending) ? u" ▼" : u" ▲";
        PaintText(title, {column.Left, 0, column.Right, layout.Header}, fFonts[position], background, false);
    }
}

// Returns the icon of the desktop's theme, or else that of the widgets' style.
TPXBitmap& TPXCustomMView::IconOf(int idx, int side) {
    const TPXImageInfo& info = *fList->GetImageInfo(idx);
    // What follows "::" is cut off, so "scan.tif::2" is looked up as "scan.tif".
    const QString name = ExtractFileName(info.Filename).section("::", 0, 0);
    const bool isFolder = IsPlainFolder(info), isDrive = info.SourceType == pxstDeviceIcon;
    // Files share an icon by their extension. The slash keeps folders and drives apart from files,
    // as no extension contains one.
    const QString kind = isFolder ? "/folder" : isDrive ? "/drive" : GetFileExtLower(name, true);
    // The returned reference points into this cache, so it must be used before the next call,
    // which may empty it.
    if (fIcons.size() > 200)
        fIcons.clear();
    std::unique_ptr<TPXBitmap>& icon = fIcons[{kind, side}];
    if (icon)
        return *icon;
    TPXBitmap found;
    if (!(isFolder || isDrive ? LoadStockIcon(isFolder ? pxsiFolder : pxsiDriveFixed, found, side)
                              : LoadShellFileIcon(name, found, side))) {
        const auto standard = isFolder  ? QStyle::SP_DirIcon
                              : isDrive ? QStyle::SP_DriveHDIcon
                                        : QStyle::SP_FileIcon;
        found.Assign(style()->standardIcon(standard).pixmap(side, side).toImage());
    }
    // An icon that couldn't be found is stored as an empty bitmap, so it isn't searched for again
    // at each painting.
    icon =
        found.IsEmpty() ? std::make_unique<TPXBitmap>() : ReduceToThumbnail(found, {side, side}, rfTriangle);
    return *icon;
}

}
