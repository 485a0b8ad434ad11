// A selection as polygons.
#pragma once

#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXMask;
class TStream;

// Coordinates are those of the bitmap and lie between its pixels: the polygon around the first pixel reaches
// from (0, 0) to (1, 1). Path markers stand between the polygons, never first and never two in a row.
class TPXVectorizedSelection {
public:
    // The kind of figure, as selection streams store it. Adding a single point makes the selection free.
    static constexpr int FreeLayout = 0, RectangleLayout = 1, EllipseLayout = 2, RoundRectLayout = 3;
    static constexpr int FirstShapeLayout = 10; // plus the TPXShape
    int Layout = FreeLayout;
    // The intensity of each polygon. Later polygons are drawn over earlier ones, and 0 deselects.
    std::vector<int> Values;

    bool IsEmpty() const { return fPoints.empty(); }
    int PointsCount() const { return int(fPoints.size()); } // with markers
    std::span<const TDPoint> DPoints() const { return fPoints; }
    std::vector<TPoint> Points() const;
    std::vector<std::span<const TDPoint>> Polygons() const;
    int CountPolygons() const { return int(Polygons().size()); }
    bool EndsWithMarker() const;
    bool IsRectangle() const;
    TRect Box() const;

    void Clear();
    void AddPt(int x, int y);
    void BeginNewPolygon(int intensity);
    void RemoveLastPoint();
    void RemoveLastPolygon();

    // These methods add points to the newest polygon and keep them between 0 and `limit`. When `pointCount`
    // is below 1, the number of points depends on the size.
    void SetRectanglePoints(const TRect& rect);
    void SetEllipsePoints(TPoint center, TSize size, TSize limit, int pointCount = 0);
    void SetRoundRectPoints(const TRect& rect, TSize rounding, TSize limit);
    void SetShapePoints(const TRect& rect, TPXShape shape, int angle, int shapeModifier);

    // The selection stops at the borders. With `cutSel`, points that pass a border are moved onto it instead,
    // as long as something is left.
    void Move(int dx, int dy, TSize limit, bool cutSel);
    void FitInto(const TRect& box);

    // Draws the polygons over what the mask holds.
    void RasterizeTo(TPXMask& mask) const;

    void SavePointsToStream(TStream& stream) const;
    // Version 0 of the format has whole numbers and no intensities. Returns false when the data can't be a
    // selection. Raises EStreamError when the stream ends early.
    bool LoadPointsFromStream(TStream& stream, int loadingVersion);

private:
    std::vector<TDPoint> fPoints;
};

}
