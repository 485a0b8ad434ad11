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
    // What the points stand for, as selection streams hold it. Single points make the layout free.
    static constexpr int FreeLayout = 0, RectangleLayout = 1, EllipseLayout = 2, RoundRectLayout = 3;
    static constexpr int FirstShapeLayout = 10; // plus the TPXShape
    int Layout = FreeLayout;
    // Of each polygon; later ones are drawn over earlier ones, and 0 takes away.
    std::vector<int> Values;

    bool IsEmpty() const { return fPoints.empty(); }
    int PointsCount() const { return int(fPoints.size()); } // markers too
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

    // These add to the polygon that was begun last, and keep it within 0 and `limit`. Below 1, `pointCount`
    // follows the size.
    void SetRectanglePoints(const TRect& rect);
    void SetEllipsePoints(TPoint center, TSize size, TSize limit, int pointCount = 0);
    void SetRoundRectPoints(const TRect& rect, TSize rounding, TSize limit);
    void SetShapePoints(const TRect& rect, TPXShape shape, int angle, int shapeModifier);

    // Stops at the borders. With `cutSel` the points that pass a border are laid onto it instead, as long as
    // something is left.
    void Move(int dx, int dy, TSize limit, bool cutSel);
    void FitInto(const TRect& box);

    // Over what the mask holds.
    void RasterizeTo(TPXMask& mask) const;

    void SavePointsToStream(TStream& stream) const;
    // Version 0 has whole numbers and no intensities. False for what no selection can be; raises EStreamError
    // when the stream ends early.
    bool LoadPointsFromStream(TStream& stream, int loadingVersion);

private:
    std::vector<TDPoint> fPoints;
};

}
