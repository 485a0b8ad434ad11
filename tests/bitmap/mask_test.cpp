/*
 * Checks selection masks with one and with eight bits per pixel. Most tests draw a shape into a
 * new mask and compare the selected pixels with a count, a text picture or the same shape filled
 * by QPainter. The box that a mask keeps is compared with one found anew from its pixels, since
 * drawing, moving and scaling must keep the two in step. Later tests send pixels through a mask
 * from one bitmap to another, or show the mask on a small screen whose colours are turned into
 * letters. The last ones soften and smooth the edges.
 */
#include "bitmap/mask/mask.h"

#include <cmath>

#include <QPainter>
#include <QPainterPath>

#include <gtest/gtest.h>

#include "foundation/geometry/geometry.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

using namespace pixolan;

namespace {

// With the default of -1 the mask starts with nothing selected. A fill value of 255 selects every
// pixel at both depths.
std::unique_ptr<TPXMask> NewMask(int width, int height, int bits, int fillValue = -1) {
    auto mask = std::make_unique<TPXMask>();
    mask->AllocateBits(width, height, bits, fillValue);
    return mask;
}

// Returns the value that means "selected" in the filling functions.
int Selected(int bits) {
    return bits == 1 ? 1 : 255;
}

// A soft pixel counts as a whole one or not at all, as IsPointInside decides.
int CountSelected(const TPXMask& mask) {
    int count = 0;
    for (int y = 0; y < mask.Height(); ++y)
        for (int x = 0; x < mask.Width(); ++x)
            count += mask.IsPointInside(x, y);
    return count;
}

// Returns one character for each pixel.
std::string Text(const TPXMask& mask) {
    std::string text;
    for (int y = 0; y < mask.Height(); ++y) {
        for (int x = 0; x < mask.Width(); ++x)
            text += mask.IsPointInside(x, y) ? '#' : '.';
        text += '\n';
    }
    return text;
}

// SyncRect shrinks the box to the selected pixels. It works on a copy, so the box of the mask
// under test stays as it was and can be compared with the result.
TRect BoxOfPixels(const TPXMask& mask) {
    TPXMask copy;
    copy.Assign(&mask);
    copy.SyncRect();
    return copy.Box();
}

// Counts the pixels that differ from a filled path although they lie more than a pixel away from its outline.
int FarFrom(const QPainterPath& path, const TPXMask& mask) {
    // The pen is 2.5 wide and so covers 1.25 pixels on both sides of the outline. Drawn in black,
    // it leaves only the pixels well inside white; drawn in white, it leaves only those well
    // outside black. A selected pixel is wrong where outer is black, and an unselected one where
    // inner is white. The band between them is free, because two ways of rounding an edge may
    // differ there.
    QImage inner(mask.Width(), mask.Height(), QImage::Format_Grayscale8), outer = inner;
    for (QImage* image : {&inner, &outer}) {
        image->fill(0);
        QPainter painter(image);
        painter.fillPath(path, Qt::white);
        painter.setPen(QPen(image == &inner ? Qt::black : Qt::white, 2.5));
        painter.drawPath(path);
    }
    int far = 0;
    for (int y = 0; y < mask.Height(); ++y)
        for (int x = 0; x < mask.Width(); ++x)
            far += mask.IsPointInside(x, y) ? outer.constScanLine(y)[x] == 0 : inner.constScanLine(y)[x] != 0;
    return far;
}

}

// The parameter is the number of bits per pixel, 1 or 8, so 9 - GetParam() gives the other depth.
class Mask : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(BothDepths, Mask, testing::Values(1, 8));

TEST_P(Mask, FillsRectanglesAndKnowsItsBox) {
    auto mask = NewMask(33, 10, GetParam());
    EXPECT_TRUE(mask->IsEmpty());
    // Rows are filled up to a multiple of 4 bytes: 33 bits need two groups of 4, and 33 bytes
    // become 36.
    EXPECT_EQ(mask->RowLen(), GetParam() == 1 ? 8 : 36);
    mask->SetRectangle(-4, 2, 12, 5, Selected(GetParam()));
    mask->SetRectangle(40, 2, 50, 5, Selected(GetParam())); // beside the mask
    // Both corners belong to a rectangle. Columns -4 to 12 are cut to 0 to 12, which makes 13
    // columns, and rows 2 to 5 make 4.
    EXPECT_EQ(CountSelected(*mask), 13 * 4);
    EXPECT_EQ(mask->Box(), (TRect{0, 2, 12, 5}));
    mask->SetRectangle(9, 0, 30, 9, 0);
    // Erasing columns 9 to 30 leaves 0 to 8 selected. SyncRect then finds the smaller box from the
    // pixels.
    mask->SyncRect();
    EXPECT_EQ(mask->Box(), (TRect{0, 2, 8, 5}));

    mask->SetRectangle(0, 0, 32, 9, Selected(GetParam()));
    // Full reports only what the mask has noted so far, and a rectangle over everything does not
    // set it. SyncFull looks at the pixels.
    EXPECT_FALSE(mask->Full());
    EXPECT_TRUE(mask->SyncFull());
    mask->Negative(255);
    EXPECT_EQ(CountSelected(*mask), 0);
    EXPECT_TRUE(mask->IsEmpty());
}

TEST_P(Mask, InvertsIntersectsAndChangesItsSize) {
    auto mask = NewMask(20, 10, GetParam());
    mask->SetRectangle(5, 3, 14, 6, Selected(GetParam()));
    mask->Negative(255);
    // The mask has 200 pixels and the rectangle covered 10 * 4 of them, so 160 are left around a
    // hole.
    EXPECT_EQ(CountSelected(*mask), 160);
    EXPECT_EQ(mask->Box(), (TRect{0, 0, 19, 9}));
    mask->Intersect(2, 2, 6, 100);
    // Columns 2 to 6 and rows 2 to 9 remain, 5 * 8 pixels. The hole takes columns 5 and 6 in rows
    // 3 to 6 out of them, which leaves 32.
    EXPECT_EQ(CountSelected(*mask), 5 * 8 - 2 * 4);
    EXPECT_EQ(mask->Box(), (TRect{2, 2, 6, 9}));
    // The new width cuts off columns 5 and 6. The added rows are empty, so the bottom of the box
    // stays at 9.
    mask->Resize(5, 30);
    EXPECT_EQ(mask->Box(), (TRect{2, 2, 4, 9}));
    EXPECT_EQ(mask->Box(), BoxOfPixels(*mask));
    int selected = CountSelected(*mask);
    mask->SetBitsPerPixel(9 - GetParam());
    EXPECT_EQ(CountSelected(*mask), selected);
    // From 5 x 30 to 10 x 90, each pixel becomes 2 * 3 pixels. The sizes below do not divide
    // evenly, so there only the box is checked against the pixels.
    EXPECT_EQ(CountSelected(*mask->CreateResampledMask(10, 90)), 6 * selected);
    for (int size : {4, 7, 10, 33}) {
        const auto scaled = mask->CreateResampledMask(size, size);
        EXPECT_EQ(scaled->Box(), BoxOfPixels(*scaled)) << size;
    }
}

TEST_P(Mask, DrawsPolygonsAndEllipsesWhereAPainterDoes) {
    auto mask = NewMask(300, 200, GetParam());
    const std::vector<TPoint> star{{150, 5}, {210, 190}, {40, 70}, {260, 70}, {90, 190}};
    mask->DrawPolygon(Selected(GetParam()), star);
    // QPainterPath fills by the odd-even rule unless told otherwise, so it has the same hole in
    // the middle of the star as the mask.
    QPainterPath path;
    path.moveTo(star[0].ToQt());
    for (TPoint p : star)
        path.lineTo(p.ToQt());
    path.closeSubpath();
    EXPECT_EQ(FarFrom(path, *mask), 0);
    EXPECT_FALSE(mask->IsPointInside(150, 110)) << "lines that cross leave a hole in the middle";

    // Left and Top hold the centre here, Right and Bottom the width and height. Some of these
    // ellipses reach over the border of the mask, some are very narrow, and the last is one pixel.
    for (TRect r : {TRect{150, 100, 181, 121}, TRect{10, 190, 140, 90}, TRect{150, 100, 299, 3},
                    TRect{60, 100, 3, 191}, TRect{290, 20, 90, 1}, TRect{50, 50, 1, 1}}) {
        auto ellipse = NewMask(300, 200, GetParam());
        ellipse->SetEllipse(r.Left, r.Top, r.Right, r.Bottom, Selected(GetParam()));
        path = {};
        // The half pixels move the centre to the middle of its pixel and let the ellipse cover
        // whole pixels. A width of 181 gives a radius of 90.5, from 60 to 241 around 150.5. An
        // even width such as 140 gives 70.5, one pixel more than asked.
        path.addEllipse(QPointF(r.Left + 0.5, r.Top + 0.5), r.Right / 2 + 0.5, r.Bottom / 2 + 0.5);
        EXPECT_EQ(FarFrom(path, *ellipse), 0) << r.Right << " x " << r.Bottom;
        EXPECT_EQ(ellipse->Box(), BoxOfPixels(*ellipse)) << r.Right << " x " << r.Bottom;
    }
}

// At this size a product such as 5000² * 3000², about 2.25e14, is far beyond 32 bits, so an
// ellipse calculated with such products in an int would lose its shape. The area may differ from
// the exact one by a thousandth.
TEST(MaskDrawing, KeepsLargeEllipsesRound) {
    auto mask = NewMask(10001, 6001, 8);
    mask->SetEllipse(5000, 3000, 10000, 6000, 255);
    int64_t area = 0;
    for (int y = 0; y < 6001; ++y) {
        const uint8_t* row = mask->GetScanline(y);
        area += std::count(row, row + 10001, 255);
    }
    EXPECT_NEAR(double(area) / (M_PI * 5000 * 3000), 1, 0.001);
}

TEST_P(Mask, TilesPolygonsWithoutGapsAndOverlaps) {
    auto mask = NewMask(100, 100, GetParam());
    const TPoint centre{43, 57}, corners[] = {{0, 0}, {100, 0}, {100, 100}, {0, 100}};
    int sum = 0;
    // The four triangles meet at the centre and share their edges. Each is also drawn alone,
    // because an overlap cannot be seen once they are together. A sum of 10000 with a full mask
    // means that each pixel belongs to exactly one triangle.
    for (int i = 0; i < 4; ++i) {
        auto part = NewMask(100, 100, GetParam());
        std::vector<TPoint> triangle{centre, corners[i], corners[(i + 1) % 4]};
        part->DrawPolygon(Selected(GetParam()), triangle);
        sum += CountSelected(*part);
        mask->DrawPolygon(Selected(GetParam()), triangle);
    }
    EXPECT_EQ(sum, 10000);
    EXPECT_TRUE(mask->Full());
}

TEST_P(Mask, TakesSeveralPolygonsAndKeepsItsBoxForEmptyOnes) {
    auto mask = NewMask(40, 40, GetParam());
    // PathBreak separates two polygons and PathClose ends the last. The points lie on the corners
    // of pixels, so 1 to 5 covers the four columns 1 to 4, and the areas are 4 * 4 and 10 * 5. The
    // box names the last pixel inside, hence 29 and 24.
    std::vector<TPoint> points{{1, 1},   {5, 1},   {5, 5},   {1, 5},   {PathBreak, PathBreak},
                               {20, 20}, {30, 20}, {30, 25}, {20, 25}, {PathClose, PathClose}};
    mask->DrawPolygon(Selected(GetParam()), points);
    EXPECT_EQ(CountSelected(*mask), 16 + 50);
    EXPECT_EQ(mask->Box(), (TRect{1, 1, 29, 24}));
    // These points lie on one line and enclose no pixel, so the box must not grow down to row 30.
    mask->DrawPolygon(Selected(GetParam()), std::vector<TPoint>{{3, 30}, {9, 30}, {6, 30}});
    EXPECT_EQ(mask->Box(), (TRect{1, 1, 29, 24}));
    // Each polygon takes its own value from the list, which goes before the 7. The 0 erases the
    // first one and leaves the 50 pixels of the second.
    const std::vector<int> alphas{0, Selected(GetParam())};
    mask->DrawPolygon(7, points, alphas);
    EXPECT_EQ(CountSelected(*mask), 50);
}

TEST_P(Mask, MovesSelections) {
    // The selection covers columns 2 to 11 and rows 3 to 8 of a 40 x 20 mask. With Cut, it may
    // leave the mask and loses what is outside. Without Cut, the move is shortened so that all of
    // it stays: of 90 to the right, 39 - 11 = 28 are possible. Moved is the distance that was
    // really used. A selection that has left completely gives the empty box.
    static constexpr struct {
        TPoint Move;
        bool Cut;
        TPoint Moved;
        TRect Box;
    } Cases[] = {{{3, -2}, true, {3, -2}, {5, 1, 14, 6}},
                 {{-5, 0}, true, {-5, 0}, {0, 3, 6, 8}},
                 {{-5, 0}, false, {-2, 0}, {0, 3, 9, 8}},
                 {{90, 90}, false, {28, 11}, {30, 14, 39, 19}},
                 {{0, -9}, true, {0, -9}, {TPXMask::EmptyStart, TPXMask::EmptyStart, 0, 0}}};
    for (const auto& c : Cases) {
        auto mask = NewMask(40, 20, GetParam());
        mask->SetRectangle(2, 3, 11, 8, Selected(GetParam()));
        EXPECT_EQ(mask->TranslateBitmap(c.Move.X, c.Move.Y, c.Cut), c.Moved);
        EXPECT_EQ(mask->Box(), c.Box);
        EXPECT_EQ(BoxOfPixels(*mask), c.Box);
    }
}

TEST_P(Mask, GoesThroughABitmapAndBack) {
    auto mask = NewMask(19, 7, GetParam()), copy = NewMask(1, 1, 8);
    mask->SetEllipse(9, 3, 15, 6, Selected(GetParam()));
    TPXBitmap picture;
    picture.CopyFromTPXMask(mask.get());
    // Without scaling, the copy gives up its own size and depth for those of the picture. With
    // scaling, the other mask keeps its size, twice as large each way, and so selects four times
    // as many pixels.
    copy->Assign(&picture, false);
    EXPECT_EQ(Text(*copy), Text(*mask));
    EXPECT_EQ(copy->BitsPerPixel(), GetParam());
    auto other = NewMask(38, 14, 9 - GetParam());
    other->Assign(&picture, true);
    EXPECT_EQ(CountSelected(*other), 4 * CountSelected(*mask));
}

TEST(MaskDrawing, AddsShapesAsSelected) {
    for (int bits : {1, 8}) {
        auto mask = NewMask(80, 60, bits);
        mask->SetRectangle(0, 0, 4, 4, Selected(bits));
        // The corners come in reverse order, and the shape must still fill 20 to 60 and 10 to 50.
        // The rectangle drawn before has to survive, which the second part of the path and the
        // left side of the box check.
        mask->SetShape(60, 50, 20, 10, pxsEllipse, false, 0, 0, false);
        QPainterPath path;
        path.addEllipse(20, 10, 40, 40);
        path.addRect(0, 0, 5, 5);
        EXPECT_EQ(FarFrom(path, *mask), 0) << bits;
        EXPECT_EQ(mask->BitsPerPixel(), bits);
        EXPECT_EQ(mask->Box().Left, 0);
    }
}

TEST(MaskDrawing, CombinesWithAlpha) {
    auto channel = TPXBitmap::CreateAsAlphaChannel(10, 10);
    channel->FillRect(0, 0, 4, 9, 0);
    channel->FillRect(5, 0, 5, 9, 100);
    for (int bits : {1, 8}) {
        auto mask = NewMask(12, 12, bits, 255);
        // The channel is laid on the mask at (2, 3), so its bottom row falls outside. Its five
        // columns of zeros clear columns 2 to 6 in rows 3 to 11. Its column of 100 meets column 7,
        // where a mask of one bit can only stay selected.
        mask->CombineWithAlpha(*channel, 2, 3, true);
        EXPECT_EQ(CountSelected(*mask), 144 - 5 * 9);
        EXPECT_FALSE(mask->Full());
        EXPECT_EQ(mask->GetPixel(7, 3), bits == 1 ? 1 : 100);
        // Here only the end of the bottom row of the channel meets the mask: (8, 9) lies on (0,
        // 0).
        mask->CombineWithAlpha(*channel, -8, -9, true);
        EXPECT_TRUE(mask->IsPointInside(0, 0));
    }
}

// ---- Copying ----

namespace {

constexpr TPXPixelFormat Formats[] = {px1g,  px8p,   px8g,    px16g,    px24RGB,
                                      px32f, pxCMYK, px48RGB, pxCIELab, px32RGB};

}

TEST(MaskCopying, TakesSelectedPixelsOfEveryFormat) {
    for (TPXPixelFormat format : Formats)
        for (int bits : {1, 8}) {
            TPXBitmap source(30, 20, px24RGB, 0xFFFFFF), dest(30, 20, px24RGB, 0x000000);
            source.SetPixelFormat(format);
            dest.SetPixelFormat(format);
            auto mask = NewMask(30, 20, bits);
            mask->SetEllipse(12, 9, 14, 10, Selected(bits));
            TRect box = mask->Box();

            // The colours are read back after the conversion, so that what a format loses by
            // itself is not held against the mask.
            const TRGB white = source.Pixels(0, 0), black = dest.Pixels(0, 0);
            // Each pass through an 8-bit mask may change an ink by a step.
            const int steps = format == pxCMYK ? 8 : 2;
            // The pixels take two ways that must agree: straight through the mask, and cut out
            // into a part as large as the box, then put back in place.
            TPXBitmap part, whole(dest);
            mask->CopyPXBitmap(whole, source, false, false, false);
            source.CopyWithMask1(part, *mask, clBlack);
            part.CopyWithMask2(dest, *mask);
            for (int y = 0; y < 20; ++y)
                for (int x = 0; x < 30; ++x) {
                    TRGB expected = mask->IsPointInside(x, y) ? white : black;
                    ASSERT_NEAR(whole.Pixels(x, y).g, expected.g, steps) << int(format) << ' ' << bits;
                    ASSERT_NEAR(dest.Pixels(x, y).g, expected.g, steps) << int(format) << ' ' << bits;
                }
            EXPECT_EQ(part.Width(), box.Right - box.Left + 1);
        }
}

TEST(MaskCopying, BlendsAtSoftEdges) {
    auto mask = NewMask(4, 1, 8);
    mask->SetRectangle(0, 0, 3, 0, 128);
    for (TPXPixelFormat format : Formats) {
        if (format == px1g || format == px8p)
            continue; // these formats have no colours in between
        TPXBitmap source(4, 1, px24RGB, 0xFFFFFF), dest(4, 1, px24RGB, 0x404040);
        source.SetPixelFormat(format);
        dest.SetPixelFormat(format);
        // Half selected, white over 0x40 gives 64 + 191 * 128 / 255, about 159.
        mask->CopyPXBitmap(dest, source, false, false, false);
        // Each format blends on its own scale.
        EXPECT_NEAR(dest.Pixels(2, 0).g, 159, format == pxCMYK ? 40 : 12) << int(format);
    }
}

TEST(MaskCopying, KeepsWithinBothImages) {
    auto mask = NewMask(50, 50, 1);
    mask->SetRectangle(10, 10, 49, 49, 1);
    TPXBitmap small(15, 5, px24RGB, 0xFFFFFF), dest(30, 30, px24RGB, 0x000000);
    // The small image begins at the corner of the selection here, so it lands on columns 10 to 24
    // and rows 10 to 14, and all of its 75 pixels arrive.
    mask->CopyPXBitmap(dest, small, false, true, false);
    int white = 0;
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 30; ++x)
            white += dest.Pixels(x, y).r == 255;
    EXPECT_EQ(white, 15 * 5);
    EXPECT_EQ(dest.Pixels(24, 14).r, 255);

    TBitmap from(15, 5, pf24bit), to(12, 12, pf24bit);
    to.Canvas().Brush().SetColor(clBlack);
    to.Canvas().FillRect({0, 0, 12, 12});
    // The target begins at the corner of the selection, so its pixel (4, 0) belongs to (14, 10) of
    // the mask. The source begins at the corner of the mask and has no row 10. In the second call
    // the source begins at the selection too, and its five rows fill rows 0 to 4.
    mask->CopyBitmap(to, from, true, false);
    EXPECT_EQ(to.Canvas().Pixels(4, 0), clBlack) << "the source ends before the selection begins";
    mask->CopyBitmap(to, from, true, true);
    EXPECT_EQ(to.Canvas().Pixels(11, 4), clWhite);
    EXPECT_EQ(to.Canvas().Pixels(11, 5), clBlack);
}

TEST(MaskCopying, PutsTheShapeIntoTheAlpha) {
    TPXBitmap image(20, 20, px24RGB, 0x0000FF), part;
    auto mask = NewMask(20, 20, 8);
    mask->SetRectangle(5, 5, 14, 14, 255);
    image.CopyWithMask1(part, *mask);
    EXPECT_FALSE(part.HasAlphaChannel()) << "a rectangle fills its box";
    // The part begins at the box, so (5, 5) of the mask becomes (0, 0) of the part.
    mask->SetPixel(5, 5, 40);
    mask->SetPixel(6, 5, 0);
    image.CopyWithMask1(part, *mask);
    EXPECT_EQ(part.Alpha(0, 0), 40);
    EXPECT_EQ(part.Alpha(1, 0), 0);
    EXPECT_EQ(part.Alpha(9, 9), 255);
    EXPECT_EQ(part.Pixels(1, 0).r, 255);
    image.CopyWithMask1(part, *mask, clNone);
    // The alpha hides this pixel, but its colour is still set: the image has no green, and clNone
    // brings it to 255.
    EXPECT_EQ(part.Pixels(1, 0).g, 255);
    EXPECT_EQ(part.Alpha(1, 0), 0);

    TPXBitmap veil(20, 20, px32RGB);
    veil.Fill(TRGBA{0, 0, 255, 100});
    veil.SetAlphaLocation(iaRGBA);
    veil.ReplaceAlphaChannel(nullptr);
    veil.CopyWithMask1(part, *mask);
    // The veil has an alpha of its own, 100 everywhere. The lower value wins: 100 under a mask of
    // 255, and 40 under a mask of 40. Multiplying would give about 16.
    EXPECT_EQ(part.Alpha(9, 9), 100);
    EXPECT_EQ(part.Alpha(0, 0), 40);
}

// ---- Showing ----

namespace {

TBitmap Screen(int width, int height) {
    TBitmap screen(width, height, pf24bit);
    screen.Canvas().Brush().SetColor(clGreen);
    screen.Canvas().FillRect({0, 0, width, height});
    return screen;
}

// A question mark stands for a mixed colour. Each row takes one character more than the width, for
// the line break.
std::string Colors(TBitmap& screen) {
    std::string text;
    for (int y = 0; y < screen.Height(); ++y) {
        for (int x = 0; x < screen.Width(); ++x) {
            TColor color = screen.Canvas().Pixels(x, y);
            text += color == clGreen ? '.' : color == clBlack ? 'b' : color == clWhite ? 'w' : '?';
        }
        text += '\n';
    }
    return text;
}

}

TEST(MaskShowing, MarchesAlongTheOutline) {
    for (int bits : {1, 8}) {
        auto mask = NewMask(20, 20, bits);
        mask->SetRectangle(2, 1, 5, 3, Selected(bits));
        TBitmap screen = Screen(14, 10);
        // The view is enlarged twice, so columns 2 to 5 become 4 to 11 and rows 1 to 3 become 2 to
        // 7. The outline runs on the outermost pixels inside the selection.
        mask->DrawOutline(screen.Canvas(), {0, 0, 14, 10}, {0, 0, 7, 5}, 0, clBlack, clWhite);
        EXPECT_EQ(Colors(screen), "..............\n"
                                  "..............\n"
                                  "....bbwwwwbb..\n"
                                  "....b......b..\n"
                                  "....w......b..\n"
                                  "....w......w..\n"
                                  "....w......w..\n"
                                  "....wbbbbwww..\n"
                                  "..............\n"
                                  "..............\n");
        TBitmap next = Screen(14, 10);
        mask->DrawOutline(next.Canvas(), {0, 0, 14, 10}, {0, 0, 7, 5}, 1, clBlack, clWhite);
        // One step later the dashes of the top row have moved one pixel to the left. A row has 15
        // characters, so the third begins at 2 * 15.
        EXPECT_EQ(Colors(next).substr(2 * 15, 14), "....bwwwwbbb..");
    }
}

// The outline appears only where the selection itself ends, not where the view does.
TEST(MaskShowing, HasNoOutlineWhereTheSelectionGoesOn) {
    auto mask = NewMask(20, 20, 1, 255);
    mask->SetBox({0, 0, 19, 19});
    TBitmap screen = Screen(6, 4);
    // The view shows columns 0 to 5 and rows 5 to 8. Only its left side is a border of the
    // selection; the other three cut through it.
    mask->DrawOutline(screen.Canvas(), {0, 0, 6, 4}, {0, 5, 6, 4}, 0, clBlack, clBlack);
    EXPECT_EQ(Colors(screen), "b.....\nb.....\nb.....\nb.....\n");
    // Shows the same part through a small window.
    screen = Screen(6, 4);
    mask->DrawOutline(screen.Canvas(), {0, -5, 20, 20}, {0, 0, 20, 20}, 0, clBlack, clBlack);
    EXPECT_EQ(Colors(screen), "b.....\nb.....\nb.....\nb.....\n");
}

TEST(MaskShowing, MarksWhatIsNotSelected) {
    auto mask = NewMask(8, 4, 1);
    mask->SetRectangle(1, 1, 2, 2, 1);
    TBitmap screen = Screen(10, 6);
    mask->DrawOuter(screen, {1, 1, 8, 4}, {0, 0, 8, 4}, 255, clWhite);
    EXPECT_EQ(Colors(screen), "..........\n"
                              ".wwwwwwww.\n"
                              ".w..wwwww.\n"
                              ".w..wwwww.\n"
                              ".wwwwwwww.\n"
                              "..........\n");
    screen = Screen(10, 6);
    // With -1 the colour is not laid on solidly: every second pixel is tinted, in a chessboard
    // pattern that leaves out the selection.
    mask->DrawOuter(screen, {1, 1, 8, 4}, {0, 0, 8, 4}, -1, clWhite);
    EXPECT_EQ(Colors(screen), "..........\n"
                              ".?.?.?.?..\n"
                              "....?.?.?.\n"
                              ".?...?.?..\n"
                              "..?.?.?.?.\n"
                              "..........\n");
    EXPECT_EQ(screen.Canvas().Pixels(1, 1), RGB(97, 97, 97));
    // At 400 % and half outside the window, the visible part stays in its place.
    screen = Screen(10, 6);
    // The selected columns 1 and 2 reach from -6 + 4 = -2 to 5 on the screen, and the rows
    // likewise. So the first six columns stay green in all six rows.
    mask->DrawOuter(screen, {-6, -6, 32, 16}, {0, 0, 8, 4}, 255, clWhite);
    EXPECT_EQ(Colors(screen), "......wwww\n......wwww\n......wwww\n......wwww\n......wwww\n......wwww\n");
}

TEST(MaskShowing, InvertsTheSelection) {
    auto mask = NewMask(8, 4, 1);
    mask->SetRectangle(1, 1, 2, 2, 1);
    TBitmap screen(8, 4, pf24bit);
    mask->InvertCanvas(screen.Canvas(), {0, 0, 8, 4}, {0, 0, 8, 4});
    EXPECT_EQ(Colors(screen), "wwwwwwww\nwbbwwwww\nwbbwwwww\nwwwwwwww\n");
    // Inverting a second time must bring back the white screen, since this is how a shown
    // selection can be taken away.
    mask->InvertCanvas(screen.Canvas(), {0, 0, 8, 4}, {0, 0, 8, 4});
    EXPECT_EQ(Colors(screen), "wwwwwwww\nwwwwwwww\nwwwwwwww\nwwwwwwww\n");
    mask->InvertCanvas(screen.Canvas(), {0, 0, 8, 4}, {0, 0, 0, 4}); // a selection with no width
}

// ---- Soft edges ----

TEST(MaskDrawing, SoftensItsEdge) {
    auto mask = NewMask(60, 40, 8);
    mask->SetRectangle(20, 10, 39, 29, 255);
    mask->ApplyFeathering(3);
    // The edge runs between columns 19 and 20, so these two lie at the same distance from it and
    // their values add up to 255.
    EXPECT_NEAR(mask->GetPixel(20, 20) + mask->GetPixel(19, 20), 255, 3) << "half inside, half outside";
    EXPECT_GT(mask->GetPixel(22, 20), mask->GetPixel(18, 20));
    EXPECT_EQ(mask->GetPixel(30, 20), 255);
    EXPECT_EQ(mask->Box(), BoxOfPixels(*mask));
    // The soft edge reaches outwards, so the box must begin more than two pixels before the old
    // edge at 20.
    EXPECT_LT(mask->X1, 18);

    // A mask without levels has no soft edge.
    auto hard = NewMask(60, 40, 1);
    hard->SetRectangle(20, 10, 39, 29, 1);
    hard->ApplyFeathering(3);
    EXPECT_EQ(CountSelected(*hard), 400);
    hard->ApplyAntiAliasing(rfNone);
    EXPECT_EQ(CountSelected(*hard), 400);
}

TEST(MaskDrawing, RoundsItsSteps) {
    for (int bits : {1, 8}) {
        auto mask = NewMask(60, 40, bits);
        mask->DrawPolygon(Selected(bits), std::vector<TPoint>{{5, 5}, {55, 20}, {5, 35}});
        int selected = CountSelected(*mask);
        mask->ApplyAntiAliasing(rfLanczos3);
        // The triangle covers about 750 pixels. Smoothing may move pixels along its edges but must
        // not make it clearly larger or smaller.
        EXPECT_NEAR(CountSelected(*mask), selected, 130) << bits;
        EXPECT_TRUE(mask->IsPointInside(20, 20));
        EXPECT_FALSE(mask->IsPointInside(50, 5));
    }
}
