/*
 * Builds the outlines of shapes as points in a unit box, with y growing downward.
 * BuildShapeOutline notes how the result has to be mirrored or swapped, works out factors against
 * later stretching, and lets AddOutline choose a table or one of the Add functions. These
 * functions write into a shared TOutlineBuilder. Its arcs begin at the last point added, so the
 * order of calls is part of each shape. The points come back unturned, together with the flags for
 * turning them.
 */
#include "bitmap/shapes/shape_outlines.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Factors for lengths. They keep round parts round when the unit box is stretched.
struct TAspect {
    // At most one of the two is below 1. A shape that will be stretched to twice its height in
    // width gets X = 0.5, so a length of 0.1 is entered as 0.05 and looks right again after
    // stretching.
    double X = 1;
    double Y = 1;
};

class TOutlineBuilder {
public:
    // `quality` is the number of degrees per segment, so larger values give coarser arcs. It must
    // not be 0, because Segments divides by it.
    TOutlineBuilder(TAspect aspect, int quality) : Aspect(aspect), fQuality(quality) {}

    const TAspect Aspect;

    // Returns the number of points for an arc of this many degrees.
    int Segments(int degrees, int least) const { return std::max(least, degrees / fQuality); }

    void Add(double x, double y) { fPoints.push_back({x, y}); }
    void Add(std::span<const TDPoint> points) { fPoints.insert(fPoints.end(), points.begin(), points.end()); }
    // A marker is a point with the same special value in both coordinates; it ends a sub-path.
    void AddMarker(int marker) { Add(marker, marker); }

    // Adds an arc of an ellipse that begins at the last point, counter-clockwise from `start` degrees.
    void AddEllipse(double height, double width, double sweep, double start, int segments) {
        // The last point lies on the ellipse at `start`, so the centre is found by going from
        // there in the opposite direction. There must already be a point. The loop begins at 1
        // because the starting point is in the list, and a negative sweep runs clockwise.
        TDPoint center = DPointOnEllipse(fPoints.back(), width / 2, height / 2, start - 180);
        for (int k = 1; k <= segments; ++k)
            fPoints.push_back(DPointOnEllipse(center, width / 2, height / 2, start + k * sweep / segments));
    }

    void AddArcTo(double curve, double x, double y, int segments) {
        // Adds nothing, not even the end point, when no arc can be calculated or its radius is 0.
        // Like AddEllipse, it needs a point to start from.
        std::optional<TArc> arc = CalcArcThroughDPoints(fPoints.back(), {x, y}, curve);
        if (arc && arc->Radius > 0)
            AddEllipse(2 * arc->Radius, 2 * arc->Radius, arc->SweepAngle, arc->StartAngle, segments);
    }

    const TPXDPointArray& Points() const { return fPoints; }
    // Moves the points out, so the builder is finished after this call.
    TPXDPointArray Take() { return std::move(fPoints); }

private:
    int fQuality;
    TPXDPointArray fPoints;
};

// Shapes around a centre

TDPoint Polar(double radius, double degrees) {
    // Angles begin straight down and run clockwise: with radius 0.5, 0 degrees gives (0.5, 1), 90
    // gives (0, 0.5) and 180 gives (0.5, 0).
    double a = DegreesToRadians(degrees);
    return {0.5 - radius * std::sin(a), 0.5 + radius * std::cos(a)};
}

// A modifier of 3 or less selects the usual count; larger ones are cut to 50.
int CountOf(int modifier, int usual) {
    return modifier <= 3 ? usual : std::min(modifier, 50);
}

void AddPolygon(TOutlineBuilder& b, int corners) {
    for (int i = 0; i < corners; ++i)
        b.Add(std::array{Polar(0.5, i * 360.0 / corners + 90)});
}

// Inner and outer points alternate, so a star with 10 points has 20 corners. The inner ones lie at
// half the outer radius.
void AddStar(TOutlineBuilder& b, int points) {
    for (int i = 0; i < 2 * points; ++i)
        b.Add(std::array{Polar(i % 2 ? 0.5 : 0.25, i * 180.0 / points + 270)});
}

// The fixed table makes the tips look irregular but the same on every call. It repeats after 30
// entries, and the last point falls on the first one again.
void AddExplosion(TOutlineBuilder& b, int points) {
    static constexpr double Lengths[] = {0.82, 0.74, 0.62, 0.99, 0.52, 0.43, 0.99, 0.46, 0.98, 0.7,
                                         0.56, 0.76, 0.95, 0.59, 0.35, 0.98, 0.84, 0.44, 0.72, 0.79,
                                         0.17, 0.96, 0.07, 0.84, 0.35, 0.58, 0.39, 0.55, 0.27, 0.62};
    for (int i = 0; i <= 2 * points; ++i) {
        double length = Lengths[i % 30];
        // Even steps are the notches. Among the tips, every second one is long: step 3 gives 0.5 *
        // (1 - 0.99 / 20) = 0.475, while step 1 gives 0.5 * (0.85 - 0.74 / 10) = 0.388.
        double radius = i % 2 == 0 ? 0.25 : 0.5 * (i % 4 == 3 ? 1 - length / 20 : 0.85 - length / 10);
        b.Add(std::array{Polar(radius, i * 180.0 / points + 270)});
    }
}

// Describes teeth around a circle. RadialOf fills the fields by position, so their order matters.
// ToothAngle and GapAngle together have to divide 360 degrees, or the last tooth would not meet
// the first.
struct TRadial {
    bool PointedTeeth;
    bool RoundedTips;
    double AltRadius; // for every second tooth; 0: like the others
    double OuterRadius;
    double ToothAngle;
    double InnerRadius;
    double GapAngle;
};

void AddRadial(TOutlineBuilder& b, const TRadial& r) {
    // Without this margin, a sum that ends slightly below the full turn would start one more
    // tooth.
    constexpr double Rounding = 1e-6; // errors of the angles that are added up
    auto onCircle = [&](double radius, double angle) {
        return DPointOnEllipse({0.5, 0.5}, radius * b.Aspect.X, radius * b.Aspect.Y, angle);
    };
    int tip = b.Segments(180, 2), gap = b.Segments(int(std::nearbyint(r.GapAngle)), 2);
    // With round tips the outline begins in front of a gap centred on 0 degrees, and without them
    // at the end of a tooth centred there.
    double start = r.RoundedTips ? -r.GapAngle / 2 : r.ToothAngle / 2;
    double angle = start;
    // Odd steps go from a tooth down into the gap, even steps run along the gap's floor and up to
    // the next tooth. With teeth of 25 and gaps of 20 degrees, 16 steps make 8 teeth.
    for (int step = 1; angle < start + 360 - Rounding; ++step) {
        // Steps 2 and 3 of every four are the two sides of the same tooth, so both get the other
        // radius.
        bool isAlternate =
            r.AltRadius != 0 && (step % 4 == 2 || step % 4 == 3) && angle < 360 - r.ToothAngle / 2;
        double radius = isAlternate ? r.AltRadius : r.OuterRadius;
        bool opensGap = step % 2 == 1;
        TDPoint inner = onCircle(r.InnerRadius, angle);
        TDPoint outer = onCircle(radius, angle);
        if (!r.PointedTeeth) {
            double length = radius - r.InnerRadius;
            // Sides that pointed to the centre would make the tooth narrower towards the inside.
            // Going out at the angle of the tooth's middle makes its two sides parallel.
            outer = DPointOnEllipse(inner, length * b.Aspect.X, length * b.Aspect.Y,
                                    angle + (opensGap ? -r.ToothAngle : r.ToothAngle) / 2);
        }
        if (opensGap) {
            // The arc over a tip leads from the end of the previous tooth to this point. The first
            // step has no previous point, so its tip is added after the loop.
            if (r.RoundedTips && !b.Points().empty())
                b.AddArcTo(1, outer.X, outer.Y, tip);
            else
                b.Add(outer.X, outer.Y);
            b.Add(inner.X, inner.Y);
            angle += r.GapAngle;
        } else {
            // AddEllipse takes the height before the width, so the factor for Y comes first. The
            // arc starts at the inner point that the step before has added.
            b.AddEllipse(2 * r.InnerRadius * b.Aspect.Y, 2 * r.InnerRadius * b.Aspect.X, r.GapAngle,
                         angle - r.GapAngle, gap);
            b.Add(outer.X, outer.Y);
            angle += r.ToothAngle;
        }
    }
    // Closes the tip that was left open at the start.
    if (r.RoundedTips) {
        TDPoint first = b.Points().front();
        b.AddArcTo(1, first.X, first.Y, tip);
    }
}

// Returns a count that divides the full turn.
int RadialCount(int modifier) {
    // Other modifiers are rounded up to the next entry, so 7 gives 8 teeth and the angles remain
    // whole degrees. Values outside 2 to 30 give 12.
    static constexpr int Counts[] = {3, 4, 5, 6, 8, 9, 10, 12, 15, 18, 20, 24, 30};
    if (modifier < 2 || modifier > 30)
        return 12;
    return *std::lower_bound(std::begin(Counts), std::end(Counts), modifier);
}

TRadial RadialOf(TPXShape shape, int modifier) {
    // The custom shapes split 360 / n degrees between tooth and gap: with n = 12, pxsCustomCog has
    // 15 for each, and pxsCustomFlower has 29 and 1.
    int n = RadialCount(modifier);
    switch (shape) {
    case pxsCandy:
        return {true, false, 0, 0.5, 40, 0.25, 140};
    case pxsSun:
        return {false, false, 0.425, 0.5, 4, 0.3, 11};
    case pxsBrooch:
        return {false, false, 0, 0.5, 40, 0.4, 140};
    case pxsCog:
        return {false, false, 0, 0.5, 25, 0.375, 20};
    case pxsCog2:
        return {false, true, 0, 0.5, 15, 0.4, 9};
    case pxsCustomCog:
        return {false, false, 0, 0.5, 180.0 / n, 0.375, 180.0 / n};
    case pxsAsterisk:
        return {false, false, 0.45, 0.5, 40, 0.05, 5};
    case pxsCustomAsterisk:
        return {false, false, 0, 0.5, 360.0 / n - 5, 0.05, 5};
    case pxsClover:
        return {true, true, 0, 0.5, 85, 0.05, 5};
    case pxsFlower:
        return {true, true, 0, 0.5, 67, 0.05, 5};
    case pxsFlower2:
        return {true, true, 0.5, 0.5, 59, 0.5, 1};
    case pxsCustomFlower:
        return {true, true, 0.5, 0.5, 360.0 / n - 1, 0.5, 1};
    case pxsRadiance:
        return {true, true, 0, 0.5, 19, 0.05, 5};
    case pxsCustomRadiance:
        return {true, true, 0, 0.5, 360.0 / n - 5, 0.05, 5};
    case pxsCustomRadiance2:
        return {true, true, 0.45, 0.5, 360.0 / n - 5, 0.05, 5};
    // Shapes without a case of their own get this pattern of 12 teeth.
    default:
        return {true, true, 0.42, 0.5, 29, 0.42, 1};
    }
}

// Shapes made of ellipses

void AddWedge(TOutlineBuilder& b, int sweep) {
    // Runs clockwise from the top. Less than a full turn is closed through the centre, so 90
    // degrees give the upper right quarter.
    b.Add(0.5, 0);
    b.AddEllipse(1, 1, -sweep, 90, b.Segments(sweep, 2));
    if (sweep < 360)
        b.Add(0.5, 0.5);
}

void AddRoundRect(TOutlineBuilder& b) {
    // These are the diameters of the corners, and the factors keep them round after stretching.
    // The straight sides arise between the end of one arc and the next added point.
    double w = 0.1 * b.Aspect.X, h = 0.1 * b.Aspect.Y;
    int n = b.Segments(90, 1);
    b.Add(w / 2, 0);
    b.Add(1 - w / 2, 0);
    b.AddEllipse(h, w, -90, 90, n);
    b.Add(1, 1 - h / 2);
    b.AddEllipse(h, w, -90, 0, n);
    b.Add(w / 2, 1);
    b.AddEllipse(h, w, -90, -90, n);
    b.Add(0, h / 2);
    b.AddEllipse(h, w, -90, -180, n);
}

void AddCrescent(TOutlineBuilder& b) {
    int n = b.Segments(180, 2);
    b.Add(0.5, 0);
    // The outer half circle runs down the right side and the flatter ellipse back up, so the
    // crescent is 0.25 wide in the middle, from 0.75 to 1.
    b.AddEllipse(1, 1, -180, 90, n);
    b.AddEllipse(1, 0.5, 180, -90, n);
}

void AddRainbow(TOutlineBuilder& b) {
    int n = b.Segments(180, 2);
    // The outer arc goes from left to right and the inner one, half as wide, back again. The
    // closing line forms the left foot.
    b.Add(0, 1);
    b.AddEllipse(1, 1, -180, 180, n);
    b.Add(0.75, 1);
    b.AddEllipse(0.5, 0.5, 180, 0, n);
}

// The joints of the two frames are drawn with their border. The outline runs along each joint there and back,
// so both sides of a joint are filled in the same direction and the filling shows no seams.
void AddFrame(TOutlineBuilder& b, double border) {
    // The outer edge runs clockwise and the inner edge counter-clockwise, so the middle stays
    // empty. The factors give the border the same width on all sides after stretching.
    double x = border * b.Aspect.X, y = border * b.Aspect.Y;
    const TDPoint points[] = {{0, 0},     {1, 0},         {1 - x, y}, {1, 0}, {1, 1}, {1 - x, 1 - y},
                              {1, 1},     {0, 1},         {x, 1 - y}, {0, 1}, {0, 0}, {x, y},
                              {x, 1 - y}, {1 - x, 1 - y}, {1 - x, y}, {x, y}};
    b.Add(points);
}

void AddRing(TOutlineBuilder& b) {
    // Between the quarters, the line goes inwards to the inner ellipse and back. The fourth joint,
    // at the top, also leads to the inner ellipse, which runs the other way round so that the
    // middle stays empty.
    const double x = b.Aspect.X / 8, y = b.Aspect.Y / 8;
    const int n = b.Segments(90, 3);
    b.Add(0.5, 0);
    b.AddEllipse(1, 1, -90, 90, n);
    b.Add(std::array<TDPoint, 2>{{{1 - x, 0.5}, {1, 0.5}}});
    b.AddEllipse(1, 1, -90, 0, n);
    b.Add(std::array<TDPoint, 2>{{{0.5, 1 - y}, {0.5, 1}}});
    b.AddEllipse(1, 1, -90, 270, n);
    b.Add(std::array<TDPoint, 2>{{{x, 0.5}, {0, 0.5}}});
    b.AddEllipse(1, 1, -90, 180, n);
    b.Add(0.5, y);
    b.AddEllipse(1 - 2 * y, 1 - 2 * x, 360, 90, 4 * n);
}

void AddPin(TOutlineBuilder& b) {
    b.Add(0.4, 0.6);
    // The 5 degrees missing from the circle are the opening from which the needle runs to the
    // lower left corner.
    b.AddEllipse(0.6, 0.6, 355, 222.5, b.Segments(360, 3));
    b.Add(0, 1);
}

void AddDrop(TOutlineBuilder& b) {
    b.Add(0.15, 0.4);
    // The arc runs along the bottom from 140 to 400 degrees, which is 40, so its ends lie at the
    // same height on both sides. Straight lines join them to the tip at the top.
    b.AddEllipse(0.6, 0.9, 260, 140, b.Segments(180, 3));
    b.Add(0.5, 0);
}

// Bubbles

void AddSpeechBubble(TOutlineBuilder& b, bool isLong, bool pointsIn) {
    double h = isLong ? 0.1 * b.Aspect.Y : 0.6 * b.Aspect.Y;
    double w = isLong ? 0.1 * b.Aspect.X : 0.6;
    double bottom = isLong ? 0.5 : 0.6;
    // The foot of the tail stays clear of the rounded corner. In an unstretched long bubble, it
    // runs from 0.18 to 0.30.
    double tail = std::max(w / 2, 0.18);
    int n = b.Segments(90, 1);
    b.Add(w / 2, 0);
    b.Add(1 - w / 2, 0);
    b.AddEllipse(h, w, -90, 90, n);
    b.Add(1, bottom - h / 2);
    b.AddEllipse(h, w, -90, 0, n);
    b.Add(tail + 0.12, bottom);
    // The tip of the tail points towards the middle or to the outer side; its foot is the same for
    // both.
    b.Add(pointsIn ? 0.45 : 0.08, 1);
    b.Add(tail, bottom);
    b.Add(w / 2, bottom);
    b.AddEllipse(h, w, -90, -90, n);
    b.Add(0, h / 2);
    b.AddEllipse(h, w, -90, -180, n);
}

void AddCloud(TOutlineBuilder& b, bool isThought) {
    int n = b.Segments(180, 1);
    b.Add(0.17, 0.4);
    b.AddArcTo(-1, 0.35, 0.16, n);
    b.AddArcTo(-1.6, 0.63, 0.13, n);
    b.AddArcTo(-1.4, 0.91, 0.25, n);
    b.AddArcTo(-1, 0.94, 0.6, n);
    b.AddArcTo(-1.5, 0.65, 0.74, n);
    b.AddArcTo(-1.5, 0.36, 0.72, n);
    // The thought's small bubbles belong to the same outline: it runs down their one side, around
    // the last bubble and back up the other side.
    if (isThought) {
        b.AddArcTo(-3, 0.3, 0.75, n);
        b.AddArcTo(-2, 0.24, 0.82, n);
        b.AddArcTo(-1.7, 0.19, 0.91, n);
        // A sweep of 300 degrees leaves an opening of 60 towards the bubble above.
        b.AddEllipse(0.075, 0.075, -300, 30, 2 * n);
        b.AddArcTo(-2, 0.19, 0.8, n);
        b.AddArcTo(-2, 0.23, 0.69, n);
    }
    b.AddArcTo(isThought ? -3 : -1, 0.22, 0.62, n);
    b.AddArcTo(-1, 0.17, 0.4, n);
}

// Things

void AddHeart(TOutlineBuilder& b) {
    int n = b.Segments(180, 2);
    // Two arcs meet in the notch at the top, and straight lines through the last point form the
    // tip at the bottom.
    b.Add(0.1, 0.5);
    b.AddArcTo(-1, 0.5, 0.2, n);
    b.AddArcTo(-1, 0.9, 0.5, n);
    b.Add(0.5, 1);
}

void AddDoubleHeart(TOutlineBuilder& b) {
    int n = b.Segments(180, 2);
    b.Add(0.05, 0.25);
    b.AddArcTo(-1, 0.275, 0.125, n);
    b.AddArcTo(-1, 0.5, 0.25, n);
    // Both hearts form one outline, without lines where they overlap. It leaves the first heart
    // near its right side, goes around the second and returns to the first one's tip.
    b.Add(0.495, 0.26);
    b.AddArcTo(-2, 0.625, 0.325, n);
    b.AddArcTo(-1, 0.85, 0.45, n);
    b.Add(0.625, 0.825);
    b.Add(0.402, 0.434);
    b.Add(0.275, 0.625);
}

void AddFemale(TOutlineBuilder& b) {
    int n = b.Segments(180, 3);
    b.Add(0, 0.55);
    b.Add(0.14, 0.29);
    b.AddArcTo(-4, 0.27, 0.24, n);
    b.Add(0.45, 0.24);
    // The head is an almost full ellipse that starts and ends at the neck, so head and body remain
    // one outline.
    b.AddEllipse(0.24, 0.55, -350, -99, n);
    b.Add(0.73, 0.24);
    b.AddArcTo(-4, 0.86, 0.29, n);
    const TDPoint rest[] = {{1, 0.55},    {0.88, 0.56}, {0.74, 0.33}, {0.71, 0.33}, {0.89, 0.68},
                            {0.71, 0.68}, {0.71, 1},    {0.52, 1},    {0.52, 0.68}, {0.48, 0.68},
                            {0.48, 1},    {0.29, 1},    {0.29, 0.68}, {0.11, 0.68}, {0.29, 0.33},
                            {0.26, 0.33}, {0.12, 0.56}};
    b.Add(rest);
}

void AddMale(TOutlineBuilder& b) {
    int n = b.Segments(180, 3);
    b.Add(0, 0.6);
    b.Add(0, 0.33);
    b.AddArcTo(-3, 0.17, 0.24, n);
    b.Add(0.47, 0.24);
    // The head runs clockwise from -95 to -445 degrees, which is -85. The 10 degrees that are
    // missing at the bottom form the neck.
    b.AddEllipse(0.24, 0.66, -350, -95, n);
    b.Add(0.83, 0.24);
    b.AddArcTo(-3, 1, 0.33, n);
    const TDPoint rest[] = {{1, 0.6},     {0.83, 0.6},  {0.83, 0.33}, {0.77, 0.33}, {0.77, 1},
                            {0.53, 1},    {0.53, 0.64}, {0.47, 0.64}, {0.47, 1},    {0.23, 1},
                            {0.23, 0.33}, {0.17, 0.33}, {0.17, 0.6}};
    b.Add(rest);
}

void AddMusic(TOutlineBuilder& b) {
    int n = b.Segments(280, 3);
    b.Add(0.99, 0.01);
    b.Add(0.99, 0.68);
    // The note's head starts at the stem's right edge and runs clockwise to 60 degrees. That is
    // about (0.89, 0.56), next to the stem's left edge, where the outline continues upwards.
    b.AddEllipse(0.28, 0.41, -300, 0, n);
    b.Add(0.88, 0.2);
    b.Add(0.43, 0.3);
    b.Add(0.43, 0.86);
    b.AddEllipse(0.28, 0.41, -300, 0, n);
    b.Add(0.32, 0.15);
}

void AddCrown(TOutlineBuilder& b) {
    int n = b.Segments(180, 3);
    auto pearl = [&](double size, double start) {
        // Each pearl sits on the tip that the arc before it has reached. The 10 degrees left open
        // are where the outline goes on, and the factors keep the pearls round.
        b.AddEllipse(size * b.Aspect.Y, size * b.Aspect.X, -350, start, n);
    };
    b.Add(0.16, 1);
    b.AddArcTo(4.5, 0.06, 0.39, n);
    pearl(0.1, 295);
    b.AddArcTo(1.25, 0.28, 0.36, n);
    pearl(0.1, 285);
    b.AddArcTo(1.5, 0.48, 0.23, n);
    pearl(0.2, 265);
    b.AddArcTo(1.5, 0.72, 0.36, n);
    pearl(0.1, 255);
    b.AddArcTo(1.25, 0.94, 0.39, n);
    pearl(0.1, 245);
    b.AddArcTo(4.5, 0.84, 1, n);
}

void AddTagWithHole(TOutlineBuilder& b) {
    int n = b.Segments(90, 3);
    b.Add(0, 0.5);
    b.AddArcTo(-3.5, 0.175, 0, n);
    b.Add(1, 0);
    b.Add(1, 1);
    b.Add(0.175, 1);
    b.AddArcTo(-3.5, 0, 0.5, n);
    // The line to the hole is also the way back, because the outline closes to its first point at
    // (0, 0.5).
    b.Add(0.175, 0.5);
    b.AddEllipse(0.1 * b.Aspect.Y, 0.1 * b.Aspect.X, -359.5, 180, 4 * n);
}

void AddMagnifier(TOutlineBuilder& b, TPXShape shape) {
    int n = b.Segments(360, 3);
    b.Add(0, 0.89);
    b.Add(0.27, 0.51);
    // The missing 30 degrees are the place where the handle joins the lens.
    b.AddEllipse(0.62, 0.62, -330, 215, n);
    b.Add(11.0 / 90, 1);
    b.Add(0, 0.89);
    if (shape == pxsPan)
        return;
    if (shape == pxsMagnifyingGlass) {
        b.Add(0.4124, 0.47);
        b.AddEllipse(0.35, 0.35, 360, 230, n);
        b.AddMarker(PathClose);
        return;
    }
    // The marker makes the sign inside the lens a separate closed run, so that FillRunsTogether
    // can leave it open in the filled lens.
    b.AddMarker(PathClose);
    std::span<const TDPoint> sign = ShapeTable(shape == pxsZoomIn ? pxsCross : pxsRectangle);
    // The table is shared, so the sign is copied before it is fitted to the middle of the lens.
    TPXDPointArray inside(sign.begin(), sign.end());
    FitDPointsToRect(
        inside, shape == pxsZoomIn ? TDRect(0.346, 0.16, 0.696, 0.51) : TDRect(0.3655, 0.25, 0.6855, 0.41),
        false);
    b.Add(inside);
    b.AddMarker(PathClose);
}

void AddCurvedTable(TOutlineBuilder& b, TPXShape shape) {
    int n = b.Segments(CurvedShapeDegrees(shape), 3);
    for (const TCurvedPoint& p : CurvedShapeTable(shape)) {
        // The first entry of a table needs a curve of 0, because an arc starts at a point that is
        // already there.
        if (p.Curve == 0)
            b.Add(p.X, p.Y);
        else
            b.AddArcTo(p.Curve, p.X, p.Y, n);
    }
}

void AddOutline(TOutlineBuilder& b, TPXShape shape, int modifier) {
    // Tables come first, so a case below has no effect for a shape that has a table. A shape with
    // neither table nor case ends up in the radial pattern of RadialOf.
    if (std::span<const TDPoint> table = ShapeTable(shape); !table.empty()) {
        b.Add(table);
        return;
    }
    if (!CurvedShapeTable(shape).empty()) {
        AddCurvedTable(b, shape);
        return;
    }
    switch (shape) {
    case pxsEllipse:
        return AddWedge(b, 360);
    case pxsHalfEllipse:
        return AddWedge(b, 180);
    case pxsQuarterEllipse:
        return AddWedge(b, 90);
    case pxsEllipseSegment:
        // The modifier is the angle in degrees: 45 when it isn't set, at most a full turn.
        return AddWedge(b, modifier <= 0 ? 45 : std::min(modifier, 360));
    case pxsRoundRect:
        return AddRoundRect(b);
    case pxsPentagon:
        return AddPolygon(b, 5);
    case pxsHexagon:
        return AddPolygon(b, 6);
    case pxsHeptagon:
        return AddPolygon(b, 7);
    case pxsOctagon:
        return AddPolygon(b, 8);
    case pxsCustomShape:
        return AddPolygon(b, CountOf(modifier, 10));
    case pxsCustomStar:
        return AddStar(b, CountOf(modifier, 10));
    case pxsCustomExplosion:
        return AddExplosion(b, CountOf(modifier, 12));
    case pxsHeart:
        return AddHeart(b);
    case pxsDoubleHeart:
        return AddDoubleHeart(b);
    case pxsCloud:
        return AddCloud(b, false);
    case pxsThoughtBubbleLeft:
    case pxsThoughtBubbleRight:
        return AddCloud(b, true);
    case pxsMoon:
    case pxsSmile:
        return AddCrescent(b);
    case pxsSpeechBubbleLeftInShort:
    case pxsSpeechBubbleRightInShort:
        return AddSpeechBubble(b, false, true);
    case pxsSpeechBubbleLeftOutShort:
    case pxsSpeechBubbleRightOutShort:
        return AddSpeechBubble(b, false, false);
    case pxsSpeechBubbleLeftInLong:
    case pxsSpeechBubbleRightInLong:
        return AddSpeechBubble(b, true, true);
    case pxsSpeechBubbleLeftOutLong:
    case pxsSpeechBubbleRightOutLong:
        return AddSpeechBubble(b, true, false);
    case pxsFrame:
        return AddFrame(b, 1.0 / 16);
    case pxsNarrowFrame:
        return AddFrame(b, 1.0 / 32);
    case pxsFatFrame:
        return AddFrame(b, 1.0 / 8);
    case pxsCircularFrame:
        return AddRing(b);
    case pxsPinLeft:
    case pxsPinRight:
        return AddPin(b);
    case pxsMarker:
    case pxsRainDrop:
        return AddDrop(b);
    case pxsFemale:
        return AddFemale(b);
    case pxsMale:
        return AddMale(b);
    case pxsMusic:
        return AddMusic(b);
    case pxsRainbow:
        return AddRainbow(b);
    case pxsCrown:
        return AddCrown(b);
    case pxsTag2Left:
    case pxsTag2Right:
    case pxsTag2Up:
    case pxsTag2Down:
        return AddTagWithHole(b);
    case pxsMagnifyingGlass:
    case pxsZoomIn:
    case pxsZoomOut:
    case pxsPan:
        return AddMagnifier(b, shape);
    default:
        return AddRadial(b, RadialOf(shape, modifier));
    }
}

// Some shapes are mirrored or turned versions of others.
void SetVariant(TShapeOutline& outline, TPXShape shape) {
    // Only the flags are set here; the points themselves stay as the Add functions give them. A
    // shape that isn't listed keeps the defaults.
    auto set = [&](bool mirrorX, bool mirrorY, bool swapAxes) {
        outline.MirrorX = mirrorX;
        outline.MirrorY = mirrorY;
        outline.SwapAxes = swapAxes;
    };
    switch (shape) {
    case pxsArrowLeft:
    case pxsFatArrowLeft:
    case pxsTagLeft:
    case pxsChevronLeft:
    case pxsSimpleArrowLeft:
    case pxsArrowLeftRight:
    case pxsSmile:
    case pxsTag2Up:
        return set(false, false, true);
    case pxsArrowRight:
    case pxsFatArrowRight:
    case pxsTagRight:
    case pxsChevronRight:
    case pxsSimpleArrowRight:
        return set(false, true, true);
    case pxsArrowDown:
    case pxsFatArrowDown:
    case pxsTagDown:
    case pxsChevronDown:
    case pxsSimpleArrowDown:
    case pxsArrowSW:
    case pxsShootingArrowSW:
    case pxsSimpleArrowSW:
    case pxsMarker:
        return set(false, true, false);
    case pxsArrowNE:
    case pxsShootingArrowNE:
    case pxsSimpleArrowNE:
    case pxsLightningRight:
    case pxsThoughtBubbleRight:
    case pxsSpeechBubbleRightInShort:
    case pxsSpeechBubbleRightOutShort:
    case pxsSpeechBubbleRightInLong:
    case pxsSpeechBubbleRightOutLong:
    case pxsPinRight:
    case pxsTag2Right:
    case pxsHandPointLeft:
    case pxsMagnifyingGlass:
    case pxsZoomIn:
    case pxsZoomOut:
        return set(true, false, false);
    case pxsArrowSE:
    case pxsShootingArrowSE:
    case pxsSimpleArrowSE:
        return set(true, true, false);
    case pxsTag2Down:
        return set(true, false, true);
    default:
        return;
    }
}

}

TShapeOutline BuildShapeOutline(TPXShape shape, int modifier, double aspectRatio, int quality) {
    // pxsPan is the last shape, so a larger number can't be drawn.
    if (shape > pxsPan)
        throw EPXException(QStringLiteral("Unexpected Shape:%1").arg(int(shape)));
    TShapeOutline outline;
    SetVariant(outline, shape);
    TAspect aspect;
    // The longer direction gets the smaller factor: a ratio of 2 gives X = 0.5, a ratio of 0.5
    // gives Y = 0.5. A ratio of 0 leaves both at 1.
    if (aspectRatio > 1)
        aspect.X = 1 / aspectRatio;
    else if (aspectRatio > 0)
        aspect.Y = aspectRatio;
    // The outline is built before its axes are exchanged, so the factors have to change places
    // first. That is why SetVariant is called before this step.
    if (outline.SwapAxes)
        std::swap(aspect.X, aspect.Y);
    TOutlineBuilder builder(aspect, std::max(quality, 1));
    AddOutline(builder, shape, modifier);
    outline.Points = builder.Take();
    return outline;
}

}
