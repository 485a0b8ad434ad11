// Copies the pixels inside a polygon.

#include <algorithm>
#include <cstring>
#include <vector>

#include <QPolygon>
#include <QRegion>

#include "foundation/geometry/geometry.h"
#include "platform/graphics/bitmap.h"
#include "processing/geometry/projection.h"

namespace pixolan {

namespace {

// Returns the region that a polygon encloses. Markers separate its parts, and each part follows the even-odd
// rule.
QRegion EnclosedRegion(std::span<const TPoint> polygon) {
    QRegion region;
    QPolygon part;
    auto close = [&] {
        // Fewer than three points enclose nothing, so such a part is dropped. The others are
        // united, so a part inside another one doesn't cut a hole; only crossings within one part
        // do.
        if (part.size() >= 3)
            region |= QRegion(part, Qt::OddEvenFill);
        part.clear();
    };
    for (TPoint point : polygon) {
        if (IsPathMarkerValue(point.X))
            close();
        else
            part << point.ToQt();
    }
    // No marker needs to follow the last part, so it is closed here.
    close();
    return region;
}

// Copies the pixels of a region of the target. In the source they lie `offset` further on.
void CopyRegion(const TBitmap& source, TBitmap& target, const QRegion& region, TPoint offset) {
    if (source.PixelFormat() != target.PixelFormat()) {
        // The source is const and stays as it is, while the target remains in 24 bits afterwards.
        // Equal formats end the recursion.
        TBitmap copy(source);
        copy.SetPixelFormat(pf24bit);
        target.SetPixelFormat(pf24bit);
        return CopyRegion(copy, target, region, offset);
    }
    // This is the source's area in target coordinates. With an offset of 10 and a width of 100 it
    // spans -10 to 89. Cutting the region to it and to the target keeps both row accesses inside
    // their bitmaps.
    QRect there(-offset.X, -offset.Y, source.Width(), source.Height());
    QRegion copied = region & there & QRect(0, 0, target.Width(), target.Height());
    // A 1-bit picture gives 0 here, which selects the bitwise loop below.
    int bytes = source.BitCount() / 8;
    for (const QRect& r : copied)
        for (int y = r.top(); y <= r.bottom(); ++y) {
            const uint8_t* from = source.ScanLine(y + offset.Y);
            uint8_t* to = target.ScanLine(y);
            if (bytes > 0)
                std::memcpy(to + int64_t(r.left()) * bytes, from + int64_t(r.left() + offset.X) * bytes,
                            size_t(r.width()) * size_t(bytes));
            else
                for (int x = r.left(); x <= r.right(); ++x) {
                    // The leftmost pixel is the highest bit of a byte. Source column 10 is in byte
                    // 1, shifted down by 5. The target's bit is cleared before the new one is put
                    // in, so its neighbours survive.
                    int bit = from[(x + offset.X) >> 3] >> (7 - ((x + offset.X) & 7)) & 1;
                    to[x >> 3] = uint8_t((to[x >> 3] & ~(0x80 >> (x & 7))) | bit << (7 - (x & 7)));
                }
        }
}

// Markers hold no position, and their X would distort the box, so they are left out.
TRect PolygonBounds(std::span<const TPoint> polygon) {
    std::vector<TPoint> points;
    std::copy_if(polygon.begin(), polygon.end(), std::back_inserter(points),
                 [](TPoint p) { return !IsPathMarkerValue(p.X); });
    return GetPointsBounds(points);
}

}

void CopyPolygonFromBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                           TBitmap& target) {
    if (polygon.size() < 3)
        return;
    TRect bounds = PolygonBounds(polygon);
    // With a box that starts at 30 and a position of 5, the offset is 25: target column 5 reads
    // source column 30. The target only grows, and the region moves back by the offset.
    TPoint offset{bounds.Left - position.X, bounds.Top - position.Y};
    target.SetSize(std::max(target.Width(), bounds.Right - offset.X),
                   std::max(target.Height(), bounds.Bottom - offset.Y));
    CopyRegion(source, target, EnclosedRegion(polygon).translated(-offset.X, -offset.Y), offset);
}

void CopyPolygonToBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                         TBitmap& target) {
    if (polygon.size() < 3)
        return;
    TRect bounds = PolygonBounds(polygon);
    target.SetSize(std::max(target.Width(), bounds.Right), std::max(target.Height(), bounds.Bottom));
    // The polygon already lies in target coordinates, so only the offset is needed and the region
    // isn't moved.
    CopyRegion(source, target, EnclosedRegion(polygon), {position.X - bounds.Left, position.Y - bounds.Top});
}

}
