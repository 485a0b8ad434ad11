/*
 * Values within SnapDelta of a target become the target; others, and all values when SnapValues is
 * off, pass through unchanged.
 */
#include "viewer/input/gestures.h"

#include <cmath>

namespace pixolan {

double TPXGestureZoomOptions::ApplySnap(double percent) const {
    return SnapValues && std::abs(percent - 100) <= SnapDelta ? 100 : percent;
}

double TPXGestureLayerRotateOptions::ApplySnap(double degrees) const {
    // With a delta of 5, 47 gives 45, and 362 is first reduced to 2 and gives 0.
    const double turned = std::fmod(degrees, 360);
    const double nearest = std::nearbyint(turned / 45) * 45;
    return SnapValues && std::abs(nearest - turned) <= SnapDelta ? nearest : degrees;
}

double TPXGestureLayerMoveOptions::ApplySnap(double position) const {
    return SnapValues && std::abs(position) <= SnapDelta ? 0 : position;
}

}
