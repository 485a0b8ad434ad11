// The layout of the pages, and their pixels in the view.
#include <algorithm>

#include <QRegion>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// In unzoomed pixels, so the gap grows and shrinks with the pages.
constexpr int PageGap = 10;
constexpr int LongestSide = 40'000; // of a page at 100 %; the view keeps a selection mask of that size
// A page up to this size is rendered as a whole, so that scrolling it is fast. Of a larger one, only the
// visible part and a margin are rendered.
constexpr int64_t WholePagePixels = 4 << 20;
// In pixels of the screen, on each side of the visible part. Short scrolls then need no new
// rendering.
constexpr int RenderMargin = 192;
constexpr int TimeToNextLook = 100; // milliseconds

// Colours an area like a marker pen, which keeps dark pixels dark.
void Tint(TPXBitmap& dest, const QRect& area, TColor color) {
    const TRGB tint = ColorToTRGB(color);
    const auto mix = [](uint8_t& sample, int by) {
        // A tint of 255 leaves the sample unchanged and a tint of 0 reduces it to three fifths, so
        // white becomes 153 while black stays 0.
        sample = uint8_t(sample * (by * 2 + 255 * 3) / (255 * 5));
    };
    // The area must lie within the bitmap, as nothing is clipped here. The bottom of a QRect is
    // its last row, so it is included.
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (TRGB& pixel : std::span(dest.Row<TRGB>(y) + area.left(), size_t(area.width()))) {
            mix(pixel.r, tint.r);
            mix(pixel.g, tint.g);
            mix(pixel.b, tint.b);
        }
}

// Joins neighbouring boxes on a line if the gap between them is at most `reach` times their height.
std::vector<QRectF> Merged(const std::vector<QRectF>& boxes, const QTransform& toReading, int reach) {
    std::vector<QRectF> merged;
    for (const QRectF& onPage : boxes) {
        // Compared in the direction of reading, so that the gap to the next box is to the right
        // even if the page's text is turned.
        const QRectF box = toReading.mapRect(onPage);
        // Zero for the first box, and for a reach of 0, which switches the joining off.
        const double gap = merged.empty() ? 0 : reach * std::max(box.height(), merged.back().height());
        // With a height of 10 and a reach of 1, a box that ends at 50 is joined with one that
        // starts at 58, but not with one at 62.
        if (gap > 0 && merged.back().adjusted(0, 0, gap, 0).intersects(box))
            merged.back() |= box;
        else
            merged.push_back(box);
    }
    for (QRectF& box : merged)
        box = toReading.inverted().mapRect(box.adjusted(-0.5, -1, 0.5, 1));
    return merged;
}

}

// Layout

void TPXPdfViewer::LayOutPages() {
    // Afterwards there is one rectangle for each page, or a single one for the current page if
    // only that is shown. RectOfPage relies on this.
    fPageRects.clear();
    fLargestPage = {};
    int top = 0;
    for (int page = 0; page < PageCount(); ++page) {
        if (!fShowAllPages && page != fPageIndex)
            continue;
        // From points to pixels: 595 by 842 points at 144 DPI are 1190 by 1684 pixels. A
        // resolution of 0 counts as 1, so that the page keeps a size.
        QSizeF size = TurnedSize(fViewRotation, fDocument->PageSize(page)) * std::max(fSettings.DPI, 1) / 72;
        if (std::max(size.width(), size.height()) > LongestSide)
            size.scale(LongestSide, LongestSide, Qt::KeepAspectRatio);
        const QSize pixels = size.toSize().expandedTo({2, 2});
        fPageRects.push_back(Bounds(0, top, pixels.width(), pixels.height()));
        fLargestPage = {std::max(fLargestPage.Width, pixels.width()),
                        std::max(fLargestPage.Height, pixels.height())};
        // The limit keeps the sums of very long documents from overflowing.
        top = std::min(fPageRects.back().Bottom + PageGap, INT32_MAX / 2);
    }
    // Centres the pages, which has to wait until the widest one is known.
    for (TRect& rect : fPageRects)
        rect.Offset((fLargestPage.Width - rect.Width()) / 2, 0);
    fDocumentRect = {0, 0, fLargestPage.Width, fPageRects.empty() ? 0 : fPageRects.back().Bottom};
}

// Returns an empty rectangle for a page that isn't shown.
TRect TPXPdfViewer::RectOfPage(int page) const {
    // A negative page turns into a huge index, so the one comparison below rejects it like a page
    // that isn't shown.
    const size_t index = fShowAllPages ? size_t(page) : page == fPageIndex ? 0 : SIZE_MAX;
    return index < fPageRects.size() ? fPageRects[index] : TRect();
}

TPoint TPXPdfViewer::PageOrigin(int page) const {
    return {RectOfPage(page).Left, RectOfPage(page).Top};
}

// Coordinates

TRect TPXPdfViewer::ScreenRectOfPage(int page) const {
    const TRect rect = RectOfPage(page);
    const TPoint corner = fParent.TopLeftCorner();
    const double x = fParent.ZoomX() / 100, y = fParent.ZoomY() / 100;
    // The size is rounded apart from the position, so scrolling doesn't change it and Rendered can
    // use its old parts again. At least one pixel remains, as the transform to the page has to be
    // inverted.
    return Bounds(corner.X + RoundCoordinate(rect.Left * x), corner.Y + RoundCoordinate(rect.Top * y),
                  std::max(RoundCoordinate(rect.Width() * x), 1),
                  std::max(RoundCoordinate(rect.Height() * y), 1));
}

QTransform TPXPdfViewer::PageOnto(int page, const TRect& rect) const {
    const QSizeF size = fDocument->PageSize(page);
    // The page is turned first, in points, and then stretched onto the rectangle. A quarter turn
    // makes 595 by 842 into 842 by 595, so the turned size is the one to stretch.
    return QuarterTurns(fViewRotation, size) * RectOnto({{}, TurnedSize(fViewRotation, size)}, rect.ToQt());
}

QTransform TPXPdfViewer::PageToScreen(int page) const {
    return PageOnto(page, ScreenRectOfPage(page));
}

QTransform TPXPdfViewer::PageToPixels() const {
    // Relative to the corner of the current page and without the zoom, as the frame of an item
    // needs it.
    return PageOnto(fPageIndex, {0, 0, PageRect().Width(), PageRect().Height()});
}

QPointF TPXPdfViewer::ScreenToPage(int page, TPoint client) const {
    // The half pixel leads to the middle of the pixel that was hit.
    return PageToScreen(page).inverted().map(QPointF(client.X + 0.5, client.Y + 0.5));
}

int TPXPdfViewer::PageAt(TPoint client) const {
    if (!fShowAllPages || fPageRects.empty())
        return fPageIndex;
    const double y = (client.Y - fParent.TopLeftCorner().Y) * 100.0 / fParent.ZoomY();
    // The gap is shared between its neighbours: below a page that ends at 1000, 1005 still belongs
    // to it and 1006 to the next one.
    const auto isAbove = [&](const TRect& rect) { return rect.Bottom + PageGap / 2 < y; };
    // The last page is left out of the search, so a point below all pages gives the last one, and
    // a point above them gives the first.
    return int(std::partition_point(fPageRects.begin(), fPageRects.end() - 1, isAbove) - fPageRects.begin());
}

std::vector<int> TPXPdfViewer::PagesIn(const TRect& client) const {
    std::vector<int> pages;
    // PageAt looks only at the height of the point, so any x will do. A page whose gap alone is
    // visible is dropped by the intersection.
    for (int page = PageAt({0, client.Top}), last = PageAt({0, client.Bottom}); page <= last; ++page)
        if (DocValid() && !Intersection(ScreenRectOfPage(page), client).IsEmpty())
            pages.push_back(page);
    return pages;
}

// Painting

TPdfDocument::TRendering TPXPdfViewer::RenderingAt(TSize size) const {
    return {size,
            fViewRotation,
            clWhite,
            {fSettings.Options.Has(pxpoAnnotations), fSettings.Options.Has(pxpoOptimizeForLCD)}};
}

// `needed` is relative to the page's corner. Returns nothing while the engine is busy.
std::optional<TPXPdfViewer::TRenderedPart> TPXPdfViewer::Rendered(int page, const TRect& screen,
                                                                  const TRect& needed) {
    const TSize size{screen.Width(), screen.Height()};
    // Only the page, its size and the part are compared. Whatever else alters the pixels has to
    // empty fRendered, or the old ones are shown again.
    for (const TRenderedPart& old : fRendered)
        if (old.Page == page && old.Size == size && Intersection(old.Part, needed) == needed)
            return old;
    TRect part{0, 0, size.Width, size.Height};
    // A page of 2000 by 2000 pixels is rendered whole, one of 3000 by 2000 only around the needed
    // part.
    if (part.Area() > WholePagePixels)
        part = Intersection(part, Inflated(needed, RenderMargin));
    try {
        return TRenderedPart{page, size, part, fDocument->RenderPart(page, RenderingAt(size), part)};
    } catch (const EPdfBusy&) {
        return std::nullopt;
    } catch (const EPdfError&) {
        // The other pages may be intact.
        QImage unreadable(part.Width(), part.Height(), QImage::Format_BGR888);
        // The grey picture is kept like a rendered one, so a damaged page isn't tried again with
        // each painting.
        unreadable.fill(Qt::lightGray);
        return TRenderedPart{page, size, part, unreadable};
    }
}

void TPXPdfViewer::PaintPages(TPXBitmap& dest, const TRect& area) {
    const TRect room = Intersection(area, {0, 0, dest.Width(), dest.Height()});
    // Becomes the new fRendered, so that parts of pages that have left the view are released.
    std::vector<TRenderedPart> used;
    const TImpatience impatience(*fDocument);
    for (const int page : PagesIn(room)) {
        const TRect screen = ScreenRectOfPage(page);
        const TRect visible = Intersection(screen, room);
        TRect needed = visible;
        needed.Offset(-screen.Left, -screen.Top);
        std::optional<TRenderedPart> part = Rendered(page, screen, needed);
        if (!part) {
            // White stands in for the page until the timer causes another attempt.
            for (int y = visible.Top; y < visible.Bottom; ++y)
                std::fill_n(dest.Row<TRGB>(y) + visible.Left, visible.Width(), ColorToTRGB(clWhite));
            fPaintsLater.start(TimeToNextLook);
            continue;
        }
        // The reference holds for this round only, as the next emplace_back may move the elements.
        const TRenderedPart& rendered = used.emplace_back(*std::move(part));
        // The part may begin above and to the left of what is visible. If row 500 is needed and
        // the part starts at 308, copying starts at its row 192. A pixel has 3 bytes on both
        // sides.
        for (int y = 0; y < visible.Height(); ++y)
            CopyPixels(rendered.Image.constScanLine(needed.Top - rendered.Part.Top + y) +
                           3 * (needed.Left - rendered.Part.Left),
                       dest.Scanline(visible.Top + y) + 3 * visible.Left, visible.Width(), 24);
        try {
            PaintSelectedText(dest, page, visible);
        } catch (const EPdfBusy&) {
            // The page itself is already painted, so only the marking is late.
            fPaintsLater.start(TimeToNextLook);
        }
    }
    // Replaced after the loop, since Rendered searches the old parts for each page.
    fRendered = std::move(used);
}

void TPXPdfViewer::PaintSelectedText(TPXBitmap& dest, int page, const TRect& visible) {
    if (!HasSelectedText() || page < fTextFrom.Page || page > fTextTo.Page)
        return;
    // Computed once for each selection, as SelectText empties the boxes. The right side is
    // evaluated first, so if the engine throws, no empty entry remains and the next painting tries
    // again.
    if (!fTextBoxes.contains(page))
        fTextBoxes[page] = Merged(fDocument->TextOf(page, SelectedRange(page)).Boxes,
                                  fDocument->PageToReading(page), fSettings.SelectionMerging);
    // A region unites overlapping boxes. Tinted one by one, they would be darker where they
    // overlap.
    QRegion marked;
    for (const QRectF& box : fTextBoxes[page])
        marked += PageToScreen(page).mapRect(box).intersected(visible.ToQt()).toRect();
    for (const QRect& rect : marked.intersected(visible.ToQt()))
        Tint(dest, rect, fTextIsHit ? fSettings.HighlightColor : fSettings.SelectionColor);
}

}
