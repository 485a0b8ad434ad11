/*
 * Keeps a stroke's colours and coverage in one bitmap that usually spans more of the picture than
 * the stroke's area. Cover enlarges the area and prepares its new pixels, and the runs and Copy
 * then work inside it. Pixels between the area and the bitmap's edge stay unwritten, so they must
 * not be read.
 */
#include "viewer/brushes/stroke_overlay.h"

#include <algorithm>

#include "foundation/geometry/rectangles.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

// Leaves the pixels unwritten, so that they take no memory yet.
std::unique_ptr<TPXBitmap> UnfilledWithAlpha(const TRect& rect) {
    auto bitmap = NewBitmap(rect.Width(), rect.Height(), px24RGB);
    bitmap->ReplaceAlphaChannel(NewBitmap(rect.Width(), rect.Height(), px8g));
    return bitmap;
}

void CopyPart(const TPXBitmap& source, const TRect& sourcePlace, TPXBitmap& target, const TRect& targetPlace,
              const TRect& part) {
    source.CopyRectTo(target, part.Left - sourcePlace.Left, part.Top - sourcePlace.Top,
                      part.Left - targetPlace.Left, part.Top - targetPlace.Top, part.Width(), part.Height(),
                      true);
}

}

void TStrokeOverlay::Cover(const TRect& rect, const std::function<void(const TRect&)>& color) {
    const TRect area = BoxAround(fArea, rect);
    if (area.IsEmpty() || area == fArea)
        return;
    if (Intersection(area, fRoom) != area)
        MakeRoom(area);
    // MakeRoom copies what fArea names, so it has to run before this. The strips need the new
    // value already, because ForEachRun clips to fArea.
    TRect old = std::exchange(fArea, area);
    // Starting from an empty rectangle in the top left corner, the first three strips are empty
    // and the fourth is the whole area.
    if (old.IsEmpty())
        old = Bounds(area.Left, area.Top, 0, 0);
    // When 10..20 grows to 5..25 across and 8..30 down, the strips are rows 8..10, then columns
    // 5..10 and 20..25 of rows 10..20, then rows 20..30. They never overlap the old area, so
    // painted pixels survive.
    for (const TRect& strip : {TRect{area.Left, area.Top, area.Right, old.Top},
                               {area.Left, old.Top, old.Left, old.Bottom},
                               {old.Right, old.Top, area.Right, old.Bottom},
                               {area.Left, old.Bottom, area.Right, area.Bottom}}) {
        if (strip.IsEmpty())
            continue;
        ForEachRun(strip, [](const TRun& run) { std::fill_n(run.Alpha, run.Count, 0); });
        color(strip);
    }
}

void TStrokeOverlay::MakeRoom(const TRect& area) {
    // An area of 100 by 40 gets 50 spare pixels on each side, as far as the picture reaches.
    const int spare = std::max(area.Width(), area.Height()) / 2;
    const TRect room = BoxAround(area, Intersection(Inflated(area, spare), fPicture));
    std::unique_ptr<TPXBitmap> pixels = UnfilledWithAlpha(room);
    if (fPixels)
        CopyPart(*fPixels, fRoom, *pixels, room, fArea);
    fPixels = std::move(pixels);
    // The old alpha channel went with the old bitmap, so pointers from earlier runs are invalid
    // too.
    fAlpha = fPixels->AlphaChannel();
    fRoom = room;
}

TStrokeOverlay::TRun TStrokeOverlay::Run(int y, int left, int right) {
    left = std::max(left, fArea.Left);
    right = std::min(right, fArea.Right);
    if (y < fArea.Top || y >= fArea.Bottom || right <= left)
        return {{left, y}, 0, nullptr, nullptr};
    const int column = left - fRoom.Left, row = y - fRoom.Top;
    return {{left, y}, right - left, fPixels->Row<TRGB>(row) + column, fAlpha->Scanline(row) + column};
}

void TStrokeOverlay::FillColors(const TRect& rect, TRGB color) {
    ForEachRun(rect, [&](const TRun& run) { std::fill_n(run.Colors, run.Count, color); });
}

bool TStrokeOverlay::IsPaintedIn(const TRect& rect) {
    bool painted = false;
    ForEachRun(rect, [&](const TRun& run) {
        painted = painted || std::count(run.Alpha, run.Alpha + run.Count, 0) < run.Count;
    });
    return painted;
}

std::unique_ptr<TPXBitmap> TStrokeOverlay::Copy(const TRect& part) const {
    std::unique_ptr<TPXBitmap> copy = UnfilledWithAlpha(part);
    // Needs an earlier Cover with a non-empty area, which creates fPixels.
    CopyPart(*fPixels, fRoom, *copy, part, part);
    copy->AlphaChannel()->SetFull(false);
    return copy;
}

}
