#include "bitmap/canvas/polygon_coverage.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace pixolan {

namespace {

// Each edge is noted where it changes how much is covered, and a running sum over the row gives the coverage.
// So an edge costs only the pixels that it crosses, however many others there are.
class TCoverage {
public:
    explicit TCoverage(const QRect& area) : fArea(area), fChanges(size_t(Stride()) * size_t(area.height())) {}

    void AddEdge(QPointF from, QPointF to) {
        constexpr double flat = 1e-9;
        if (!(std::abs(to.y() - from.y()) > flat) || !std::isfinite(to.x() - from.x()))
            return;
        const double sign = from.y() < to.y() ? 1 : -1;
        if (sign < 0)
            std::swap(from, to);
        from -= fArea.topLeft();
        to -= fArea.topLeft();
        const double top = std::max(from.y(), 0.0), bottom = std::min(to.y(), double(fArea.height()));
        const double slope = (to.x() - from.x()) / (to.y() - from.y());
        double x = from.x() + (top - from.y()) * slope;
        for (int row = int(top); row < bottom; ++row) {
            const double height = std::min(row + 1.0, bottom) - std::max(double(row), top);
            const double next = x + height * slope, width = fArea.width();
            const auto [left, right] = std::minmax({std::clamp(x, 0.0, width), std::clamp(next, 0.0, width)});
            AddInRow(&fChanges[size_t(row) * size_t(Stride())], left, right, sign * height);
            x = next;
        }
    }

    QImage Mask(Qt::FillRule rule) const {
        QImage mask(fArea.size(), QImage::Format_Alpha8);
        for (int y = 0; y < mask.height(); ++y) {
            const float* const changes = &fChanges[size_t(y) * size_t(Stride())];
            uint8_t* const alphas = mask.scanLine(y);
            double windings = 0;
            for (int x = 0; x < mask.width(); ++x) {
                windings += changes[x];
                const double inside = rule == Qt::WindingFill
                                          ? std::min(std::abs(windings), 1.0)
                                          : std::abs(windings - 2 * std::nearbyint(windings / 2));
                alphas[x] = uint8_t(inside * 255 + 0.5);
            }
        }
        return mask;
    }

private:
    // An edge at the right border changes the pixel behind it.
    int Stride() const { return fArea.width() + 2; }

    // Everything to the right of the edge is covered, and a part of each pixel that the edge crosses.
    static void AddInRow(float* changes, double left, double right, double height) {
        if (int(left) == int(right)) { // so it is in most rows if the edge is steep
            const double before = height * ((left + right) / 2 - int(left));
            changes[int(left)] += float(height - before);
            changes[int(left) + 1] += float(before);
            return;
        }
        const double width = std::max(right - left, 1e-9);
        double covered = 0, areaBefore = 0;
        int x = int(left);
        for (; x <= right; ++x) {
            const double crossed = std::min(x + 1 - left, width);
            const double area = height * (crossed * crossed / (2 * width) + std::max(x + 1 - right, 0.0));
            changes[x] += float(area - areaBefore - covered);
            covered = area - areaBefore;
            areaBefore = area;
        }
        changes[x] += float(height - covered);
    }

    QRect fArea;
    std::vector<float> fChanges;
};

}

QImage CoverageOf(const QList<QPolygonF>& polygons, Qt::FillRule rule, const QRect& area) {
    TCoverage coverage(area);
    for (const QPolygonF& polygon : polygons)
        for (qsizetype i = 0; i < polygon.size(); ++i)
            coverage.AddEdge(polygon[i], polygon[(i + 1) % polygon.size()]);
    return coverage.Mask(rule);
}

}
