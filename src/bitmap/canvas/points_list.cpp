/*
 * Keeps the points of a path together with optional formats, which tell how each point is reached:
 * by a move, a line, a curve or an arc. The formats lie in a second array that is as long as the
 * points while formatting is active and empty otherwise; every change of the points has to
 * preserve this. Reading or setting a single format switches formatting on, which throws if the
 * list does not allow it. The allocation count is only a limit for SetPointCount, not the memory
 * in use. Streams are read according to their version, and unusable values are replaced or
 * rejected.
 */
#include "bitmap/canvas/points_list.h"

#include <algorithm>

#include "bitmap/canvas/ellipse_arc.h"
#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/geometry.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// The size of a format in a stream, including gaps.
constexpr int FormatSize = 48;
// Two doubles, or two 32-bit integers in old streams. LoadFromStream checks the number of points
// against these sizes.
constexpr int PointSize = 16;
constexpr int OldPointSize = 8;
constexpr int VersionOfWholePoints = 8005; // up to here, points are stored as whole numbers
constexpr int VersionWithoutFormats = 13499;

constexpr TPXPointFormat LineEnd{.Action = pxpaLineTo};

// Ignores the curve and arc fields, which mean nothing for a straight line.
bool IsDefault(const TPXPointFormat& format) {
    return format.Action == pxpaLineTo && !format.ClosePath;
}

// Arcs do not belong here: ShiftPoints must leave their fields alone, and ScalePoints hands them
// to TransformArc.
bool IsCurve(const TPXPointFormat& format) {
    return format.Action == pxpaBezierCurveTo || format.Action == pxpaQuadraticCurveTo;
}

[[noreturn]] void RaiseCorrupt() {
    throw EPXException(FormatPXError(pxerStreamCorrupt));
}

// Returns 0 for NaN and infinity, and limits other values to a range that can be rounded and added up.
double Usable(double value) {
    // This is 268,435,456. Even the sum of two such values fits into a 32-bit integer.
    constexpr double largest = 1 << 28;
    return std::isfinite(value) ? std::clamp(value, -largest, largest) : 0;
}

double ReadCoordinate(TStream& stream) {
    double value = 0;
    if (!stream.TryReadValue(value))
        RaiseCorrupt();
    return Usable(value);
}

// Bytes 0 and 1 hold the action and the closing flag, 8 to 39 four doubles, 40 and 41 the arc
// flags. The gaps are written as zeros. ReadFormat must use the same places.
void WriteFormat(TStream& stream, const TPXPointFormat& format) {
    std::array<uint8_t, FormatSize> bytes{};
    bytes[0] = format.Action;
    bytes[1] = format.ClosePath;
    const double curve[] = {format.CurveX1, format.CurveY1, format.CurveX2, format.CurveY2};
    std::memcpy(&bytes[8], curve, sizeof curve);
    bytes[40] = format.ArcLarge;
    bytes[41] = format.ArcSweepCW;
    stream.WriteBuffer(bytes.data(), FormatSize);
}

TPXPointFormat ReadFormat(TStream& stream) {
    std::array<uint8_t, FormatSize> bytes;
    if (!stream.TryReadValue(bytes))
        RaiseCorrupt();
    double curve[4];
    std::memcpy(curve, &bytes[8], sizeof curve);
    // Unknown actions become lines. This requires pxpaArcTo to remain the last action.
    const TPXPathAction action = bytes[0] > pxpaArcTo ? pxpaLineTo : TPXPathAction(bytes[0]);
    return CreatePointFormat(action, bytes[1] != 0, Usable(curve[0]), Usable(curve[1]), Usable(curve[2]),
                             Usable(curve[3]), bytes[40] != 0, bytes[41] != 0);
}

}

// Can grow the list only up to the allocation: after Allocate(10) on an empty list the limit is
// 20, so 15 is accepted and 21 throws.
void TPXDPointsList::SetPointCount(int count) {
    if (count > fAllocPtCount || count < 0)
        throw EPXException("Cannot increase count beyond allocation");
    fPoints.resize(size_t(count));
    if (fPtFormattingActive)
        fPtFormats.resize(size_t(count), LineEnd);
}

// An unchanged count leaves points and formats as they are. Any other count drops the formats, and
// one beyond the allocation drops the old points too.
void TPXDPointsList::Allocate(int newCount) {
    newCount = std::max(newCount, 0);
    if (newCount == PointCount())
        return;
    if (newCount > fAllocPtCount) {
        fAllocPtCount = 2 * newCount;
        fPoints.clear();
    }
    fPoints.resize(size_t(newCount));
    SetPointFormattingActive(false);
}

void TPXDPointsList::Clear() {
    fPoints = {};
    fPtFormats = {};
    fPtFormattingActive = false;
    fAllocPtCount = 0;
}

void TPXDPointsList::Assign(const TPXDPointsList& source) {
    // Checked before anything is changed, so a refused list leaves this one intact. The permission
    // itself is not copied.
    if (source.fPtFormattingActive && !fAllowPtFormatting)
        throw EPXException("Attributes cannot be enabled");
    fAllocPtCount = std::max(fAllocPtCount, source.PointCount());
    fPoints = source.fPoints;
    fPtFormats = source.fPtFormats;
    fPtFormattingActive = source.fPtFormattingActive;
}

void TPXDPointsList::SetPointFormattingActive(bool active) {
    if (active && !fAllowPtFormatting)
        throw EPXException("Attributes cannot be enabled");
    // Without this, switching on twice would reset all formats to lines. Switching off discards
    // them.
    if (active == fPtFormattingActive)
        return;
    fPtFormattingActive = active;
    fPtFormats.assign(active ? fPoints.size() : 0, LineEnd);
}

// Not const, because it may switch formatting on. The index is not checked, so it must be that of
// an existing point.
TPXPointFormat TPXDPointsList::GetFormat(int index) {
    SetPointFormattingActive(true);
    return fPtFormats[size_t(index)];
}

void TPXDPointsList::SetFormat(int index, const TPXPointFormat& format) {
    SetPointFormattingActive(true);
    fPtFormats[size_t(index)] = format;
}

void TPXDPointsList::AddPoint(double x, double y) {
    InsertPoint(PointCount(), {x, y});
}

void TPXDPointsList::AddPoint(double x, double y, const TPXPointFormat& format) {
    InsertPoint(PointCount(), {x, y}, format);
}

void TPXDPointsList::AddPoints(std::span<const TDPoint> points) {
    InsertPoints(PointCount(), points);
}

void TPXDPointsList::InsertPoint(int index, TDPoint point) {
    InsertPoints(index, std::span(&point, 1));
}

void TPXDPointsList::InsertPoint(int index, TDPoint point, const TPXPointFormat& format) {
    // InsertPoint ignores a bad index silently, and SetFormat would then write outside the array.
    if (index < 0 || index > PointCount())
        return;
    // Comes before the insertion, so that the list is unchanged if this throws.
    SetPointFormattingActive(true);
    InsertPoint(index, point);
    SetFormat(index, format);
}

// An index equal to the count appends; indexes beyond are ignored. `points` must not refer to this
// list, because inserting may move its memory.
void TPXDPointsList::InsertPoints(int index, std::span<const TDPoint> points) {
    if (index < 0 || index > PointCount() || points.empty())
        return;
    fPoints.insert(fPoints.begin() + index, points.begin(), points.end());
    if (fPtFormattingActive)
        fPtFormats.insert(fPtFormats.begin() + index, points.size(), LineEnd);
    if (PointCount() > fAllocPtCount)
        fAllocPtCount = 2 * PointCount();
}

void TPXDPointsList::RemovePoint(int index) {
    RemovePoints(index, index);
}

// Both indexes are included, and the second may lie beyond the end: with 5 points, 3 to 9 removes
// points 3 and 4.
void TPXDPointsList::RemovePoints(int fromIndex, int toIndex) {
    if (fromIndex < 0 || toIndex < fromIndex || fromIndex >= PointCount())
        return;
    int end = std::min(toIndex, PointCount() - 1) + 1;
    fPoints.erase(fPoints.begin() + fromIndex, fPoints.begin() + end);
    if (fPtFormattingActive)
        fPtFormats.erase(fPtFormats.begin() + fromIndex, fPtFormats.begin() + end);
}

void TPXDPointsList::SetPoints(std::span<const TPoint> points) {
    SetPoints(TPXDPointArray(points.begin(), points.end()));
}

void TPXDPointsList::SetPoints(std::span<const TDPoint> points) {
    Allocate(int(points.size()));
    std::copy(points.begin(), points.end(), fPoints.begin());
}

void TPXDPointsList::SetPoints(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats) {
    SetPoints(points);
    // Formatting can still be active here, because Allocate keeps it when the count is unchanged.
    // Old formats must then be overwritten even by plain lines.
    if (!fPtFormattingActive && std::all_of(formats.begin(), formats.end(), IsDefault))
        return;
    SetPointFormattingActive(true);
    // Surplus formats are ignored. Where there are too few, the remaining points keep theirs,
    // which are lines if formatting has just been switched on.
    std::copy_n(formats.begin(), std::min(formats.size(), points.size()), fPtFormats.begin());
}

// The point after the corners must be a move as well. The count is tested first, so that this many
// formats exist.
bool TPXDPointsList::BeginsWithCorners() const {
    return PointCount() > CornerCount && fPtFormattingActive &&
           std::all_of(fPtFormats.begin(), fPtFormats.begin() + CornerCount + 1,
                       [](const TPXPointFormat& format) { return format.Action == pxpaMoveTo; });
}

// Behind leading corners the box is taken from all points alone, without regard to formats.
TDRect TPXDPointsList::GetPointsRange() const {
    return fPtFormattingActive && !BeginsWithCorners() ? GetFormattedPathBounds(fPoints, fPtFormats)
                                                       : GetDPointsBounds(fPoints);
}

void TPXDPointsList::ScalePoints(const TDRect& range, bool maintainAR) {
    if (fPoints.empty())
        return;
    TDRect source = GetPointsRange();
    // A flat path or an empty range has no usable ratio and keeps its size in that direction.
    auto scale = [](double to, double from) { return to == 0 || from == 0 ? 1 : to / from; };
    double scaleX = scale(range.Width(), source.Width()), scaleY = scale(range.Height(), source.Height());
    double left = range.Left, top = range.Top;
    if (maintainAR) {
        // For a source of 10 by 10 and a range of 100 by 50, the factors are 10 and 5. Both become
        // 5, and left moves by (100 - 50) / 2 = 25 to centre the result.
        double smaller = std::min(scaleX, scaleY);
        if (scaleX > smaller)
            left += (range.Width() - source.Width() * smaller) / 2;
        if (scaleY > smaller)
            top += (range.Height() - source.Height() * smaller) / 2;
        scaleX = scaleY = smaller;
    }
    auto map = [&](double& x, double& y) {
        x = left + (x - source.Left) * scaleX;
        y = top + (y - source.Top) * scaleY;
    };
    // Markers are not places, and scaling would make them unrecognizable.
    for (TDPoint& p : fPoints)
        if (!IsDPointPathMarker(p))
            map(p.X, p.Y);
    for (TPXPointFormat& format : fPtFormats) {
        if (IsCurve(format)) {
            map(format.CurveX1, format.CurveY1);
            map(format.CurveX2, format.CurveY2);
        } else if (format.Action == pxpaArcTo) {
            TransformArc(format, QTransform::fromScale(scaleX, scaleY));
        }
    }
}

void TPXDPointsList::ShiftPoints(int adjustX, int adjustY) {
    OffsetDPoints(fPoints, adjustX, adjustY);
    for (TPXPointFormat& format : fPtFormats) {
        if (!IsCurve(format))
            continue;
        format.CurveX1 += adjustX;
        format.CurveX2 += adjustX;
        format.CurveY1 += adjustY;
        format.CurveY2 += adjustY;
    }
}

// Goes by the points alone: curves and arcs count as straight edges.
bool TPXDPointsList::PointInPolygon(int x, int y) const {
    return PointInDPolygon(x, y, fPoints);
}

// Whether the flag is written depends on the permission for formats, so the reading list needs the
// same permission. Three formatted points take 4 + 48 + 1 + 144 = 197 bytes.
void TPXDPointsList::SaveToStream(TStream& stream) const {
    stream.WriteValue(int32_t(PointCount()));
    for (const TDPoint& p : fPoints) {
        stream.WriteValue(p.X);
        stream.WriteValue(p.Y);
    }
    if (!fAllowPtFormatting)
        return;
    stream.WriteValue(uint8_t(fPtFormattingActive));
    for (const TPXPointFormat& format : fPtFormats)
        WriteFormat(stream, format);
}

void TPXDPointsList::LoadFromStream(TStream& stream, int streamVer) {
    // The new data is collected aside and stored at the end, so the list stays empty if reading
    // fails.
    Clear();
    bool isOld = streamVer <= VersionOfWholePoints;
    int32_t count = 0;
    // Tested before memory is reserved: with 160 bytes left, at most 10 points are possible, or 20
    // old ones.
    if (!stream.TryReadValue(count) || count < 0 ||
        count > (stream.Size() - stream.Position()) / (isOld ? OldPointSize : PointSize))
        RaiseCorrupt();
    TPXDPointArray points(static_cast<size_t>(count));
    for (TDPoint& p : points) {
        if (isOld) {
            p.X = stream.ReadValue<int32_t>();
            p.Y = stream.ReadValue<int32_t>();
        } else {
            p.X = ReadCoordinate(stream);
            p.Y = ReadCoordinate(stream);
        }
    }
    TPXPointFormatArray formats;
    bool isFormatted = false;
    if (fAllowPtFormatting && streamVer > VersionWithoutFormats) {
        uint8_t flag = 0;
        if (!stream.TryReadValue(flag))
            RaiseCorrupt();
        isFormatted = flag != 0;
        // Formats are added one by one, because the count was only checked against the size of the
        // points. A stream that is too short ends this early.
        for (int32_t i = 0; isFormatted && i < count; ++i)
            formats.push_back(ReadFormat(stream));
    }
    fPoints = std::move(points);
    fPtFormats = std::move(formats);
    fPtFormattingActive = isFormatted;
    // Leaves no reserve, so SetPointCount cannot grow a loaded list until Allocate or an insertion
    // raises the limit.
    fAllocPtCount = count;
}

}
