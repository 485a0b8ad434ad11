#include "platform/graphics/bitmap.h"

#include <gtest/gtest.h>

#include "platform/graphics/canvas.h"
#include "platform/graphics/graphics.h"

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
    for (const auto& c : cases) {
        TBitmap bitmap(5, 2, c.format);
        bitmap.Canvas().Brush().SetColor(clBlack);
        bitmap.Canvas().FillRect({1, 1, 3, 2});
        EXPECT_TRUE(std::equal(c.row.begin(), c.row.end(), bitmap.ScanLine(1))) << int(c.format);
        EXPECT_EQ(bitmap.RowLen() % 4, 0);
    }
    TBitmap blue(1, 1, pf24bit);
    blue.Canvas().SetPixels(0, 0, 0x0A0B0C);
    EXPECT_EQ(std::vector(blue.ScanLine(0), blue.ScanLine(0) + 3), (std::vector<uint8_t>{0x0A, 0x0B, 0x0C}));
}

TEST(Bitmap, ResizingAndConvertingKeepThePicture) {
    for (TPixelFormat format : {pf1bit, pf8bit, pf24bit, pf32bit}) {
        TBitmap bitmap(3, 3, format);
        bitmap.Canvas().SetPixels(2, 1, clBlack);
        bitmap.SetSize(13, 5);
        for (TPixelFormat other : {pf24bit, pf8bit, pf32bit, pf1bit}) {
            bitmap.SetPixelFormat(other);
            EXPECT_EQ(bitmap.PixelFormat(), other);
            EXPECT_EQ(bitmap.Canvas().Pixels(2, 1), clBlack) << int(format) << int(other);
            EXPECT_EQ(bitmap.Canvas().Pixels(3, 1), clWhite) << int(format) << int(other);
            EXPECT_EQ(bitmap.Canvas().Pixels(12, 4), clWhite) << int(format) << int(other);
        }
    }
}

TEST(Bitmap, DrawingOnAPaletteMapsToItsNearestColour) {
    TBitmap bitmap(3, 1, pf8bit);
    bitmap.SetPalette({clBlack, clRed, clBlue, clWhite});
    std::fill_n(bitmap.ScanLine(0), 3, 3);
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
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(font.Height(), -16);
    EXPECT_EQ(font.Size(), 12);
}
