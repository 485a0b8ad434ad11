/*
 * Mirrors pictures and cuts rotated ones to a useful size. RotateAndCropBitmap rotates first and
 * then crops around the centre to a size that one of two calculations derives from the size before
 * the rotation: one recovers a page from the box around it, the other finds a smaller picture of
 * the same proportions.
 */
#include "processing/geometry/rotation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "processing/geometry/turning.h"

namespace pixolan {

void FlipBitmap(TPXBitmap& bitmap, TFlipDir direction) {
    if (direction == fdNone || bitmap.IsEmpty())
        return;
    auto mirror = direction == fdHorizontal ? MirrorColumns : MirrorRows;
    mirror(bitmap);
    // The alpha must be mirrored with the colours, or it would belong to other pixels.
    if (TPXBitmap* alpha = bitmap.AlphaChannelOpt())
        mirror(*alpha);
    TPXTurns turns = bitmap.Turns();
    turns.Mirror(direction);
    // The recorded placement is followed by the same mirroring: in a width of 100, x = 30 goes to
    // 70.
    turns.Place *= direction == fdHorizontal ? QTransform(-1, 0, 0, 1, bitmap.Width(), 0)
                                             : QTransform(1, 0, 0, -1, 0, bitmap.Height());
    bitmap.SetTurns(turns);
}

// Calculates the size w x h of a page from the size W x H of its turned picture:
// W = w |cos| + h |sin|, H = w |sin| + h |cos|.
TSize CalcSkewedDocumentSize(TSize size, double angle, double rate) {
    angle = NormalizeAngleDegSigned(angle);
    double w = size.Width, h = size.Height;
    double a = std::fabs(angle);
    if (a == 0 || a == 180)
        return size;
    double width, height;
    // Here w + h = sqrt(2) W, and the rate is width over height. A box 141.4 wide with a rate of 1
    // gives 100 x 100.
    if (a == 45 || a == 135) {
        // Both equations are the same there, so that the proportions of the page decide.
        width = std::numbers::sqrt2 * rate * w / (1 + rate);
        height = std::numbers::sqrt2 * w / (1 + rate);
    } else {
        // With t as the tangent of half the angle, cosine and sine become fractions over 1 + t2,
        // and the divisor stands for cos(2 * angle), which is 0 at 45 degrees. The signs in side
        // and cross supply the absolute values. At 90 degrees t is 1, and width and height simply
        // change places.
        double t = std::tan(angle * std::numbers::pi / 360);
        double t2 = t * t;
        double divisor = t2 * t2 - 6 * t2 + 1;
        double sign = angle > 0 ? 1 : -1;
        double side = a <= 90 ? -1 : 1;
        double cross = 2 * sign * t * (t2 + 1);
        width = (side * (t2 * t2 - 1) * w - cross * h) / divisor;
        height = (side * (t2 * t2 - 1) * h - cross * w) / divisor;
    }
    // Close to 45 degrees, the solution may become far too large.
    TSize turned = CalcRotatedExtent(size.Width, size.Height, angle);
    auto limited = [](double value, int limit) {
        // The small addition keeps a result just below a whole number from losing a pixel when it
        // is cut to int.
        return std::isfinite(value) ? int(std::clamp(value + 1e-9, -1.0, double(limit))) : limit;
    };
    return {limited(width, turned.Width), limited(height, turned.Height)};
}

TSize CalcAngledPhotoSize(TSize size, double angle) {
    constexpr double pi = std::numbers::pi;
    double w = size.Width, h = size.Height;
    double turn = NormalizeAngleDegSigned(angle) * pi / 180;
    if (turn > pi / 2)
        turn -= pi;
    else if (turn < -pi / 2)
        turn += pi;
    double shrink = 1;
    // Both diagonals are turned, and their extents are compared with the sides. The largest ratio
    // is how far the picture must shrink for its turned outline to fit the old size: 200 x 100 at
    // 90 degrees spans 100 x 200, so it shrinks by 2 to 100 x 50.
    for (double sign : {1.0, -1.0}) {
        double diagonal = std::atan2(sign * h, w);
        double length = sign * h / std::sin(diagonal);
        double turned = diagonal + turn;
        shrink = std::max({shrink, length / (sign * h / std::sin(turned)), length / (w / std::cos(turned))});
    }
    return {int(w / shrink + 1e-9), int(h / shrink + 1e-9)};
}

void RotateAndCropBitmap(TPXBitmap& bitmap, double angle, TPXAntialiasMode mode, TColor background,
                         TPXCropAlgorithm algorithm, double rate, const TPXProgressEvent& onProgress) {
    // RotateEx changes the size, and both calculations need the old one.
    const TSize old{bitmap.Width(), bitmap.Height()};
    bitmap.RotateEx(angle, mode, background, onProgress);
    const TSize size = algorithm == pxcaAngledPhoto ? CalcAngledPhotoSize(old, angle)
                                                    : CalcSkewedDocumentSize(old, angle, rate > 0 ? rate : 1);
    // Close to 45 degrees a calculated side may be 0 or negative. The rotated picture then stays
    // uncropped.
    if (size.Width > 0 && size.Height > 0)
        bitmap.Resize(size.Width, size.Height, background, 255, pxhCenter, pxvCenter);
}

bool NeedsSquareToCrop(double angle, TPXCropAlgorithm algorithm) {
    return algorithm == pxcaAngledPhoto && QuarterTurnsOf(angle) % 2 != 0;
}

}
