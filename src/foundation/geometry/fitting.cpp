#include "foundation/geometry/fitting.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"

namespace pixolan {

namespace {

constexpr std::array<int, 9> ZoomStops{1, 5, 10, 25, 33, 50, 75, 100, 150};

double ZoomStepIn(double current) {
    if (current < ZoomStops.back())
        return *std::upper_bound(ZoomStops.begin(), ZoomStops.end(), current);
    int step = current < 500 ? 100 : 250;
    return std::trunc(current / step) * step + step;
}

double ZoomStepOut(double current) {
    if (current <= 200) {
        auto above = std::lower_bound(ZoomStops.begin(), ZoomStops.end(), current);
        return above == ZoomStops.begin() ? ZoomStops.front() : *(above - 1);
    }
    int step = current <= 500 ? 100 : 250;
    return std::trunc(std::trunc(current - 1) / step) * step;
}

// Returns the scale that fits the bounding side `along` into the box. With a crop, this side may be longer
// than the box as long as the other side still fits.
double BoundingScale(int along, int boxAlong, int across, int boxAcross, int cropPercent) {
    if (cropPercent <= 0)
        return double(boxAlong) / along;
    constexpr double everything = 1000;
    double scale = cropPercent >= 100 ? everything : boxAlong / ((100 - cropPercent) * double(along) / 100);
    return std::nearbyint(across * scale) > boxAcross ? double(boxAcross) / across : scale;
}

}

double GetNextZoomStep(double current, bool zoomIn, double extraStop) {
    double result = zoomIn ? ZoomStepIn(current) : ZoomStepOut(current);
    if (extraStop > 0 && std::trunc(extraStop) != std::trunc(current)) {
        auto [low, high] = std::minmax(result, current);
        if (extraStop > std::trunc(low) && extraStop < std::trunc(high))
            return extraStop;
    }
    return result;
}

double NormalizeAngleDeg(double angle) {
    if (!std::isfinite(angle))
        return 0;
    angle = std::fmod(angle, 360);
    if (angle < 0)
        angle += 360;
    return angle < 360 ? angle : 0; // a tiny negative angle rounds up to a whole turn
}

int NormalizeAngleInt(int angle) {
    angle %= 360;
    return angle < 0 ? angle + 360 : angle;
}

double NormalizeAngleDegSigned(double angle) {
    if (!std::isfinite(angle))
        return 0;
    angle = std::fmod(angle, 360);
    return angle > 180 ? angle - 360 : angle < -180 ? angle + 360 : angle;
}

int NormalizeAngleIntSigned(int angle) {
    angle %= 360;
    return angle > 180 ? angle - 360 : angle < -180 ? angle + 360 : angle;
}

double NegateAngleDeg(double angle) {
    return NormalizeAngleDegSigned(-angle);
}

double WrapAngleDegKeepSign(double angle) {
    double positive = NormalizeAngleDeg(angle);
    return angle < 0 ? positive - 360 : positive;
}

int BilinearInterpolate(int v00, int v01, int v10, int v11, double x, double y) {
    auto fraction = [](double v) {
        double f = v - std::trunc(v);
        return f < 0 ? f + 1 : f;
    };
    double fx = fraction(x), fy = fraction(y);
    return TruncCoordinate((1 - fx) * ((1 - fy) * v00 + fy * v01) + fx * ((1 - fy) * v10 + fy * v11));
}

TRect CalcFitRect(TSize source, TSize box, TPoint position, const TFitOptions& options) {
    if (source.Width == 0 || source.Height == 0 || box.Width == 0 || box.Height == 0)
        return {position.X, position.Y, 0, 0};
    bool toWidth = (double(source.Width) / box.Width > double(source.Height) / box.Height) != options.Fill;
    bool reduces = toWidth ? source.Width > box.Width : source.Height > box.Height;
    TSize size = source;
    if (reduces ? options.CanShrink : options.CanStretch) {
        double scale =
            toWidth ? BoundingScale(source.Width, box.Width, source.Height, box.Height, options.CropPercent)
                    : BoundingScale(source.Height, box.Height, source.Width, box.Width, options.CropPercent);
        // Both sides of a very long picture stay visible.
        size = {std::max(1, RoundCoordinate(source.Width * scale)),
                std::max(1, RoundCoordinate(source.Height * scale))};
    }
    if (options.CenterH)
        position.X += int(box.Width / 2.0 - size.Width / 2.0);
    if (options.CenterV)
        position.Y += int(box.Height / 2.0 - size.Height / 2.0);
    return Bounds(position.X, position.Y, size.Width, size.Height);
}

TRect CalcFitRectInBox(TSize source, const TRect& box, const TFitOptions& options) {
    return CalcFitRect(source, {box.Width(), box.Height()}, {box.Left, box.Top}, options);
}

TSize CalcFitSize(TSize source, TSize box, bool fill, bool canStretch) {
    TRect rect = CalcFitRect(source, box, {}, {.CanStretch = canStretch, .Fill = fill});
    return {rect.Right, rect.Bottom};
}

TRect AdjustRectToAspect(const TRect& rect, TSize image, TSize aspect, TAspectMode mode) {
    int x = std::max(0, rect.Left), y = std::max(0, rect.Top);
    int w = std::min(image.Width, rect.Width()), h = std::min(image.Height, rect.Height());
    if (aspect.Width <= 0 || aspect.Height <= 0)
        return Bounds(x, y, w, h);
    bool inside = mode == amInside;

    // Sets the side `length`, which starts at `start`, to what belongs to the side `otherLength`. If it would
    // leave the image, it is cut there and the other side is adjusted instead.
    auto follow = [inside](int& start, int& length, int ratio, int limit, int& otherStart, int& otherLength,
                           int otherRatio) {
        int wanted = RoundCoordinate(double(ratio) * otherLength / otherRatio);
        start -= (wanted - length) / 2;
        length = wanted;
        if (!inside)
            return;
        start = std::max(0, start);
        if (length > limit) {
            int shorter = RoundCoordinate(double(limit) * otherRatio / ratio);
            otherStart -= (shorter - otherLength) / 2;
            otherLength = shorter;
            length = limit;
        }
    };

    double unitsWide = double(w) / aspect.Width, unitsHigh = double(h) / aspect.Height;
    if (inside ? unitsWide > unitsHigh : unitsWide < unitsHigh)
        follow(x, w, aspect.Width, image.Width, y, h, aspect.Height);
    else
        follow(y, h, aspect.Height, image.Height, x, w, aspect.Width);
    if (inside) {
        x = std::min(x, image.Width - w);
        y = std::min(y, image.Height - h);
    }
    return Bounds(x, y, w, h);
}

double CalcPerspectiveRectAspect(const std::array<TDPoint, 4>& corners, TDPoint center) {
    std::array<TDPoint, 4> m;
    for (size_t i = 0; i < m.size(); ++i)
        m[i] = DSub(corners[i], center);
    auto cross = [](TDPoint a, TDPoint b) { return a.X * b.Y - a.Y * b.X; };
    TDPoint diagonal = DSub(m[0], m[2]);
    double fromOpposite = cross(m[2], m[0]);
    double k2 = (cross(diagonal, m[3]) + fromOpposite) / (cross(DSub(m[1], m[2]), m[3]) + cross(m[2], m[1]));
    double k3 = (cross(diagonal, m[1]) + fromOpposite) / (cross(DSub(m[3], m[2]), m[1]) + cross(m[2], m[3]));
    if (k2 != 1 && k3 != 1) {
        TDPoint a = DSub(DScale(m[1], k2), m[0]), b = DSub(DScale(m[3], k3), m[0]);
        double focalSqr = -DDot(a, b) / ((k3 - 1) * (k2 - 1));
        double ratioSqr = ((k2 - 1) * (k2 - 1) + DLengthSqr(a) / focalSqr) /
                          ((k3 - 1) * (k3 - 1) + DLengthSqr(b) / focalSqr);
        if (ratioSqr > 0 && std::isfinite(ratioSqr))
            return std::sqrt(ratioSqr);
    }
    double height = DPointDistance(m[0], m[3]);
    return height == 0 ? 0 : DPointDistance(m[0], m[1]) / height;
}

}
