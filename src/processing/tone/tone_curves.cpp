/*
 * Keeps the points of each curve together with the level table computed from them, and carries the
 * curves to and from text and files. Edits work on a copy of the points and hand it to SetPoints,
 * which checks it and replaces points and table together, so the two can't drift apart. Reading
 * takes the same path, which is why text and files need no checks of their own for levels and
 * order. Apply uses only the finished tables, chaining each channel's own curve with the master
 * curve.
 */
#include "processing/tone/tone_curves.h"

#include <algorithm>

#include <QStringList>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "platform/files/files.h"
#include "processing/tone/channel_tables.h"

namespace pixolan {

namespace {

constexpr int FileVersion = 4;
constexpr TPXCurveChannel Channels[] = {pxccRGB, pxccRed, pxccGreen, pxccBlue};

std::vector<TPoint> StraightLine() {
    return {{0, 0}, {255, 255}};
}

// Returns the second derivative at each point. It is 0 at both ends, which makes the spline a natural one.
std::vector<double> SecondDerivatives(const std::vector<TPoint>& p) {
    // The unknowns form a tridiagonal system, solved by one pass down that removes the left
    // neighbour and one pass back up. Two points skip both loops, and the zeros that remain give a
    // straight line. Strictly rising X keeps the widths and the diagonal above 0, so no division
    // fails.
    const int n = int(p.size());
    const auto width = [&](int i) { return double(p[i + 1].X - p[i].X); };
    const auto slope = [&](int i) { return (p[i + 1].Y - p[i].Y) / width(i); };
    std::vector<double> diagonal(n), right(n), result(n);
    for (int i = 1; i < n - 1; ++i) {
        diagonal[i] = 2 * (width(i - 1) + width(i));
        right[i] = 6 * (slope(i) - slope(i - 1));
        if (i > 1) {
            right[i] -= right[i - 1] * width(i - 1) / diagonal[i - 1];
            diagonal[i] -= width(i - 1) * width(i - 1) / diagonal[i - 1];
        }
    }
    for (int i = n - 2; i >= 1; --i)
        result[i] = (right[i] - width(i) * result[i + 1]) / diagonal[i];
    return result;
}

TByteTable SplineTable(const std::vector<TPoint>& p) {
    // Without this, a level that the spline meets exactly may be cut to the one below.
    constexpr double Hair = 1e-6;
    const std::vector<double> second = SecondDerivatives(p);
    TByteTable table;
    // Levels before the first point keep its output level, and those after the last point keep
    // that one's.
    std::fill(table.begin(), table.begin() + p.front().X, uint8_t(p.front().Y));
    for (size_t a = 0; a + 1 < p.size(); ++a) {
        const double h = p[a + 1].X - p[a].X;
        // Both ends are included, so an inner point is computed by two segments. `bend` is 0
        // there, and both give its Y.
        for (int x = p[a].X; x <= p[a + 1].X; ++x) {
            const double t = (x - p[a].X) / h, s = 1 - t;
            // For the points 0,0, 128,200 and 255,255 the second derivative in the middle is about
            // -0.0133. At level 64 the straight part is 100 and the bend adds about 13.6, so the
            // table gets 113. The curve can swing beyond its points, hence the clamping.
            const double bend = h * h * ((t * t * t - t) * second[a + 1] + (s * s * s - s) * second[a]) / 6;
            table[x] = uint8_t(std::clamp(bend + t * p[a + 1].Y + s * p[a].Y + Hair, 0.0, 255.0));
        }
    }
    std::fill(table.begin() + p.back().X, table.end(), uint8_t(p.back().Y));
    return table;
}

TPoint WithinLevels(TPoint point) {
    return {ClampByte(point.X), ClampByte(point.Y)};
}

// A separator at the very end begins no further item.
QStringList Items(const QString& text, char separator) {
    // Splitting yields at least one item even for empty text, so `last()` is valid. Empty text
    // ends up as an empty list.
    QStringList items = text.trimmed().split(QLatin1Char(separator));
    if (items.last().isEmpty())
        items.removeLast();
    return items;
}

}

bool TPXToneCurves::SetPoints(TPXCurveChannel channel, std::vector<TPoint> points) {
    // Fewer than two points, even none, count as a request for the straight line and not as an
    // error.
    if (points.size() < 2)
        points = StraightLine();
    if (points.size() > MaxPoints)
        return false;
    // Equal X values are refused as well, because SecondDerivatives and SplineTable divide by the
    // distance between neighbours.
    for (size_t i = 0; i < points.size(); ++i)
        if (WithinLevels(points[i]) != points[i] || (i > 0 && points[i].X <= points[i - 1].X))
            return false;
    fCurves.at(channel) = {points, SplineTable(points)};
    return true;
}

bool TPXToneCurves::Specified() const {
    // The points are compared, not the tables, so an extra point at 128,128 counts as specified
    // although the levels stay the same.
    return std::ranges::any_of(fCurves, [](const TCurve& curve) { return curve.Points != StraightLine(); });
}

void TPXToneCurves::Reset(TPXCurveChannel channel) {
    SetPoints(channel, StraightLine());
}

void TPXToneCurves::ResetAll() {
    for (const TPXCurveChannel channel : Channels)
        Reset(channel);
}

int TPXToneCurves::AddPoint(TPXCurveChannel channel, TPoint point) {
    std::vector<TPoint> points = Points(channel);
    if (points.size() == MaxPoints)
        return -1;
    point = WithinLevels(point);
    const auto place = std::ranges::lower_bound(points, point.X, {}, &TPoint::X);
    // The index is taken before the insertion, which makes `place` invalid.
    const int index = int(place - points.begin());
    if (place != points.end() && place->X == point.X)
        *place = point;
    else
        points.insert(place, point);
    // This can't fail: the point is clamped, its place keeps X rising, and there was room for one
    // more.
    SetPoints(channel, points);
    return index;
}

bool TPXToneCurves::DeletePoint(TPXCurveChannel channel, int index) {
    std::vector<TPoint> points = Points(channel);
    // An index that passes implies at least three points, so two or more remain and SetPoints
    // doesn't fall back to the straight line.
    if (index < 1 || index >= int(points.size()) - 1)
        return false;
    points.erase(points.begin() + index);
    return SetPoints(channel, points);
}

void TPXToneCurves::MovePoint(TPXCurveChannel channel, int index, TPoint to) {
    std::vector<TPoint> points = Points(channel);
    TPoint& point = points.at(size_t(index));
    // An index out of range makes `at` throw before anything changes.
    const int oldX = std::exchange(point, WithinLevels(to)).X;
    // After the clamping, only an X that meets or passes a neighbour can be refused. The old X is
    // valid again, so the second attempt keeps the new Y and succeeds.
    if (SetPoints(channel, points))
        return;
    point.X = oldX;
    SetPoints(channel, points);
}

QString TPXToneCurves::ToString() const {
    QStringList curves;
    for (const TCurve& curve : fCurves) {
        QStringList numbers;
        for (const TPoint point : curve.Points)
            numbers << QString::number(point.X) << QString::number(point.Y);
        curves << numbers.join(QLatin1Char(','));
    }
    return curves.join(QLatin1Char('|'));
}

void TPXToneCurves::ReadString(const QString& text) {
    const EPXException refusal(QStringLiteral("Unsupported curve format"));
    const QStringList curves = Items(text, '|');
    if (curves.size() > std::ssize(fCurves))
        throw refusal;
    // Each curve is stored as soon as it is read, so those before an invalid one keep their new
    // points.
    for (int channel = 0; channel < curves.size(); ++channel) {
        const QStringList numbers = Items(curves[channel], ',');
        std::vector<TPoint> points;
        // A number left without a partner is ignored, and text that isn't a number reads as 0. An
        // empty item between two separators gives no points and so resets its curve.
        for (int i = 0; i + 1 < numbers.size(); i += 2)
            points.push_back({numbers[i].toInt(), numbers[i + 1].toInt()});
        if (!SetPoints(TPXCurveChannel(channel), points))
            throw refusal;
    }
}

// The file is a run of big-endian 16-bit numbers: version, count of curves, then for each curve the count of
// its points and for each of them the output level before the input level.
void TPXToneCurves::LoadFromFile(const QString& fileName) {
    const EPXException refusal(QStringLiteral("Unsupported file format"));
    TFileStream file(fileName, fmOpenRead);
    const auto next = [&]() -> int {
        std::array<uint8_t, 2> field;
        if (!file.TryReadValue(field))
            throw refusal;
        // The second byte is the low one. It gives 0 to 255, so a point from a file can't be
        // outside the levels.
        return field[1];
    };
    if (next() != FileVersion)
        throw refusal;
    // The count of curves is skipped, as four are read in any case. A shorter file ends in the
    // refusal, and further curves are ignored.
    next();
    // Everything goes into a separate object first, so an exception halfway leaves this one as it
    // was.
    TPXToneCurves read;
    for (const TPXCurveChannel channel : Channels) {
        std::vector<TPoint> points(size_t(next()), TPoint{});
        for (TPoint& point : points) {
            point.Y = next();
            point.X = next();
        }
        if (!read.SetPoints(channel, points))
            throw refusal;
    }
    *this = read;
}

void TPXToneCurves::SaveToFile(const QString& fileName) const {
    QByteArray bytes;
    // The high byte is always 0, which suffices because levels, counts and the version are below
    // 256.
    const auto add = [&](size_t value) { bytes.append('\0').append(char(value)); };
    const auto addCurve = [&](const std::vector<TPoint>& points) {
        add(points.size());
        for (const TPoint point : points) {
            add(size_t(point.Y));
            add(size_t(point.X));
        }
    };
    add(FileVersion);
    // The format has a fifth curve, for the black ink of CMYK pictures.
    add(fCurves.size() + 1);
    for (const TCurve& curve : fCurves)
        addCurve(curve.Points);
    addCurve(StraightLine());

    TFileReplacement file(fileName);
    file.Stream().WriteBytes(bytes);
    // This is reached only if all bytes were written, since an exception leaves the method
    // earlier.
    file.Commit();
}

void TPXToneCurves::Apply(TPXBitmap& bitmap) const {
    if (bitmap.Width() == 0 || bitmap.Height() == 0)
        return;
    // Pictures with 16 bits per channel are reduced to 8 bits only afterwards. Otherwise a dark one that is
    // made brighter would have only a few levels.
    const bool isDeep = bitmap.PixelFormat() == px48RGB;
    if (bitmap.PixelFormat() != px32RGB && !isDeep)
        bitmap.SetPixelFormat(px24RGB);
    // Byte 0 of a pixel is blue and byte 2 red, so the channel is counted down from pxccBlue. If
    // the red curve turns 100 into 120 and the master curve turns 120 into 150, red 100 becomes
    // 150.
    const TChannelTables tables = MakeChannelTables(
        [&](int byte, int level) { return Table(pxccRGB)[Table(TPXCurveChannel(pxccBlue - byte))[level]]; });
    ApplyChannelTables(bitmap, {0, 0, bitmap.Width(), bitmap.Height()}, tables);
    if (isDeep)
        bitmap.SetPixelFormat(px24RGB);
}

}
