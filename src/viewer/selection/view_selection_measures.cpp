// The points of the selection, and its measurements.
#include <algorithm>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/measuring.h"
#include "params/io_params.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

namespace {

// Sums over an area, from which its size and its centre follow.
struct TMoments {
    double Area = 0;
    // X and Y hold the area multiplied by the mean coordinate, so dividing them by Area gives the
    // centre.
    double X = 0;
    double Y = 0;
};

// The area is negative for a polygon that runs counter-clockwise on the screen.
TMoments MomentsOf(std::span<const TDPoint> polygon) {
    TMoments sums;
    // Goes round the sides, with the last point joined to the first. The square (0,0), (2,0),
    // (2,2), (0,2) gives products 0, 4, 4, 0, so an area of 8 / 2 = 4. X is 24 / 6 = 4, and 4 / 4
    // puts the centre at 1.
    for (size_t i = 0; i < polygon.size(); ++i) {
        const TDPoint &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
        const double cross = from.X * to.Y - to.X * from.Y;
        sums.Area += cross;
        sums.X += (from.X + to.X) * cross;
        sums.Y += (from.Y + to.Y) * cross;
    }
    return {sums.Area / 2, sums.X / 6, sums.Y / 6};
}

// Each pixel inside counts as 1, however strongly it is selected.
TMoments MomentsOf(const TPXMask& mask) {
    TMoments sums;
    for (int y = mask.Y1; y <= mask.Y2; ++y)
        for (int x = mask.X1; x <= mask.X2; ++x)
            if (mask.IsPointInside(x, y))
                sums = {sums.Area + 1, sums.X + x, sums.Y + y};
    return sums;
}

}

int TPixolanView::PolySelCount() {
    return fVectorizedSelection->PointsCount();
}

std::vector<TPoint> TPixolanView::PolySelPoints() {
    return fVectorizedSelection->Points();
}

// An index out of range gives a default point and no error.
TPoint TPixolanView::GetPolySel(int index) {
    if (index < 0 || index >= PolySelCount())
        return {};
    const TDPoint point = fVectorizedSelection->DPoints()[size_t(index)];
    return {RoundCoordinate(point.X), RoundCoordinate(point.Y)};
}

int TPixolanView::SelectionType() {
    if (fVectorizedSelection->IsRectangle())
        return TPXVectorizedSelection::RectangleLayout;
    // All shapes are reported as the one value FirstShapeLayout, whichever shape it is.
    return std::min(fVectorizedSelection->Layout, TPXVectorizedSelection::FirstShapeLayout);
}

double TPixolanView::CalcSelectionArea(TPXUnits units) {
    const std::vector<std::span<const TDPoint>> polygons = fVectorizedSelection->Polygons();
    double area = 0;
    // Several polygons may overlap or subtract from each other, so their pixels are counted instead.
    if (PolySelCount() > 2 && (polygons.size() == 1 || fSelectionMask->IsEmpty()))
        for (const std::span<const TDPoint> polygon : polygons)
            area += MomentsOf(polygon).Area;
    else
        area = MomentsOf(*fSelectionMask).Area;
    const TDPoint dpi = LayersIOParams().MeasuringDpi({fScaleX, fScaleY}),
                  pixel = GetPixelSizeInUnit(units, dpi.X, dpi.Y);
    // The sign only tells the direction in which the polygon runs. The two factors differ when the
    // resolution is not the same both ways.
    return std::abs(area) * pixel.X * pixel.Y;
}

double TPixolanView::CalcSelectionLen(TPXUnits units) {
    const TDPoint dpi = LayersIOParams().MeasuringDpi({fScaleX, fScaleY}),
                  pixel = GetPixelSizeInUnit(units, dpi.X, dpi.Y);
    // Scales each axis before measuring: 3 pixels across at 1 unit and 2 down at 2 units make a
    // distance of 5.
    const auto distance = [&](TDPoint a, TDPoint b) {
        return std::hypot((a.X - b.X) * pixel.X, (a.Y - b.Y) * pixel.Y);
    };
    const std::vector<std::span<const TDPoint>> polygons = fVectorizedSelection->Polygons();
    double length = 0;
    for (const std::span<const TDPoint>& polygon : polygons) {
        for (size_t i = 1; i < polygon.size(); ++i)
            length += distance(polygon[i - 1], polygon[i]);
        // The last polygon gets its closing side only when it is no longer being drawn. The test
        // compares addresses, so the loop must go by reference; a copy would never equal the last
        // element.
        if (&polygon != &polygons.back() || (!fSelectionMouse->IsMakingPolygon() && PolySelCount() >= 3))
            length += distance(polygon.back(), polygon.front());
    }
    return length;
}

TPoint TPixolanView::CalcSelectionCentroid() {
    if (PolySelCount() >= 3) {
        // Only the first polygon counts. If it runs counter-clockwise, all sums are negative and
        // the signs cancel in the division.
        const TMoments sums = MomentsOf(fVectorizedSelection->Polygons().front());
        // Points on one line enclose no area, and there is nothing to divide by.
        if (sums.Area == 0)
            return {};
        return {TruncCoordinate(sums.X / sums.Area), TruncCoordinate(sums.Y / sums.Area)};
    }
    const TMoments sums = MomentsOf(*fSelectionMask);
    if (sums.Area == 0)
        return {};
    return {RoundCoordinate(sums.X / sums.Area + 1), RoundCoordinate(sums.Y / sums.Area + 1)};
}

}
