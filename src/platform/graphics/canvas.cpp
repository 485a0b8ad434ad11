/*
 * Draws lines, figures and pictures on a surface with Qt's painter. A drawing call opens a
 * TPainting for the area it may touch, and the painting ends when it leaves its scope. Outlined
 * figures share DrawFigure, which sets pen, brush and composition mode, while fills, single pixels
 * and pictures open the painting themselves. Pixels are read from the surface directly, between
 * Begin and End. Clip and transform live in one state that is handed to the painting when it
 * opens.
 */
#include "platform/graphics/canvas.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <QPainterPath>
#include <QThread>

#include "platform/graphics/bitmap.h"
#include "platform/graphics/paper_painting.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

constexpr double FullTurn = 360;
// Lines that reach far outside every surface are clipped by the painter, not walked pixel by pixel.
constexpr int LongestStepped = 1 << 16;

// The pen is the source, the surface the destination. pmNotMerge, the inverse of "pen or surface",
// is written as "not pen and not surface", which is the same bit by bit. pmNop has no counterpart
// here, so callers must skip drawing themselves, as DrawFigure does.
QPainter::CompositionMode ToQt(TPenMode mode) {
    switch (mode) {
    case pmBlack:
        return QPainter::RasterOp_ClearDestination;
    case pmWhite:
        return QPainter::RasterOp_SetDestination;
    case pmNot:
        return QPainter::RasterOp_NotDestination;
    case pmNotCopy:
        return QPainter::RasterOp_NotSource;
    case pmMergePenNot:
        return QPainter::RasterOp_SourceOrNotDestination;
    case pmMaskPenNot:
        return QPainter::RasterOp_SourceAndNotDestination;
    case pmMergeNotPen:
        return QPainter::RasterOp_NotSourceOrDestination;
    case pmMaskNotPen:
        return QPainter::RasterOp_NotSourceAndDestination;
    case pmMerge:
        return QPainter::RasterOp_SourceOrDestination;
    case pmNotMerge:
        return QPainter::RasterOp_NotSourceAndNotDestination;
    case pmMask:
        return QPainter::RasterOp_SourceAndDestination;
    case pmNotMask:
        return QPainter::RasterOp_NotSourceOrNotDestination;
    case pmXor:
        return QPainter::RasterOp_SourceXorDestination;
    case pmNotXor:
        return QPainter::RasterOp_NotSourceXorDestination;
    case pmNop:
    case pmCopy:
        break;
    }
    return QPainter::CompositionMode_SourceOver;
}

QPainter::CompositionMode ToQt(TCopyMode mode) {
    switch (mode) {
    case cmSrcInvert:
        return QPainter::RasterOp_SourceXorDestination;
    case cmSrcAnd:
        return QPainter::RasterOp_SourceAndDestination;
    case cmSrcPaint:
        return QPainter::RasterOp_SourceOrDestination;
    case cmSrcCopy:
        break;
    }
    return QPainter::CompositionMode_SourceOver;
}

QPen ToQPen(const TPen& pen) {
    if (pen.Style() == psClear || pen.Color() == clNone || pen.Mode() == pmNop)
        return Qt::NoPen;
    // Width 0 is drawn as 1 pixel.
    QPen result(ToQColor(pen.Color()), std::max(pen.Width(), 1));
    result.setCapStyle(pen.Width() > 1 ? Qt::RoundCap : Qt::FlatCap);
    result.setJoinStyle(pen.Width() > 1 ? Qt::RoundJoin : Qt::MiterJoin);
    QList<qreal> dashes = DashPattern(pen.Style());
    if (!dashes.isEmpty()) {
        // Round caps would lengthen each dash by half the pen's width at both ends. With width 4,
        // the 4 pixel gaps of a dotted line would close.
        result.setCapStyle(Qt::FlatCap);
        result.setDashPattern(dashes);
    }
    return result;
}

QBrush ToQBrush(const TBrush& brush) {
    // A bitmap takes precedence over style and colour. The copy gives the brush pixels of its own,
    // as AsImage only lays an image over those of the bitmap.
    if (brush.Bitmap())
        return QBrush(brush.Bitmap()->AsImage().copy());
    if (brush.Style() == bsClear || brush.Color() == clNone)
        return Qt::NoBrush;
    return QBrush(ToQColor(brush.Color()), BrushPattern(brush.Style()));
}

// Returns the pixels without their alpha, as plain copies don't blend.
QImage Opaque(const QImage& image) {
    // Reads the same bytes as RGB32, which ignores the fourth one. No pixels are copied, so
    // `image` must outlive the result.
    return image.format() == QImage::Format_ARGB32 ? QImage(image.constBits(), image.width(), image.height(),
                                                            image.bytesPerLine(), QImage::Format_RGB32)
                                                   : image;
}

// Returns the angle on a painter's ellipse at which it meets the ray from the box's centre through `p`, in
// degrees.
double EllipseAngle(const QRectF& box, TPoint p) {
    double dx = p.X - box.center().x();
    double dy = box.center().y() - p.Y;
    // Scaling both sides turns the ray's angle into the ellipse's own parameter. In a box of 200 x
    // 100, a ray with dx = dy = 50 gives atan2(10000, 5000), about 63.4 degrees instead of 45.
    // `dy` is flipped above because rows count downwards.
    double angle = std::atan2(dy * box.width(), dx * box.height()) * 180 / M_PI;
    return angle < 0 ? angle + FullTurn : angle;
}

// Painters outline a rectangle that is one pixel larger than its size.
QRect OutlineOf(const TRect& rect) {
    return QRect(rect.Left, rect.Top, rect.Width() - 1, rect.Height() - 1);
}

// Angles as painters take them, in sixteenths of a degree.
struct TSweep {
    TSweep(const QRect& outline, TPoint from, TPoint to) {
        double start = EllipseAngle(outline, from);
        double end = EllipseAngle(outline, to);
        Start = int(std::lround(start * 16));
        // The length stays positive, which is counter-clockwise for painters. From 350 to 10
        // degrees it is -340 + 360 = 20 degrees, or 320 sixteenths. Equal angles give the full
        // turn.
        Length = int(std::lround((end > start ? end - start : end - start + FullTurn) * 16));
    }
    int Start;
    int Length;
};

// Half of a wide pen lies outside the figure; the margin covers this and rounding. Width 1 adds 3
// pixels on each side.
QRect Outer(const QRect& figure, int penWidth) {
    int margin = penWidth + 2;
    return figure.normalized().adjusted(-margin, -margin, margin, margin);
}

// Collects the pixels of lines that are one pixel wide, without the last pixel of each, as runs along a row
// or a column. `dashes` are lengths in pixels, and continue from line to line.
class TPixelLine {
public:
    explicit TPixelLine(const QList<qreal>& dashes) : fDashes(dashes) {}

    void Add(TPoint from, TPoint to) {
        // Widened first, as the difference of two ints may not fit an int.
        int64_t dx = std::abs(int64_t(to.X) - from.X), dy = std::abs(int64_t(to.Y) - from.Y);
        int stepX = to.X < from.X ? -1 : 1, stepY = to.Y < from.Y ? -1 : 1;
        bool flat = dx >= dy;
        // Steps along the longer axis and moves sideways when `error` drops below 0. From (0,0) to
        // (5,2), `error` starts at 2 and the pixels are (0,0), (1,0), (2,1), (3,1), (4,2); the end
        // point (5,2) is left out. Equal points give length 0 and no pixel.
        int64_t length = std::max(dx, dy), rise = std::min(dx, dy), error = length / 2;
        QPoint p = from.ToQt();
        for (int64_t i = 0; i < length; ++i) {
            if (IsOn())
                Plot(p);
            (flat ? p.rx() : p.ry()) += flat ? stepX : stepY;
            error -= rise;
            if (error < 0) {
                error += length;
                (flat ? p.ry() : p.rx()) += flat ? stepY : stepX;
            }
        }
    }

    const std::vector<QRect>& Runs() const { return fRuns; }

private:
    // Must be called once for each pixel, also in gaps, as it moves the pattern on. Even entries
    // are dashes, odd ones gaps: {3, 1} gives three pixels on and one off.
    bool IsOn() {
        if (fDashes.isEmpty())
            return true;
        bool on = fDash % 2 == 0;
        if (++fInDash >= fDashes[fDash]) {
            fInDash = 0;
            fDash = (fDash + 1) % fDashes.size();
        }
        return on;
    }

    void Plot(QPoint p) {
        if (!fRuns.empty()) {
            // Joins the pixel to the newest run only if that stays one pixel thick and grows by
            // exactly one. A 3 x 1 run and its neighbour give 4 x 1, so 5 = 4 + 1. A diagonal
            // neighbour gives 2 x 2 or larger, and a pixel behind a gap adds more than one; both
            // start a new run.
            QRect grown = fRuns.back() | QRect(p, QSize(1, 1));
            if ((grown.width() == 1 || grown.height() == 1) &&
                grown.width() + grown.height() == fRuns.back().width() + fRuns.back().height() + 1) {
                fRuns.back() = grown;
                return;
            }
        }
        fRuns.push_back(QRect(p, QSize(1, 1)));
    }

    const QList<qreal> fDashes;
    qsizetype fDash = 0;
    int fInDash = 0;
    std::vector<QRect> fRuns;
};

std::vector<QPoint> ToQt(std::span<const TPoint> points) {
    std::vector<QPoint> result;
    result.reserve(points.size());
    for (TPoint p : points)
        result.push_back(p.ToQt());
    return result;
}

// Needs at least one point; the callers return early when there are fewer than two.
QRect BoxOf(const std::vector<QPoint>& points) {
    QRect box(points.front(), QSize(1, 1));
    for (QPoint p : points)
        box |= QRect(p, QSize(1, 1));
    return box;
}

}

// The lists have an even number of entries, so that dashes and gaps still alternate when the
// pattern starts again. Both QPen and TPixelLine rely on this.
QList<qreal> DashPattern(TPenStyle style) {
    switch (style) {
    case psDash:
    case psUserStyle:
        return {3, 1};
    case psDot:
    case psAlternate:
        return {1, 1};
    case psDashDot:
        return {3, 1, 1, 1};
    case psDashDotDot:
        return {3, 1, 1, 1, 1, 1};
    default:
        return {};
    }
}

Qt::BrushStyle BrushPattern(TBrushStyle style) {
    switch (style) {
    case bsClear:
        return Qt::NoBrush;
    case bsHorizontal:
        return Qt::HorPattern;
    case bsVertical:
        return Qt::VerPattern;
    case bsFDiagonal:
        return Qt::FDiagPattern;
    case bsBDiagonal:
        return Qt::BDiagPattern;
    case bsCross:
        return Qt::CrossPattern;
    case bsDiagCross:
        return Qt::DiagCrossPattern;
    case bsSolid:
        break;
    }
    return Qt::SolidPattern;
}

QImage LayOver(QImage& image) {
    // `bits` first detaches `image` if its pixels are shared, so that the new image points to
    // memory of `image` alone. It doesn't own that memory, and `image` must outlive it.
    QImage over(image.bits(), image.width(), image.height(), image.bytesPerLine(), image.format());
    // An image made over existing memory starts without colours, which indexed formats need.
    over.setColorTable(image.colorTable());
    return over;
}

TCanvas::TCanvas(TSurface& surface) : fSurface(surface) {}

// Draws the outline and the filling of one figure. The pen's mode holds for both.
void TCanvas::DrawFigure(const QRect& area, const std::function<void(QPainter&)>& draw) {
    // Returns before a painting is opened, as ToQt would turn pmNop into plain drawing.
    if (fPen.Mode() == pmNop)
        return;
    TPainting painting(*this, Outer(area, fPen.Width()));
    painting->setPen(ToQPen(fPen));
    painting->setBrush(ToQBrush(fBrush));
    painting->setCompositionMode(ToQt(fPen.Mode()));
    draw(*painting);
}

// The position moves even if nothing is drawn. Dashes start anew with each call, whereas they run
// on around the corners of one Polyline.
void TCanvas::LineTo(int x, int y) {
    TPoint from = fPenPos;
    TPoint to{x, y};
    Polyline(std::array{from, to});
    fPenPos = to;
}

void TCanvas::Polyline(std::span<const TPoint> points) {
    // With all points equal, a thin line would consist of nothing but its last pixel, which is
    // left out.
    if (points.size() < 2 ||
        std::all_of(points.begin(), points.end(), [&](TPoint p) { return p == points[0]; }))
        return;
    std::vector<QPoint> line = ToQt(points);
    DrawFigure(BoxOf(line), [&](QPainter& painter) {
        painter.setBrush(Qt::NoBrush);
        QRect box = BoxOf(line);
        // Thin lines are walked here so that their last pixel stays out. A pen without a style
        // must not get that far: it still has a colour, with which the runs would be filled.
        if (fPen.Width() > 1 || painter.pen().style() == Qt::NoPen || box.width() > LongestStepped ||
            box.height() > LongestStepped) {
            painter.drawPolyline(line.data(), int(line.size()));
            return;
        }
        TPixelLine pixels(DashPattern(fPen.Style()));
        for (size_t i = 1; i < points.size(); ++i)
            pixels.Add(points[i - 1], points[i]);
        // Filling runs keeps the calls few: a solid horizontal line of 500 pixels takes one. The
        // painter's composition mode applies to them too.
        QColor color = painter.pen().color();
        for (const QRect& run : pixels.Runs())
            painter.fillRect(run, color);
    });
}

// Uses the brush alone: neither the pen nor its mode matters, so even pmNop doesn't prevent the
// filling. The whole of `rect` is filled, without the one pixel that OutlineOf takes off.
void TCanvas::FillRect(const TRect& rect) {
    if (rect.IsEmpty())
        return;
    TPainting painting(*this, rect.ToQt());
    painting->fillRect(rect.ToQt(), ToQBrush(fBrush));
}

void TCanvas::Rectangle(const TRect& rect) {
    if (rect.IsEmpty())
        return;
    QRect outline = OutlineOf(rect);
    DrawFigure(outline, [&](QPainter& painter) {
        if (fPen.Mode() != pmCopy && painter.pen().style() != Qt::NoPen) {
            // Fills only the inside, as pixels under the outline would be combined twice.
            int inner = std::max(fPen.Width(), 1) / 2 + 1;
            // For a `rect` from 0 to 10 and pen width 1, the outline covers the pixels 0 and 9.
            // `outline` has width 9 and `inner` is 1, so the inside is 1 to 8.
            QRect inside = outline.adjusted(inner, inner, 1 - inner, 1 - inner);
            QBrush brush = painter.brush();
            if (!inside.isEmpty())
                painter.fillRect(inside, brush);
            // Otherwise drawRect would fill the inside again, and with pmXor the two fillings
            // would cancel each other.
            painter.setBrush(Qt::NoBrush);
        }
        painter.drawRect(outline);
    });
}

void TCanvas::RoundRect(const TRect& rect, int cornerWidth, int cornerHeight) {
    if (rect.IsEmpty())
        return;
    QRect outline = OutlineOf(rect);
    DrawFigure(outline, [&](QPainter& painter) {
        // The corner sizes are whole diameters, but painters take radii: 5 becomes 2.5.
        painter.drawRoundedRect(outline, cornerWidth / 2.0, cornerHeight / 2.0);
    });
}

void TCanvas::Ellipse(const TRect& rect) {
    if (rect.IsEmpty())
        return;
    QRect outline = OutlineOf(rect);
    DrawFigure(outline, [&](QPainter& painter) { painter.drawEllipse(outline); });
}

void TCanvas::Polygon(std::span<const TPoint> points) {
    if (points.size() < 2)
        return;
    std::vector<QPoint> corners = ToQt(points);
    DrawFigure(BoxOf(corners),
               [&](QPainter& painter) { painter.drawPolygon(corners.data(), int(corners.size())); });
}

void TCanvas::Arc(const TRect& box, TPoint from, TPoint to) {
    if (box.IsEmpty())
        return;
    QRect outline = OutlineOf(box);
    // Measured on the outline that is drawn, not on `box`, so that both have the same centre.
    TSweep sweep(outline, from, to);
    DrawFigure(outline, [&](QPainter& painter) { painter.drawArc(outline, sweep.Start, sweep.Length); });
}

void TCanvas::Pie(const TRect& box, TPoint from, TPoint to) {
    if (box.IsEmpty())
        return;
    QRect outline = OutlineOf(box);
    TSweep sweep(outline, from, to);
    DrawFigure(outline, [&](QPainter& painter) { painter.drawPie(outline, sweep.Start, sweep.Length); });
}

TColor TCanvas::Pixels(int x, int y) const {
    // Only the transform applies to reading; the clip is ignored.
    QPoint p = fState.transform.map(QPoint(x, y));
    QImage image = fSurface.Begin();
    TColor color = image.valid(p) ? FromQRgb(image.pixel(p)) : clNone;
    // Lets go of the surface's pixels before the use ends. The empty area says that nothing
    // changed.
    image = QImage();
    fSurface.End({});
    return color;
}

void TCanvas::SetPixels(int x, int y, TColor color) {
    TPainting painting(*this, QRect(x, y, 1, 1));
    painting->fillRect(x, y, 1, 1, ToQColor(color));
}

void TCanvas::Draw(int x, int y, const TBitmap& bitmap) {
    StretchDraw(Bounds(x, y, bitmap.Width(), bitmap.Height()), bitmap);
}

void TCanvas::StretchDraw(const TRect& dest, const TBitmap& bitmap) {
    DrawImage(dest, bitmap.AsImage(), Bounds(0, 0, bitmap.Width(), bitmap.Height()));
}

void TCanvas::CopyRect(const TRect& dest, const TCanvas& source, const TRect& sourceRect) {
    QImage image = source.fSurface.Begin();
    bool same = &source.fSurface == &fSurface;
    // On the same surface, the source is copied out and its use ended before DrawImage opens
    // another. The copy starts at (0, 0), so a source of (10,20)-(40,50) becomes (0,0)-(30,30).
    // `sourceRect` is in surface pixels, as the transform of `source` isn't applied.
    if (same) {
        image = image.copy(sourceRect.ToQt());
        fSurface.End({});
    }
    DrawImage(dest, image, same ? Bounds(0, 0, sourceRect.Width(), sourceRect.Height()) : sourceRect);
    // A different source stays in use until its pixels are drawn, and its image is dropped before
    // End.
    image = QImage();
    if (!same)
        source.fSurface.End({});
}

void TCanvas::DrawImage(const TRect& dest, const QImage& image, const TRect& sourceRect) {
    if (image.isNull() || dest.IsEmpty() || sourceRect.IsEmpty())
        return;
    TPainting painting(*this, dest.ToQt());
    painting->setCompositionMode(ToQt(fCopyMode));
    if (TakesOnlyOutlines(*painting)) {
        // With too little memory, Qt leaves the picture out, or waits forever for a thread that can't start.
        constexpr int64_t bytesPerThread = 8 << 20;
        const int64_t bytesPerPixel = image.depth() == 1 ? 1 : 16;
        // The first factor has 64 bits, so large pictures don't overflow. A 24-bit picture of 1000
        // x 1000 pixels asks for 16,000,000 bytes, plus 8 MiB for each thread.
        RequireMemory(bytesPerPixel * sourceRect.Width() * sourceRect.Height() +
                      bytesPerThread * QThread::idealThreadCount());
    }
    painting->drawImage(dest.ToQt(), Opaque(image), sourceRect.ToQt());
}

void TCanvas::IntersectClip(const TRect& rect) {
    // The clip is kept in surface pixels, so a later Translate doesn't move it. After
    // Translate(10, 0), a rectangle from 0 to 5 clips to 10 to 15.
    QRegion region = fState.transform.map(QRegion(rect.ToQt()));
    fState.clip = fState.clip ? *fState.clip & region : region;
}

TRect TCanvas::ClipRect() const {
    TSize size = fSurface.Size();
    QRect area(0, 0, size.Width, size.Height);
    if (fState.clip)
        area &= fState.clip->boundingRect();
    // Goes back from surface to canvas coordinates. On a surface of 100 x 80 after Translate(10,
    // 5), the result starts at (-10, -5) and keeps its size.
    area = fState.transform.inverted().mapRect(area);
    return Bounds(area.x(), area.y(), area.width(), area.height());
}

void TCanvas::Translate(int dx, int dy) {
    // Moves in canvas coordinates, before the existing transform: at a scale of 2, `dx` = 10
    // shifts by 20 surface pixels.
    fState.transform.translate(dx, dy);
}

}
