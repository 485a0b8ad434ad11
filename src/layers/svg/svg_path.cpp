/*
 * Turns the text of SVG path data, or a `QPainterPath`, into two parallel lists of end points and
 * formats, and moves such lists through a transform. The reader walks the text once: a command
 * reads its numbers, resolves them against the current point and hands the result to Add, which
 * alone appends, so both lists stay equally long. The current point, the start of the figure and
 * the last format carry over from one segment to the next. The functions at the end measure a
 * matrix without regard to its translation.
 */
#include "layers/svg/svg_path.h"

#include <cmath>

#include "bitmap/canvas/ellipse_arc.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

class TPathReader {
public:
    explicit TPathReader(QStringView data) : fData(data) {}

    TSVGPathData Read() {
        // Numbers that come before any command are read as an absolute move.
        char16_t command = u'M';
        while (fPosition < fData.size()) {
            const char16_t c = fData[fPosition].unicode();
            const bool isNumber = (c >= u'0' && c <= u'9') || c == u'-' || c == u'+' || c == u'.';
            if (!isNumber) {
                ++fPosition;
                // Blanks, commas and unknown letters are passed over and leave the last command in
                // force.
                if (c < u'A' || !QStringView(u"MmLlHhVvCcSsQqTtAaZz").contains(QChar(c)))
                    continue;
                command = c;
            } else if (command == u'Z' || command == u'z') {
                // Closing takes no numbers, so the command can't be repeated by further ones as
                // the others can.
                throw EPXException("Unsupported SVG command");
            }
            // Set anew for each segment, as fCurrent moves on: in `m1 1 2 0` the second pair is a
            // line that ends at 3,1.
            fOrigin = command >= u'a' ? fCurrent : QPointF();
            // Without this bit a small letter becomes a capital. The two forms differ only in
            // fOrigin, so one case serves both.
            ReadSegment(command & ~0x20);
            // Further numbers after a move stand for lines.
            if (command == u'M' || command == u'm')
                command = command == u'M' ? u'L' : u'l';
        }
        return std::move(fPath);
    }

private:
    TSVGNumbers Numbers(int count) { return ReadSVGNumbers(fData, fPosition, count); }
    QPointF PointAt(const TSVGNumbers& n, int index) const {
        return fOrigin + QPointF(n[index], n[index + 1]);
    }

    void ReadSegment(int command) {
        switch (command) {
        case u'M':
            fStart = PointAt(Numbers(2), 0);
            fIsClosed = false;
            return Add(fStart, {pxpaMoveTo});
        case u'L':
            return Add(PointAt(Numbers(2), 0), {pxpaLineTo});
        case u'H':
            return Add({fOrigin.x() + Numbers(1)[0], fCurrent.y()}, {pxpaLineTo});
        case u'V':
            return Add({fCurrent.x(), fOrigin.y() + Numbers(1)[0]}, {pxpaLineTo});
        case u'C': {
            const TSVGNumbers n = Numbers(6);
            return AddCurve(pxpaBezierCurveTo, PointAt(n, 0), PointAt(n, 2), PointAt(n, 4));
        }
        case u'S': {
            const TSVGNumbers n = Numbers(4);
            return AddCurve(pxpaBezierCurveTo, Reflected(pxpaBezierCurveTo), PointAt(n, 0), PointAt(n, 2));
        }
        case u'Q': {
            const TSVGNumbers n = Numbers(4);
            return AddCurve(pxpaQuadraticCurveTo, PointAt(n, 0), {}, PointAt(n, 2));
        }
        case u'T':
            return AddCurve(pxpaQuadraticCurveTo, Reflected(pxpaQuadraticCurveTo), {},
                            PointAt(Numbers(2), 0));
        case u'A': {
            const TSVGNumbers n = Numbers(3);
            // The flags are read in this order, after the radii and the angle and before the end
            // point, as each call moves fPosition on.
            const bool large = Flag(), clockwise = Flag();
            return Add(PointAt(Numbers(2), 0),
                       {pxpaArcTo, false, n[0], n[1], std::fmod(n[2], 360), 0, large, clockwise});
        }
        default:
            // Closing adds no point; it marks the last segment. fStart is kept, so that a command
            // other than a move can begin the next figure there.
            if (!fPath.Points.empty())
                fPath.Formats.back().ClosePath = true;
            fCurrent = fStart;
            fIsClosed = true;
        }
    }

    // One digit, which may touch what follows it.
    bool Flag() {
        // Numbers reads as far as it can, so its end is used only if the flag doesn't begin with 0
        // or 1. In `0110 20` it takes 0110, but fPosition is set back to just after the first 0.
        // The next call takes the 1, and 10 and 20 remain for the end point.
        const qsizetype before = fPosition;
        const double number = Numbers(1)[0];
        qsizetype digit = before;
        while (fData[digit] <= u' ' || fData[digit] == u',')
            ++digit;
        if (fData[digit] != u'0' && fData[digit] != u'1')
            return number == 1;
        fPosition = digit + 1;
        return fData[digit] == u'1';
    }

    QPointF Reflected(TPXPathAction curve) const {
        // Without a preceding curve of the same kind, the control point is the current point. The
        // test of fIsClosed comes first because it is also true while Formats is still empty.
        if (fIsClosed || fPath.Formats.back().Action != curve)
            return fCurrent;
        const TPXPointFormat& last = fPath.Formats.back();
        // With a last control point of 10,0 and a current point of 20,5 this gives 30,10.
        return 2 * fCurrent - (curve == pxpaBezierCurveTo ? QPointF(last.CurveX2, last.CurveY2)
                                                          : QPointF(last.CurveX1, last.CurveY1));
    }

    void AddCurve(TPXPathAction curve, QPointF first, QPointF second, QPointF end) {
        Add(end, {curve, false, first.x(), first.y(), second.x(), second.y()});
    }

    void Add(QPointF end, const TPXPointFormat& format) {
        // After a closed figure, the next one begins at the same point.
        if (std::exchange(fIsClosed, false))
            Add(fStart, {pxpaMoveTo});
        fPath.Points.push_back({end.x(), end.y()});
        fPath.Formats.push_back(format);
        fCurrent = end;
    }

    QStringView fData;
    qsizetype fPosition = 0;
    TSVGPathData fPath;
    QPointF fCurrent, fStart, fOrigin;
    bool fIsClosed = true;
};

}

TSVGPathData ReadSVGPath(QStringView data) {
    if (data.isEmpty())
        throw EPXException("Points not found");
    return TPathReader(data).Read();
}

TSVGPathData PathDataOf(const QPainterPath& source) {
    TSVGPathData path;
    QPointF start;
    for (int i = 0; i < source.elementCount(); ++i) {
        const QPainterPath::Element first = source.elementAt(i);
        TPXPointFormat format{first.isMoveTo() ? pxpaMoveTo : pxpaLineTo};
        // A curve takes up three elements: two control points and the end point. After the step of
        // 2, `i` stands on the end point.
        if (first.isCurveTo()) {
            const QPointF second = source.elementAt(i + 1);
            format = {pxpaBezierCurveTo, false, first.x, first.y, second.x(), second.y()};
            i += 2;
        }
        const QPointF end = source.elementAt(i);
        if (first.isMoveTo())
            start = end;
        // A figure counts as closed if its last segment returns to its start. That segment stays
        // in the list, and a move without segments is never closed.
        const bool isLast = i + 1 == source.elementCount() || source.elementAt(i + 1).isMoveTo();
        format.ClosePath = isLast && !first.isMoveTo() && end == start;
        path.Points.push_back({end.x(), end.y()});
        path.Formats.push_back(format);
    }
    return path;
}

TDPoint TransformSVGPoint(QPointF point, const QTransform& transform) {
    point = transform.map(point);
    return {LimitSVGCoordinate(point.x()), LimitSVGCoordinate(point.y())};
}

void TransformSVGPoints(TSVGPathData& path, const QTransform& transform) {
    const auto move = [&](double& x, double& y) {
        const TDPoint moved = TransformSVGPoint({x, y}, transform);
        x = moved.X;
        y = moved.Y;
    };
    for (TDPoint& point : path.Points)
        if (!IsDPointPathMarker(point))
            move(point.X, point.Y);
    for (TPXPointFormat& format : path.Formats) {
        if (format.Action == pxpaBezierCurveTo || format.Action == pxpaQuadraticCurveTo)
            move(format.CurveX1, format.CurveY1);
        if (format.Action == pxpaBezierCurveTo)
            move(format.CurveX2, format.CurveY2);
        // In an arc these two fields hold the radii instead of a point, so they must not go
        // through `move`. TransformArc changes them first, and only then are they limited.
        if (format.Action == pxpaArcTo) {
            TransformArc(format, transform);
            format.CurveX1 = LimitSVGCoordinate(format.CurveX1);
            format.CurveY1 = LimitSVGCoordinate(format.CurveY1);
        }
    }
}

TSVGScale GetSVGTransformScale(const QTransform& m) {
    const TAffineParts parts = DecomposeAffineMatrix({m.m11(), m.m12(), m.m21(), m.m22()});
    return {parts.ScaleX, parts.ScaleY, NormalizeAngleDegSigned(parts.Rotation)};
}

static constexpr double LeastStretch = 0.02;

bool IsSlanting(const QTransform& m) {
    // Compares the cosine of the angle between the transformed axes with LeastStretch, so about
    // one degree off a right angle is tolerated. A shear of 0.01 passes as straight, one of 0.1
    // doesn't.
    return std::abs(m.m11() * m.m21() + m.m12() * m.m22()) >
           LeastStretch * std::hypot(m.m11(), m.m12()) * std::hypot(m.m21(), m.m22());
}

bool IsStretching(const QTransform& m) {
    const double across = std::hypot(m.m11(), m.m12()), down = std::hypot(m.m21(), m.m22());
    // Axis lengths of 1.01 and 1 count as equal, 1.05 and 1 don't.
    return std::abs(across - down) > LeastStretch * down || IsSlanting(m);
}

}
