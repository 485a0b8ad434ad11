/*
 * Draws shapes, polylines, texts, lines and angles on a white sheet and judges them by their
 * pixels. Most tests compare the rectangle around the ink with the box that was asked for, and
 * pick single pixels to tell border, fill and background apart. Others call the same functions for
 * measuring, which has to give the same sizes and leave the sheet blank. Three tests take the
 * placed geometry without a canvas, or compare processor times.
 */
#include "bitmap/pxxCanvasUtils.h"

#include <QPainter>
#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"
#include "support/ink.h"
#include "support/processor_time.h"

using namespace pixolan;

namespace {

struct TSheet {
    TSheet() : Bitmap(400, 300, pf24bit), Canvas(Bitmap.Canvas()) {
        Font.SetName("Arial");
        Font.SetHeight(-20);
        Canvas.Font() = Font;
    }
    // Returns the smallest rectangle around all pixels that aren't white.
    TRect Ink() const {
        // Bounds adds the size to the corner, so Right and Bottom lie one past the last inked
        // pixel: ink from column 20 to 219 gives Right = 220.
        const QRect ink = InkOf(Bitmap.AsImage(), 200);
        return Bounds(ink.x(), ink.y(), ink.width(), ink.height());
    }
    TColor At(int x, int y) const { return FromQRgb(Bitmap.AsImage().pixel(x, y)); }

    // Canvas is made from Bitmap.Canvas(), and members are initialized in the order of their
    // declaration, so Bitmap has to stay first.
    TBitmap Bitmap;
    TPXCanvas Canvas;
    TFont Font;
};

void ExpectNear(const TRect& a, const TRect& b, int tolerance, const char* what) {
    EXPECT_NEAR(a.Left, b.Left, tolerance) << what;
    EXPECT_NEAR(a.Top, b.Top, tolerance) << what;
    EXPECT_NEAR(a.Right, b.Right, tolerance) << what;
    EXPECT_NEAR(a.Bottom, b.Bottom, tolerance) << what;
}

// Border and fill differ in colour so that a single pixel tells which of them covers it.
TPXFrameStyle Filled(TPXShape shape, int border = 4) {
    TPXFrameStyle figure;
    figure.Shape = shape;
    figure.Border = {.Color = clNavy, .Width = border};
    figure.Fill.Color = clRed;
    return figure;
}

}

TEST(DrawingEngine, ShapesFillTheirBox) {
    const struct {
        // With a ratio of 1 the heart takes a square of the box height, 100 by 100, in the middle:
        // 20 + (200 - 100) / 2 = 70 is its left edge. The others, turned or not, are stretched to
        // the full box.
        const char* name;
        TPXShape shape;
        int angle;
        double ratio;
        TRect ink; // in the box (20, 30) to (220, 130)
    } cases[] = {
        {"plain rectangle", pxsRectangle, 0, 0, {20, 30, 220, 130}},
        {"ellipse", pxsEllipse, 0, 0, {20, 30, 220, 130}},
        {"outline", pxsHeart, 0, 0, {20, 30, 220, 130}},
        {"quarter turn", pxsArrowUp, 90, 0, {20, 30, 220, 130}},
        {"turned and stretched", pxsStar5, 45, 0, {20, 30, 220, 130}},
        {"proportions kept", pxsHeart, 0, 1, {70, 30, 170, 130}},
    };
    for (const auto& c : cases) {
        TSheet sheet;
        TPXFrameStyle figure = Filled(c.shape);
        figure.Angle = c.angle;
        figure.AspectRatio = c.ratio;
        sheet.Canvas.AdvancedDrawShape(20, 30, 200, 100, figure, false);
        ExpectNear(sheet.Ink(), c.ink, 2, c.name);
    }
    TSheet sheet;
    // With these flags the call just measures. It returns the square that the star would take with
    // its proportions kept, and the sheet stays blank.
    EXPECT_EQ(sheet.Canvas.AdvancedDrawShape(20, 30, 200, 100, Filled(pxsStar5), true, true, true),
              (TSize{100, 100}));
    EXPECT_TRUE(sheet.Ink().IsEmpty());
}

TEST(DrawingEngine, FiguresWithoutRoomInsideTheirLineAreFilledByIt) {
    // The line is as wide as the box, so nothing is left for the fill. The box must still be
    // covered to its edges, with the colour of the line in its middle, rather than the figure
    // vanishing or growing.
    const auto expectSpot = [](const char* what, const std::function<void(TPXCanvas&, const TRect&)>& draw) {
        TSheet sheet;
        const TRect box = Bounds(20, 30, 10, 10);
        draw(sheet.Canvas, box);
        ExpectNear(sheet.Ink(), box, 1, what);
        EXPECT_EQ(sheet.At(25, 35), clNavy) << what;
    };
    for (const TPXShape shape : {pxsRectangle, pxsEllipse, pxsRoundRect, pxsStar5})
        for (const int angle : {0, 90})
            expectSpot("shape", [&](TPXCanvas& canvas, const TRect& box) {
                TPXFrameStyle figure = Filled(shape, 10);
                figure.Angle = angle;
                DrawShapeOnCanvas(canvas, box, figure, {});
                EXPECT_GT(GetDPointsBounds(PlaceShape(box, figure)).Width(), 0) << "files would miss it";
            });
    TPXDPointsList zigzag;
    zigzag.SetPoints(TPXDPointArray{{0, 0}, {50, 9}, {0, 20}, {50, 30}});
    const TPXLineStyle wide{.Color = clNavy, .Width = 10};
    expectSpot("polyline", [&](TPXCanvas& canvas, const TRect& box) {
        DrawPolylineOnCanvas(canvas, box, zigzag, {.Closed = true, .Line = wide}, {});
    });
    for (const int angle : {0, 30, 90})
        EXPECT_GT(
            PlacePolyline({0, 0, 10, 10}, zigzag, {.Line = wide, .Angle = angle}).GetPointsRange().Width(), 0)
            << "files would miss it when it is turned by " << angle;

    // The first point of a line that is still being drawn doesn't make a line yet.
    TSheet sheet;
    TPXDPointsList first;
    first.SetPoints(TPXDPointArray{{5, 5}});
    DrawPolylineOnCanvas(sheet.Canvas, {0, 0, 100, 100}, first, {.Line = {.Color = clNavy, .Width = 10}}, {});
    EXPECT_TRUE(sheet.Ink().IsEmpty());
}

TEST(DrawingEngine, WideLinesLeaveNeitherHolesNorCorners) {
    // isFilled tells whether the line alone covers the middle. It does when twice its width
    // exceeds the height: 2 * 16 > 30, 2 * 24 > 40 and 2 * 14 > 24, but 2 * 5 < 25 leaves room for
    // the red fill.
    const struct {
        TPXShape shape;
        TSize size;
        int line;
        bool isFilled;
    } cases[] = {{pxsRoundRect, {58, 25}, 5, false},
                 {pxsRoundRect, {30, 30}, 16, true},
                 {pxsEllipse, {40, 40}, 24, true},
                 {pxsEllipse, {40, 24}, 14, true}};
    for (const auto& c : cases) {
        TSheet sheet;
        TPXFrameStyle figure = Filled(c.shape, c.line);
        const TRect box = Bounds(20, 30, c.size.Width, c.size.Height);
        DrawShapeOnCanvas(sheet.Canvas, box, figure, {});
        ExpectNear(sheet.Ink(), box, 1, "size");
        // One pixel inside the corner of the box the sheet must still be white, or the wide line
        // has made the round figure square.
        EXPECT_EQ(sheet.At(box.Left + 1, box.Top + 1), clWhite) << c.shape << " has corners";
        EXPECT_EQ(sheet.At((box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2),
                  c.isFilled ? clNavy : clRed)
            << c.shape << " " << c.line;
    }
}

TEST(DrawingEngine, StraightLinesAreSeenWhole) {
    for (const int width : {1, 3, 9})
        for (const int angle : {0, 90, 180, 270})
            for (const bool isUpright : {true, false}) {
                TSheet sheet;
                TPXDPointsList line;
                line.SetPoints(TPXDPointArray{{0, 0}, isUpright ? TDPoint(0, 50) : TDPoint(50, 0)});
                // The box is longer than the line by one line width, half of it at each end. The
                // line ends flat at its points, so its ink is 50 long and not 50 + width.
                const TRect box =
                    isUpright ? Bounds(20, 30, width, 50 + width) : Bounds(20, 30, 50 + width, width);
                // A straight line has no proportions, so the ratio doesn't count.
                const double ratio = angle == 180 ? 9 : 0;
                DrawPolylineOnCanvas(
                    sheet.Canvas, box, line,
                    {.Line = {.Color = clNavy, .Width = width}, .Angle = angle, .AspectRatio = ratio}, {});
                // A quarter turn can swap the sides, so the shorter one is taken as the thickness,
                // which must be exact, and the longer one as the length.
                const TRect ink = sheet.Ink();
                EXPECT_EQ(std::min(ink.Width(), ink.Height()), width) << angle;
                EXPECT_NEAR(std::max(ink.Width(), ink.Height()), 50, 1) << angle;
            }
}

TEST(DrawingEngine, PolylinesScaleWithTheZoomAndKeepTheirPoints) {
    TSheet sheet;
    TPXDPointsList points, drawn;
    points.SetPoints(TPXDPointArray{{0, 0}, {10, 0}, {10, 10}});
    TPXPolylineStyle style{.Closed = true, .Line = {.Color = clBlack, .Width = 5}, .Fill = {.Color = clRed}};
    DrawPolylineOnCanvas(sheet.Canvas, {20, 20, 221, 121}, points, style,
                         {.ZoomX = 2, .ZoomY = 2, .Mode = pxdmDrawAndKeep, .DrawnPoints = &drawn});
    ExpectNear(sheet.Ink(), {20, 20, 221, 121}, 1, "ten pixels wide inside the box");
    ASSERT_EQ(drawn.PointCount(), 3);
    // The corner is at 220 on the canvas. The zoomed line is 10 wide, so its centre lies 5 further
    // in, and dividing by the zoom gives 215 / 2 = 107.5. Kept points are thus in unzoomed
    // coordinates.
    EXPECT_NEAR(drawn.GetPoint(2).X, (20 + 200 - 5) / 2.0, 0.6);
    EXPECT_NEAR(drawn.GetPoint(2).Y, (20 + 100 - 5) / 2.0, 0.6);

    // A box without height has no proportions, but must not crash the program.
    DrawShapeOnCanvas(sheet.Canvas, {0, 0, 50, 0}, Filled(pxsHeart), {});
    // In a box that is all border, the gradient has no length.
    TPXFrameStyle thin = Filled(pxsRectangle, 10);
    thin.Fill.Color2 = clBlue;
    thin.Fill.Gradient = gpgHorzCenter;
    sheet.Canvas.AdvancedDrawShape(0, 0, 10, 30, thin, false);
}

TEST(DrawingEngine, ArcsAreTurnedAndStretchedWithTheirFigure) {
    const auto arc = [](double x, double y, double tilt) {
        return CreatePointFormat(pxpaArcTo, false, x, y, tilt, 0, false, true);
    };
    const TPXPointFormat move{pxpaMoveTo}, line{pxpaLineTo}, corner = arc(30, 30, 0), half = arc(60, 10, 45);
    // The first figure is a rectangle with four round corners of radius 30. The second is an
    // ellipse around (50, 50), tilted by 45 degrees and made of two halves. Its points are the
    // ends of the short axis: (7, 7) away from the centre is a distance of 9.9, about the radius
    // of 10.
    const std::pair<TPXDPointArray, TPXPointFormatArray> figures[] = {
        {{{30, 0}, {170, 0}, {200, 30}, {200, 70}, {170, 100}, {30, 100}, {0, 70}, {0, 30}, {30, 0}},
         {move, line, corner, line, corner, line, corner, line, corner}},
        {{{57, 43}, {43, 57}, {57, 43}}, {move, half, half}}};
    for (const auto& [points, formats] : figures) {
        // The same outline in short straight pieces serves as the reference. Turning and
        // stretching it moves points alone, while the arcs also need new radii and a new tilt.
        TPXDPointArray straight = FlattenFormattedPath(points, formats);
        straight.pop_back(); // the marker
        TPXPointFormatArray lines(straight.size(), line);
        lines.back().ClosePath = true;
        TPXDPointsList round(true), flat(true);
        round.SetPoints(points, formats);
        flat.SetPoints(straight, lines);
        // The second box squeezes the width and stretches the height, which turns the round
        // corners into ellipses.
        for (int angle : {0, 30, 90, 200})
            for (const TRect& box : {TRect{10, 10, 310, 110}, TRect{10, 10, 110, 260}}) {
                const auto drawn = [&](const TPXDPointsList& figure) {
                    QImage image(320, 270, QImage::Format_Grayscale8);
                    image.fill(0);
                    const TPXDPointsList placed = PlacePolyline(box, figure, {.Angle = angle});
                    QPainter(&image).fillPath(FormattedPath(placed.Points(), placed.Formats()), Qt::white);
                    return image;
                };
                const QImage expected = drawn(flat), image = drawn(round);
                int differing = 0;
                for (int y = 0; y < image.height(); ++y)
                    for (int x = 0; x < image.width(); ++x)
                        differing += image.pixel(x, y) != expected.pixel(x, y);
                // The straight pieces differ slightly from the true curve, so a few pixels along
                // the rim may change among the 86400 of the image.
                EXPECT_LT(differing, 100) << points.size() << " " << angle << " " << box.Width();
            }
    }
}

TEST(DrawingEngine, TextIsPlacedInItsBox) {
    TPXTextStyle style;
    // Where a flag is false, the text has to touch the opposite edge. The loop measures the gap on
    // that side.
    const struct {
        TPXAlignment align;
        TPXLayout layout;
        bool touchesLeft;
        bool touchesTop;
    } cases[] = {
        {pxjLeft, pxlTop, true, true},
        {pxjRight, pxlTop, false, true},
        {pxjLeft, pxlBottom, true, false},
        {pxjRight, pxlBottom, false, false},
    };
    const TRect box{40, 50, 340, 250};
    for (const auto& c : cases) {
        TSheet sheet;
        style.Align = c.align;
        style.Layout = c.layout;
        sheet.Canvas.AdvancedDrawText(40, 50, 300, 200, "Text", style);
        TRect ink = sheet.Ink();
        EXPECT_LT(c.touchesLeft ? ink.Left - box.Left : box.Right - ink.Right, 6) << c.align << c.layout;
        EXPECT_LT(c.touchesTop ? ink.Top - box.Top : box.Bottom - ink.Bottom, 8) << c.align << c.layout;
    }
    for (int angle : {0, 90, 30}) {
        TSheet sheet;
        TPXTextStyle centred;
        centred.Angle = angle;
        // Without descenders the ink of this text is even around its middle, so its centre can be
        // compared with that of the box: 40 + 300 / 2 = 190 and 50 + 200 / 2 = 150.
        sheet.Canvas.AdvancedDrawText(40, 50, 300, 200, "HHHH", centred);
        TRect ink = sheet.Ink();
        EXPECT_NEAR((ink.Left + ink.Right) / 2, 190, 4) << angle;
        EXPECT_NEAR((ink.Top + ink.Bottom) / 2, 150, 4) << angle;
    }
}

TEST(DrawingEngine, TextThatDoesNotFit) {
    const QString text = "several words in a narrow box";
    auto ink = [&](TPXTextOverflow overflow) {
        TSheet sheet;
        TPXTextStyle style;
        style.Overflow = overflow;
        sheet.Canvas.AdvancedDrawText(100, 100, 120, 40, text, style);
        return sheet.Ink();
    };
    TRect cut = ink(pxoTruncate), shrunk = ink(pxoShrink);
    // Both texts have to stay within the box from 100 to 220, give or take a pixel. The least
    // width of 80 rules out that the text fits just because hardly anything was drawn.
    EXPECT_TRUE(cut.Left >= 99 && cut.Right <= 221 && cut.Width() > 80);
    EXPECT_TRUE(shrunk.Left >= 99 && shrunk.Right <= 221 && shrunk.Width() > 80);
    EXPECT_LT(shrunk.Height(), cut.Height());
    EXPECT_TRUE(ink(pxoHide).IsEmpty());

    // Text at a distant place of a large scan has the same size as any other.
    TSheet sheet;
    TSize near = sheet.Canvas.AdvancedDrawText(0, 0, 0, 0, "Text", {}, {}, true, true);
    TSize far = sheet.Canvas.AdvancedDrawText(20000, 15000, 0, 0, "Text", {}, {}, true, true);
    EXPECT_EQ(near, far);
    EXPECT_LT(far.Width, 100);

    // Cutting a long label takes a few measurements, not one for each character.
    QString endless(20000, 'x');
    auto measure = [&](auto&& call) {
        const TProcessorTime taken;
        call();
        return taken.Seconds();
    };
    // Measuring the whole text once gives a yardstick that doesn't depend on the speed of the
    // machine.
    auto once = measure([&] { sheet.Canvas.TextWidth(endless); });
    auto cutting = measure([&] { sheet.Canvas.AdvancedDrawText(0, 0, 100, 30, endless, {}); });
    // Trying each length of 20000 characters would cost about 10000 times the whole measurement,
    // since the tries are half as long on average. Halving the range needs about 15 tries, far
    // below the limit of 500.
    EXPECT_LT(cutting, once * 500);
}

TEST(DrawingEngine, LinesReportWhatTheyCover) {
    const struct {
        const char* name;
        TPoint from;
        TPoint to;
        TPXLineEnds ends;
        double curve;
        TPXLineLabelPos label;
    } cases[] = {
        {"plain", {50, 50}, {250, 150}, {}, 0, pxlpHide},
        {"level", {50, 50}, {250, 50}, {}, 0, pxlpHide},
        {"arrows", {50, 50}, {250, 150}, {pxesArrow, pxesArrow, 20}, 0, pxlpHide},
        {"decorated", {250, 150}, {80, 80}, {pxesCircle, pxesDiamond, 20}, 0, pxlpHide},
        {"bent", {100, 150}, {250, 150}, {pxesNone, pxesArrow, 20}, -1, pxlpHide},
        {"label at its start", {100, 80}, {250, 150}, {pxesArrow, pxesNone, 20}, 0, pxlpAtStart},
        {"label above", {100, 80}, {250, 150}, {}, 0, pxlpAbove},
    };
    for (const auto& c : cases) {
        TSheet sheet;
        TPXLabelStyle label;
        label.Position = c.label;
        label.Text = "12 mm";
        TPXLineStyle line{.Color = clBlack, .Width = 3};
        TRect covered = sheet.Canvas.AdvancedDrawLine(c.from, c.to, line, c.ends, c.curve, label);
        TRect ink = sheet.Ink();
        EXPECT_FALSE(ink.IsEmpty()) << c.name;
        // The returned rectangle includes its last row and column, while that of the ink ends one
        // past them, hence the + 1. The union of both equals the returned one just when no ink
        // lies outside.
        TRect both{std::min(covered.Left, ink.Left), std::min(covered.Top, ink.Top),
                   std::max(covered.Right + 1, ink.Right), std::max(covered.Bottom + 1, ink.Bottom)};
        EXPECT_EQ(both, (TRect{covered.Left, covered.Top, covered.Right + 1, covered.Bottom + 1})) << c.name;
        TSheet empty;
        // The two flags at the end turn the call into a measurement, which must give the same
        // rectangle without leaving ink.
        EXPECT_EQ(empty.Canvas.AdvancedDrawLine(c.from, c.to, line, c.ends, c.curve, label, true, true),
                  covered)
            << c.name;
        EXPECT_TRUE(empty.Ink().IsEmpty()) << c.name;
    }
    // The tip of an arrow lies at the end of the line.
    TSheet sheet;
    sheet.Canvas.AdvancedDrawLine({50, 100}, {250, 100}, {}, {pxesArrow, pxesArrow, 20, clBlack});
    ExpectNear(sheet.Ink(), {50, 94, 251, 107}, 2, "tips");
    // A line with an undefined end covers nothing, and its missing coordinate must not get into
    // the result.
    EXPECT_EQ(
        DrawLineOnCanvas(sheet.Canvas, {}, {TPoint{UndefinedPoint, 0}, TPoint{}}, {}, {}, 0, {}, {}, {}).Rect,
        TRect{});
}

TEST(DrawingEngine, AnglesShowTheSideTheyMeasure) {
    // The vertex is the middle point. The sides run down and to the right, so the small angle
    // opens towards the lower right.
    const std::array<TPoint, 3> corner{TPoint{100, 200}, TPoint{100, 100}, TPoint{200, 100}};
    TSheet sheet;
    TPXAngleStyle style;
    style.LabelText = "%s%n%s%d"; // may come from a file: only the first placeholder is filled in
    TRect covered = sheet.Canvas.AdvancedDrawAngle(corner, style);
    TRect ink = sheet.Ink();
    EXPECT_TRUE(covered.Left <= ink.Left && covered.Right >= ink.Right - 1 &&
                covered.Bottom >= ink.Bottom - 1);
    // The arc lies on the inner or on the outer side of the corner.
    style.LabelText.clear();
    // The label was cleared first, as its ink could cover the pixels that are tested for the arc.
    int inner = 0, outer = 0;
    for (TPXAngleMode mode : {pxaSmallOnly, pxaLargeOnly}) {
        TSheet arc;
        style.Mode = mode;
        arc.Canvas.AdvancedDrawAngle(corner, style);
        // The arc crosses the diagonal about 25 pixels from the vertex: 18 * 1.414 = 25.5 and 17 *
        // 1.414 = 24. Two neighbours are tested because a thin line may pass through either of
        // them. The outer side is the mirror image, at 82 and 83.
        bool isInner = arc.At(118, 118) != clWhite || arc.At(117, 117) != clWhite;
        bool isOuter = arc.At(82, 82) != clWhite || arc.At(83, 83) != clWhite;
        inner += isInner && !isOuter && mode == pxaSmallOnly;
        outer += isOuter && !isInner && mode == pxaLargeOnly;
    }
    EXPECT_EQ(inner, 1);
    EXPECT_EQ(outer, 1);
    // An angle needs three points, so a span of two has to be refused before the third is read.
    EXPECT_THROW(sheet.Canvas.AdvancedDrawAngle(std::span(corner).first(2), style), std::exception);
}

// The painter's own way takes many seconds. The edges are cut into short pieces, as those of curves are.
TEST(DrawingEngine, AFigureWithManyEdgesInEachRowIsPaintedQuickly) {
    // The 9600 edges run up and down over the full height, so each row of pixels is crossed by
    // about 9600 of them, six in each pixel. With 50 pieces to an edge the polygon has 480000
    // points.
    constexpr int width = 1600, height = 800, edges = 6 * width, pieces = 50;
    TPXDPointArray points;
    for (int i = 0; i < edges; ++i)
        for (int piece = 0; piece < pieces; ++piece) {
            const double part = double(piece) / pieces;
            // Even edges go down and odd ones up, while x moves on steadily. This makes narrow
            // teeth, three to a pixel.
            points.push_back({(i + part) * width / edges, height * (i % 2 == 0 ? part : 1 - part)});
        }
    TBitmap bitmap(width, height, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    // Without an outline the time and the grey come from the filling alone.
    canvas.Pen().SetStyle(psClear);
    canvas.Brush().SetColor(clBlack);
    const TProcessorTime taken;
    canvas.PolygonD(points);
    EXPECT_LT(taken.Seconds(), 3);
    // At half the height the teeth are as wide as the gaps between them, so black covers half of
    // each pixel and leaves 255 / 2, about 127, of the white.
    EXPECT_NEAR(qRed(bitmap.AsImage().pixel(width / 2, height / 2)), 127, 3)
        << "half of the pixel is covered";
}
