#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"

using namespace pixolan;

namespace {

QRect InkOf(const TBitmap& bitmap) {
    QImage image = bitmap.AsImage();
    QRect ink;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (qGray(image.pixel(x, y)) < 128)
                ink |= QRect(x, y, 1, 1);
    return ink;
}

}

// The advances that HarfBuzz's hb-shape gives, in units of 2048 to the em.
TEST(CanvasText, WidthsAreThoseOfTheFont) {
    const struct {
        const char* font;
        int advance;
    } cases[] = {{"Arial", 19885}, {"Times New Roman", 18182}, {"Courier New", 25809}};
    TBitmap bitmap(10, 10, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    for (const auto& c : cases)
        for (int height : {8, 11, 20, 64, 200}) {
            canvas.Font().SetName(c.font);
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
    canvas.FillRect({0, 30, 6, 36}, clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(20, 50)), clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(1, 31)), clWhite);
}

TEST(CanvasText, LinesThatDoNotFitCountForNothing) {
    TBitmap bitmap(10, 10, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Font().SetHeight(-20);
    EXPECT_EQ(canvas.MeasureText("word", TRect{0, 0, 100, 5}, 0), TSize{});
    TSize one = canvas.MeasureText("several words", TRect{0, 0, 500, 100}, 0);
    TSize two = canvas.MeasureText("several words", TRect{0, 0, 80, 100}, 0);
    EXPECT_GT(two.Height, one.Height * 3 / 2);
    EXPECT_EQ(canvas.TextWidth(" "), canvas.TextWidth("-"));
    int changes = 0;
    canvas.TextStyling().OnSizeChange = [&] { ++changes; };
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
    EXPECT_TRUE(canvas.DrawImage(red, 5, 5, 0, 0));
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(14, 14)), clRed);
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(15, 15)), clWhite);
    EXPECT_TRUE(canvas.DrawImage(red, 20, 20, 5, 5));
    EXPECT_EQ(FromQRgb(bitmap.AsImage().pixel(24, 24)), clRed);
    EXPECT_FALSE(canvas.DrawImage(QString("/no/such/file.png"), 0, 0, 10, 10));
    TPXCanvas plain(bitmap.Canvas(), false, false);
    EXPECT_THROW(plain.DrawImage(red, 0, 0, 0, 0), std::exception);
}

TEST(CanvasText, WrappedTextKeepsAllItsWordsWhenTurned) {
    const auto ink = [](int boxSize, int angle) {
        TBitmap bitmap(300, 300, pf24bit);
        TPXCanvas canvas(bitmap.Canvas());
        canvas.Font().SetName("Arial");
        canvas.Font().SetHeight(-16);
        canvas.AdvancedDrawText(10, 10, boxSize, boxSize, "The quick brown fox jumps over the lazy dog",
                                {.Angle = angle, .WordWrap = true});
        const QImage image = bitmap.AsImage();
        double sum = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                sum += 255 - qGray(image.pixel(x, y));
        return sum;
    };
    // Turned letters come out a little lighter; the shortest word is 7 % of the ink.
    for (int angle : {90, 180}) {
        const double whole = ink(280, angle);
        for (int size = 100; size < 210; size += 4)
            EXPECT_NEAR(ink(size, angle) / whole, 1, 0.03) << size << " at " << angle;
    }
}

TEST(CanvasText, BoxWithoutHeightGrowsToItsText) {
    TBitmap bitmap(120, 1200, pf24bit);
    TPXCanvas canvas(bitmap.Canvas());
    canvas.Font().SetName("Arial");
    canvas.Font().SetHeight(-16);
    const TSize size =
        canvas.AdvancedDrawText(0, 1032, 100, 0, "jumps over the lazy dog", {.WordWrap = true});
    EXPECT_NEAR(size.Height, 2 * canvas.TextHeight("X"), 3);
    EXPECT_TRUE(QRect(0, 1032, size.Width, size.Height).contains(InkOf(bitmap)));
    EXPECT_GT(InkOf(bitmap).height(), 25);
}
