// Copies whole images and rectangles from one bitmap to another.
#include <functional>

#include <gtest/gtest.h>

#include "bitmap/mask/mask.h"
#include "bitmap/palette/copied_palette.h"
#include "bitmap/pixels/dib_bitmap.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "platform/graphics/bitmap.h"
#include "support/full_disk.h"
#include "support/test_data.h"

namespace pixolan {
namespace {

// Blue holds the column and green the row, so a pixel tells where it came from. Both would wrap at
// 256, which the images here stay below. The constant red of 7 marks copied pixels on a white
// target.
void FillWithCoordinates(TPXBitmap& image) {
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            image.SetPixels(x, y, {uint8_t(x), uint8_t(y), 7});
}

TEST(Copying, AssignTakesPixelsAlphaPaletteAndSettings) {
    TPXBitmap source(5, 4, px8p, 2);
    source.SetPalette(2, {9, 8, 7});
    source.SetAlpha(4, 3, 12);
    source.SetContrast(5);
    TPXBitmap copy(source);
    EXPECT_TRUE(copy.Equals(source));
    EXPECT_EQ(copy.Contrast(), 5);
    // Assigning an image to itself must not release the pixels before they are read.
    copy.Assign(copy);
    EXPECT_TRUE(copy.Equals(source));

    TPXBitmap plain(2, 2, px24RGB, clRed);
    copy.AssignImage(plain);
    EXPECT_EQ(copy.Pixels(1, 1), (TRGB{0, 0, 255}));
}

#ifndef __SANITIZE_ADDRESS__
TEST(Copying, WhatAMaskKeepsFromTheWindowOfValuesStaysSo) {
    TPXBitmap image(4, 1, px8g, 100);
    // Where the mask is 255 the window counts: 100 / 200 * 255 = 127.5, shown as 128. Elsewhere
    // the sample is shown as it is. Copying, converting and cutting have to keep this difference.
    image.SetWhiteValue(200);
    image.AdjustmentsMask().AllocateBits(4, 1, 8);
    for (const int x : {2, 3})
        image.AdjustmentsMask().SetPixel(x, 0, 255);
    const auto shown = [](const TPXBitmap& picture) {
        TPXBitmap screen(picture.Width(), 1, px24RGB);
        picture.DrawToTPXBitmap(screen, 0, 0);
        std::vector<int> greys;
        for (int x = 0; x < screen.Width(); ++x)
            greys.push_back(screen.Pixels(x, 0).g);
        return greys;
    };
    using TGreys = std::vector<int>;
    EXPECT_EQ(shown(image), (TGreys{100, 100, 128, 128}));
    TPXBitmap copy(image), part;
    EXPECT_EQ(shown(copy), shown(image));
    copy.SetPixelFormat(px24RGB);
    EXPECT_EQ(shown(copy), shown(image));
    part.AssignRect(image, TRect(1, 0, 2, 0), false);
    EXPECT_EQ(shown(part), (TGreys{100, 128}));
    // This part lies wholly outside the marked pixels, so its piece of the mask holds just zeros.
    // If such a mask were dropped as empty, the window would apply to both pixels and show 128.
    part.AssignRect(image, TRect(0, 0, 1, 0), false);
    EXPECT_EQ(shown(part), (TGreys{100, 100}));
}

TEST(Copying, WithoutRoomRaisesAndLeavesTheOldImage) {
    TPXBitmap large(8000, 6000, px24RGB, clRed); // larger than any freed block that the heap may have kept
    TBitmap graphic(8000, 6000, pf24bit);
    // The large image needs 144 MB, far more than the 8 MiB set below. The last two cases don't
    // touch the target, so for them the exception alone counts.
    const struct {
        const char* Name;
        std::function<void(TPXBitmap& target)> Copy;
    } cases[] = {
        {"Assign", [&](TPXBitmap& target) { target.Assign(large); }},
        {"AssignImage", [&](TPXBitmap& target) { target.AssignImage(large); }},
        {"AssignRect",
         [&](TPXBitmap& target) {
             // The right and bottom edges of the rectangle are included, so this is the whole
             // image.
             target.AssignRect(large, {0, 0, 7999, 5999});
         }},
        {"AssignTo", [&](TPXBitmap& target) { large.AssignTo(target, 0, 0); }},
        {"Assign of a TBitmap", [&](TPXBitmap& target) { target.Assign(graphic); }},
        {"a copy", [&](TPXBitmap&) { TPXBitmap copy(large); }},
        {"SaveState", [&](TPXBitmap&) { large.SaveState(); }},
    };
    for (const auto& c : cases) {
        TPXBitmap target(3, 2, px8g, 77);
        target.SetAlpha(1, 1, 5);
        const QByteArray before = target.GetHash(QCryptographicHash::Md5, 0, true);
        {
            // Both limits end with this block, before the hash is taken again and the next case
            // starts.
            const TFullDisk disk(0);
            const TFullMemory memory(8 << 20);
            EXPECT_THROW(c.Copy(target), std::bad_alloc) << c.Name;
        }
        EXPECT_EQ(target.GetHash(QCryptographicHash::Md5, 0, true), before) << c.Name;
    }
}
#endif

TEST(Copying, APaletteGoesOnlyWhereThereIsOne) {
    TBitmap source(2, 2, pf8bit);
    source.SetPalette({clRed, clLime});
    TPXBitmap indexed(2, 2, px8p), colors(2, 2, px24RGB, clBlue);
    CopyPaletteFromVCLBitmap(source, indexed);
    CopyPaletteFromVCLBitmap(source, colors);
    EXPECT_EQ(indexed.Palette(0).ToColor(), clRed);
    EXPECT_EQ(indexed.Palette(1).ToColor(), clLime);
    EXPECT_EQ(colors.Pixels(1, 1).ToColor(), clBlue);
}

TEST(Copying, RectanglesAreClipped) {
    TPXBitmap source(20, 20, px24RGB);
    FillWithCoordinates(source);
    // In the second case five columns fall to the left of the target, so copying starts at source
    // column 3 + 5 = 8 and 5 of 10 remain. The third case runs out of source at column 20, the
    // fourth out of target at column 10. The last three don't overlap at all.
    struct {
        int SrcX, DstX, Width, Copied,
            First; // First: the source column that is copied to the first target column
    } cases[] = {{2, 3, 4, 4, 2},  {3, -5, 10, 5, 8}, {15, 0, 10, 5, 15}, {0, 8, 10, 2, 0},
                 {0, 30, 5, 0, 0}, {30, 0, 5, 0, 0},  {0, -30, 5, 0, 0}};
    for (const auto& c : cases) {
        TPXBitmap target(10, 10, px24RGB, clWhite);
        source.CopyRectTo(target, c.SrcX, 1, c.DstX, 0, c.Width, 1);
        int copied = 0;
        for (int x = 0; x < 10; ++x)
            copied += target.Pixels(x, 0).r == 7;
        EXPECT_EQ(copied, c.Copied) << c.SrcX << " to " << c.DstX;
        if (copied > 0) {
            EXPECT_EQ(target.Pixels(std::max(c.DstX, 0), 0).b, c.First);
        }
        EXPECT_EQ(target.Pixels(0, 1).r, 255);
    }
}

TEST(Copying, BitsKeepTheirNeighbours) {
    TPXBitmap source(32, 1, px1g, 1), target(32, 1, px1g, 0);
    // Bit 5 goes to bit 3, so whole bytes can't simply be moved. The copy ends at bit 13, inside
    // the second byte, whose last two bits must stay 0.
    source.CopyRectTo(target, 5, 0, 3, 0, 11, 1);
    for (int x = 0; x < 32; ++x)
        EXPECT_EQ(target.Pixels_px1g(x, 0), x >= 3 && x < 14) << x;
}

TEST(Copying, EllipsesLeaveTheCorners) {
    TPXBitmap source(10, 10, px24RGB, clRed), target(10, 10, px24RGB, clWhite);
    source.CopyToEx(target, 0, 0, 0, 0, 10, 10, false, pxmmReplaceWithSrc, true);
    EXPECT_EQ(target.Pixels(0, 0).g, 255);
    EXPECT_EQ(target.Pixels(0, 4).g, 0);
    EXPECT_EQ(target.Pixels(9, 5).g, 0);
}

TEST(Copying, MergingAlphas) {
    // Percent weighs the source: 200 + 0.5 * 101 = 250.5 gives 250. Subtracting 101 from 50 stops
    // at 0. pxmmReplaceWithSrc takes a source of 0 as nothing to copy and keeps 200, while a
    // source of 3 replaces it.
    struct {
        TPXMergeMethod Method;
        double Percent;
        int Source, Target, Result;
    } cases[] = {{pxmmMax, 1, 101, 200, 200},          {pxmmMin, 1, 101, 200, 101},
                 {pxmmAdd, 0.5, 101, 200, 250},        {pxmmSubtract, 1, 101, 50, 0},
                 {pxmmReplaceWithSrc, 1, 0, 200, 200}, {pxmmReplaceWithSrc, 1, 3, 200, 3}};
    for (const auto& c : cases) {
        TPXBitmap source(1, 1, px8g, c.Source), target(1, 1, px8g, c.Target);
        source.MergeRectTo(target, 0, 0, 0, 0, 1, 1, c.Method, c.Percent);
        EXPECT_EQ(target.Pixels_px8(0, 0), c.Result) << c.Method;
    }
}

TEST(Copying, ToAndFromPlatformBitmaps) {
    for (TPXPixelFormat format : {px1g, px8p, px8g, px24RGB, px32RGB}) {
        // Nine columns make a 1-bit row spill into a second byte, and the white pixel is the first
        // bit there.
        TPXBitmap image(9, 3, format);
        if (format == px8p) {
            image.SetPalette(1, {255, 255, 255});
            image.SetPixels_px8(8, 2, 1);
        }
        image.SetPixels(8, 2, {255, 255, 255});
        TBitmap bitmap;
        image.CopyToTBitmap(bitmap);
        TPXBitmap back(bitmap);
        EXPECT_EQ(back.Pixels(8, 2), (TRGB{255, 255, 255})) << format;
        EXPECT_EQ(back.Pixels(7, 2), TRGB{}) << format;
    }
    TBitmap bitmap;
    TPXBitmap high(1, 1, px16g, 0x1234);
    high.CopyToTBitmap(bitmap);
    // The 16-bit sample is cut to its high byte. Colour of 48 bits is refused instead, although
    // AssignTo in the next test accepts it.
    EXPECT_EQ(bitmap.ScanLine(0)[0], 0x12);
    EXPECT_THROW(TPXBitmap(1, 1, px48RGB).CopyToTBitmap(bitmap), EPXException);
}

TEST(Copying, AssignToFitsAndNeverEnlarges) {
    TPXBitmap image(400, 200, px24RGB, clRed), small(50, 20, px24RGB, clRed);
    TBitmap bitmap;
    image.AssignTo(bitmap, 100, 100);
    EXPECT_EQ(bitmap.Width(), 100);
    EXPECT_EQ(bitmap.Height(), 50);
    small.AssignTo(bitmap, 100, 100);
    EXPECT_EQ(bitmap.Width(), 50);
    for (TPXPixelFormat format : {pxCMYK, px48RGB, pxCIELab}) {
        TPXBitmap deep(small);
        deep.SetPixelFormat(format);
        // An empty bitmap makes sure that the width of 50 isn't left over from the former copy.
        // Limits of 0 leave the size as it is.
        bitmap = TBitmap();
        deep.AssignTo(bitmap, 0, 0);
        ASSERT_EQ(bitmap.Width(), 50) << format;
        EXPECT_GT(qRed(bitmap.AsImage().pixel(49, 19)), 200) << format;
        EXPECT_LT(qBlue(bitmap.AsImage().pixel(49, 19)), 60) << format;
    }

    image.SetAlpha(0, 0, 0);
    image.AlphaChannel()->Fill(0);
    TPXBitmap target;
    // The colour under fully transparent pixels has to survive scaling. If colours were weighted
    // by their alpha, nothing of the red would be left.
    image.AssignToScaled(target, 0.5);
    EXPECT_EQ(target.Pixels(199, 99), (TRGB{0, 0, 255}));
    EXPECT_EQ(target.Alpha(199, 99), 0);
}

TEST(Copying, IntoItselfAndIntoACallersBitmap) {
    TPXBitmap image(40, 20, px24RGB, clRed);
    // Source and target are the same object, so the scaled pixels must be ready before the old
    // ones are replaced.
    image.AssignTo(image, 10, 10);
    EXPECT_TRUE(image.IsSize(10, 5));
    EXPECT_EQ(image.Pixels(3, 3).ToColor(), clRed);

    for (TPXPixelFormat format : {px16g, px32f, px48RGB, pxCMYK, pxCIELab}) {
        TBitmap callers(4, 4, pf24bit);
        TPXBitmap wrapper;
        wrapper.EncapsulateTBitmap(&callers);
        TPXBitmap white(6, 5, px24RGB, clWhite);
        white.SetPixelFormat(format);
        // The wrapper works on the caller's TBitmap, so Assign has to resize that very object from
        // 4 by 4 to 6 by 5 and turn the deep samples into colours it can show.
        wrapper.Assign(white);
        ASSERT_EQ(callers.Width(), 6) << format;
        EXPECT_EQ(callers.Canvas().Pixels(5, 4), clWhite) << format;
    }
}

TEST(Copying, TheAlphaChannelFollowsTheSizeAndKnowsWhetherItIsOpaque) {
    TPXBitmap image(8, 8, px24RGB, clRed, 0), larger(32, 32, clRed);
    image.AssignImage(larger);
    EXPECT_TRUE(image.AlphaChannel()->IsSize(32, 32));
    image.SetTransparentColors(clRed, clRed, 7);
    // The last pixel lies outside the former 8 by 8 channel, so it can be reached only if the
    // channel has grown with the image.
    EXPECT_EQ(image.Alpha(31, 31), 7);

    // Each change puts alpha below 255 into a channel that was opaque: the first two bring in the
    // 7 from above, the third turns 255 into 0. Full() has to notice each of these ways of
    // writing.
    const std::function<void(TPXBitmap & opaque)> changes[] = {
        [&](TPXBitmap& opaque) { image.MergeAlphaRectTo(opaque, 0, 0, 0, 0, 9, 9, pxmmMin); },
        [&](TPXBitmap& opaque) {
            image.AlphaChannel()->CopyRectTo(*opaque.AlphaChannel(), 0, 0, 3, 3, 9, 9);
        },
        [](TPXBitmap& opaque) { opaque.AlphaChannel()->Negative(); },
    };
    for (const auto& change : changes) {
        TPXBitmap opaque(32, 32, clWhite);
        opaque.AlphaChannel();
        change(opaque);
        EXPECT_FALSE(opaque.AlphaChannel()->Full()) << &change - changes;
    }
}

TEST(Copying, MasksAndBitmaps) {
    TPXBitmap image(9, 2, px24RGB, clWhite);
    TPXMask mask;
    image.CopyToTPXMask(mask);
    EXPECT_EQ(mask.GetPixel(8, 1), 255);
    TPXBitmap back;
    back.CopyFromTPXMask(&mask);
    EXPECT_EQ(back.PixelFormat(), px8g);
    EXPECT_EQ(back.Pixels_px8(8, 1), 255);
}

TEST(Views, RotatedShowEachPixelOnceAtQuarterTurns) {
    TPXBitmap image(64, 47, px24RGB);
    FillWithCoordinates(image);
    for (int angle : {0, 90, 180, 270}) {
        TPXVirtualRotatedBitmap view(image, angle, clRed);
        ASSERT_EQ(view.Width(), angle % 180 == 0 ? 64 : 47);
        TPXBitmap drawn(view.Width(), view.Height(), px24RGB);
        view.DrawToTPXBitmap(drawn, 0, 0);
        for (int y = 0; y < 47; ++y)
            for (int x = 0; x < 64; ++x) {
                // (u, v) is where the source pixel (x, y) lands. The turn runs counterclockwise:
                // at 90 degrees the top right pixel (63, 0) lands at (0, 0), at 270 degrees the
                // bottom left one (0, 46) does.
                int u = angle == 0 ? x : angle == 180 ? 63 - x : angle == 90 ? y : 46 - y;
                int v = angle == 0 ? y : angle == 180 ? 46 - y : angle == 90 ? 63 - x : x;
                ASSERT_EQ(drawn.Pixels(u, v), image.Pixels(x, y)) << angle << ": " << x << "," << y;
            }
    }
    TPXVirtualRotatedBitmap tilted(image, 45, clRed);
    // The tilted image doesn't reach the corner of its enlarged box, so the background colour
    // shows there.
    EXPECT_EQ(tilted.Pixels(0, 0), (TRGB{0, 0, 255}));
}

TEST(Views, ClippedShareTheRows) {
    TPXBitmap image(100, 80, px24RGB);
    FillWithCoordinates(image);
    TPXVirtualClippedBitmap view(image, {10, 5, 19, 14});
    EXPECT_EQ(view.Width(), 10);
    // The view points into the memory of the image, at row 5 and 10 pixels of 3 bytes further on.
    // Writing there changes the image too.
    EXPECT_EQ(view.Scanline(0), image.Scanline(5) + 30);
    EXPECT_FALSE(view.HasAlphaChannel());
    image.SetAlpha(12, 6, 3);
    // The channel was created after the view, so the view has to look at the image again instead
    // of remembering that there was none. Its pixel (2, 1) is (12 - 10, 6 - 5).
    EXPECT_EQ(view.Alpha(2, 1), 3);
    TPXVirtualClippedBitmap whole(image, {-5, -5, 1000, 1000});
    EXPECT_EQ(whole.Width(), 100);
    EXPECT_EQ(whole.Height(), 80);
}

TEST(WorkBitmap, TypedRowsAndBits) {
    TPXWorkBitmap work(5, 3, 64);
    *work.GetPDouble(2, 4) = 1.5;
    work.AllocateBits(5, 3, 64);
    EXPECT_EQ(work.Row<double>(2)[4], 1.5);
    work.AllocateBits(12, 1, 1);
    work.Bits()[1] = 0;
    work.SetBit(0, 9, 1);
    // Bits count from the top of each byte: bit 9 is the second one of byte 1, and 0x80 >> 1 = 64.
    EXPECT_EQ(work.Bits()[1], 64);
}

TEST(DibBitmap, RefusesWhatItCannotHold) {
    TPXDibbitmap dib;
    ASSERT_TRUE(dib.AllocateBits(5, 2, 24));
    // Five pixels take 15 bytes, and rows are filled up to a multiple of four. The refused
    // requests below must leave this bitmap in place, which the width of 5 shows.
    EXPECT_EQ(dib.RowLen(), 16);
    EXPECT_FALSE(dib.AllocateBits(0, 10, 24));
    EXPECT_FALSE(dib.Allocate(3, 3, px8g));
    EXPECT_EQ(dib.Width(), 5);
    EXPECT_THROW(dib.SetWidth(7), EPXException);

    TPXBitmap image(5, 2, px24RGB, clRed), back(5, 2, px24RGB, clWhite);
    image.CopyToTDibBitmap(dib, 0, 0, 5, 2);
    // Placed at (3, 1), the 5 by 2 picture covers just two pixels of the target. The rest is
    // clipped, and row 0 stays white.
    back.MergeFromTDibBitmap(dib, 3, 1);
    EXPECT_EQ(back.Pixels(4, 1), (TRGB{0, 0, 255}));
    EXPECT_EQ(back.Pixels(4, 0), (TRGB{255, 255, 255}));
}

TEST(Copying, GraphicsAndImageListsKeepTheirTransparency) {
    QImage graphic(2, 1, QImage::Format_ARGB32);
    graphic.setPixel(0, 0, qRgba(255, 0, 0, 200));
    graphic.setPixel(1, 0, qRgba(255, 0, 0, 100));
    TPXBitmap image;
    DrawGraphicToBitmap(graphic, image, 20, 3);
    ASSERT_TRUE(image.IsSize(20, 3, px24RGB));

    std::vector<QImage> list;
    // With true the alpha of 200 is kept. With false alphas turn hard: 200 becomes 255 and 100
    // becomes 0.
    image.AddToImageList(list, true);
    image.AddToImageList(list, false);
    EXPECT_EQ(image.PixelFormat(), px24RGB);
    EXPECT_EQ(list[0].pixel(0, 1), qRgba(255, 0, 0, 200));
    EXPECT_EQ(qAlpha(list[1].pixel(0, 1)), 255);
    EXPECT_EQ(qAlpha(list[1].pixel(19, 1)), 0);
    EXPECT_THROW(TPXBitmap(2, 2, clRed).AddToImageList(list, false), EPXException);

    DrawGraphicToBitmap(TPXMetafile(TestData("metafiles/figures.emf")), image, 300, 200);
    ASSERT_TRUE(image.IsSize(300, 200, px24RGB));
    EXPECT_GT(image.Pixels(25, 25).b, image.Pixels(25, 25).r + 100); // in the blue rectangle
    EXPECT_GT(image.Pixels(240, 90).r, 250);                         // beside the figures
}

}

}
