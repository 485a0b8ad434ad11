#include "foundation/definitions/records.h"

#include <algorithm>

namespace pixolan {

TPXArrayOfTPoint DPointsToPoints(const TPXDPointArray& points) {
    TPXArrayOfTPoint result(points.size());
    std::transform(points.begin(), points.end(), result.begin(), DPointToPoint);
    return result;
}

TPXPointFormat CreatePointFormat(TPXPathAction action, bool closePath, double curveX1, double curveY1,
                                 double curveX2, double curveY2, bool arcLarge, bool arcSweepCW) {
    return {action, closePath, curveX1, curveY1, curveX2, curveY2, arcLarge, arcSweepCW};
}

}
