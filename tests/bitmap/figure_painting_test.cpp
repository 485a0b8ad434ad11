/*
 * Paints figures made of many long lines, very large rectangles and thousands of dashes, and holds
 * the results against QPainter's own or against time limits. The comparing tests paint the same
 * path into two equal images, once by FillFigure or StrokeFigure and once by fillPath or
 * strokePath, and then compare the bytes. The last test needs no such reference: it compares parts
 * of a stroked line with the same line painted whole. Random figures come from LongLines, which
 * gives the same path for the same arguments, so a failure can be repeated.
 */
#include "bitmap/canvas/figure_painting.h"

#include <random>

#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"
#include "support/processor_time.h"

using namespace pixolan;

namespace {

// Joins `count` random points by `count` - 1 straight lines. The coordinates are whole numbers
// from 0 to `size` - 1, and the fixed seed makes each call start the same sequence.
QPainterPath LongLines(int count, int size) {
    std::mt19937 random(1);
    const auto place = [&] { return double(random() % unsigned(size)); };
    QPainterPath figure({place(), place()});
    for (int i = 1; i < count; ++i) {
        // x is drawn in a statement of its own because C++ leaves the order of function arguments
        // open, and another compiler might swap x and y. The braces around the first point already
        // fix the order.
        const double x = place();
        figure.lineTo(x, place());
    }
    return figure;
}

}

// Compares the result with that of QPainter, which is right but slow.
TEST(FigurePainting, LongLinesLookAsThePainterMakesThem) {
    constexpr int size = 200;
    QLinearGradient gradient(0, 0, size, size);
    gradient.setColorAt(0, Qt::red);
    gradient.setColorAt(1, QColor(0, 0, 255, 90));
    const QBrush brushes[] = {QColor(0, 0, 0, 150), QBrush(Qt::blue, Qt::DiagCrossPattern), gradient};
    // Doubling and shifting puts much of the figure outside the image, so clipping is tested along
    // with the turn.
    const QTransform turned = QTransform(2, 0, 0, 2, -50.3, -20).rotate(10);
    for (const int lines : {200, 600}) // few and many lines are painted in different ways
        for (const QTransform& transform : {QTransform(), QTransform::fromTranslate(0.5, 0.5), turned})
            for (const QBrush& brush : brushes)
                for (const Qt::FillRule rule : {Qt::WindingFill, Qt::OddEvenFill}) {
                    if (brush.style() == Qt::DiagCrossPattern && transform.isRotating())
                        continue; // if the lines of a pattern lie between pixels, either result is right
                    QPainterPath figure = LongLines(lines, size);
                    figure.setFillRule(rule);
                    QImage expected(size, size, QImage::Format_RGB32);
                    expected.fill(Qt::white);
                    // A deep copy, so that both images start with the same background but share no
                    // pixels.
                    QImage found = expected.copy();
                    for (QImage* image : {&expected, &found}) {
                        // The painter lives for one round only, so painting has ended before the
                        // pixels are read.
                        QPainter painter(image);
                        painter.setRenderHint(QPainter::Antialiasing);
                        painter.setTransform(transform);
                        image == &found ? FillFigure(painter, figure, brush)
                                        : painter.fillPath(figure, brush);
                        // FillFigure may change the transform while it works, but the caller must
                        // get it back as it was.
                        EXPECT_EQ(painter.transform(), transform);
                    }
                    // The largest difference in any byte of any pixel; RGB32 has four bytes per
                    // pixel, hence 4 * size bytes in a row. Smooth edges may be rounded
                    // differently, so up to 12 of 255 is accepted.
                    int most = 0;
                    for (int y = 0; y < size; ++y)
                        for (int x = 0; x < 4 * size; ++x)
                            most = std::max(most, std::abs(expected.scanLine(y)[x] - found.scanLine(y)[x]));
                    EXPECT_LE(most, 12) << lines << " lines, type " << transform.type() << ", brush "
                                        << brush.style() << ", rule " << rule;
                }
}

// They are painted band by band.
TEST(FigurePainting, HighRectanglesLookAsThePainterMakesThem) {
    constexpr int size = 300;
    QLinearGradient gradient(0, 0, size, size);
    gradient.setColorAt(0, Qt::red);
    gradient.setColorAt(1, QColor(0, 0, 255, 90));
    for (const bool isSmooth : {false, true})
        for (const QBrush& brush :
             {QBrush(Qt::blue, Qt::DiagCrossPattern), QBrush(gradient), QBrush(Qt::white)})
            for (const QRectF& rectangle : {QRectF(10.3, 20.7, 200, 250.1), QRectF(-1e7, -1e7, 2e7, 2e7)}) {
                QPainterPath figure;
                figure.addRect(rectangle);
                QImage expected(size, size, QImage::Format_RGB32);
                expected.fill(Qt::yellow);
                QImage found = expected.copy();
                for (QImage* image : {&expected, &found}) {
                    QPainter painter(image);
                    painter.setRenderHint(QPainter::Antialiasing, isSmooth);
                    // Difference shows rows that are painted twice. White over yellow (255, 255,
                    // 0) gives blue (0, 0, 255), and a second white turns it back into yellow, so
                    // bands that overlap would leave yellow rows.
                    if (brush.style() == Qt::SolidPattern)
                        painter.setCompositionMode(QPainter::CompositionMode_Difference);
                    image == &found ? FillFigure(painter, figure, brush) : painter.fillPath(figure, brush);
                }
                EXPECT_EQ(found, expected) << isSmooth << ' ' << brush.style() << ' ' << rectangle.top();
            }
}

TEST(FigurePainting, AScribbleOverALargePictureIsPaintedAtOnce) {
    TBitmap bitmap(4000, 4000, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Pen().SetWidth(9);
    std::vector<TDPoint> points;
    // The path has only a starting point and line ends, so its 700 elements can be taken over as
    // the corners of the polygon.
    const QPainterPath scribble = LongLines(700, 4000);
    for (int i = 0; i < scribble.elementCount(); ++i)
        points.push_back({scribble.elementAt(i).x, scribble.elementAt(i).y});
    for (const TPenStyle style : {psSolid, psDot}) {
        canvas.Pen().SetStyle(style);
        // Made anew for each style, so that the limit holds for each one alone.
        const TProcessorTime taken;
        canvas.PolygonD(points);
        EXPECT_LT(taken.Seconds(), 15) << style; // it once took a minute
    }
}

TEST(FigurePainting, ThousandsOfDashesArePaintedAtOnceAndLookAsThePainterMakesThem) {
    QPen pen(QColor(0, 0, 0, 150), 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin);
    // Dash lengths count in pen widths: 0.5 and 2 at width 3 are a dash of 1.5 and a gap of 6
    // pixels. The round caps add 1.5 at each end, so 4.5 pixels are painted and 3 stay free. At
    // size 4000 the 39 lines have about ten thousand dashes.
    pen.setDashPattern({0.5, 2});
    for (const int size : {400, 4000}) {
        QImage found(size, size, QImage::Format_RGB32);
        found.fill(Qt::white);
        QImage expected = found.copy();
        const auto draw = [&](QImage& image, const auto& stroke) {
            QPainter painter(&image);
            painter.setRenderHint(QPainter::Antialiasing);
            stroke(painter, LongLines(40, size));
        };
        // Time is taken and checked before QPainter strokes the same path, so its slower work
        // doesn't count.
        const TProcessorTime taken;
        draw(found, [&](QPainter& painter, const QPainterPath& line) { StrokeFigure(painter, line, pen); });
        EXPECT_LT(taken.Seconds(), 1);
        if (size > 400)
            continue; // the painter takes seconds
        draw(expected, [&](QPainter& painter, const QPainterPath& line) { painter.strokePath(line, pen); });
        int most = 0;
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < 4 * size; ++x)
                most = std::max(most, std::abs(expected.scanLine(y)[x] - found.scanLine(y)[x]));
        EXPECT_LE(most, 12);
    }
}

// While a window scrolls, it shows another part of the line at each step.
TEST(FigurePainting, DashesStayWhereTheyAreInEachPartOfALine) {
    TPen plain;
    TPXPen pen(&plain);
    pen.SetWidth(3);
    QPainterPath bow({15, 15});
    bow.quadTo(750, 90, 1170, 840);
    for (const TPenStyle style : {psDash, psDot, psDashDot})
        for (const QPainterPath& line : {bow, LongLines(12, 900)}) {
            pen.SetStyle(style);
            // Paints what a window showing `part` would show: the shift brings the top left corner
            // of the part to pixel (0, 0). It is a shift by whole pixels, so smooth edges must
            // come out the same as in the whole picture.
            const auto draw = [&](const QRect& part) {
                QImage image(part.size(), QImage::Format_RGB32);
                image.fill(Qt::white);
                QPainter painter(&image);
                painter.setRenderHint(QPainter::Antialiasing);
                painter.translate(-part.topLeft());
                pen.Stroke(painter, line);
                return image;
            };
            const QImage whole = draw({0, 0, 1200, 900});
            for (int i = 0; i < 12; ++i) {
                // Twelve squares, four in a row, cover the 1200 by 900 picture; part 5 starts at
                // (300, 300). They match only if dashes are counted from the start of the line and
                // not from where it enters the part.
                const QRect part(i % 4 * 300, i / 4 * 300, 300, 300);
                EXPECT_TRUE(draw(part) == whole.copy(part)) << style << ", part " << i;
            }
        }
}
