// Where pixels live, and what survives when they move.
#include <gtest/gtest.h>

#include <new>

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {
namespace {

// Every byte tells where it is.
void FillWithPattern(TPXBitmap& image) {
    for (int y = 0; y < image.Height(); ++y)
        for (int i = 0; i < image.Width() * image.BitCount() / 8; ++i)
            image.Scanline(y)[i] = uint8_t(y * 37 + i * 11);
}

TEST(Storage, RowLengths) {
    struct {
        int Width;
        TPXPixelFormat Format;
        int Alignment;
        int RowLen;
    } cases[] = {
        {10, px24RGB, 32, 32}, {10, px24RGB, 8, 30}, {9, px1g, 32, 4}, {9, px1g, 8, 2}, {3, px48RGB, 64, 24}};
    for (const auto& c : cases) {
        TPXBitmap image;
        image.SetBitAlignment(c.Alignment);
        ASSERT_TRUE(image.Allocate(c.Width, 2, c.Format));
        EXPECT_EQ(image.RowLen(), c.RowLen);
    }
}

TEST(Storage, LargeImagesLieInAFileAndBehaveTheSame) {
    TPXBitmap inMemory(100, 100, px24RGB), inFile;
    inFile.SetMinFileSize(1000);
    ASSERT_TRUE(inFile.Allocate(10, 10, px24RGB));
    EXPECT_EQ(inFile.Location(), pxMemory);
    ASSERT_TRUE(inFile.Allocate(100, 100, px24RGB));
    EXPECT_EQ(inFile.Location(), pxFile);

    FillWithPattern(inMemory);
    FillWithPattern(inFile);
    uint8_t* first = inFile.Scanline(0);
    uint8_t* last = inFile.Scanline(99);
    EXPECT_EQ(memcmp(first, inMemory.Scanline(0), 300), 0);
    EXPECT_EQ(memcmp(last, inMemory.Scanline(99), 300), 0);
    EXPECT_TRUE(inFile.Equals(inMemory));

    inFile.SetSize(5, 5);
    EXPECT_EQ(inFile.Location(), pxMemory);
    EXPECT_EQ(memcmp(inFile.Scanline(4), inMemory.Scanline(4), 15), 0);
}

TEST(Storage, ResizingKeepsPixelsPaletteAndAlphaAndClearsTheRest) {
    TPXBitmap image(9, 4, px8p, 3);
    image.SetPalette(3, {1, 2, 3});
    image.SetAlpha(8, 3, 77);
    image.SetWidth(20);
    image.SetHeight(6);
    EXPECT_EQ(image.Pixels(8, 3), (TRGB{1, 2, 3}));
    EXPECT_EQ(image.Alpha(8, 3), 77);
    EXPECT_EQ(image.Pixels_px8(9, 0), 0);
    EXPECT_EQ(image.Pixels_px8(0, 5), 0);

    TPXBitmap bits(9, 1, px1g, 1);
    bits.SetWidth(16);
    EXPECT_TRUE(bits.Pixels_px1g(8, 0));
    EXPECT_FALSE(bits.Pixels_px1g(9, 0));
}

TEST(Storage, ImpossibleSizesLeaveTheImageAlone) {
    TPXBitmap image(8, 8, px24RGB, clRed);
    EXPECT_THROW(image.SetSize(2000000000, 2000000000), std::bad_alloc);
    EXPECT_EQ(image.Width(), 8);
    EXPECT_EQ(image.Pixels(7, 7), (TRGB{0, 0, 255}));
    EXPECT_FALSE(image.Allocate(2000000000, 2000000000, px48RGB));
    EXPECT_TRUE(image.IsEmpty());
    EXPECT_THROW(image.SetBitAlignment(4), EPXException);
}

TEST(Storage, OriginTurnsTheStorageAndNotTheImage) {
    TPXBitmap image(4, 3, px24RGB);
    FillWithPattern(image);
    TPXBitmap copy(image);
    EXPECT_EQ(image.Memory(), image.Scanline(2));
    image.SetOrigin(pxboTOPLEFT);
    EXPECT_EQ(image.Memory(), image.Scanline(0));
    EXPECT_TRUE(image.Equals(copy));

    uint8_t pixels[3][4] = {{1}, {2}, {3}};
    TPXBitmap wrapper;
    wrapper.EncapsulateMemory(pixels, 1, 3, px8g, true, pxboTOPLEFT);
    EXPECT_EQ(wrapper.Pixels_px8(0, 0), 1);
    wrapper.EncapsulateMemory(pixels, 1, 3, px8g);
    EXPECT_EQ(wrapper.Pixels_px8(0, 0), 3);
    wrapper.Allocate(5, 5, px8g, 9); // must not reach the caller's array
    EXPECT_EQ(pixels[2][1], 0);
}

TEST(Storage, FragmentsReadAsOneImage) {
    uint8_t upper[2][4] = {{1}, {2}}, lower[2][4] = {{3}, {4}};
    uint8_t* fragments[] = {upper[0], lower[0]};
    TPXBitmap image;
    image.EncapsulateFragmentedMemory(2, fragments, 1, 3, px8g);
    for (int y = 0; y < 3; ++y)
        EXPECT_EQ(image.Pixels_px8(0, y), y + 1);
    TPXBitmap copy(image);
    EXPECT_TRUE(copy.Equals(image));
    EXPECT_EQ(copy.FragmentsCount(), 0);
}

TEST(Storage, MovingTheStateKeepsListenersAndLeavesNothingBehind) {
    int changes = 0;
    TPXBitmap image(4, 4, px24RGB, clRed), target(2, 2, px8g, 5);
    target.OnChanged = [&](TPXBitmap&) { ++changes; };
    image.SwitchTo(target);
    EXPECT_TRUE(image.IsEmpty());
    EXPECT_EQ(target.Pixels(3, 3), (TRGB{0, 0, 255}));
    target.Changed();
    EXPECT_EQ(changes, 1);

    target.SaveState();
    target.Fill(clBlue);
    target.RestoreState();
    target.RestoreState();
    EXPECT_EQ(target.Pixels(0, 0), (TRGB{0, 0, 255}));
}

TEST(Surface, DrawingOnTheCanvasReachesTheRows) {
    TPXBitmap image(8, 8, px24RGB, clWhite);
    image.Canvas().SetPixels(3, 2, clRed);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
    EXPECT_EQ(image.Location(), pxTBitmap);

    image.VclBitmap().SetSize(5, 4);
    EXPECT_EQ(image.Width(), 5);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
    image.SetLocation(pxMemory);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
}

TEST(Surface, FormatsThatItCannotHoldAreConverted) {
    for (TPXPixelFormat format : {px16g, px32f, px48RGB, pxCIELab}) {
        TPXBitmap image(3, 3, format);
        image.SetPixels(1, 1, {255, 255, 255});
        image.Canvas();
        EXPECT_EQ(image.PixelFormat(), format == px16g ? px8g : px24RGB);
        TRGB white = image.Pixels(1, 1), black = image.Pixels(0, 0);
        EXPECT_GE(white.g, 254);
        EXPECT_LE(black.g, 1);
    }
}

TEST(Surface, ACallersBitmapIsResizedInPlaceAndSurvives) {
    TBitmap bitmap(4, 4, pf24bit);
    {
        TPXBitmap wrapper;
        wrapper.EncapsulateTBitmap(&bitmap);
        ASSERT_TRUE(wrapper.Allocate(6, 5, px24RGB, clRed));
        EXPECT_FALSE(wrapper.Allocate(6, 5, px48RGB));
    }
    EXPECT_EQ(bitmap.Width(), 6);
    EXPECT_EQ(bitmap.ScanLine(4)[5 * 3 + 2], 255);
}

}
}
