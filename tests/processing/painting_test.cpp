/*
 * Checks what fills, merges, flood fills, marks and text leave behind, by reading single pixels
 * after the call. A TPixolanProc is attached to a TPXBitmap and changes it in place, so the tests
 * look at the bitmap itself. The palette test assigns the untouched original again before a new
 * step, because an earlier step may have changed the palette. The merges work on the selection of
 * a fake document instead, and the text tests also compare the rectangle or size that a call
 * returns with the pixels.
 */
#include "processing/painting/painting.h"

#include "pictures.h"
#include "processing/convert/color_reduction.h"
#include "processing/convert/nearest_colors.h"
#include "processing/geometry/cropping.h"
#include "support/fake_view.h"

namespace pixolan {

// Finds the text as whatever stands out from white, so the page has to be white before the text is
// drawn.
static TRect InkOf(const TPXBitmap& page) {
    return FindAutoCropBounds(page, {255, 255, 255}, 60, 0.001);
}

TEST(Painting, FillsGiveTheColourInEveryFormat) {
    constexpr TColor gray = 0x808080;
    for (int format = px8p; format <= px32RGB; ++format) {
        SCOPED_TRACE(format);
        TPXBitmap image(9, 9, clBlack);
        image.SetPixelFormat(TPXPixelFormat(format));
        // The palette runs from white down to black, so an index is not its gray value: a fill
        // that wrote 255 as the index for white would show black.
        for (int i = 0; i < image.PaletteLength(); ++i)
            image.SetPalette(i, {uint8_t(255 - i), uint8_t(255 - i), uint8_t(255 - i)});
        image.SetPaletteUsed(256);
        TPixolanProc proc(image);
        proc.Fill(gray);
        EXPECT_NEAR(image.Pixels(8, 8).g, 128, 6);
        proc.Fill(clWhite, 0.5);
        // Half of white over 128 gives (128 + 255) / 2 = 191.5. The tolerance takes in rounding by
        // the format and the palette.
        EXPECT_NEAR(image.Pixels(8, 8).g, 192, 6);
        proc.GradientFill(clBlack, clWhite, gdHorizontal);
        // Column 4 is the middle of columns 0 to 8, so it lies half-way between black and white.
        EXPECT_NEAR(image.Pixels(4, 8).g, 128, 6);
        proc.GradientFill(gray, gray, gpgDiagonal);
        EXPECT_NEAR(image.Pixels(8, 8).g, 128, 6);
        EXPECT_EQ(image.PixelFormat(), format);
    }
    for (const auto& [color, shown] : {std::pair{clRed, clBlack}, {clBlue, clBlack}, {clYellow, clWhite}}) {
        // The bitmap starts with 1 where black is expected and with 0 where white is, so that a
        // fill that does nothing is noticed.
        TPXBitmap bilevel(20, 9, px1g, shown == clBlack);
        TPixolanProc proc(bilevel);
        proc.Fill(color);
        EXPECT_EQ(bilevel.Pixels(8, 8).ToColor(), shown);
        proc.ImageResizeBorders(1, 1, 1, 1, 255, color);
        EXPECT_EQ(bilevel.Pixels(0, 0).ToColor(), shown);
    }
}

TEST(Painting, AFullPaletteGetsTheWantedColours) {
    TPXBitmap image;
    LoadPicture("photo.png", image);
    image.SetPixelFormat(px8p);
    const TPXBitmap original(image);
    TPixolanProc proc(image);
    proc.MakeTile(2, 1); // also needs a free palette entry
    // The second tile begins at x = Width, so its column 9 repeats column 9 of the original.
    EXPECT_EQ(image.Pixels(original.Width() + 9, 9), original.Pixels(9, 9));

    image.Assign(original);
    proc.Fill(clFuchsia);
    EXPECT_EQ(image.Pixels(9, 9).ToColor(), clFuchsia);
    EXPECT_EQ(image.PixelFormat(), px8p);

    image.Assign(original);
    proc.ImageResizeBorders(5, 5, 5, 5, 255, clFuchsia);
    EXPECT_EQ(image.Pixels(0, 0).ToColor(), clFuchsia);
    // The border of 5 pixels moves the picture, so the old pixel (9, 9) is now at (14, 14), with
    // its colour unchanged by the new entry.
    EXPECT_EQ(image.Pixels(14, 14), original.Pixels(9, 9));

    image.Assign(original);
    TFont font;
    font.SetColor(clFuchsia);
    font.SetSize(40);
    proc.TextOut(5, 5, QStringLiteral("M"), font);
    // Counts exact matches only. Blended pixels at the edge of the letter don't count, so the font
    // colour itself must have been available.
    int found = 0;
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            found += image.Pixels(x, y).ToColor() == clFuchsia;
    EXPECT_GT(found, 50);

    image.Assign(original);
    TPXBitmap colors(original);
    colors.SetPixelFormat(px24RGB);
    // The same crop is made in the palette picture and in a 24-bit copy. They can only be equal if
    // the blended edge colours were not rounded to the palette.
    for (TPXBitmap* each : {&image, &colors}) {
        TPixolanProc(*each).CropShape({2, 2, 60, 50}, pxsEllipse, clWhite); // with soft edges
        each->SetPixelFormat(px24RGB);
    }
    EXPECT_EQ(LargestDifference(image, colors), 0);

    // A component that doesn't convert formats uses the nearest colours of the palette.
    image.Assign(original);
    proc.SetAutoConvertFormat(false);
    proc.ImageResizeBorders(5, 5, 5, 5, 255, clFuchsia);
    proc.TextOut(5, 5, QStringLiteral("M"), font);
    EXPECT_EQ(image.PixelFormat(), px8p);
    // The picture is 10 pixels wider now, so Width - 9 is the old Width + 1, and without the left
    // border of 5 that is the old Width - 4.
    EXPECT_EQ(image.Pixels(image.Width() - 9, image.Height() - 9),
              original.Pixels(original.Width() - 4, original.Height() - 4));
    EXPECT_EQ(image.Pixels(0, 0), original.Palette(TNearestColors(UsedEntries(original))({255, 0, 255})));
}

TEST(Painting, MergesWeighImageAndSource) {
    TFakeDocument document;
    TPXBitmap& image = document.Layers[0];
    auto proc = NewProc(document, 5);
    // The selection includes its last column and row, so it covers 4 x 2 pixels, and the source of
    // 2 x 1 is stretched to twice its size.
    document.Select({2, 2, 5, 3});
    TPXBitmap source(2, 1, px8g, 0);
    source.SetPixels_px8(1, 0, 55);
    proc->Merge(source, 10);
    // The 10 is the share of the image, not of the source: 255 * 0.1 + 0 * 0.9 = 25.5, and on the
    // right 25.5 + 55 * 0.9 = 75.
    EXPECT_EQ(image.Pixels(3, 3).r, 26) << "25.5";
    EXPECT_EQ(image.Pixels(4, 2).r, 75);
    EXPECT_EQ(proc->UndoCaptions(0), "Merge 10%");

    proc->Merge(TPXBitmap(16, 12, clBlack), TPXBitmap(16, 12, px8g, 51));
    EXPECT_EQ(proc->UndoCount(), 1) << "not the size of the selection";
    // The second bitmap weighs the first: 51 / 255 is a fifth, so 75 * 0.8 + 255 * 0.2 = 111.
    proc->Merge(TPXBitmap(4, 2, clWhite), TPXBitmap(4, 2, px8g, 51));
    EXPECT_EQ(image.Pixels(4, 2).r, 111);
}

TEST(Painting, MarksAndFloodFills) {
    TPXBitmap image(20, 20, clWhite);
    image.FillRect(10, 0, 10, 19, clBlack);
    TPixolanProc proc(image);
    // A marker of 7 pixels around column 9 covers columns 6 to 12. It replaces white only, so the
    // black line at column 10 stays.
    proc.PaintPenMarker(9, 9, 7, clYellow, clWhite, 10);
    EXPECT_EQ(image.Pixels(12, 9).ToColor(), clYellow);
    EXPECT_EQ(image.Pixels(13, 9).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(10, 9).ToColor(), clBlack);

    // The black line reaches from top to bottom and stops the fill, so the right side keeps its
    // alpha of 255.
    proc.CastAlpha(0, 0, 40, 0);
    EXPECT_EQ(image.Alpha(0, 19), 40);
    EXPECT_EQ(image.Pixels(0, 19).ToColor(), clWhite);
    EXPECT_EQ(image.Alpha(19, 19), 255);
    proc.CastColor(0, 0, clRed, 0, 1, true, -1);
    EXPECT_EQ(image.Pixels(10, 0).ToColor(), clRed) << "grown by a pixel";
    EXPECT_EQ(image.Pixels(11, 0).ToColor(), clWhite);
    EXPECT_EQ(image.Alpha(0, 19), 40);

    proc.SetSelected(true);
    proc.SetSelectedRect({13, 1, 20, 5});
    proc.PaintMark(2, {});
    // The selection covers columns 13 to 19 and rows 1 to 4, so this is the middle of its bottom
    // row.
    EXPECT_EQ(image.Pixels(16, 4).ToColor(), clBlack);
    EXPECT_EQ(image.Pixels(15, 4).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(16, 3).ToColor(), clWhite);
}

TEST(Painting, AFloodFillKeepsSmoothEdges) {
    for (TPXPixelFormat format : {px24RGB, px32RGB}) {
        TPXBitmap icon(4, 1, clRed);
        if (format == px32RGB)
            icon.SetPixelFormat(px32RGB);
        for (int x = 0; x < 4; ++x)
            icon.SetAlpha(x, 0, uint8_t(x * 85)); // 0, 85, 170, 255
        TPixolanProc proc(icon);
        // The fill starts at the opaque end and recolours the half-transparent pixels too, but
        // leaves their alpha alone. Starting at the hidden pixel, as below, makes that pixel
        // opaque.
        proc.CastColor(3, 0, clBlue, 0);
        EXPECT_EQ(icon.Pixels(1, 0).ToColor(), clBlue);
        EXPECT_EQ(icon.Alpha(0, 0), 0);
        EXPECT_EQ(icon.Alpha(1, 0), 85);
        EXPECT_EQ(icon.Alpha(3, 0), 255);
        proc.CastColor(0, 0, clBlue, 0);
        EXPECT_EQ(icon.Alpha(0, 0), 255) << "what was hidden is seen";
    }
}

TEST(Text, LiesInTheRectangleThatItReports) {
    for (TPXPixelFormat format : {px1g, px8g, px24RGB, px48RGB})
        for (int angle : {0, 90}) {
            SCOPED_TRACE(testing::Message() << format << " at " << angle);
            TPXBitmap page(200, 160, clWhite);
            page.SetPixelFormat(format);
            TPixolanProc proc(page);
            const TRect box = proc.TextOut(TPixolanProc::Centered, TPixolanProc::AtEnd, "Hello", "Arial", 24,
                                           clBlack, {}, angle);
            // Left + Right equals the page width exactly when the box is centred.
            EXPECT_NEAR(box.Left + box.Right, 200, 1);
            EXPECT_EQ(box.Bottom, 160);
            const TRect ink = InkOf(page);
            EXPECT_EQ(Intersection(ink, box), ink);
            EXPECT_GT(angle == 0 ? ink.Width() : ink.Height(), 60);
            EXPECT_EQ(page.PixelFormat(), format);
        }
}

TEST(Text, EnlargesButNeverCutsAndMeasuresWithoutATrace) {
    TFont font;
    font.SetHeight(-30);
    TPXBitmap page(40, 50, px48RGB, clWhite);
    TPixolanProc proc(page);
    proc.SetAutoUndo(true);
    // The last argument asks for the measurement only: the width comes back, but neither the page
    // nor the undo list changes.
    const int width = proc.TextOut(10, 0, "Wide words", font, 0, true, true, true).Width();
    EXPECT_TRUE(page.IsSize(40, 50, px48RGB) && page.IsBlank() && !proc.CanUndo());
    proc.TextOut(10, 0, "Wide words", font, 0, true, true);
    EXPECT_TRUE(page.IsSize(width + 10, 50));
    // The text starts left of the page, yet the page grows downwards only.
    proc.TextOut(-30, 40, "x", font, 0, true, true);
    EXPECT_TRUE(page.IsSize(width + 10, 90));
}

TEST(Text, StandsOnItsFrameOverTransparency) {
    TFont font;
    font.SetHeight(-30);
    font.SetColor(clBlue);
    TPXBitmap page(200, 100, clWhite, 0);
    const TSize size = TPixolanProc(page).TextOutEx(TPixolanProc::AtEnd, 10, 120, 50, "Hello", font, 0, {},
                                                    {.FillColor = clYellow});
    EXPECT_NEAR(size.Width, 120, 1);
    int letters = 0;
    // The frame is 120 x 50 at the right edge, so it covers columns 80 to 199 and rows 10 to 59.
    // The loops stay 3 pixels inside it, and column 70 lies outside.
    for (int y = 13; y < 57; ++y)
        for (int x = 83; x < 197; ++x) {
            ASSERT_EQ(page.Alpha(x, y), 255) << x << ", " << y;
            letters += page.Pixels(x, y).ToColor() == clBlue;
        }
    EXPECT_GT(letters, 100);
    EXPECT_EQ(page.Alpha(70, 30), 0);
}

}
