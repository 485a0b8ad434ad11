#include "layers/svg/svg_fill_rules.h"

#include <algorithm>

#include <QPainter>

#include "bitmap/pxgdiplus.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

// Figures are compared in this size, whatever their own, as curves are flattened to the precision of a pixel.
constexpr int ProbeSize = 256;

QTransform IntoProbe(const QPainterPath& figure) {
    const QRectF bounds = figure.controlPointRect();
    const auto scale = [](double side) { return ProbeSize / std::max(side, 1e-3); };
    return QTransform::fromScale(scale(bounds.width()), scale(bounds.height()))
        .translate(-bounds.x(), -bounds.y());
}

QImage Filled(QPainterPath figure, Qt::FillRule rule) {
    QImage image(ProbeSize, ProbeSize, QImage::Format_Alpha8);
    image.fill(0);
    figure.setFillRule(rule);
    QPainter(&image).fillPath(figure, Qt::black);
    return image;
}

// A format describes the way to its point. In the reversed path, it belongs to the other end of its segment.
void Reverse(TSVGPathData& part) {
    const bool closed = std::exchange(part.Formats.back().ClosePath, false);
    std::reverse(part.Points.begin(), part.Points.end());
    std::reverse(part.Formats.begin() + 1, part.Formats.end());
    for (TPXPointFormat& format : part.Formats) {
        if (format.Action == pxpaBezierCurveTo) {
            std::swap(format.CurveX1, format.CurveX2);
            std::swap(format.CurveY1, format.CurveY2);
        } else if (format.Action == pxpaArcTo) {
            format.ArcSweepCW = !format.ArcSweepCW;
        }
    }
    part.Formats.back().ClosePath = closed;
}

struct TRing {
    QPolygonF Polygon;
    QRectF Bounds;
    double Area = 0; // positive for one that runs clockwise on the screen

    explicit TRing(const QPolygonF& polygon) : Polygon(polygon), Bounds(polygon.boundingRect()) {
        for (qsizetype i = 1; i < polygon.size(); ++i)
            Area += (polygon[i - 1].x() * polygon[i].y() - polygon[i].x() * polygon[i - 1].y()) / 2;
    }

    // Tests a point a little inside the first edge, as a hole may touch the ring around it.
    bool LiesIn(const TRing& other) const {
        if (Area == 0 || std::abs(Area) >= std::abs(other.Area) || !Bounds.intersects(other.Bounds))
            return false;
        const QLineF edge(Polygon[0], Polygon[1]);
        const QPointF inwards = QPointF(-edge.dy(), edge.dx()) * std::copysign(0.01, Area);
        return other.Polygon.containsPoint(edge.center() + inwards, Qt::OddEvenFill);
    }
};

// Does the work of WoundAsEvenOdd for sub-paths without crossings.
TSVGPathData TurnedRound(const TSVGPathData& path) {
    std::vector<TSVGPathData> parts = SubPathsOf(path);
    const QTransform probe = IntoProbe(FormattedPath(path.Points, path.Formats));
    std::vector<TRing> rings;
    for (const TSVGPathData& part : parts)
        rings.emplace_back(FormattedPath(part.Points, part.Formats).toFillPolygon(probe));

    TSVGPathData wound;
    for (size_t i = 0; i < parts.size(); ++i) {
        const auto around = std::count_if(rings.begin(), rings.end(),
                                          [&](const TRing& other) { return rings[i].LiesIn(other); });
        if ((around % 2 == 0) == (rings[i].Area < 0))
            Reverse(parts[i]);
        wound.Points.insert(wound.Points.end(), parts[i].Points.begin(), parts[i].Points.end());
        wound.Formats.insert(wound.Formats.end(), parts[i].Formats.begin(), parts[i].Formats.end());
    }
    return wound;
}

// Counts the crossings of lines. Adjacent lines cross where they meet. Curves count as straight lines.
int64_t CrossingsOf(const TSVGPathData& path) {
    std::vector<QLineF> lines;
    for (size_t i = 1; i < path.Points.size(); ++i)
        if (path.Formats[i].Action != pxpaMoveTo)
            lines.emplace_back(path.Points[i - 1].X, path.Points[i - 1].Y, path.Points[i].X,
                               path.Points[i].Y);
    int64_t count = 0;
    for (size_t i = 0; i < lines.size(); ++i)
        for (size_t j = 0; j < i; ++j)
            count += lines[i].intersects(lines[j], nullptr) == QLineF::BoundedIntersection;
    return count;
}
}

std::vector<TSVGPathData> SubPathsOf(const TSVGPathData& path) {
    std::vector<TSVGPathData> parts;
    for (size_t i = 0; i < path.Points.size(); ++i) {
        if (i == 0 || path.Formats[i].Action == pxpaMoveTo)
            parts.emplace_back();
        parts.back().Points.push_back(path.Points[i]);
        parts.back().Formats.push_back(path.Formats[i]);
    }
    return parts;
}

TSVGPathData AsStraightPath(const TPXDPointArray& points, bool closed) {
    TSVGPathData path{points, TPXPointFormatArray(points.size(), {pxpaLineTo})};
    if (!points.empty()) {
        path.Formats.front().Action = pxpaMoveTo;
        path.Formats.back().ClosePath = closed;
    }
    return path;
}

bool DependsOnFillRule(const TSVGPathData& figure) {
    if (figure.Formats.empty())
        return figure.Points.size() > 4 && DependsOnFillRule(AsStraightPath(figure.Points, true));
    QPainterPath path = FormattedPath(figure.Points, figure.Formats);
    path = IntoProbe(path).map(path);
    return Filled(path, Qt::OddEvenFill) != Filled(path, Qt::WindingFill);
}

TSVGPathData WoundAsEvenOdd(const TSVGPathData& path, TWorkBudget* work) {
    constexpr size_t mostPoints = 2000; // any two lines may cross
    const TSVGPathData wound = TurnedRound(path);
    if (path.Points.size() > mostPoints || !DependsOnFillRule(wound))
        return wound;
    // Each crossing takes the painter some fifty microseconds.
    constexpr int stepsOfCrossing = 15'000;
    if (work) {
        work->Take(int64_t(path.Points.size() * path.Points.size()));
        work->Take(CrossingsOf(path) * stepsOfCrossing);
    }
    QPainterPath figure = FormattedPath(path.Points, path.Formats);
    figure.setFillRule(Qt::OddEvenFill);
    return TurnedRound(PathDataOf(figure.simplified()));
}
}
