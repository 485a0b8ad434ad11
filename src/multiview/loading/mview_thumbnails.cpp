// Which thumbnails a view needs, which thread makes them, and how many are kept.
#include <QElapsedTimer>

#include "foundation/tasks/progress.h"
#include "multiview/grid/cell.h"
#include "multiview/grid/grid_layout.h"
#include "multiview/loading/thumbnail_loader.h"
#include "multiview/pxmview.h"

namespace pixolan {

namespace {

// Enough for about 1,500 thumbnails of the usual size, with their shadows. Above that, those that were
// painted longest ago are dropped.
constexpr int64_t MaxThumbnailBytes = 128 << 20;
// Milliseconds for which the window may be blocked, unless a single picture takes longer.
constexpr int WorkSlice = 30;
constexpr int FramesAhead = 4;

int64_t BytesOf(const TPXCell& cell) {
    return cell.Thumbnail ? 2 * cell.Thumbnail->RowLen() * cell.Thumbnail->Height() : 0;
}

TSize SizeOf(const TRect& box) {
    return {std::max(box.Width(), 1), std::max(box.Height(), 1)};
}

}

std::pair<int, int> TPXCustomMView::CellsInSight() const {
    if (fDisplayMode == mdSingle)
        return {std::max(VisibleFrame(), 0), VisibleFrame() + 1};
    return Layout().CellsIn(Bounds(fView.X, fView.Y, ClientWidth(), ClientHeight()));
}

bool TPXCustomMView::NeedsThumbnail(int idx, TSize box) {
    const TPXCell& cell = *CellAt(idx);
    if (cell.ThumbnailSerial != cell.Serial)
        return true;
    return cell.Thumbnail && !cell.ThumbnailIsWhole &&
           (box.Width > cell.ThumbnailBox.Width || box.Height > cell.ThumbnailBox.Height);
}

bool TPXCustomMView::IsThumbnailReady(int idx) {
    return fList->HasIndex(idx) && CellAt(idx)->ThumbnailSerial == CellAt(idx)->Serial;
}

bool TPXCustomMView::IsOnItsWay(int idx) const {
    return fRequested.contains(CellAt(idx)->Serial);
}

bool TPXCustomMView::IsLoading() {
    const TGridLayout layout = Layout();
    for (auto [idx, end] = CellsInSight(); idx < std::min(end, ImageCount()); ++idx) {
        const TSize box = SizeOf(PartsOf(idx, layout).Picture); // may delete the entry by OnGetText
        if (fList->HasIndex(idx) && NeedsThumbnail(idx, box))
            return true;
    }
    return false;
}

void TPXCustomMView::InvalidateThumbnail(int idx) {
    CellAt(idx)->Serial = TPXCell::NewSerial();
    Invalidate();
}

void TPXCustomMView::SetAnnotationsVisible(bool visible) {
    if (std::exchange(fAnnotationsVisible, visible) == visible)
        return;
    // The serial numbers of the pictures must not change, as the viewer and `Proc` rely on them.
    for (int idx = 0; idx < ImageCount(); ++idx)
        CellAt(idx)->ThumbnailSerial = 0;
    Invalidate();
}

// Requests thumbnails for the visible cells, then for those that the user will reach next: a windowful in
// each direction.
void TPXCustomMView::RequestThumbnails() {
    const auto [first, end] = CellsInSight();
    std::vector<int> wanted;
    const int ahead = fDisplayMode == mdSingle ? FramesAhead : end - first;
    for (int idx = first;
         idx < std::min(end + ahead, fDisplayMode == mdSingle ? first + ImageCount() : ImageCount()); ++idx)
        wanted.push_back(idx % ImageCount());
    if (fDisplayMode == mdGrid)
        for (int idx = std::max(first - ahead, 0); idx < first; ++idx)
            wanted.push_back(idx);

    if (std::exchange(fLastInSight, {first, end}) != std::pair(first, end)) {
        fIsResting = false;
        fRestTimer.SetEnabled(false);
        fRestTimer.SetEnabled(fStoreType == pxtFastThumb);
    }

    std::map<uint64_t, TCellRef> requested;
    std::vector<TEntryRequest> requests;
    const TGridLayout layout = Layout();
    for (int idx : wanted) {
        const bool inSight = idx >= first && idx < end;
        if (!fList->HasIndex(idx) || (!inSight && IsThumbnailReady(idx)))
            continue;
        const TSize box = SizeOf(PartsOf(idx, layout).Picture);
        if (!fList->HasIndex(idx) || !NeedsThumbnail(idx, box))
            continue;
        fAllDisplayed &= !inSight;
        const std::optional<TEntryRequest> request =
            HasPixels(idx) || CellAt(idx)->NeedsGuiThread ? std::nullopt : RequestFor(idx, box);
        if (request) {
            requests.push_back(*request);
            requested[request->Serial] = CellAt(idx);
        } else if (inSight) {
            fWorkTimer.SetEnabled(true);
        }
    }
    for (int idx = first; fIsResting && idx < std::min(end, ImageCount()); ++idx) {
        if (!CellAt(idx)->ThumbnailIsStandIn || !IsThumbnailReady(idx) || HasPixels(idx))
            continue;
        const TSize box = SizeOf(PartsOf(idx, layout).Picture);
        if (!fList->HasIndex(idx))
            break;
        if (std::optional<TEntryRequest> request = RequestFor(idx, box)) {
            request->TakeEmbedded = false;
            requests.push_back(*request);
            requested[request->Serial] = CellAt(idx);
        }
    }
    fLoader->Want(requests);
    if (fThumbnailBytes > MaxThumbnailBytes)
        DropOldThumbnails();
    std::erase_if(fRequested, [&](const auto& entry) { return !fLoader->HasBegun(entry.first); });
    fRequested.merge(requested);
}

void TPXCustomMView::WndProc(const TMessage& message) {
    if (message.Msg == PXM_THUMBNAILS)
        TakeThumbnails();
    else
        TPXView::WndProc(message);
}

void TPXCustomMView::TakeThumbnails() {
    std::vector<TCellRef> loaded;
    for (TEntryRead& read : fLoader->TakeFinished()) {
        const auto request = fRequested.extract(read.Serial);
        const int idx = request ? IndexOf(request.mapped()) : -1;
        if (idx < 0 || CellAt(idx)->Serial != read.Serial)
            continue;
        TPXCell& cell = *CellAt(idx);
        TakeFacts(idx, read);
        cell.NeedsGuiThread = fAnnotationsVisible && read.Params && HasAnnotations(*read.Params);
        if (cell.NeedsGuiThread)
            continue;
        cell.IsUnreadable = !read.Picture;
        const TSize whole = read.ShownSize();
        const bool isWhole = read.Picture && read.Picture->IsSize(whole.Width, whole.Height);
        const bool wasTold = cell.ThumbnailIsStandIn && IsThumbnailReady(idx);
        KeepThumbnail(idx, std::move(read.Picture), read.Box, isWhole);
        cell.ThumbnailIsStandIn = read.IsStandIn;
        if (!cell.IsUnreadable && !wasTold)
            loaded.push_back(request.mapped());
    }
    for (const TCellRef& cell : loaded)
        if (const int idx = IndexOf(cell); idx >= 0)
            DoImageLoaded(idx);
    ThumbnailsArrived();
}

// Makes thumbnails of pixels in the list, of layers, and of pictures with annotations.
void TPXCustomMView::MakeThumbnailsHere() {
    fWorkTimer.SetEnabled(false);
    QElapsedTimer time;
    time.start();
    const TGridLayout layout = Layout();
    for (auto [idx, end] = CellsInSight(); idx < std::min(end, ImageCount()) && !time.hasExpired(WorkSlice);
         ++idx) {
        if (!HasPixels(idx) && !CellAt(idx)->NeedsGuiThread && RequestFor(idx, {}))
            continue;
        const TSize box = SizeOf(PartsOf(idx, layout).Picture);
        if (fList->HasIndex(idx) && NeedsThumbnail(idx, box))
            MakeThumbnail(idx, box);
    }
    ThumbnailsArrived();
}

void TPXCustomMView::MakeThumbnail(int idx, TSize box) {
    const std::shared_ptr<TPXCell> cell = CellAt(idx);
    std::unique_ptr<TPXBitmap> thumbnail;
    TSize whole;
    auto reduce = [&](const TPXBitmap& picture) {
        TIOParams& params = *fList->KnownParams(idx);
        params.FollowTurns(picture);
        whole = params.ShapeOnScreen({picture.Width(), picture.Height()});
        thumbnail = ReduceToThumbnail(picture, box, ThumbnailResampleFilter, &params);
    };
    // Set before the attempt, so that an entry is not tried again and again if reading raises or asks the
    // user.
    KeepThumbnail(idx, nullptr, box, true);
    try {
        if (fAnnotationsVisible && HasAnnotations(*fList->KnownParams(idx))) {
            TPixolanIO io;
            CopyToPXBitmap(idx, *io.PXBitmap(), true);
            io.AssignParams(*fList->Params(idx));
            reduce(*io.PreparePrintBitmap({.Annotations = true})->Bitmap);
        } else if (HasPixels(idx)) {
            reduce(*TPXLentImage(*fList, idx));
        } else if (std::optional<TEntryRequest> request = RequestFor(idx, box)) {
            request->TakeEmbedded = false;
            const QPointer<QObject> alive(this);
            TEntryRead read = TEntryReader().Read(*request);
            if (!alive)
                throw EControlDestroyed();
            if (IndexOf(cell) >= 0)
                TakeFacts(IndexOf(cell), read);
            cell->IsUnreadable = !read.Picture;
            whole = read.ShownSize();
            thumbnail = std::move(read.Picture);
        } else if (const std::unique_ptr<TPXBitmap> drawn = DrawEntry(idx, box)) {
            // A picture that reaches the edge of the box was fitted to it, so its whole size is unknown.
            if (drawn->Width() < box.Width && drawn->Height() < box.Height)
                whole = {drawn->Width(), drawn->Height()};
            thumbnail = ReduceToThumbnail(*drawn, box, ThumbnailResampleFilter);
        }
    } catch (const std::exception&) {
        // The cell shows an icon instead.
    }
    const bool isWhole = thumbnail && thumbnail->IsSize(whole.Width, whole.Height);
    if (IndexOf(cell) >= 0)
        KeepThumbnail(IndexOf(cell), std::move(thumbnail), box, isWhole);
}

void TPXCustomMView::KeepThumbnail(int idx, std::unique_ptr<TPXBitmap> thumbnail, TSize box, bool isWhole) {
    TPXCell& cell = *CellAt(idx);
    if (thumbnail && !std::exchange(cell.IsCounted, true))
        fWithThumbnail.push_back(CellAt(idx));
    cell.Thumbnail = std::move(thumbnail);
    cell.Shown.reset();
    cell.ThumbnailSerial = cell.Serial;
    cell.ThumbnailBox = box;
    cell.ThumbnailIsWhole = isWhole;
    cell.ThumbnailIsStandIn = false;
    cell.LastPainted = fPaintCount;
    fThumbnailBytes += BytesOf(cell);
    if (!IsPainting())
        InvalidateRect(ImageRect(idx));
}

// Keeps the thumbnails of visible and adjacent cells, and those that were just made, however large they are.
void TPXCustomMView::DropOldThumbnails() {
    std::vector<std::shared_ptr<TPXCell>> cells;
    for (const TCellRef& each : std::exchange(fWithThumbnail, {}))
        if (auto cell = each.lock())
            cells.push_back(std::move(cell));
    std::ranges::sort(cells, std::greater(), &TPXCell::LastPainted);
    const auto [first, end] = CellsInSight();
    const int near = fDisplayMode == mdSingle ? FramesAhead : end - first;
    fThumbnailBytes = 0;
    for (const std::shared_ptr<TPXCell>& cell : cells) {
        const int idx = IndexOf(cell);
        if (fThumbnailBytes < MaxThumbnailBytes * 3 / 4 || (idx >= first - near && idx < end + near) ||
            cell->LastPainted == fPaintCount) {
            fThumbnailBytes += BytesOf(*cell);
            fWithThumbnail.push_back(cell);
            continue;
        }
        cell->Thumbnail.reset();
        cell->Shown.reset();
        cell->ThumbnailSerial = 0;
        cell->IsCounted = false;
    }
}

void TPXCustomMView::ThumbnailsArrived() {
    RequestThumbnails();
    if (fAllDisplayed)
        return;
    const auto [first, end] = CellsInSight();
    int ready = 0;
    for (int idx = first; idx < end; ++idx)
        ready += IsThumbnailReady(idx);
    fAllDisplayed = ready == end - first;
    Fire(OnProgress, this, fAllDisplayed ? 100 : ready * 100 / (end - first));
    if (fAllDisplayed)
        Fire(OnAllDisplayed, *this);
}

}
