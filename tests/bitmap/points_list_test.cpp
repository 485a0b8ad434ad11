/*
 * Checks a list of points that can carry a drawing format for each point, such as a Bezier curve
 * or an arc. Most tests start from the same four-point path built by Curve, change it, and look at
 * whether points and formats still belong together. Markers that separate parts of a path sit
 * among the points and must pass through geometric changes untouched. The last test writes the
 * list to a stream and reads it back whole, cut short and damaged.
 */
#include "bitmap/canvas/points_list.h"

#include <random>

#include <gtest/gtest.h>

#include "foundation/geometry/geometry.h"
#include "platform/files/streams.h"

using namespace pixolan;

namespace {

// Stands between two parts of a path. It is no position, so shifting, scaling and measuring must
// leave it out.
const TDPoint kBreakPoint(PathBreak, PathBreak);

// The tests rely on the indexes: 0 is a plain point, 1 a Bezier curve with the control points (2,
// 4) and (6, 8), 2 the marker and 3 an arc with the radii 3 and 4. The argument true permits
// formats, without which they cannot be switched on.
TPXDPointsList Curve() {
    TPXDPointsList list(true);
    list.AddPoint(0, 0);
    list.AddPoint(10, 20, CreatePointFormat(pxpaBezierCurveTo, false, 2, 4, 6, 8));
    list.AddPoint(PathBreak, PathBreak);
    list.AddPoint(5, 5, CreatePointFormat(pxpaArcTo, true, 3, 4, 30, 0, true, false));
    return list;
}

bool AreEqual(const TPXDPointsList& a, const TPXDPointsList& b) {
    return std::ranges::equal(a.Points(), b.Points()) && std::ranges::equal(a.Formats(), b.Formats());
}

}

TEST(PointsList, FormatsLiveAsLongAsTheCount) {
    TPXDPointsList list = Curve();
    // The same count as before keeps the formats, and so does replacing four points by four
    // others. A different count drops them, though the remaining points keep their coordinates.
    list.Allocate(4);
    EXPECT_TRUE(list.PointFormattingActive());
    list.SetPoints(TPXDPointArray{{1, 1}, {2, 2}, {3, 3}, {4, 4}});
    EXPECT_EQ(list.GetFormat(3).Action, pxpaArcTo);
    list.Allocate(2);
    EXPECT_FALSE(list.PointFormattingActive());
    EXPECT_EQ(list.GetPoint(1), TDPoint(2, 2));

    // A format that says no more than a plain line does not switch formatting on.
    list.SetPoints(TPXDPointArray{{1, 1}}, TPXPointFormatArray{CreatePointFormat(pxpaLineTo)});
    EXPECT_FALSE(list.PointFormattingActive());
    EXPECT_THROW(list.SetPointCount(1000), EPXException);
    TPXDPointsList plain;
    plain.AddPoint(1, 1);
    EXPECT_THROW(plain.SetPointFormattingActive(true), EPXException);

    // If the source has no formats, the target's points lose their old ones.
    TPXDPointsList target = Curve(), source(true);
    source.SetPoints(TPXDPointArray{{1, 1}, {2, 2}, {3, 3}, {4, 4}});
    target.Assign(source);
    EXPECT_FALSE(target.PointFormattingActive());
}

TEST(PointsList, InsertingAndRemovingMovesFormatsAlong) {
    TPXDPointsList list = Curve();
    // A point inserted without a format gets that of a plain line, and the curve moves from index
    // 1 to 2 together with its point.
    list.InsertPoint(1, {7, 7});
    EXPECT_EQ(list.GetFormat(1).Action, pxpaLineTo);
    EXPECT_EQ(list.GetFormat(2).Action, pxpaBezierCurveTo);
    list.InsertPoint(99, {7, 7});
    // The number to remove may exceed what is there: everything from index 2 on goes and two
    // points remain. Removing a point at an index behind the end changes nothing.
    list.RemovePoints(2, 100);
    EXPECT_EQ(list.PointCount(), 2);
    list.RemovePoint(5);
    EXPECT_EQ(list.PointCount(), 2);
}

TEST(PointsList, ShiftingAndScalingLeaveMarkers) {
    TPXDPointsList list = Curve();
    list.ShiftPoints(10, 20);
    EXPECT_EQ(list.GetPoint(2), kBreakPoint);
    // Control points of a Bezier curve are positions and move along, 6 + 10 = 16. For an arc the
    // same fields hold radii, which must not move.
    EXPECT_EQ(list.GetFormat(1).CurveX2, 16);
    EXPECT_EQ(list.GetFormat(3).CurveX1, 3); // a radius

    TPXDPointsList square;
    square.SetPoints(TPXDPointArray{{0, 0}, {10, 0}, kBreakPoint, {10, 10}});
    // The points span 10 by 10. Keeping proportions, the height of 20 limits the factor to 2, and
    // the 20 units left over in the width are halved, so x starts at 10. The marker must not enter
    // the measured bounds, or the factor would be wrong.
    square.ScalePoints({0, 0, 40, 20}, true);
    EXPECT_EQ(square.GetPoint(0), TDPoint(10, 0));
    EXPECT_EQ(square.GetPoint(3), TDPoint(30, 20));
    EXPECT_EQ(square.GetPoint(2), kBreakPoint);
    EXPECT_FALSE(TPXDPointsList().PointInPolygon(0, 0));
}

TEST(PointsList, StreamsComeBackOrRaise) {
    TPXDPointsList list = Curve();
    TMemoryStream stream;
    list.SaveToStream(stream);
    // The count takes 4 bytes and the flag for formats 1. Each point has two doubles, 16 bytes,
    // and each format 48, which makes 261 in total.
    EXPECT_EQ(stream.Size(), 5 + 4 * (16 + 48));
    stream.SetPosition(0);
    TPXDPointsList loaded(true);
    loaded.LoadFromStream(stream, 13500);
    EXPECT_TRUE(AreEqual(list, loaded));
    // Older versions stored no formats. There, the byte of the flag already belongs to the next data.
    stream.SetPosition(0);
    loaded.LoadFromStream(stream, 13000);
    EXPECT_EQ(stream.Position(), 4 + 4 * 16);

    stream.SetPosition(0);
    QByteArray bytes = stream.ReadBytes(stream.Size());
    // Tries every possible shorter length. A failed load must leave an empty list and not the
    // points read so far.
    for (int length = 0; length < bytes.size(); ++length) {
        TMemoryStream cut;
        cut.WriteBytes(bytes.left(length));
        cut.SetPosition(0);
        EXPECT_THROW(loaded.LoadFromStream(cut, 13500), std::exception) << length;
        EXPECT_EQ(loaded.PointCount(), 0);
    }
    // The fixed seed repeats the same damage in each run. Loading may succeed or raise a standard
    // exception; the test is about getting through 2000 damaged streams, half of them or so read
    // as an old version, without a crash.
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        QByteArray damaged = bytes;
        for (int k = 0; k < 4; ++k)
            damaged[int(random() % damaged.size())] = char(random());
        TMemoryStream other;
        other.WriteBytes(damaged);
        other.SetPosition(0);
        try {
            loaded.LoadFromStream(other, random() % 2 ? 13500 : 8000);
        } catch (const std::exception&) {
        }
    }
}
