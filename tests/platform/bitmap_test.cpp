/*
 * Checks bitmaps, colours and fonts through their public calls, comparing raw row bytes, pixels
 * read back through the canvas, and Qt images. Most bitmap tests draw through the canvas and then
 * look at the memory behind it, so they pin down both the drawing and the storage layout. Each
 * test builds its own objects, so the tests can run in any order.
 */
#include "platform/graphics/bitmap.h"

#include <gtest/gtest.h>

#include "platform/graphics/canvas.h"
#include "platform/graphics/graphics.h"
#include "platform/memory.h"

using namespace pixolan;

TEST(Bitmap, BytesLieAsTheFormatsSay) {
    const struct {
        TPixelFormat format;
        std::vector<uint8_t> row;
    } cases[] = {
        {pf1bit, {0x9F}},                              // black pixels 1 and 2 after a white one
        {pf8bit, {255, 0, 0, 255}},                    //
        {pf24bit, {255, 255, 255, 0, 0, 0, 0, 0, 0}},  //
        {pf32bit, {255, 255, 255, 255, 0, 0, 0, 255}}, //
    };
    // A 5-pixel row in pf1bit is 1 0 0 1 1 with the leftmost pixel in the highest bit; the three
    // unused bits stay set, which gives 0x9F. Filling in pf32bit must leave alpha at 255.
    for (const auto& c : cases) {
        TBitmap bitmap(5, 2, c.format);
        bitmap.Canvas().Brush().SetColor(clBlack);
        bitmap.Canvas().FillRect({1, 1, 3, 2});
        EXPECT_TRUE(std::equal(c.row.begin(), c.row.end(), bitmap.ScanLine(1))) << int(c.format);
        EXPECT_EQ(bitmap.RowLen() % 4, 0);
    }
    // Colours hold red in the lowest byte, while a row stores blue first, so 0x0A0B0C lies in
    // memory in the order it is written.
    TBitmap blue(1, 1, pf24bit);
    blue.Canvas().SetPixels(0, 0, 0x0A0B0C);
    EXPECT_EQ(std::vector(blue.ScanLine(0), blue.ScanLine(0) + 3), (std::vector<uint8_t>{0x0A, 0x0B, 0x0C}));
}

TEST(Bitmap, ResizingAndConvertingKeepThePicture) {
    for (TPixelFormat format : {pf1bit, pf8bit, pf24bit, pf32bit}) {
        TBitmap bitmap(3, 3, format);
        bitmap.Canvas().SetPixels(2, 1, clBlack);
        bitmap.SetSize(13, 5);
        // Conversions are chained on one bitmap, so an error in one step carries into the next.
        // Only black and white are used because they survive every format, pf1bit included.
        for (TPixelFormat other : {pf24bit, pf8bit, pf32bit, pf1bit}) {
            bitmap.SetPixelFormat(other);
            EXPECT_EQ(bitmap.PixelFormat(), other);
            EXPECT_EQ(bitmap.Canvas().Pixels(2, 1), clBlack) << int(format) << int(other);
            // Column 3 is the first one added by the resize and (12, 4) the last corner; new area
            // must be white.
            EXPECT_EQ(bitmap.Canvas().Pixels(3, 1), clWhite) << int(format) << int(other);
            EXPECT_EQ(bitmap.Canvas().Pixels(12, 4), clWhite) << int(format) << int(other);
        }
    }
}

TEST(Bitmap, TakesImagesOfAnyKindWithoutLoss) {
    // Both entries of a mono image's colour table matter: with red in it, pf1bit would lose the
    // colour, so pf24bit is expected.
    QImage red(9, 1, QImage::Format_Mono);
    red.setColorTable({qRgb(255, 0, 0), qRgb(255, 255, 255)});
    red.fill(0);
    QImage plain = red, seeThrough(9, 1, QImage::Format_Indexed8);
    plain.setColorTable({qRgb(255, 255, 255), qRgb(0, 0, 0)});
    seeThrough.setColorTable({qRgba(10, 20, 30, 0), qRgba(10, 20, 30, 128), qRgb(10, 20, 30)});
    seeThrough.fill(1);
    seeThrough.setPixel(0, 0, 0);
    QImage opaque = seeThrough;
    opaque.setColorTable({qRgb(1, 2, 3), qRgb(4, 5, 6)});
    const struct {
        const char* Name;
        const QImage& Image;
        TPixelFormat Format;
    } cases[] = {{"black and white", plain, pf1bit},
                 {"red and white", red, pf24bit},
                 {"palette", opaque, pf8bit},
                 {"palette with transparency", seeThrough, pf32bit}};
    for (const auto& c : cases) {
        TBitmap bitmap;
        bitmap.AssignImage(c.Image);
        EXPECT_EQ(bitmap.PixelFormat(), c.Format) << c.Name;
        // Both sides are converted to ARGB32 so that colours and alpha are compared, not storage
        // formats or palette indices.
        EXPECT_EQ(bitmap.AsImage().convertToFormat(QImage::Format_ARGB32),
                  c.Image.convertToFormat(QImage::Format_ARGB32))
            << c.Name;
        bitmap.SetPixelFormat(pf8bit);
        EXPECT_EQ(bitmap.PixelFormat(), pf8bit) << c.Name;
    }
}

// The system would grant the memory, and end the program when it is written to.
TEST(Bitmap, TakesNoMemoryThatTheMachineLacks) {
    TBitmap bitmap(5, 2, pf24bit);
    const int width = 1 << 16;
    // A row takes 3 * 65536 = 196608 bytes, so this height asks for all of the machine's memory,
    // less than one row short. The failed call must leave the old size in place.
    EXPECT_THROW(bitmap.SetSize(width, int(TotalMemory() / (3 * width))), std::bad_alloc);
    EXPECT_EQ(bitmap.Width(), 5);
}

TEST(Bitmap, DrawingOnAPaletteMapsToItsNearestColour) {
    TBitmap bitmap(3, 1, pf8bit);
    bitmap.SetPalette({clBlack, clRed, clBlue, clWhite});
    std::fill_n(bitmap.ScanLine(0), 3, 3);
    // Red is 0xF0, green 0x10 and blue 0x20, so the nearest entry is clRed at index 1. The right
    // edge is exclusive, so only the middle pixel changes.
    bitmap.Canvas().Brush().SetColor(0x2010F0); // nearly red
    bitmap.Canvas().FillRect({1, 0, 2, 1});
    EXPECT_EQ(std::vector(bitmap.ScanLine(0), bitmap.ScanLine(0) + 3), (std::vector<uint8_t>{3, 1, 3}));
}

TEST(Bitmap, WrappedMemoryIsDrawnOnAndNeverFreed) {
    std::vector<uint8_t> memory(2 * 100, 0);
    {
        TBitmap bitmap;
        bitmap.Wrap(memory.data(), 5, 2, pf24bit, 100);
        bitmap.Canvas().SetPixels(0, 1, clWhite);
        TBitmap copy(bitmap);
        copy.Canvas().SetPixels(1, 1, clWhite);
        EXPECT_FALSE(copy.IsWrapped());
    }
    // With a stride of 100, row 1 starts at byte 100 and its second pixel at 103. The copy drew
    // that second pixel in its own memory, so the wrapped buffer still holds 0 there.
    EXPECT_EQ(memory[100], 255);
    EXPECT_EQ(memory[103], 0);
}

TEST(Colors, SystemColoursAreResolvedLate) {
    EXPECT_EQ(ColorToRGB(clBtnFace), 0xF0F0F0u);
    EXPECT_EQ(ColorToRGB(clHighlight), 0xD77800u);
    EXPECT_EQ(ColorToRGB(clNone), clWhite);
    EXPECT_EQ(ToQColor(clNone).alpha(), 0);
    EXPECT_EQ(ToQColor(clRed, 128).rgba(), 0x80FF0000u);
}

TEST(Font, CopiesTellTheirListenerOnlyWhenSomethingChanged) {
    TFont font, other;
    int changes = 0;
    font.OnChange = [&] { ++changes; };
    font = other;
    font.SetHeight(font.Height());
    EXPECT_EQ(changes, 0);
    other.SetSize(12);
    font = other;
    // Assignment keeps the target's own listener: other has none, yet the count rises.
    EXPECT_EQ(changes, 1);
    // 12 points at 96 dots per inch make 12 * 96 / 72 = 16 pixels, stored as a negative height.
    EXPECT_EQ(font.Height(), -16);
    EXPECT_EQ(font.Size(), 12);
}
