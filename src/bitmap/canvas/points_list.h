// A growing list of points, each with its drawing instruction when the list forms a path.
#pragma once

#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TStream;

// Points may be markers (foundation/geometry/geometry.h), which are never moved. Errors raise EPXException
// and leave the list unchanged, except in LoadFromStream.
class TPXDPointsList {
public:
    // Without `allowPointFormatting` the list can't have formats, neither in memory nor in its stream form.
    explicit TPXDPointsList(bool allowPointFormatting = false) : fAllowPtFormatting(allowPointFormatting) {}

    // Count and content
    int PointCount() const { return int(fPoints.size()); }
    // Keeps the points. The count can't exceed the room that Allocate has made.
    void SetPointCount(int count);
    // Sets the count. A different count turns formatting off, and one beyond the allocated room drops the
    // points.
    void Allocate(int newCount);
    void Clear();
    void Assign(const TPXDPointsList& source);

    // Formats: one for each point while active
    bool PointFormattingActive() const { return fPtFormattingActive; }
    void SetPointFormattingActive(bool active);

    // Single points. The index must be valid. The use of formats turns formatting on.
    TDPoint GetPoint(int index) const { return fPoints[size_t(index)]; }
    void SetPoint(int index, TDPoint value) { fPoints[size_t(index)] = value; }
    TPXPointFormat GetFormat(int index);
    void SetFormat(int index, const TPXPointFormat& format);
    std::span<const TDPoint> Points() const { return fPoints; }
    std::span<const TPXPointFormat> Formats() const { return fPtFormats; } // empty while not active

    // Adding and removing. Positions outside the list are ignored.
    void AddPoint(double x, double y);
    void AddPoint(double x, double y, const TPXPointFormat& format);
    void AddPoints(std::span<const TDPoint> points);
    void InsertPoint(int index, TDPoint point);
    void InsertPoint(int index, TDPoint point, const TPXPointFormat& format);
    void InsertPoints(int index, std::span<const TDPoint> points);
    void RemovePoint(int index);
    void RemovePoints(int fromIndex, int toIndex);

    // Replacing all points. Formats that only say "line to" leave formatting off.
    void SetPoints(std::span<const TPoint> points);
    void SetPoints(std::span<const TDPoint> points);
    void SetPoints(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);

    // A path may begin with two points that draw nothing: the first and the last pixel that it touches. Such
    // a path is drawn exactly where its points are, however large its pixels are shown. Other paths fill
    // their box.
    static constexpr int CornerCount = 2;
    bool BeginsWithCorners() const;

    // Geometry. The range of a path includes arcs and, unless it begins with corners, control points. An
    // empty path raises.
    TDRect GetPointsRange() const;
    void ScalePoints(const TDRect& range, bool maintainAR);
    void ShiftPoints(int adjustX, int adjustY);
    bool PointInPolygon(int x, int y) const;

    // The stream form. A damaged one raises "File stream is corrupt" and leaves the list empty.
    void SaveToStream(TStream& stream) const;
    void LoadFromStream(TStream& stream, int streamVer);

private:
    int fAllocPtCount = 0;
    TPXDPointArray fPoints;
    TPXPointFormatArray fPtFormats;
    bool fAllowPtFormatting;
    bool fPtFormattingActive = false;
};

}
