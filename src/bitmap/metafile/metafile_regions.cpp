// Clipping and regions. Both are sets of whole pixels: arithmetic on paths takes minutes for a small file.
#include <algorithm>
#include <cmath>

#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_shapes.h"

namespace pixolan {

namespace {

// Checking this many pixels costs as much as handling one rectangle of a region.
constexpr int PixelsPerRectangle = 32;

// The first side has to be horizontal, and the second vertical. A rectangle turned by a quarter
// starts with a vertical side, so it is refused here and PixelsOf goes through a mask for it.
bool IsUprightRectangle(const QPainterPath& path) {
    if (path.elementCount() != 5)
        return false;
    const QPointF a = path.elementAt(0), b = path.elementAt(1), c = path.elementAt(2), d = path.elementAt(3);
    return path.elementAt(1).isLineTo() && path.elementAt(2).isLineTo() && path.elementAt(3).isLineTo() &&
           a.y() == b.y() && b.x() == c.x() && c.y() == d.y() && d.x() == a.x() && a == path.elementAt(4);
}

// Fills the rectangles of a region. Its path has a subpath for each of them, all in the same direction. For a
// thousand long rectangles, the painter would take a second. Returns false if the path has anything else.
bool FillRectangles(QImage& mask, const QPainterPath& path) {
    // Elements 0 and 2 of a subpath are opposite corners. In a mirrored path the width or height
    // comes out negative, which isClockwise relies on and normalized() later removes.
    const auto rectangle = [&](int first) {
        return QRectF(path.elementAt(first), QPointF(path.elementAt(first + 2)));
    };
    // As the first side is horizontal, the signs tell the direction: (0,0) to (10,5) goes right,
    // then down, while (10,0) to (0,5) has width -10 and goes the other way. Overlapping
    // rectangles of opposite directions would cancel out under the winding rule, so a mixture
    // can't be filled one by one.
    const auto isClockwise = [](const QRectF& r) { return (r.width() > 0) == (r.height() > 0); };
    if (path.fillRule() != Qt::WindingFill || path.elementCount() % 5 != 0)
        return false;
    // The whole path is checked before the first pixel is written, so after a false the painter
    // still finds an untouched mask.
    for (int i = 0; i < path.elementCount(); i += 5) {
        const QPointF a = path.elementAt(i), b = path.elementAt(i + 1), c = path.elementAt(i + 2),
                      d = path.elementAt(i + 3);
        if (!path.elementAt(i).isMoveTo() || a != path.elementAt(i + 4) || a.y() != b.y() || b.x() != c.x() ||
            c.y() != d.y() || d.x() != a.x() || isClockwise(rectangle(i)) != isClockwise(rectangle(0)))
            return false;
        for (int k = i + 1; k < i + 5; ++k)
            if (!path.elementAt(k).isLineTo())
                return false;
    }
    for (int i = 0; i < path.elementCount(); i += 5) {
        const QRectF sides = rectangle(i).normalized();
        // QRect includes its last pixel, hence the subtraction: sides at 2 and 5 cover the pixels
        // 2, 3 and 4. Rectangles that share a side therefore neither overlap nor leave a gap.
        const QRect inside =
            QRect(sides.topLeft().toPoint(), sides.bottomRight().toPoint() - QPoint(1, 1)) & mask.rect();
        for (int y = inside.top(); y <= inside.bottom(); ++y)
            std::fill_n(mask.scanLine(y) + inside.left(), inside.width(), uint8_t(255));
    }
    return true;
}

// Collects the runs of 255 in each row as rectangles one pixel high, and stretches them while the
// following rows are identical. Other values count as outside. `origin` is the place of the mask's
// first pixel in the result.
QRegion RegionOfMask(const QImage& mask, QPoint origin) {
    std::vector<QRect> runs;
    size_t band = 0; // where the runs of the rows above begin
    for (int y = 0; y < mask.height(); ++y) {
        const uint8_t *row = mask.constScanLine(y), *end = row + mask.width();
        if (y > 0 && std::equal(row, end, mask.constScanLine(y - 1))) {
            // Three equal rows with one run give a single rectangle of height 3. After an empty
            // row `band` equals the number of runs, so further empty rows stretch nothing.
            for (size_t i = band; i < runs.size(); ++i)
                runs[i].adjust(0, 0, 0, 1);
            continue;
        }
        band = runs.size();
        for (const uint8_t* from = std::find(row, end, 255); from != end;) {
            const uint8_t* to = std::find_if(from, end, [](uint8_t value) { return value != 255; });
            runs.emplace_back(origin.x() + int(from - row), origin.y() + y, int(to - from), 1);
            from = std::find(to, end, 255);
        }
    }
    QRegion region;
    // setRects doesn't sort or merge. It needs rectangles ordered by row and then by column,
    // without overlaps, and of equal height within a band, which is how the loop above produces
    // them.
    region.setRects(runs.data(), int(runs.size()));
    return region;
}

}

// Expects a path that is already in pixels. An upright rectangle is returned whole, even where it
// leaves fBounds, while other shapes are cut to the bounding box of fBounds. The result is empty
// if nothing of the shape lies there or fPainted refuses the fill.
QRegion TMetafileDevice::PixelsOf(const QPainterPath& mapped) {
    const QRectF bounds = mapped.controlPointRect();
    if (IsUprightRectangle(mapped))
        return QRect(bounds.topLeft().toPoint(), bounds.bottomRight().toPoint() - QPoint(1, 1));
    const QRect box = bounds.toAlignedRect() & fBounds.boundingRect();
    QImage mask(box.size(), QImage::Format_Alpha8);
    if (mask.isNull() || !fPainted.TakeFill(mapped))
        return {};
    fWork.Take(mask.sizeInBytes() / PixelsPerRectangle);
    mask.fill(0);
    // The path is moved so that the corner of `box` becomes pixel (0,0) of the mask, and
    // RegionOfMask adds the corner again. The temporary painter ends with this statement, before
    // the mask is read.
    if (const QPainterPath path = mapped.translated(-box.topLeft()); !FillRectangles(mask, path))
        QPainter(&mask).fillPath(path, Qt::black);
    return RegionOfMask(mask, box.topLeft());
}

void TMetafileDevice::CombineClip(const QRegion& pixels, int mode) {
    const QRegion old = State.Clip.value_or(fBounds.boundingRect());
    fWork.Take(old.rectCount() + pixels.rectCount());
    // Without a clip, cmAnd yields `pixels` itself and not its overlap with the bounds, so parts
    // outside can still be moved into view by OffsetClip. Painter() cuts to fBounds later.
    State.Clip = mode == cmAnd    ? State.Clip.value_or(pixels) & pixels
                 : mode == cmOr   ? old | pixels
                 : mode == cmXor  ? old ^ pixels
                 : mode == cmDiff ? old - pixels
                                  : pixels;
}

void TMetafileDevice::ClipArea(const QPainterPath& area, int mode) {
    CombineClip(PixelsOf(Mapped(area)), mode);
}

void TMetafileDevice::ClipDeviceArea(const QPainterPath& area, int mode) {
    CombineClip(PixelsOf(Mapped(area, fToPixels)), mode);
}

void TMetafileDevice::ClipByPath(int mode) {
    // The path is used up even if it turns out empty, and an empty one leaves the clip as it was
    // in every mode. Its points aren't mapped again.
    QPainterPath area = std::exchange(fPath, {});
    area.setFillRule(State.FillRule);
    if (!area.isEmpty())
        CombineClip(PixelsOf(area), mode);
}

void TMetafileDevice::OffsetClip(QPointF offset) {
    if (!State.Clip)
        return;
    const QTransform map = ToPixels();
    const int farthest = int(Farthest);
    fWork.Take(State.Clip->rectCount());
    // Subtracting the mapped origin leaves only the direction and length: with scale 2 and a shift
    // of (5,5), an offset of (3,0) maps to (11,5) and moves the clip by (6,0). The square keeps
    // repeated offsets from carrying coordinates out of the range of int.
    State.Clip = State.Clip->translated(Nearby(map.map(offset) - map.map(QPointF())).toPoint()) &
                 QRect(-farthest, -farthest, 2 * farthest, 2 * farthest);
}

QPainter& TMetafileDevice::Painter() {
    // A change of State.Clip reaches fPainter only here, so drawing that must respect the clip has
    // to get its painter from this method. Equal clips aren't set again.
    if (State.Clip != fPainterClip) {
        fPainterClip = State.Clip;
        fPainter.setClipRegion(State.Clip ? *State.Clip & fBounds : fBounds);
    }
    fWork.Take(State.Clip ? State.Clip->rectCount() : 0);
    return fPainter;
}

void TMetafileDevice::FillArea(const QRectF& area, TRasterOp rasterOp) {
    if (rasterOp == ropBlack || rasterOp == ropWhite)
        FillArea(RectanglePath(area), rasterOp == ropBlack ? Qt::black : Qt::white);
    else if (rasterOp == ropPattern)
        FillArea(RectanglePath(area), State.Brush);
    else if (rasterOp == ropInvert)
        InvertArea(RectanglePath(area));
    else if (rasterOp != ropNothing)
        IsPartial = true;
}

void TMetafileDevice::FillArea(const QPainterPath& area, const QBrush& brush) {
    Fill(Mapped(area), brush);
}

void TMetafileDevice::InvertArea(const QPainterPath& area) {
    // Inverting takes as long as filling with three patterns, of which Fill counts one.
    if (const QPainterPath mapped = Mapped(area);
        !fPainted.TakeShades(mapped) || !fPainted.TakeShades(mapped))
        return;
    const QPainter::CompositionMode mode = fPainter.compositionMode();
    // The difference to white is the inverse: a channel of 200 becomes 255 - 200 = 55, and a
    // second pass restores it.
    fPainter.setCompositionMode(QPainter::CompositionMode_Difference);
    FillArea(area, Qt::white);
    fPainter.setCompositionMode(mode);
}

void TMetafileDevice::FrameArea(const QPainterPath& area, const QBrush& brush, QPointF thickness) {
    const QRegion pixels = PixelsOf(Mapped(area));
    constexpr int64_t combinations = 8;
    if (!fWork.Take(combinations * pixels.rectCount()))
        return;
    const QRectF pen = ToPixels().mapRect(BoxAt({}, thickness));
    const QPoint width = Nearby({pen.width(), pen.height()}).toPoint();
    const int dx = std::max(width.x(), 1), dy = std::max(width.y(), 1);
    // A pixel is inner if the pixels at distance dx to both sides, and then dy above and below,
    // belong to the area too. In a row of pixels 0 to 9 with dx = 2, the inner ones are 2 to 7,
    // which leaves 0, 1, 8 and 9 for the frame.
    QRegion inner = pixels & pixels.translated(dx, 0) & pixels.translated(-dx, 0);
    inner = inner & inner.translated(0, dy) & inner.translated(0, -dy);

    const std::optional<QRegion> clip = State.Clip;
    // The frame serves as a temporary clip within the current one, so a single fill of the
    // bounding box paints it. The old clip has to come back afterwards.
    CombineClip(pixels - inner, cmAnd);
    Fill(RectanglePath(pixels.boundingRect()), brush);
    State.Clip = clip;
}

}
