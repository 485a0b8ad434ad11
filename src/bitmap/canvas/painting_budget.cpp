#include "bitmap/canvas/painting_budget.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace pixolan {

namespace {

constexpr double FreeFills = 20; // times the whole picture
constexpr int TranslucentWeight = 3, ImageWeight = 5, EnlargedWeight = 60, EdgeWeight = 500,
              EasyEdgeWeight = 20, DashWeight = 5'000;
constexpr double FreeEdge = 10;     // a document with many short edges is long, and has a larger budget
constexpr int MostPointsOfEasy = 5; // such as a line or a rectangle, which is painted quickly

double AreaOf(const QRectF& box) {
    return std::max(box.width(), 0.0) * std::max(box.height(), 0.0);
}

// Every point that a figure covers lies in a triangle between an edge and the middle. So the result is never
// less than the covered area, and for a narrow figure across the picture far less than its box.
double AreaOfTriangles(const QPainterPath& figure, QPointF middle) {
    double area = 0;
    QPointF from = middle, start = middle;
    const auto add = [&](QPointF to) {
        const QPointF a = from - middle, b = to - middle;
        area += std::abs(a.x() * b.y() - a.y() * b.x()) / 2;
        from = to;
    };
    for (int i = 0; i < figure.elementCount(); ++i) {
        const QPainterPath::Element element = figure.elementAt(i);
        if (element.isMoveTo()) {
            add(start);
            from = start = element;
        } else {
            add(element);
        }
    }
    add(start);
    return area;
}

// Returns the length or more: curves are measured along their control points.
double LengthOf(const QPainterPath& line) {
    double length = 0;
    for (int i = 1; i < line.elementCount(); ++i) {
        const QPointF step = QPointF(line.elementAt(i)) - QPointF(line.elementAt(i - 1));
        length += line.elementAt(i).isMoveTo() ? 0 : std::hypot(step.x(), step.y());
    }
    return length;
}

double DashesIn(const QPainterPath& line, const QPen& pen) {
    const QList<qreal> lengths = pen.dashPattern(); // of dashes and gaps, in widths
    const double period = std::accumulate(lengths.begin(), lengths.end(), 0.0) * pen.widthF();
    constexpr double endless = 1e12;
    return period > 0 ? std::min(endless, LengthOf(line) / period * double(lengths.size()) / 2) : 0;
}

}

TPaintingBudget::TPaintingBudget(const QRectF& picture, int64_t documentBytes)
    : fPicture(picture), fBudget(PaintedPixels, documentBytes, FreeFills * AreaOf(picture)) {}

double TPaintingBudget::SeenOf(const QRectF& box) const {
    return AreaOf(box & fPicture);
}

bool TPaintingBudget::TakeFill(const QPainterPath& figure, bool isOpaque) {
    return TakeArea(figure, isOpaque) && TakeEdges(figure, isOpaque ? 1 : TranslucentWeight);
}

bool TPaintingBudget::TakeShades(const QPainterPath& figure) {
    // The painter divides higher figures among threads, several times in large ones. Waking them takes the
    // time of many pixels. FillFigure avoids this for rectangles.
    constexpr double mostUndivided = 31, rowsAtOnce = 64, wakingThreads = 1e6;
    const double height = (figure.controlPointRect() & fPicture).height();
    QPainterPath rectangle;
    rectangle.addRect(figure.controlPointRect());
    const bool isDivided = height > mostUndivided && figure != rectangle;
    // A shaded pixel takes as long as two pixels of a translucent colour.
    return TakeFill(figure, false) && TakeFill(figure, false) &&
           (!isDivided || Take(std::ceil(height / rowsAtOnce) * wakingThreads, 1));
}

bool TPaintingBudget::TakeArea(const QPainterPath& figure, bool isOpaque) {
    const QRectF box = figure.controlPointRect();
    return Take(std::min(SeenOf(box), AreaOfTriangles(figure, box.center())),
                isOpaque ? 1 : TranslucentWeight);
}

bool TPaintingBudget::TakeStroke(const QPainterPath& line, const QPen& pen) {
    const double width = std::max(pen.widthF(), 1.0), reach = width / 2;
    const QRectF box = line.controlPointRect().adjusted(-reach, -reach, reach, reach);
    const int weight = pen.color().alpha() == 255 ? 1 : TranslucentWeight;
    if (pen.widthF() > 1 && !Take(DashesIn(line, pen), DashWeight))
        return false;
    // A line has an edge on either side. The thinnest lines are drawn from point to point.
    return Take(std::min(SeenOf(box), LengthOf(line) * width), weight) &&
           TakeEdges(line, 2 * weight, width <= 1);
}

bool TPaintingBudget::TakeEdges(const QPainterPath& figure, int weight, bool isEasy) {
    const double longest = fPicture.width() + fPicture.height();
    double length = 0;
    for (int i = 1; i < figure.elementCount(); ++i) {
        const QPointF from = figure.elementAt(i - 1), to = figure.elementAt(i);
        if (!figure.elementAt(i).isMoveTo())
            length += std::clamp(std::hypot(to.x() - from.x(), to.y() - from.y()) - FreeEdge, 0.0, longest);
    }
    // Edges that are crowded into few pixels are painted together, in half the time.
    length -= std::max(length - SeenOf(figure.controlPointRect()), 0.0) / 2;
    isEasy |= figure.elementCount() <= MostPointsOfEasy;
    return Take(length, weight * (isEasy ? EasyEdgeWeight : EdgeWeight));
}

bool TPaintingBudget::TakeLetters(qsizetype count, double fontSize) {
    constexpr double LargestKept = 64, EdgesPerSize = 10;
    const double length = std::min(fontSize * EdgesPerSize, fPicture.width() + fPicture.height());
    return fontSize <= LargestKept ? !IsSpent() : Take(double(count) * length, EdgeWeight);
}

bool TPaintingBudget::TakeImage(const QRectF& place, QSize own) {
    const bool isEnlarged = AreaOf(place) > 1.5 * own.width() * own.height();
    return Take(SeenOf(place), isEnlarged ? EnlargedWeight : ImageWeight);
}

}
