/*
 * Draws on small bitmaps and compares the pixels with what is expected, often with a picture
 * written as text. Drawn makes the bitmap, hands its canvas to a callback and turns the pixels
 * into characters, so a failing case can be read as a picture. The table of figures pairs such
 * callbacks with their pictures, while other tests read single pixels. The text tests compare
 * measures, ink and outlines instead.
 */
#include "platform/graphics/canvas.h"

#include <fstream>

#include <QPainter>
#include <gtest/gtest.h>

#include "platform/graphics/bitmap.h"
#include "platform/graphics/text_layout.h"
#include "support/ink.h"

using namespace pixolan;

namespace {

// Returns the pixels that were drawn on a small white bitmap as text: '#' black, '+' red, '.' untouched.
std::string Drawn(int width, int height, const std::function<void(TCanvas&)>& draw,
                  TPixelFormat format = pf24bit) {
    TBitmap bitmap(width, height, format);
    draw(bitmap.Canvas());
    std::string text;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            TColor color = FromQRgb(bitmap.AsImage().pixel(x, y));
            text += color == clBlack ? '#' : color == clRed ? '+' : color == clWhite ? '.' : '?';
        }
        text += '\n';
    }
    return text;
}

struct TFigure {
    const char* name;
    std::function<void(TCanvas&)> draw;
    const char* picture;
};

}

TEST(Canvas, FiguresCoverTheRightPixels) {
    const TFigure figures[] = {
        {"a line leaves out its last pixel",
         [](TCanvas& c) {
             // The first line covers x from 1 to 4. The second starts on the pixel left out, (5,
             // 1), and leaves out (5, 3), so the joint of two lines is touched once.
             c.MoveTo(1, 1);
             c.LineTo(5, 1);
             c.LineTo(5, 3);
         },
         "........\n.#####..\n.....#..\n........\n"},
        {"backwards and steep",
         [](TCanvas& c) {
             c.MoveTo(6, 0);
             c.LineTo(2, 0);
             c.MoveTo(0, 3);
             c.LineTo(0, 1);
         },
         "...####.\n........\n#.......\n#.......\n"},
        {"slanted and dotted",
         [](TCanvas& c) {
             c.MoveTo(0, 0);
             c.LineTo(8, 4);
             // The dots fall on (7, 0) and (5, 2), the second of which the first line has already
             // blackened. The gaps are (6, 1) and (4, 3).
             c.Pen().SetStyle(psDot);
             c.MoveTo(7, 0);
             c.LineTo(3, 4);
         },
         "##.....#\n..##....\n....##..\n......##\n"},
        {"a line without length draws nothing",
         [](TCanvas& c) {
             c.MoveTo(2, 2);
             c.LineTo(2, 2);
         },
         "........\n........\n........\n........\n"},
        {"a rectangle excludes right and bottom",
         [](TCanvas& c) {
             c.Rectangle({1, 0, 6, 4});
         },
         ".#####..\n.#+++#..\n.#+++#..\n.#####..\n"},
        {"a filled one too",
         [](TCanvas& c) {
             c.FillRect({1, 1, 6, 3});
         },
         "........\n.+++++..\n.+++++..\n........\n"},
        {"an ellipse fits its rectangle",
         [](TCanvas& c) {
             c.Ellipse({0, 0, 8, 4});
         },
         ".######.\n#++++++#\n#++++++#\n.######.\n"},
        {"a wide pen lies around its line",
         [](TCanvas& c) {
             c.Pen().SetWidth(3);
             c.MoveTo(-9, 1);
             c.LineTo(20, 1);
         },
         "########\n########\n########\n........\n"},
        {"dots are as long as the pen is wide",
         [](TCanvas& c) {
             c.Pen().SetStyle(psDot);
             c.MoveTo(0, 0);
             c.LineTo(8, 0);
             // With a pen one pixel wide a dot and its gap are one pixel each, while a dash is
             // three pixels with a gap of one.
             c.Pen().SetStyle(psDash);
             c.MoveTo(0, 2);
             c.LineTo(8, 2);
         },
         "#.#.#.#.\n........\n###.###.\n........\n"},
        {"clip and offset",
         [](TCanvas& c) {
             c.Translate(2, 1);
             // The clip is given in the moved coordinates: its columns 0 to 2 are 2 to 4 of the
             // bitmap, and row 0 of the filled rectangle is row 1.
             c.IntersectClip({0, 0, 3, 9});
             c.FillRect({0, 0, 9, 1});
         },
         "........\n..+++...\n........\n........\n"},
        {"an inverting rectangle touches each pixel once",
         [](TCanvas& c) {
             // Inverting twice would bring back white, so an edge drawn twice at a corner would
             // show as a dot. The inside turns black instead of red because the mode holds for the
             // fill as well.
             c.Pen().SetMode(pmNot);
             c.Rectangle({1, 0, 6, 4});
         },
         ".#####..\n.#####..\n.#####..\n.#####..\n"},
    };
    for (const TFigure& figure : figures) {
        std::string picture = Drawn(8, 4, [&](TCanvas& canvas) {
            canvas.Brush().SetColor(clRed);
            figure.draw(canvas);
        });
        EXPECT_EQ(picture, figure.picture) << figure.name << "\n" << picture;
    }
}

TEST(Canvas, EveryPixelFormatIsDrawnOn) {
    for (TPixelFormat format : {pf1bit, pf8bit, pf24bit, pf32bit}) {
        std::string line = Drawn(
            6, 1,
            [](TCanvas& c) {
                c.MoveTo(1, 0);
                c.LineTo(4, 0);
            },
            format);
        EXPECT_EQ(line, ".###..\n") << int(format);
        std::string twice = Drawn(
            6, 1,
            [](TCanvas& c) {
                c.Pen().SetMode(pmNot);
                // The first line inverts pixels 0 to 5, the second turns 0 to 2 back to white,
                // which leaves 3 to 5 black.
                for (int to : {6, 3}) {
                    c.MoveTo(0, 0);
                    c.LineTo(to, 0);
                }
            },
            format);
        EXPECT_EQ(twice, "...###\n") << int(format);
    }
}

TEST(Canvas, PenModesCombineBits) {
    // The lowest bytes, 0xCC and 0xAA, hold the four combinations of a pen bit and a bit below it,
    // so two different modes can't give the same result: pmXor makes 0x66 of them, pmMask 0x88.
    const TColor pen = 0x00F0CC, below = 0x00FF00 | 0xAA;
    const struct {
        TPenMode mode;
        TColor result;
    } cases[] = {
        {pmBlack, 0},
        {pmWhite, 0xFFFFFF},
        {pmNop, below},
        {pmNot, ~below},
        {pmCopy, pen},
        {pmNotCopy, ~pen},
        {pmMergePenNot, pen | ~below},
        {pmMaskPenNot, pen & ~below},
        {pmMergeNotPen, ~pen | below},
        {pmMaskNotPen, ~pen & below},
        {pmMerge, pen | below},
        {pmNotMerge, ~(pen | below)},
        {pmMask, pen & below},
        {pmNotMask, ~(pen & below)},
        {pmXor, pen ^ below},
        {pmNotXor, ~(pen ^ below)},
    };
    for (const auto& c : cases) {
        TBitmap bitmap(4, 1, pf24bit);
        TCanvas& canvas = bitmap.Canvas();
        canvas.Brush().SetColor(below);
        canvas.FillRect({0, 0, 4, 1});
        canvas.Pen().SetColor(pen);
        canvas.Pen().SetMode(c.mode);
        canvas.MoveTo(0, 0);
        canvas.LineTo(3, 0);
        // Pixel 1 lies inside the line, which covers 0 to 2. The mask drops the high byte that ~
        // sets: ~0x00FFAA is 0xFFFF0055 and is compared as 0xFF0055.
        EXPECT_EQ(canvas.Pixels(1, 0), c.result & 0xFFFFFF) << "mode " << int(c.mode);
    }
}

TEST(Canvas, ArcsRunCounterClockwiseBetweenRays) {
    // On a flat ellipse the ray at 45 degrees meets the outline far from its middle.
    std::string quarter = Drawn(41, 21, [](TCanvas& c) { c.Arc({0, 0, 41, 21}, {40, 10}, {20, 0}); });
    // A row takes 42 characters, 41 pixels and the line break. The rays from the centre (20, 10)
    // point right and up, so the arc is the upper right quarter with (34, 3) on it. (6, 3) and
    // (34, 17) are mirror images of that point, which an arc in the other direction would draw.
    auto at = [&](int x, int y) { return quarter[size_t(y) * 42 + x]; };
    EXPECT_EQ(at(20, 0), '#');
    EXPECT_EQ(at(34, 3), '#');
    EXPECT_EQ(at(6, 3), '.');
    EXPECT_EQ(at(34, 17), '.');
}

TEST(Canvas, StretchingTakesTheNearestPixelAndCopiesMayOverlap) {
    TBitmap source(2, 1, pf24bit);
    source.Canvas().SetPixels(0, 0, clBlack);
    source.Canvas().SetPixels(1, 0, clRed);
    EXPECT_EQ(Drawn(6, 1, [&](TCanvas& c) { c.StretchDraw({0, 0, 6, 1}, source); }), "###+++\n");
    EXPECT_EQ(Drawn(6, 1,
                    [&](TCanvas& c) {
                        c.Draw(0, 0, source);
                        // The source overlaps its target by three pixels. Copying in place from
                        // left to right would smear the first black pixel up to column 4 instead
                        // of moving the red one to column 2.
                        c.CopyRect({1, 0, 5, 1}, c, {0, 0, 4, 1});
                    }),
              "##+...\n");
}

TEST(Canvas, PixelsOutsideAreNoColour) {
    TBitmap bitmap(2, 2, pf24bit);
    bitmap.Canvas().SetPixels(5, 5, clRed);
    EXPECT_EQ(bitmap.Canvas().Pixels(5, 5), clNone);
    TBitmap empty;
    empty.Canvas().Rectangle({0, 0, 5, 5});
    EXPECT_EQ(empty.Canvas().Pixels(0, 0), clNone);
}

TEST(CanvasText, WhatWasMeasuredHoldsTheDrawnText) {
    for (const char* name : {"Arial", "Times New Roman", "Courier New", "Tahoma"}) {
        for (int height : {-8, -11, -25, -80, 20}) {
            TBitmap bitmap(1400, 200, pf24bit);
            TCanvas& canvas = bitmap.Canvas();
            canvas.Font().SetName(name);
            canvas.Font().SetHeight(height);
            canvas.Brush().SetStyle(bsClear);
            const QString text = QStringLiteral("Agnes Quay, 12");
            TSize size = canvas.TextExtent(text);
            canvas.TextOut(100, 50, text);
            const QRect ink = InkOf(bitmap.AsImage());
            EXPECT_TRUE(QRect(99, 50, size.Width + 2, size.Height).contains(ink)) << name << height;
            EXPECT_GT(ink.width(), size.Width * 9 / 10) << name << height;
            // A positive height is that of the line, a negative one that of the letters without
            // the extra room above them: -25 gives about 28.
            EXPECT_NEAR(size.Height, height > 0 ? height : -height * 1.12, 1.5) << name << height;
        }
    }
}

TEST(CanvasText, BlanksBreaksAndEllipses) {
    TBitmap bitmap(10, 10, pf24bit);
    TCanvas& canvas = bitmap.Canvas();
    EXPECT_EQ(canvas.TextWidth("end  "), canvas.TextWidth("end"));
    EXPECT_GT(canvas.TextWidth(" end"), canvas.TextWidth("end"));
    EXPECT_GE(canvas.TextHeight("a\nb"), 2 * canvas.TextHeight("a") - 1);
    QString cut = canvas.EllipsizedText(QString(100, 'x'), 60);
    EXPECT_TRUE(cut.endsWith("x..."));
    EXPECT_LE(canvas.TextWidth(cut), 60);
    // One more letter wouldn't have fitted, so no more than needed was cut.
    EXPECT_GT(canvas.TextWidth('x' + cut), 60);
    EXPECT_EQ(canvas.EllipsizedText("short", 60), "short");
}

// Georgian and Lao letters come from other fonts with other line heights. Vietnamese accents are higher than
// any other letters.
TEST(CanvasText, LettersOfOtherFontsAreWholeAndMoveNoOthers) {
    const auto drawn = [](const QString& text, int size, TSize* measured = nullptr) {
        TBitmap bitmap(12 * size, 3 * size, pf24bit);
        TCanvas& canvas = bitmap.Canvas();
        canvas.Font().SetName("Liberation Sans");
        canvas.Font().SetHeight(-size);
        // A margin of one letter height on the left and above keeps misplaced ink on the bitmap,
        // where the checks can find it.
        canvas.TextOut(size, size, text);
        if (measured)
            *measured = canvas.TextExtent(text);
        return bitmap.AsImage().copy();
    };
    for (const int size : {14, 33, 200}) {
        const QRect first(0, 0, 3 * size / 2, 3 * size); // contains only the g
        // If taller fonts later in the line lowered the baseline, the g would sit elsewhere than
        // it does before plain capitals.
        EXPECT_EQ(drawn("g ქართული ລາວ", size).copy(first), drawn("g ABCDEFG", size).copy(first)) << size;
        for (const char* text : {"g ქართული ລາວ", "Ẩỵ", "Ẩ\nỵ", "Ǻ"}) {
            TSize measured;
            const QRect ink = InkOf(drawn(text, size, &measured));
            EXPECT_GE(ink.top(), size) << text << size;
            // bottom() is the last row with ink, so it has to be less than the first row below the
            // measured height.
            EXPECT_LT(ink.bottom(), size + measured.Height) << text << size;
        }
    }
}

TEST(CanvasText, OutlinesDontDependOnTheTextDrawnBefore) {
    QFont font("Liberation Sans");
    font.setPixelSize(14);
    font.setHintingPreference(QFont::PreferNoHinting);
    const auto outline = [&] { return TTextLayout("W", font).Outline({}); };
    const QPainterPath first = outline();
    QImage image(100, 100, QImage::Format_RGB32);
    QPainter painter(&image);
    // The sizes include 14, that of the outline itself, and the text contains the same W, so
    // whatever painting leaves behind for this very glyph is covered too.
    for (int size = 8; size < 40; ++size) {
        QFont other = font;
        other.setPixelSize(size);
        painter.setFont(other);
        painter.drawText(10, 50, "W 123");
        EXPECT_TRUE(outline() == first) << size;
    }
}
