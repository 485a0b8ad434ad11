/*
 * Draws lines, figures, gradients and paths onto small bitmaps through a TPXCanvas and reads the
 * pixels back to judge the result. A test compares a whole picture with a stored PNG, looks at
 * chosen pixels, or takes the box around the dark ones. TSheet ties a bitmap to its canvas, so a
 * test sets pen and brush, draws, and then asks the same sheet what became visible. The Draw
 * functions serve the table of stored pictures. Several tests run once smooth and once plain,
 * because the two ways of drawing differ at the edges. Path bounds and gradient points are also
 * checked as bare numbers, without drawing.
 */
#include "bitmap/pxgdiplus.h"

#include <cmath>
#include <fstream>
#include <sstream>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "support/missing_block.h"
#include "support/pictures.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

constexpr int kSize = 120;

// A white bitmap with a smooth canvas that draws black lines.
struct TSheet {
    explicit TSheet(int width = kSize, int height = kSize, bool antiAlias = true, bool useGDIPlus = true)
        : Bitmap(width, height, pf24bit), Canvas(Bitmap.Canvas(), antiAlias, useGDIPlus) {
        // Outline and fill get different colours, so a test can tell from one pixel which of them
        // painted it.
        Canvas.Pen().SetColor(clBlack);
        Canvas.Brush().SetColor(clRed);
    }
    TColor At(int x, int y) { return FromQRgb(Bitmap.AsImage().pixel(x, y)); }
    // Returns the box around the visibly painted pixels. The limit of 160 takes in black that
    // covers a bit over a third of a white pixel, and also the red fill, whose grey value is 87. A
    // blank sheet gives a null rectangle.
    QRect Ink() const {
        QImage image = Bitmap.AsImage();
        QRect ink;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                if (qGray(image.pixel(x, y)) < 160)
                    ink |= QRect(x, y, 1, 1);
        return ink;
    }

    // Must stay before Canvas: members are built in the order of declaration, and the canvas is
    // made from this bitmap. It also outlives the canvas, as destruction runs the other way.
    TBitmap Bitmap;
    TPXCanvas Canvas;
};

void DrawFan(TPXCanvas& canvas, float width) {
    canvas.Pen().SetWidth(width);
    for (int i = 0; i < 12; ++i) {
        // The 7 degrees keep the twelve lines off the axes: they lie at 7, 37, 67 and so on up to
        // 337, so none is exactly horizontal or vertical.
        double angle = (i * 30 + 7) * M_PI / 180;
        canvas.DrawLine(60 + 12 * std::cos(angle), 60 + 12 * std::sin(angle), 60 + 55 * std::cos(angle),
                        60 + 55 * std::sin(angle));
    }
}

void DrawDashes(TPXCanvas& canvas) {
    canvas.Pen().SetWidth(3);
    int y = 10;
    for (TPXGPPenStyle style :
         {pxgpSolid, pxgpDash, pxgpDot, pxgpDashDot, pxgpDashDotDot, pxgpWideDash, pxgpNarrowDash}) {
        canvas.Pen().SetStyle(GPPenStyleToPenStyle(style));
        // The line falls by 4 pixels on its way, so the dashes are also tested on a slope. The
        // seven styles start at y = 10, 25 and so on to 100, which still fits a sheet of 120.
        canvas.DrawLine(5, y, 112, y + 4);
        y += 15;
    }
}

void DrawJoins(TPXCanvas& canvas) {
    canvas.Pen().SetWidth(9);
    int y = 0;
    for (TPXCanvasPenLineJoin join : {pxljMiter, pxljBevel, pxljRound}) {
        canvas.Pen().SetLineJoin(join);
        canvas.Polyline(
            std::array{TPoint{10, y + 30}, TPoint{45, y + 10}, TPoint{80, y + 30}, TPoint{110, y + 12}});
        y += 38;
    }
}

void DrawPies(TPXCanvas& canvas) {
    canvas.Pen().SetWidth(2);
    // The pairs include negative angles and a pair that adds up to 500, more than a full turn.
    // Column and row come from i % 2 and i / 2: the last pie, i = 3, starts at 65, 65.
    const int angles[][2] = {{0, 60}, {40, 200}, {-30, -100}, {200, 300}};
    for (int i = 0; i < 4; ++i)
        canvas.Pie(5 + i % 2 * 60, 10 + i / 2 * 55, 50, 30, angles[i][0], angles[i][1]);
}

void DrawEllipses(TPXCanvas& canvas) {
    // A circle, a wide and a tall ellipse, and a circle of odd size, whose centre falls on half a
    // pixel.
    const int sizes[][2] = {{50, 50}, {50, 20}, {20, 50}, {51, 51}};
    for (int i = 0; i < 4; ++i) {
        int x = 4 + i % 2 * 58, y = 4 + i / 2 * 58;
        canvas.Ellipse(x, y, x + sizes[i][0], y + sizes[i][1]);
    }
}

// Returns paths as numbers: a letter and its arguments on each line, an empty line after each path.
void DrawPaths(TPXCanvas& canvas) {
    canvas.Pen().SetWidth(3);
    canvas.Pen().SetLineJoin(pxljBevel);
    canvas.Brush().SetFillMode(pxfmFillModeWinding);
    std::ifstream text(TestData("canvas/paths.txt").toStdString());
    // Both arrays run in parallel: a line with a point adds one entry to each, and they are
    // cleared together.
    TPXDPointArray points;
    TPXPointFormatArray formats;
    for (std::string line; std::getline(text, line);) {
        std::istringstream numbers(line);
        char letter = 0;
        // Reading a letter fails on an empty line, and that is what draws the collected path. The
        // last path in the file therefore needs an empty line after it as well.
        if (!(numbers >> letter)) {
            canvas.DrawLinesPath(points, formats);
            points.clear();
            formats.clear();
            continue;
        }
        // Z has no point of its own. It marks the point before it, so it can't be the first line
        // of a path: back() needs an entry.
        if (letter == 'Z') {
            formats.back().ClosePath = true;
            continue;
        }
        TPXPointFormat f;
        // Letters other than M, L, C and Q end up as arcs, but the arc's numbers are read for A
        // alone.
        f.Action = letter == 'M'   ? pxpaMoveTo
                   : letter == 'L' ? pxpaLineTo
                   : letter == 'C' ? pxpaBezierCurveTo
                   : letter == 'Q' ? pxpaQuadraticCurveTo
                                   : pxpaArcTo;
        if (letter == 'C')
            numbers >> f.CurveX1 >> f.CurveY1 >> f.CurveX2 >> f.CurveY2;
        if (letter == 'Q')
            numbers >> f.CurveX1 >> f.CurveY1;
        // The order is that of an SVG arc: two radii, the tilt, then the flags for the large arc
        // and the direction, written as 0 or 1.
        if (letter == 'A')
            numbers >> f.CurveX1 >> f.CurveY1 >> f.CurveX2 >> f.ArcLarge >> f.ArcSweepCW;
        // The end point closes the line of numbers. "Q 10 20 30 40" bends towards 10, 20 and ends
        // at 30, 40.
        TDPoint p;
        numbers >> p.X >> p.Y;
        points.push_back(p);
        formats.push_back(f);
    }
}

}

TEST(Canvas, DrawsWhatOtherProgramsDraw) {
    const struct {
        const char* name;
        int width;
        int height;
        // Takes plain functions as well as the lambdas that fix the width of the fan.
        std::function<void(TPXCanvas&)> draw;
    } sheets[] = {
        {"thin_lines", kSize, kSize, [](TPXCanvas& c) { DrawFan(c, 1); }},
        {"wide_lines", kSize, kSize, [](TPXCanvas& c) { DrawFan(c, 5); }},
        {"dashes", kSize, kSize, DrawDashes},
        {"joins", kSize, kSize, DrawJoins},
        {"pies", kSize, kSize, DrawPies},
        {"ellipses", kSize, kSize, DrawEllipses},
        {"paths", 360, 300, DrawPaths},
    };
    for (const auto& s : sheets) {
        TSheet sheet(s.width, s.height);
        s.draw(sheet.Canvas);
        // The name of the row also picks the stored picture, so a new row needs a PNG of that name
        // and of the same size as its sheet.
        TDifference d =
            Difference(sheet.Bitmap.AsImage(), QImage(TestData(QString("canvas/%1.png").arg(s.name))));
        EXPECT_LT(d.Mean, 0.6) << s.name;
        EXPECT_LT(d.Share, 0.005) << s.name; // the edges of curves
    }
}

TEST(Canvas, RectanglesLeaveOutTheirLastPixelWhenSmooth) {
    for (bool smooth : {true, false}) {
        // Smoothing and GDI+ are switched together here, which compares the two ways of drawing
        // and not just two settings of one.
        TSheet sheet(30, 30, smooth, smooth);
        // From 10 to 20, the smooth fill ends with pixel 18 and the plain one with pixel 19. Pixel
        // 20 belongs to neither.
        sheet.Canvas.FillRect({10, 10, 20, 20});
        EXPECT_EQ(sheet.At(10, 10), clRed);
        EXPECT_EQ(sheet.At(18, 18), clRed);
        EXPECT_EQ(sheet.At(19, 19), smooth ? clWhite : clRed);
        EXPECT_EQ(sheet.At(20, 20), clWhite);
    }
    // The outline covers the same pixels with and without smoothing.
    for (bool smooth : {true, false}) {
        TSheet sheet(30, 30, smooth, smooth);
        sheet.Canvas.Rectangle(10, 10, 20, 20);
        EXPECT_EQ(sheet.At(10, 12), clBlack);
        EXPECT_EQ(sheet.At(19, 12), clBlack);
        EXPECT_EQ(sheet.At(20, 12), clWhite);
        EXPECT_EQ(sheet.At(12, 12), clRed);
    }
}

TEST(Canvas, RoundRectanglesWithoutCornersAreRectangles) {
    TSheet sheet(40, 40);
    sheet.Canvas.RoundRect(5, 5, 25, 25, 0, 0);
    EXPECT_EQ(sheet.At(5, 5), clBlack);
    EXPECT_EQ(sheet.At(24, 24), clBlack);
    EXPECT_EQ(sheet.At(15, 15), clRed);
    TSheet round(40, 40);
    // Here the corners are curved, so the corner pixel of the box lies outside the figure and
    // stays white.
    round.Canvas.RoundRect(5, 5, 35, 35, 20, 20);
    EXPECT_EQ(round.At(5, 5), clWhite);
    EXPECT_EQ(round.At(15, 15), clRed);
}

TEST(Canvas, RoundRectanglesHaveNoTipsWhereTheirCornersMeet) {
    // A corner of 30 is larger than any of these boxes, the widest being 27, and a corner of 20 is
    // larger than the smallest, 13. The arcs then have to share too little room.
    for (const int size : {12, 20, 21, 26})
        for (const int corner : {20, 30}) {
            TSheet sheet(60, 60);
            sheet.Canvas.Pen().SetWidth(8);
            sheet.Canvas.RoundRect(15, 15, 16 + size, 16 + size, corner, corner);
            // The pen of 8 reaches 4 pixels beyond the box. For size 12 the box runs from 15 to
            // 28, so ink may reach 32, the last pixel of the allowed square. A blank sheet fails
            // too, because QRect never contains a null rectangle.
            EXPECT_TRUE(QRect(10, 10, size + 11, size + 11).contains(sheet.Ink())) << size << ' ' << corner;
        }
}

TEST(Canvas, ArcsBetweenRaysAndOfARadius) {
    // Opposite rays make half an ellipse, here the upper one.
    TSheet sheet;
    sheet.Canvas.Pie({20, 20, 100, 100}, {100, 60}, {20, 60});
    QRect ink = sheet.Ink();
    // Half of the 80 pixel high figure is 40, plus the line. 46 leaves room for that but not for a
    // whole ellipse, while the width must remain complete.
    EXPECT_LE(ink.height(), 46);
    EXPECT_GE(ink.width(), 78);

    TRect untouched{1, 2, 3, 4};
    // Neither call describes an arc: a circle of radius 5 can't span a distance of 11, and two
    // equal ends give no direction. The rectangle has to come back as it was.
    TPXCanvas::ExtendByArc(untouched, 0, 0, 11, 0, 5, false);
    TPXCanvas::ExtendByArc(untouched, 7, 7, 7, 7, 5, false);
    EXPECT_EQ(untouched, (TRect{1, 2, 3, 4}));
    TSheet arc;
    // The ends are 80 apart, less than the diameter of 100, so this arc does exist and must reach
    // both of them.
    arc.Canvas.Arc(20, 60, 100, 60, 50, false);
    EXPECT_TRUE(arc.Ink().contains(21, 59) && arc.Ink().contains(99, 59));
    // A curved line without a bend is straight.
    TSheet line;
    line.Canvas.DrawCurvedLine(10, 20, 60, 20, 0);
    EXPECT_EQ(line.Ink().height(), 1);
}

TEST(Canvas, GradientsRunWhereTheirBoxLies) {
    TSheet sheet(60, 20);
    // The rectangle lies partly left of the canvas. The gradient is brightest in its middle.
    sheet.Canvas.GradientFillRect({-40, 0, 41, 21}, clBlack, clWhite, gpgHorzCenter);
    // The middle of the box is at x = 0.5, hence almost white at pixel 0 and almost black at 38,
    // near its right end. Were the box first cut to the canvas, the bright middle would move to
    // about 20. The colours are grey, so one byte of them is enough.
    EXPECT_EQ(sheet.At(0, 10) & 0xF0, 0xF0u);
    EXPECT_LT(sheet.At(38, 10) & 0xFF, 0x20u);
    // The gradient belonged to that one call, and the brush must be as it was before.
    EXPECT_FALSE(sheet.Canvas.Brush().HasGradient());
    EXPECT_EQ(sheet.Canvas.Brush().Color(), clRed);
    // A gradient without a length shows its first colour.
    sheet.Canvas.Brush().SetGradient(gpgHorzCenter, {50, 0, 51, 9});
    sheet.Canvas.FillRect({50, 0, 55, 21});
    EXPECT_EQ(sheet.At(52, 10), clRed);
}

TEST(Canvas, PensAndBrushesKeepWhatTheyWereTold) {
    TSheet sheet(20, 20);
    TPXCanvas& canvas = sheet.Canvas;
    canvas.Pen().SetMode(pmNot);
    EXPECT_EQ(canvas.Pen().Mode(), pmNot);
    canvas.Brush().SetStyle(bsClear);
    // The colour is set after the style, which shows that a new colour does not turn a clear brush
    // into a filling one.
    canvas.Brush().SetColor(clBlue);
    EXPECT_EQ(canvas.GDICanvas().Brush().Style(), bsClear);
    // With clNone for fill and border nothing is painted, and the call must hand back the brush as
    // clear as it was.
    canvas.RectangleEx(0, 0, 10, 10, clNone, 3, 255, clNone, 255);
    EXPECT_EQ(canvas.Brush().Style(), bsClear);
    EXPECT_EQ(sheet.At(0, 0), clWhite);

    TPXGradientPoints left = CalcGradientPoints(gpgLeft, {0, 0, 100, 50});
    // This gradient starts 75 pixels, three quarters of the width, before the box. At the left
    // edge it has already gone 75 of 175, about 43 %, of its way.
    EXPECT_EQ(left.P1, QPointF(-75, 0));
    EXPECT_EQ(left.P2, QPointF(100, 0));

    // A hatch is drawn over its back colour.
    canvas.Brush().SetColor(clBlack);
    canvas.Brush().SetStyle(bsHorizontal);
    canvas.Brush().SetBackColor(clYellow);
    // 255 means opaque. With less, the white sheet would mix into the yellow and the set below
    // would hold another colour.
    canvas.Brush().SetBackTransparency(255);
    canvas.FillRect({0, 0, 21, 21});
    // Horizontal lines cross this column, so 16 rows must show both colours, and no blend of them.
    std::set<TColor> colors;
    for (int y = 0; y < 16; ++y)
        colors.insert(sheet.At(3, y));
    EXPECT_EQ(colors, (std::set<TColor>{clBlack, clYellow}));
}

TEST(Canvas, TransformsEndWithTheCanvas) {
    for (bool smooth : {true, false}) {
        TBitmap bitmap(40, 40, pf24bit);
        {
            TPXCanvas canvas(bitmap.Canvas(), true, smooth);
            // Shifts are cut towards zero: 10.7 becomes 10, where rounding gives 11, and -3.2
            // becomes -3, where rounding down gives -4.
            canvas.Translate(10.7, -3.2);
            EXPECT_EQ(bitmap.Canvas().Transform(), QTransform::fromTranslate(10, -3));
            canvas.ResetTransform();
            canvas.Translate(5, 5);
            canvas.FillRect({0, 0, 4, 4}, clRed);
            EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(5, 5)), clRed);
        }
        // The canvas went away with its shift of 5, 5 still set. A pixel set at 0, 0 lands there
        // only if the destructor took the shift back.
        bitmap.Canvas().SetPixels(0, 0, clBlue);
        EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(0, 0)), clBlue);
    }
}

TEST(Canvas, SubPathsAreDrawnApart) {
    // A point with this value in both coordinates separates two figures and is not a corner
    // itself.
    const TDPoint marker(PathBreak, PathBreak);
    const TPXDPointArray squares{{5, 5},  {15, 5}, {15, 15}, {5, 15}, marker,
                                 {25, 5}, {35, 5}, {35, 15}, {25, 15}};
    for (bool smooth : {true, false}) {
        TSheet sheet(40, 20, smooth, smooth);
        sheet.Canvas.PolygonD(squares);
        EXPECT_EQ(sheet.At(10, 10), clRed);
        EXPECT_EQ(sheet.At(20, 10), clWhite);
        EXPECT_EQ(sheet.At(30, 10), clRed);
    }
    // Smoothing can't bend a line between two points, but the line stays.
    TSheet line(40, 20);
    line.Canvas.DrawDPointsPolyline(TPXDPointArray{{5, 10}, {30, 10}}, false, 50, {0, 0, 40, 20});
    EXPECT_GT(line.Ink().width(), 22);
}

TEST(Canvas, PathBounds) {
    const TPXPointFormat lineTo = CreatePointFormat(pxpaLineTo);
    const TDPoint marker(PathClose, PathClose);
    // The first point is a move whatever its format says, so no line comes from the origin.
    TSheet sheet(60, 60);
    sheet.Canvas.Brush().SetStyle(bsClear);
    // Without that rule the box of the ink would begin near 0 instead of 40.
    sheet.Canvas.DrawLinesPath(TPXDPointArray{{40, 40}, {50, 40}, {50, 50}},
                               TPXPointFormatArray{lineTo, lineTo, lineTo});
    EXPECT_GE(sheet.Ink().left(), 39);
    // The marker has a format like any other point but must not widen the box.
    EXPECT_EQ(GetFormattedPathBounds(TPXDPointArray{{40, 40}, {50, 45}, marker},
                                     TPXPointFormatArray{lineTo, lineTo, lineTo}),
              TDRect(40, 40, 50, 45));
    // The control points 0, 90 and 20, 5 count in full, although the curve itself does not reach
    // them. The box is thus an outer limit, not the tightest one.
    TPXPointFormat curve = CreatePointFormat(pxpaBezierCurveTo, false, 0, 90, 20, 5);
    EXPECT_EQ(GetFormattedPathBounds(TPXDPointArray{{40, 40}, {50, 45}}, TPXPointFormatArray{lineTo, curve}),
              TDRect(0, 5, 50, 90));
    // A small part of a large circle, and a tilted ellipse
    const auto arc = [](double x, double y, double tilt) {
        return CreatePointFormat(pxpaArcTo, false, x, y, tilt, 0, false, true);
    };
    // Over a chord of 520, a circle of radius 6000 rises by 260² / 12000, about 5.6. The top is at
    // 294.4 and is rounded outwards to 294.
    EXPECT_EQ(GetFormattedPathBounds(TPXDPointArray{{40, 300}, {560, 300}},
                                     TPXPointFormatArray{lineTo, arc(6000, 6000, 0)}),
              TDRect(40, 294, 560, 300));
    // The long radius is 42.4, half the distance between 20, 20 and 80, 80, so two such arcs make
    // a whole ellipse. It reaches sqrt((1800 + 100) / 2) = 30.8 to each side of 50, from 19.2 to
    // 80.8, which is rounded outwards to 19 and 81.
    const TPXPointFormat half = arc(std::sqrt(2 * 30 * 30), 10, 45);
    EXPECT_EQ(GetFormattedPathBounds(TPXDPointArray{{20, 20}, {80, 80}, {20, 20}},
                                     TPXPointFormatArray{lineTo, half, half}),
              TDRect(19, 19, 81, 81));
    EXPECT_THROW(GetFormattedPathBounds({}, {}), EPXException);
}

// The fourth byte is 0 in most 32-bit pictures.
TEST(Canvas, AFourthByteThatIsNoAlphaHidesNothing) {
    TPXBitmap image(300, 200, px32RGB, clYellow);
    // Yellow lines on yellow must leave no trace, so a pixel that loses its colour while being
    // drawn over stands out.
    image.PXCanvas().Pen().SetColor(clYellow);
    image.PXCanvas().DrawLine(20, 20, 100, 30);
    image.PXCanvas().DrawLine(90, 160, 170, 20);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 300; ++x)
            ASSERT_EQ(image.Pixels(x, y).ToColor(), clYellow) << x << ", " << y;
}

TEST(Canvas, ALineLeavesThePixelsBesideItInEveryFormat) {
    for (const TPXPixelFormat format : {px1g, px8g, px8p, px24RGB, px32RGB})
        for (const bool smooth : {false, true}) {
            TPXBitmap image(120, 80, px24RGB, clWhite);
            image.SetPixelFormat(format);
            // The canvas is a temporary and ends with this statement, before the pixels are read.
            TPXCanvas(image.Canvas(), smooth).DrawLine(10, 20, 110, 50);
            for (int y = 0; y < 80; ++y)
                for (int x = 0; x < 120; ++x) {
                    // distance to the line through both ends, which goes on beyond them
                    const double beside = std::abs((x - 10) * 30 - (y - 20) * 100) / std::hypot(100, 30);
                    const int level = image.Pixels(x, y).g;
                    // The formula is a cross product divided by the length of the line. Pixel 60,
                    // 35 gives 0 and must be dark; 60, 37 gives 200 / 104.4 = 1.9 and must be
                    // white. Between 0.1 and 1.5 nothing is asked, as smoothing and format decide
                    // there.
                    if (beside > 1.5 || x < 8 || x > 112) {
                        ASSERT_EQ(level, 255) << format << smooth << " at " << x << ", " << y;
                    } else if (beside < 0.1 && x > 12 && x < 108) {
                        ASSERT_LT(level, 128) << format << smooth << " at " << x << ", " << y;
                    }
                }
        }
}

TEST(Canvas, EachEndOfALineHasItsOwnCap) {
    const struct {
        TPXCanvasPenLineCap Cap;
        // One point inside and one just outside the cap, for a line that ends at 80, 60 and
        // reaches 10 pixels to each side. The round cap holds 85, 66, at a distance of 7.8, but
        // not 89, 69, at 12.7.
        QPoint Painted, Spared;
    } cases[] = {{pxlcSquare, {88, 68}, {92, 60}},      {pxlcRound, {85, 66}, {89, 69}},
                 {pxlcTriangle, {87, 60}, {86, 67}},    {pxlcSquareAnchor, {92, 72}, {96, 60}},
                 {pxlcRoundAnchor, {92, 72}, {97, 77}}, {pxlcDiamondAnchor, {80, 77}, {92, 72}},
                 {pxlcArrowAnchor, {65, 76}, {90, 68}}};
    for (const auto& c : cases) {
        TSheet sheet;
        sheet.Canvas.Pen().SetWidth(20);
        // Half transparent, so a cap painted over the line in a second go would show as a darker
        // patch.
        sheet.Canvas.Pen().SetTransparency(128);
        sheet.Canvas.Pen().SetLineEndCap(c.Cap);
        sheet.Canvas.DrawLine(30, 60, 80, 60);
        const TColor line = sheet.At(40, 60);
        EXPECT_EQ(sheet.At(c.Painted.x(), c.Painted.y()), line) << int(c.Cap);
        // This point lies on the line just before its end, where an anchor overlaps it. Both must
        // have been painted as one shape.
        EXPECT_EQ(sheet.At(77, 60), line) << int(c.Cap);
        EXPECT_EQ(sheet.At(c.Spared.x(), c.Spared.y()), clWhite) << int(c.Cap);
        // The start at x = 30 was given no cap, so nothing may stick out before it.
        EXPECT_EQ(sheet.At(27, 60), clWhite) << int(c.Cap);
    }
}

#ifdef PIXOLAN_MISSING_BLOCK
// Smooth figures are first drawn into a picture of their own, if there is enough memory.
TEST(Canvas, FiguresLieInPlaceWhenMemoryIsShort) {
    TSheet usual(400, 400), tight(400, 400);
    // The ellipse lies far from 0, 0, so a picture put back at the wrong place would move the box
    // of the ink.
    const auto draw = [](TSheet& sheet) { sheet.Canvas.Ellipse(150, 120, 370, 360); };
    draw(usual);
    {
        // The shortage lasts as long as this object. The inner block ends it before the two sheets
        // are read and compared.
        const TMissingBlock memory(0, 100'000, INT_MAX);
        draw(tight);
    }
    EXPECT_EQ(tight.Ink(), usual.Ink());
}
#endif
