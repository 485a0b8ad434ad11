/*
 * Draws text and pictures on a canvas and checks them by measured sizes and by the dark pixels
 * they leave. Letter shapes are not compared one by one: the tests ask whether the ink lies inside
 * the measured box, whether its amount stays the same, or whether the line breaks agree. Font and
 * text styling belong to the canvas, so they are set before measuring and then hold for drawing as
 * well. Some tests name their font, since their numbers depend on it.
 */
#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"

using namespace pixolan;

namespace {

// Returns the box of the dark pixels. A red frame may count as background.
QRect InkOf(const TBitmap& bitmap, bool withoutRed = false) {
    QImage image = bitmap.AsImage();
    QRect ink;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const QRgb pixel = image.pixel(x, y);
            // Pure red has a grey value of 87 and would count as dark. Its red channel is 255,
            // like that of white, so looking at that channel alone hides the frame and still finds
            // black letters.
            if (withoutRed ? qRed(pixel) < 128 : qGray(pixel) < 128)
                ink |= QRect(x, y, 1, 1);
        }
    return ink;
}

// Adds each comparison as 0 or 1. Unlike the box, the count tells letters from a filled block of
// the same size.
int InkCount(const TBitmap& bitmap) {
    QImage image = bitmap.AsImage();
    int count = 0;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            count += qGray(image.pixel(x, y)) < 128;
    return count;
}

}

// The expected widths come from HarfBuzz's hb-shape, in units of 2048 to the em.
TEST(CanvasText, WidthsAreThoseOfTheFont) {
    const struct {
        const char* font;
        // Width of the whole text. Courier New shows how it comes about: 21 characters of 1229
        // units make 25809. Arial at 64 pixels gives 19885 * 64 / 2048 = 621.4, and the result may
        // be off by one pixel.
        int advance;
    } cases[] = {{"Arial", 19885}, {"Times New Roman", 18182}, {"Courier New", 25809}};
    TBitmap bitmap(10, 10, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    for (const auto& c : cases)
        for (int height : {8, 11, 20, 64, 200}) {
            canvas.Font().SetName(c.font);
            // A negative height sets the size of the em and not of the whole line, which is what
            // the scaling by 2048 relies on.
            canvas.Font().SetHeight(-height);
            EXPECT_NEAR(canvas.TextWidth("Agnes Quay, 12 fields"), c.advance * height / 2048.0, 1)
                << c.font << height;
        }
}

TEST(CanvasText, WhatWasMeasuredHoldsTheText) {
    const struct {
        const char* name;
        std::function<void(TPXCanvasTextStyling&)> style;
    } styles[] = {
        {"plain", [](TPXCanvasTextStyling&) {}},
        {"outline", [](TPXCanvasTextStyling& s) { s.SetBorderWidth(6); }},
        {"gradient", [](TPXCanvasTextStyling& s) { s.FillGradient = gpgVertical, s.FillColor2 = clNavy; }},
        {"translucent", [](TPXCanvasTextStyling& s) { s.FillTransparency1 = 200; }},
    };
    for (const auto& style : styles) {
        for (int angle : {0, 30, 90, 200}) {
            TBitmap bitmap(400, 400, pf24bit);
            TPXCanvas canvas(bitmap.Canvas());
            canvas.Font().SetHeight(-32);
            style.style(canvas.TextStyling());
            TSize size = canvas.MeasureText("Quay jf", angle);
            canvas.DrawText("Quay jf", 100, 100, angle);
            QRect ink = InkOf(bitmap);
            // The point given to DrawText is the top left corner of the turned text's box at any
            // of these angles, not the point it turns about. One pixel on each side is allowed for
            // soft edges.
            EXPECT_TRUE(QRect(99, 99, size.Width + 2, size.Height + 2).contains(ink)) << style.name << angle;
            EXPECT_GT(ink.width(), 20) << style.name << angle;
        }
    }
}

TEST(CanvasText, RotatedTextLeavesTheTransformAlone) {
    TBitmap bitmap(60, 60, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Translate(20, 20);
    canvas.DrawText("x", 5, 5, 45);
    // With the shift of 20, 20 the square starts at 20, 50. If DrawText dropped the shift, it
    // would cover 1, 31 instead; if the turn stayed, it would miss its place as well.
    canvas.FillRect({0, 30, 6, 36}, clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(20, 50)), clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(1, 31)), clWhite);
}

TEST(CanvasText, LinesThatDoNotFitCountForNothing) {
    TBitmap bitmap(10, 10, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Font().SetHeight(-20);
    // A line of 20 pixels does not fit a height of 5, so the size is empty and not that of a cut
    // line.
    EXPECT_EQ(canvas.MeasureText("word", TRect{0, 0, 100, 5}, 0), TSize{});
    TSize one = canvas.MeasureText("several words", TRect{0, 0, 500, 100}, 0);
    // At a width of 80 the two words need a line each, so the height must grow clearly, by more
    // than half.
    TSize two = canvas.MeasureText("several words", TRect{0, 0, 80, 100}, 0);
    EXPECT_GT(two.Height, one.Height * 3 / 2);
    // A lone space has the width of a hyphen and is not measured as 0.
    EXPECT_EQ(canvas.TextWidth(" "), canvas.TextWidth("-"));
    int changes = 0;
    canvas.TextStyling().OnSizeChange = [&] { ++changes; };
    // Nothing has been changed yet, so this reset must stay silent. Setting the border and taking
    // it back report once each, which makes two.
    canvas.TextStyling().Reset();
    canvas.TextStyling().SetBorderWidth(2);
    canvas.TextStyling().Reset();
    EXPECT_EQ(changes, 2);
}

TEST(CanvasImages, DrawsFilesAndSaysWhenItCannot) {
    TBitmap bitmap(40, 40, pf24bit), red(10, 10, pf24bit);
    red.Canvas().Brush().SetColor(clRed);
    red.Canvas().FillRect({0, 0, 10, 10});
    TPXCanvas canvas(bitmap.Canvas());
    // A size of 0, 0 stands for the picture's own size: 10 pixels from 5 on end with pixel 14.
    EXPECT_TRUE(canvas.DrawImage(red, 5, 5, 0, 0));
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(14, 14)), clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(15, 15)), clWhite);
    EXPECT_TRUE(canvas.DrawImage(red, 20, 20, 5, 5));
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(24, 24)), clRed);
    // A file that can't be read is reported by the result, whereas a canvas without GDI+ throws,
    // as seen below.
    EXPECT_FALSE(canvas.DrawImage(QString("/no/such/file.png"), 0, 0, 10, 10));
    TPXCanvas plain(bitmap.Canvas(), false, false);
    EXPECT_THROW(plain.DrawImage(red, 0, 0, 0, 0), std::exception);
}

TEST(CanvasText, WrappedTextKeepsAllItsWordsWhenTurned) {
    // Returns the sum of darkness over the whole bitmap. Soft edges count by their share, so the
    // same words give nearly the same sum however they are wrapped.
    const auto ink = [](int boxSize, int angle, TPXAlignment align = pxjLeft) {
        TBitmap bitmap(300, 300, pf24bit);
        TPXCanvas canvas(bitmap.Canvas());
        canvas.Font().SetName("Arial");
        canvas.Font().SetHeight(-16);
        canvas.AdvancedDrawText(10, 10, boxSize, boxSize, "The quick brown fox jumps over the lazy dog",
                                {.Align = align, .Angle = angle, .WordWrap = true});
        const QImage image = bitmap.AsImage();
        double sum = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                sum += 255 - qGray(image.pixel(x, y));
        return sum;
    };
    // Turned letters come out a little lighter. A missing word would be noticed: the shortest one has 7 % of
    // the ink.
    for (int angle : {90, 180}) {
        // The reference is drawn at the same angle in a roomy box, so the lighter look of turned
        // letters cancels out in the ratio.
        const double whole = ink(280, angle);
        for (int size = 100; size < 210; size += 4)
            EXPECT_NEAR(ink(size, angle) / whole, 1, 0.03) << size << " at " << angle;
    }
    for (int angle : {10, 45, 120, 200, 315}) {
        const double whole = ink(280, angle);
        for (int size = 140; size < 250; size += 10)
            for (const TPXAlignment align : {pxjLeft, pxjCenter, pxjRight})
                EXPECT_NEAR(ink(size, angle, align) / whole, 1, 0.04) << size << " at " << angle << align;
    }
}

TEST(CanvasText, StaysInsideItsFrameAndBreaksAlikeAtEveryZoom) {
    const QString text = "A frame around some longer text that has to wrap inside of it";
    TFont font;
    font.SetName("Arial");
    font.SetHeight(-19);
    TPXFrameStyle frame;
    frame.Border = {.Color = clRed, .Width = 3};
    for (TPXAlignment align : {pxjLeft, pxjCenter, pxjRight})
        for (int width = 80; width < 300; width += 5) {
            const TPXTextStyle style{.Font = &font, .Align = align, .WordWrap = true};
            QString lines;
            // 1.0 has to come first: it sets the lines with which the other zooms are compared.
            for (double zoom : {1.0, 0.4, 2.5}) {
                // The box has whole pixels, so a width of 85 at 2.5 can't be exactly 212.5. The
                // zoom passed on below is therefore worked out from the finished box.
                const TRect box = Bounds(0, 0, RoundCoordinate(width * zoom), RoundCoordinate(300 * zoom));
                TBitmap bitmap(box.Width(), box.Height(), pf24bit);
                TPXCanvas canvas(bitmap.Canvas());
                const TPXTextResult result =
                    DrawTextOnCanvas(canvas, box, text, style, frame,
                                     {.ZoomX = box.Width() / double(width), .ZoomY = box.Height() / 300.0});
                if (zoom == 1) {
                    lines = result.Lines;
                    const QRect ink = InkOf(bitmap, true);
                    // The border takes 3 pixels on each side, which leaves width - 6 by 294 for
                    // the letters.
                    EXPECT_TRUE(QRect(3, 3, width - 6, 294).contains(ink)) << width << " aligned " << align;
                    EXPECT_GT(ink.width(), width / 4);
                }
                EXPECT_EQ(result.Lines, lines) << width << " at " << zoom;
            }
        }
}

TEST(CanvasText, TurnedTextObeysTheClipAndPlainCanvasesShowLetters) {
    TBitmap bitmap(200, 200, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    // Both texts start at 100, 100, outside the clip, so neither the one at a point nor the one in
    // a box may leave ink. The count further down relies on this blank bitmap.
    canvas.SetClipRect({0, 0, 60, 60});
    canvas.DrawText("Hello", 100, 100, 30);
    canvas.DrawText("Hello", TRect{100, 100, 180, 180}, 30, pxjLeft);
    EXPECT_TRUE(InkOf(bitmap).isEmpty());

    TPXCanvas plain(bitmap.Canvas(), false, false);
    plain.AdvancedDrawText(10, 10, 150, 60, "Some words to read", {.WordWrap = true});
    const int ink = InkCount(bitmap);
    EXPECT_GT(ink, 60);
    // A filled box of 150 by 60 would have 9000 dark pixels, so less than 2000 means letters.
    EXPECT_LT(ink, 2000) << "a box";
    plain.DrawCurvedLine(20, 150, 180, 150, 30);
    EXPECT_GT(InkCount(bitmap), ink + 100);
}

TEST(CanvasText, BoxWithoutHeightGrowsToItsText) {
    TBitmap bitmap(120, 1200, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Font().SetName("Arial");
    canvas.Font().SetHeight(-16);
    // The height of 0 lets the box grow with the text, which wraps into two lines at a width of
    // 100. The place far down the bitmap would reveal a top edge that is lost or mixed up with the
    // height.
    const TSize size =
        canvas.AdvancedDrawText(0, 1032, 100, 0, "jumps over the lazy dog", {.WordWrap = true});
    EXPECT_NEAR(size.Height, 2 * canvas.TextHeight("X"), 3);
    EXPECT_TRUE(QRect(0, 1032, size.Width, size.Height).contains(InkOf(bitmap)));
    // One line of a 16 pixel font is lower than this, so both lines must have been drawn.
    EXPECT_GT(InkOf(bitmap).height(), 25);
}
