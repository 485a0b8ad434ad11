/*
 * Checks tone curves as texts, tables, files and changes to a picture. CurvesOf reads a text of up
 * to four curves, the one for RGB first and then those of the channels, and the tests compare what
 * comes out with worked values. Reading is all or nothing: a refused text or file leaves the
 * curves as they were.
 */
#include "processing/tone/tone_curves.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

const QString Straight = "0,0,255,255|0,0,255,255|0,0,255,255|0,0,255,255";

TPXToneCurves CurvesOf(const QString& text) {
    TPXToneCurves curves;
    curves.ReadString(text);
    return curves;
}

}

TEST(ToneCurves, TablesFollowTheNaturalSpline) {
    // The expected levels come from SciPy's CubicSpline, rounded down.
    const TByteTable table = CurvesOf("10,40,60,30,128,200,200,180").Table(pxccRGB);
    // The curve runs level before its first point and after its last: 0 gives 40 like 10, and 255
    // gives 180 like 200. In between it may overshoot, as 219 at 150 shows.
    for (const auto [level, expected] :
         {TPoint{0, 40}, {10, 40}, {35, 20}, {90, 100}, {150, 219}, {180, 203}, {200, 180}, {255, 180}})
        EXPECT_EQ(table[level], expected) << level;

    // As levels are rounded down, the slightest error below the line would turn 100 into 99.
    for (int level = 1; level < 255; ++level) {
        TPXToneCurves curves;
        curves.AddPoint(pxccRed, {level, level});
        ASSERT_EQ(curves.Table(pxccRed), curves.Table(pxccRGB))
            << "a point on the straight line at " << level;
    }
    EXPECT_FALSE(CurvesOf(Straight).Specified());
    EXPECT_TRUE(CurvesOf("40,0,255,255").Specified()) << "a black point that only moved sideways";
}

TEST(ToneCurves, TheMasterCurveFollowsTheChannels) {
    TPXBitmap picture(2, 1, RGB(100, 100, 30));
    // Red passes its own curve first, 100 to 50, and then the master curve, 255 - 50 = 205. The
    // other order would give about 77.
    CurvesOf("0,255,255,0|0,0,200,100").Apply(picture);
    EXPECT_EQ(picture.Pixels(1, 0).ToColor(), RGB(205, 155, 225));
}

TEST(ToneCurves, RefusesTextsThatAreNoCurves) {
    QString crowded;
    // The points rise properly, so it is their number alone that is wrong: a curve holds 32.
    for (int x = 0; x < 33; ++x)
        crowded += QString("%1,%1,").arg(x);
    for (const QString& text : QStringList{"0,0,0,9,255,255", "9,0,5,9", "0,0,256,255", "0,-1,255,255",
                                           crowded, Straight + "|0,0,9,9"}) {
        TPXToneCurves curves = CurvesOf("0,9,255,255");
        EXPECT_THROW(curves.ReadString(text), EPXException) << text.toStdString();
        EXPECT_EQ(curves.Points(pxccRGB)[0].Y, 9);
    }
    // A single point, a word in place of a number, an odd value at the end and missing curves all
    // end as straight lines.
    EXPECT_EQ(CurvesOf(" 5,5| 0,x,255,255,7 |").ToString(), Straight);
}

TEST(ToneCurves, FilesHoldFullCurvesAndABrokenOneChangesNothing) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("curves.acv");
    CurvesOf("0,1,254,255").SaveToFile(name);
    QFile file(name);
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_EQ(file.readAll().toHex(), "00040005"
                                      "00020001000000ff00fe" +
                                          QByteArray("00020000000000ff00ff").repeated(4));

    TPXToneCurves full, read;
    for (int x = 1; x <= 30; ++x)
        for (const TPXCurveChannel channel : {pxccRGB, pxccRed, pxccGreen, pxccBlue})
            full.AddPoint(channel, {x * 8, x * 7 + channel});
    // The 30 added points and the two at the ends have filled the curve.
    EXPECT_EQ(full.AddPoint(pxccRed, {3, 3}), -1);
    full.SaveToFile(name);
    read.LoadFromFile(name);
    EXPECT_EQ(read.ToString(), full.ToString());

    ASSERT_TRUE(QFile::resize(name, 400));
    read = CurvesOf("0,9,255,255");
    EXPECT_THROW(read.LoadFromFile(name), EPXException);
    EXPECT_EQ(read.ToString(), CurvesOf("0,9,255,255").ToString());
}

}
