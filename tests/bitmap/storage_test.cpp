// Tests where pixels are stored, and what is kept when they move.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <new>
#include <thread>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "platform/files/streams.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "support/processor_time.h"

namespace pixolan {
namespace {

// Gives each byte a value that depends on its place.
void FillWithPattern(TPXBitmap& image) {
    // Only whole bytes of pixels are written, not the padding at the end of a row. Values wrap at
    // 256; byte 3 of row 2 gets 2 * 37 + 3 * 11 = 107.
    for (int y = 0; y < image.Height(); ++y)
        for (int i = 0; i < image.Width() * image.BitCount() / 8; ++i)
            image.Scanline(y)[i] = uint8_t(y * 37 + i * 11);
}

// The alignment is given in bits, and the row length in bytes is rounded up to it. Ten pixels of
// 24 bits need 30 bytes, which become 32 at 32 bits but stay 30 at 8 bits. Nine pixels of one bit
// need 2 bytes, and three of 48 bits need 18, which become 24 at 64 bits.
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
    // The limit is in bytes. An image of 10 x 10 pixels needs about 300 and stays in memory, while
    // 100 x 100 needs 30000 and goes to a file.
    inFile.SetMinFileSize(1000);
    ASSERT_TRUE(inFile.Allocate(10, 10, px24RGB));
    EXPECT_EQ(inFile.Location(), pxMemory);
    ASSERT_TRUE(inFile.Allocate(100, 100, px24RGB));
    EXPECT_EQ(inFile.Location(), pxFile);

    FillWithPattern(inMemory);
    FillWithPattern(inFile);
    // Both pointers are fetched before either is used, so asking for the last row must not make
    // the pointer to the first one invalid.
    uint8_t* first = inFile.Scanline(0);
    uint8_t* last = inFile.Scanline(99);
    EXPECT_EQ(memcmp(first, inMemory.Scanline(0), 300), 0);
    EXPECT_EQ(memcmp(last, inMemory.Scanline(99), 300), 0);
    EXPECT_TRUE(inFile.Equals(inMemory));

    // Shrinking below the limit brings the pixels back into memory. The last row that is left, 5
    // pixels of 3 bytes, must still hold its old values.
    inFile.SetSize(5, 5);
    EXPECT_EQ(inFile.Location(), pxMemory);
    EXPECT_EQ(memcmp(inFile.Scanline(4), inMemory.Scanline(4), 15), 0);
}

// Each step of undo begins with such a copy. With a system call for every row, it takes ten times as long.
TEST(Storage, ManyShortRowsAreSoonCopiedIntoAFile) {
    const TPXBitmap tall(2, 4'000'000, clRed);
    TPXBitmap inFile;
    // With a limit of 0, the copy goes to a file whatever its size.
    inFile.SetMinFileSize(0);
    const TProcessorTime taken;
    inFile.AssignEx(tall, false);
    EXPECT_LT(taken.Seconds(), 2);
    EXPECT_EQ(inFile.Location(), pxFile);
    EXPECT_TRUE(inFile.Equals(tall));
}

// All pixels start with index 3, so the colour read at (8, 3) also shows that the palette
// survived. Pixels to the right and below the old area must get index 0.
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

    // Nine pixels of one bit already take two bytes, and the seven spare bits of the second may be
    // set. Widening to 16 turns these bits into pixels, so they have to be cleared although the
    // row needs no more bytes.
    TPXBitmap bits(9, 1, px1g, 1);
    bits.SetWidth(16);
    EXPECT_TRUE(bits.Pixels_px1g(8, 0));
    EXPECT_FALSE(bits.Pixels_px1g(9, 0));
}

// The two calls fail differently. SetSize throws and keeps the old pixels, while Allocate returns
// false and leaves the image empty. The byte counts, 1.2e19 and 2.4e19, are beyond a signed 64-bit
// number, so a plain multiplication would overflow.
TEST(Storage, ImpossibleSizesLeaveTheImageAlone) {
    TPXBitmap image(8, 8, px24RGB, clRed);
    EXPECT_THROW(image.SetSize(2000000000, 2000000000), std::bad_alloc);
    EXPECT_EQ(image.Width(), 8);
    // TRGB lists blue first, so this is red.
    EXPECT_EQ(image.Pixels(7, 7), (TRGB{0, 0, 255}));
    EXPECT_FALSE(image.Allocate(2000000000, 2000000000, px48RGB));
    EXPECT_TRUE(image.IsEmpty());
    EXPECT_THROW(image.SetBitAlignment(4), EPXException);
}

// By default the bottom row comes first in memory. Changing the origin moves the start of the
// storage to the top row, but row numbers and pixels stay as they were.
TEST(Storage, OriginTurnsTheStorageAndNotTheImage) {
    TPXBitmap image(4, 3, px24RGB);
    FillWithPattern(image);
    TPXBitmap copy(image);
    EXPECT_EQ(image.Memory(), image.Scanline(2));
    image.SetOrigin(pxboTOPLEFT);
    EXPECT_EQ(image.Memory(), image.Scanline(0));
    EXPECT_TRUE(image.Equals(copy));

    // One pixel of 8 bits is padded to a row of 4 bytes, which is why the array has four columns.
    // Read from the top, its first row is row 0 of the image; with the default origin it is the
    // bottom row, so (0, 0) reads 3.
    uint8_t pixels[3][4] = {{1}, {2}, {3}};
    TPXBitmap wrapper;
    wrapper.EncapsulateMemory(pixels, 1, 3, px8g, true, pxboTOPLEFT);
    EXPECT_EQ(wrapper.Pixels_px8(0, 0), 1);
    wrapper.EncapsulateMemory(pixels, 1, 3, px8g);
    EXPECT_EQ(wrapper.Pixels_px8(0, 0), 3);
    wrapper.Allocate(5, 5, px8g, 9); // must not change the caller's array
    EXPECT_EQ(pixels[2][1], 0);
}

// Each fragment holds two rows, so row 2 of the image is the first row of the second fragment. The
// value 4 lies beyond the height of 3. A copy gathers the rows into one block and has no
// fragments.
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

// SwitchTo hands the pixels to the target and empties the source, but the target keeps its own
// listener. A count of exactly 1 after Changed shows that the listener is still connected and that
// the move itself didn't call it.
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
    // There is no second saved state to go back to; this call must leave the restored pixels in
    // place.
    target.RestoreState();
    EXPECT_EQ(target.Pixels(0, 0), (TRGB{0, 0, 255}));
}

// A size can exist without pixels in two ways: it was set before a pixel format was chosen, or the
// callback that computed the pixels was removed. Drawing must then do nothing, and copying must
// not throw.
TEST(Storage, ASizeWithoutPixelsIsLeftAlone) {
    TPXBitmap image, computed;
    image.SetSize(10, 10);
    computed.SetOnRenderVirtualPixel(
        [](TPXBitmap&, int, int, void* pixel) { *static_cast<TRGB*>(pixel) = {}; });
    computed.Allocate(10, 10, px24RGB);
    computed.SetOnRenderVirtualPixel({});
    for (TPXBitmap* each : {&image, &computed}) {
        each->FillRect(0, 0, 5, 5, clRed);
        each->GradientFill(clRed, clBlue, gdVertical);
        EXPECT_NO_THROW(TPXBitmap{*each});
        EXPECT_TRUE(each->IsEmpty());
    }
}

TEST(Surface, CanvasGoesBeforeThePixels) {
    // The plus signs turn the lambdas into plain function pointers, because the list needs
    // elements of one type.
    for (const auto& clear :
         {+[](TPXBitmap& image) { image.Clear(); }, +[](TPXBitmap& image) { image.SetWidth(0); }}) {
        TPXBitmap image(8, 8, px24RGB, clWhite);
        // Drawing first makes sure that a canvas exists at the moment when the pixels are
        // released.
        image.PXCanvas().DrawLine(0, 0, 5, 5);
        clear(image);
        EXPECT_TRUE(image.IsEmpty());
    }
}

TEST(Surface, DrawingOnTheCanvasReachesTheRows) {
    TPXBitmap image(8, 8, px24RGB, clWhite);
    image.Canvas().SetPixels(3, 2, clRed);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
    // Asking for the canvas has moved the pixels into a TBitmap.
    EXPECT_EQ(image.Location(), pxTBitmap);

    // The surface is resized directly, not through the image, which must notice the new size and
    // keep the drawn pixel. Moving back to memory must keep it too.
    image.VclBitmap().SetSize(5, 4);
    EXPECT_EQ(image.Width(), 5);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
    image.SetLocation(pxMemory);
    EXPECT_EQ(image.Row<TRGB>(2)[3], (TRGB{0, 0, 255}));
}

// Grey with 16 bits becomes grey with 8 bits, and the other formats become 24-bit colour. The
// limits of 254 and 1 leave room for rounding in the conversion.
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
        // The surface can't hold 48-bit pixels, so the call is refused and the caller's bitmap
        // keeps the size and colour from the line before.
        EXPECT_FALSE(wrapper.Allocate(6, 5, px48RGB));
    }
    EXPECT_EQ(bitmap.Width(), 6);
    // Row 4 and byte 17 are the red byte of the last pixel, read after the wrapper is gone.
    EXPECT_EQ(bitmap.ScanLine(4)[5 * 3 + 2], 255);
}

// Size, format and alpha channel may be set in any order, even with a width of 0 in between. As
// soon as both size and format are known, there must be writable rows and an opaque alpha.
TEST(Storage, EveryWayFromEmptyToASizeBringsPixels) {
    const std::function<void(TPXBitmap&)> ways[] = {
        [](TPXBitmap& b) { b.SetPixelFormat(px24RGB), b.SetHeight(7), b.SetWidth(7); },
        [](TPXBitmap& b) { b.SetWidth(7), b.SetHeight(7), b.SetPixelFormat(px24RGB); },
        [](TPXBitmap& b) { b.Allocate(3, 3, px24RGB), b.Resize(0, 5), b.Resize(7, 7); },
        [](TPXBitmap& b) { b.AlphaChannel(), b.SetPixelFormat(px24RGB), b.SetSize(7, 7); },
        [](TPXBitmap& b) { b.AlphaChannel(), b.SetSize(7, 7), b.SetPixelFormat(px24RGB); },
        [](TPXBitmap& b) { b.AlphaChannel(), b.AssignImage(TPXBitmap(7, 7, clRed)); },
        [](TPXBitmap& b) { b.Canvas(), b.SetPixelFormat(px48RGB), b.SetSize(7, 7); },
    };
    for (const auto& way : ways) {
        TPXBitmap image;
        way(image);
        ASSERT_TRUE(image.IsSize(7, 7) && image.Scanline(6)) << &way - ways;
        image.SetPixels(6, 6, {1, 2, 3});
        EXPECT_EQ(image.Pixels(6, 6), (TRGB{1, 2, 3}));
        EXPECT_EQ(image.Alpha(6, 6), 255);
    }
    TPXBitmap image;
    image.Resize(4, 4, clRed);
    EXPECT_EQ(image.Pixels(3, 3).ToColor(), clRed);
}

TEST(Storage, ANewPictureInASurfaceShowsNothingOfTheOldOne) {
    // One size is smaller and one larger than the old 8 x 8, so both reusing and growing the
    // surface are covered.
    for (int side : {6, 9}) {
        TPXBitmap image(8, 8, clRed);
        image.Canvas();
        ASSERT_TRUE(image.Allocate(side, side, px24RGB));
        EXPECT_TRUE(image.IsAllBlack());
    }
}

TEST(Storage, ConversionsInASurface) {
    // The bitmap is large enough for its memory to be returned to the system when it is freed.
    TPXBitmap grey(600, 600, px8g, 200);
    // The format is changed behind the image's back, and the image must report it and read its
    // rows accordingly. Grey 200 becomes a set bit.
    grey.VclBitmap().SetPixelFormat(pf1bit);
    EXPECT_EQ(grey.PixelFormat(), px1g);
    EXPECT_TRUE(grey.Pixels_px1g(599, 599));

    TPXBitmap indexed(4, 4, px8p);
    indexed.Canvas();
    // The target has a palette, so grey 90 must be found again through its entries.
    indexed.CopyAndConvertFormat(TPXBitmap(4, 4, px8g, 90));
    EXPECT_EQ(indexed.Pixels(1, 1), (TRGB{90, 90, 90}));
}

// The rectangle sets the alpha to 0 over the whole image. The red image is then fully transparent
// and leaves the target blue.
TEST(Storage, AlphaDrawnWithACanvasIsPainted) {
    TPXBitmap image(4, 4, clRed), target(4, 4, clBlue);
    image.AlphaChannel()->SetCanvasCurrentAlpha(0);
    image.AlphaChannel()->Canvas().Rectangle({0, 0, 4, 4});
    image.DrawToTPXBitmap(target, 0, 0);
    EXPECT_EQ(target.Pixels(1, 1).ToColor(), clBlue);
}

TEST(Storage, ReadersOnSeveralThreadsSeeAChangedSurfaceAlike) {
    TBitmap surface(4, 4, pf24bit);
    TPXBitmap image;
    image.EncapsulateTBitmap(&surface);
    image.AlphaChannel();
    // The image hasn't seen this change when the threads start, so both may be the first to notice
    // it, through const methods. Each must get the new size for the image and for its alpha
    // channel. The threads are joined at the end of the test before the image and the surface are
    // destroyed.
    surface.SetSize(40, 30);
    auto read = [&shared = std::as_const(image)] {
        EXPECT_TRUE(shared.IsSize(40, 30));
        EXPECT_TRUE(shared.FittedAlphaChannel()->IsSize(40, 30));
    };
    std::jthread first(read), second(read);
}

TEST(Storage, AnImageInAFileStaysThere) {
    const std::function<void(TPXBitmap&)> changes[] = {
        [](TPXBitmap& b) { b.Crop(1, 1, 40, 40); },
        [](TPXBitmap& b) { b.Resample(60, 60, rfTriangle); },
        [](TPXBitmap& b) { b.Rotate(30); },
        [](TPXBitmap& b) { b.SaveState(), b.RestoreState(); },
    };
    for (const auto& change : changes) {
        TPXBitmap image;
        image.SetMinFileSize(1000);
        image.Allocate(50, 50, px24RGB);
        // The results stay above the limit of 1000 bytes; the crop to 40 x 40 still needs 4800.
        // They must therefore lie in a file again, even where the change builds a new image.
        change(image);
        EXPECT_EQ(image.Location(), pxFile) << &change - changes;
    }
}

TEST(Storage, AssigningLetsGoOfWhatIsNotTheBitmapsOwn) {
    TPXBitmap image(4, 4, clRed, 77);
    // The source belongs to the image that it is assigned to, so its pixels must be taken over
    // before the old alpha channel is released.
    image.Assign(*image.AlphaChannel());
    EXPECT_TRUE(image.Equals(TPXBitmap(4, 4, px8g, 77)));

    uint8_t memory[16] = {};
    TPXBitmap wrapper;
    wrapper.EncapsulateMemory(memory, 4, 4, px8g);
    // Assigning gives the wrapper pixels of its own instead of writing into the caller's array,
    // which must stay zero.
    wrapper.Assign(image);
    EXPECT_EQ(wrapper.Pixels_px8(0, 0), 77);
    EXPECT_THAT(memory, testing::Each(0));
}

TEST(Storage, ARawStreamIsLoadedOnlyWhenItHoldsItsRows) {
    TPXBitmap white(10, 3, px1g, 1), loaded; // the unused bits of its rows are set
    QByteArray raw = white.SaveRawToBuffer();
    TMemoryStream whole(raw);
    ASSERT_TRUE(loaded.LoadRawFromStream(whole));
    EXPECT_TRUE(loaded.Equals(white));

    // The header now claims 100000 x 100000 pixels, over a gigabyte even at one bit each, while
    // the data still holds three short rows. The size must be compared with what is left in the
    // stream before anything is read.
    const int32_t side = 100000;
    memcpy(raw.data() + 20, &side, 4);
    memcpy(raw.data() + 24, &side, 4);
    TMemoryStream claiming(raw);
    EXPECT_FALSE(loaded.LoadRawFromStream(claiming));
    EXPECT_EQ(claiming.Position(), 71); // it didn't try to read a row
}

}

}
