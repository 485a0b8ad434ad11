/*
 * Tests a list that stores bitmaps under handles, in a file or in memory, and gives them back as
 * copies, as lent bitmaps or as bare pixels. The tests of the fixture run once for each kind of
 * store. Most follow one path: Picture makes a bitmap that its number determines, the list stores
 * it, other work follows, and Holds compares the stored image with a newly made Picture of the
 * same number. The tests at the end choose their store themselves, and two of them make the disk
 * or the memory fail.
 */
#include "bitmap/lists/image_cache.h"

#include <thread>

#include <gtest/gtest.h>

#include "platform/files/streams.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "support/full_disk.h"
#include "support/missing_block.h"

using namespace pixolan;

namespace {

// Returns a picture whose pixels all differ. It has alpha if `number` is odd.
std::unique_ptr<TPXBitmap> Picture(int number, TPXPixelFormat format = px24RGB) {
    // The width depends on the number, so pictures with different numbers never have the same
    // size. The pixels are set while the format is still px24RGB, as the setter needs it, and
    // converted afterwards.
    auto picture = std::make_unique<TPXBitmap>(10 + number, 7, px24RGB);
    for (int y = 0; y < picture->Height(); ++y)
        for (int x = 0; x < picture->Width(); ++x)
            picture->SetPixels_px24RGB(x, y, {uint8_t(x * 9), uint8_t(y * 9), uint8_t(number * 20)});
    picture->SetPixelFormat(format);
    if (number % 2 == 1)
        picture->SetAlpha(3, 2, uint8_t(number));
    return picture;
}

// The parameter is true for a store on disk and false for one in memory. Each test gets a new,
// empty list.
class ImageCache : public testing::TestWithParam<bool> {
protected:
    TPXVirtualImageList List{"test", GetParam()};

    // Copies the image into a new bitmap, so that nothing left from an earlier copy can make the
    // two equal.
    bool Holds(TPXVirtualImageList::THandle image, const TPXBitmap& picture) {
        TPXBitmap copy;
        List.CopyToPXBitmap(image, copy);
        return copy.Equals(picture);
    }
};

}

INSTANTIATE_TEST_SUITE_P(DiskAndMemory, ImageCache, testing::Bool());

TEST_P(ImageCache, GivesBackWhatItGot) {
    std::vector<TPXVirtualImageList::THandle> images;
    // All formats are stored before the first is read back, so an image that overwrites its
    // neighbour is noticed. px1g is 1, hence the index `format - 1` below.
    for (int format = px1g; format <= px32RGB; ++format)
        images.push_back(List.AddPXBitmap(*Picture(format, TPXPixelFormat(format))));
    for (int format = px1g; format <= px32RGB; ++format)
        EXPECT_TRUE(Holds(images[size_t(format - 1)], *Picture(format, TPXPixelFormat(format)))) << format;

    // Alpha in the fourth byte is kept as alpha.
    auto picture = Picture(1);
    picture->SetAlphaLocation(iaRGBA);
    auto image = List.AddPXBitmap(*picture);
    TPXBitmap copy;
    List.CopyToPXBitmap(image, copy);
    EXPECT_EQ(copy.Alpha(3, 2), 1);

    // The settings for showing the picture are kept as well.
    picture->SetContrast(-20);
    picture->SetChannelOffset(pxcGreen, 30);
    picture->AssignColorMap(TPXArrayOfTRGB(256, TRGB{1, 2, 3}));
    List.CopyToPXBitmap(List.AddPXBitmap(*picture), copy);
    EXPECT_EQ(copy.Contrast(), -20);
    EXPECT_EQ(copy.GetChannelOffset(pxcGreen), 30);
    EXPECT_EQ(copy.ColorMap().size(), 256);
    // A bitmap without any pixels can be stored too.
    EXPECT_TRUE(Holds(List.AddPXBitmap(*std::make_unique<TPXBitmap>()), TPXBitmap()));
}

TEST_P(ImageCache, LendsAndTakesBack) {
    auto image = List.AddPXBitmap(*Picture(1)), other = List.AddPXBitmap(*Picture(2));
    TPXBitmap* bitmap = List.GetBitmap(image);
    // Each GetBitmap counts as a loan and gives the same object. Two loans, one return, one loan
    // and two returns bring the count from 2 to 1, 2, 1 and 0, so the image is written back only
    // at the last return.
    EXPECT_EQ(List.GetBitmap(image), bitmap);
    bitmap->Assign(*Picture(5, px8p));
    // The list already answers with the width of the lent bitmap, 10 + 5, though nothing has been
    // returned yet.
    EXPECT_EQ(List.GetImageWidth(image), 15);
    List.ReleaseBitmap(bitmap, false);
    EXPECT_EQ(List.GetBitmap(image), bitmap) << "still lent";
    List.ReleaseBitmap(bitmap, false);
    List.ReleaseBitmap(bitmap, true);
    EXPECT_EQ(List.GetImagePixelFormat(image), px8p);
    EXPECT_TRUE(Holds(image, *Picture(5, px8p)));
    EXPECT_TRUE(Holds(other, *Picture(2)));

    bitmap = List.GetBitmap(other);
    bitmap->Fill(0);
    // The last return without the flag drops the change, and the stored pixels count again.
    List.ReleaseBitmap(bitmap, false);
    EXPECT_TRUE(Holds(other, *Picture(2))) << "unchanged without the flag";
}

// New images take the room of deleted ones, without changing the others.
TEST_P(ImageCache, KeepsImagesApart) {
    std::vector<std::pair<TPXVirtualImageList::THandle, int>> images;
    uint32_t random = 1;
    for (int round = 0; round < 400; ++round) {
        // A simple generator that wraps at 32 bits, so each run does the same steps. The number
        // comes from the upper half, as the low bits of such a generator repeat soon.
        random = random * 1664525 + 1013904223;
        int number = int(random >> 16) % 90;
        if (images.size() > 20 && number % 2 == 0) {
            // There are more than 20 images here, so an index below 20 always exists.
            auto victim = images.begin() + number % 20;
            List.Delete(victim->first);
            images.erase(victim);
        } else if (images.size() > 5 && number % 5 == 0) {
            // The new picture mostly has another size than the old one, so it can't simply be
            // written over it.
            List.CopyFromPXBitmap(images[3].first, *Picture(number));
            images[3].second = number;
        } else {
            images.push_back({List.AddPXBitmap(*Picture(number)), number});
        }
    }
    ASSERT_EQ(List.ImageCount(), int(images.size()));
    for (auto [image, number] : images)
        ASSERT_TRUE(Holds(image, *Picture(number))) << number;
    for (auto [image, number] : images)
        List.Delete(image);
    // With all images deleted, their room must be free as a whole, and the next image starts at 0
    // again.
    EXPECT_EQ(List.GetImageFilePos(List.AddPXBitmap(*Picture(1))), 0);
}

TEST_P(ImageCache, ShowsItsPixelsInPlace) {
    // Fewer than the six images below, so the list can't keep all of them in memory and must still
    // give the right pixels.
    List.SetMaxImagesInMemory(2);
    std::vector<TPXVirtualImageList::THandle> images;
    for (int i = 0; i < 6; ++i)
        images.push_back(List.AddPXBitmap(*Picture(i, i == 4 ? px8p : px24RGB)));
    TPXBitmapOrigin origin;
    for (int i = 0; i < 4; ++i) {
        const uint8_t* bits = List.GetImageBits(images[size_t(i)], origin);
        ASSERT_EQ(origin, pxboBOTTOMLEFT);
        // Byte 1 is the green of the first pixel. Row 6 is the last of 7 and comes first, and
        // Picture gave it a green of 6 * 9.
        EXPECT_EQ(bits[1], 6 * 9) << "the last row comes first";
        EXPECT_EQ(bits[2], i * 20);
    }
    EXPECT_EQ(List.GetImagePalette(images[0]), nullptr);
    EXPECT_EQ(List.GetImagePalette(images[4])[0], Picture(4, px8p)->Palette(0));
    EXPECT_EQ(List.GetAlphaBits(images[4], origin), nullptr);
    // Alpha was set at (3, 2). Counted from the bottom that is row 4, and a row of 15 bytes is
    // padded to 16, so it lies at 4 * 16 + 3 = 67.
    EXPECT_EQ(List.GetAlphaBits(images[5], origin)[4 * 16 + 3], 5);
    // The list shows the new pixels of a changed image.
    List.CopyFromPXBitmap(images[3], *Picture(9));
    EXPECT_EQ(List.GetImageBits(images[3], origin)[2], 180);
}

TEST_P(ImageCache, TakesPlatformBitmaps) {
    for (TPixelFormat format : {pf1bit, pf8bit, pf24bit, pf32bit}) {
        TBitmap bitmap(30, 20, format);
        bitmap.Canvas().Brush().SetColor(clBlack);
        bitmap.Canvas().FillRect({11, 5, 30, 20});
        TPXBitmap copy;
        // The cut starts at (9, 4), so its pixel (2, 1) is (11, 5), the first black one. The
        // pixels (2, 0) and (1, 3) lie just above and to the left of the black area.
        List.CopyToPXBitmap(List.AddBitmapRect(bitmap, 9, 4, 8, 6), copy);
        EXPECT_TRUE(copy.IsSize(8, 6));
        EXPECT_EQ(copy.Pixels(1, 3).r, 255) << format;
        EXPECT_EQ(copy.Pixels(2, 0).r, 255) << format;
        EXPECT_EQ(copy.Pixels(2, 1).r, 0) << format;
        List.CopyToPXBitmap(List.AddBitmap(bitmap), copy);
        EXPECT_EQ(copy.Pixels(29, 19).r, 0) << format;
    }
    TPXBitmap blank;
    // Frees the room of an image of 8 by 6 pixels, which the blank one of the same size can take.
    List.Delete(List.GetImageFromIndex(0));
    List.CopyToPXBitmap(List.AddBlankImage(8, 6, px1g, false), blank);
    EXPECT_TRUE(blank.IsAllBlack()) << "nothing of a deleted image shows through";
}

TEST_P(ImageCache, FindsImagesByText) {
    auto first = List.AddPXBitmap(*Picture(1)), second = List.AddPXBitmap(*Picture(2));
    List.SetImageIdentifier(second, "/home/a.png|3");
    EXPECT_EQ(List.GetImageByIdentifier("/home/a.png|3"), second);
    // An empty text finds nothing, although the first image has no identifier.
    EXPECT_EQ(List.GetImageByIdentifier(""), nullptr);
    EXPECT_EQ(List.FindImageIndex(second), 1);
    List.Delete(first);
    // Deleting moves the later images up by one index, while their handles stay valid.
    EXPECT_EQ(List.GetImageFromIndex(0), second);
    EXPECT_EQ(List.GetImageFromIndex(-1), nullptr);
}

TEST_P(ImageCache, ComesBackFromAStream) {
    for (int i = 0; i < 5; ++i)
        List.AddPXBitmap(*Picture(i, i == 2 ? px8p : px32RGB));
    List.SetImageIdentifier(List.GetImageFromIndex(3), "three");
    // Pictures 0, 2, 3 and 4 remain, so index 1 is picture 2 in the loaded list.
    List.Delete(List.GetImageFromIndex(1));
    TMemoryStream stream;
    List.SaveToStream(stream);

    TPXVirtualImageList copy("copy", false);
    // This picture, 10 + 7 = 17 wide, shows whether a failed load leaves the old contents alone. A
    // successful one replaces them, which is why 4 images and not 5 are expected at the end.
    copy.AddPXBitmap(*Picture(7));
    QByteArray bytes = stream.Bytes();
    for (qsizetype size : {0, 10, 20, 25, 100, 500, int(bytes.size()) - 1}) {
        TMemoryStream shortened(bytes.left(size));
        EXPECT_FALSE(copy.LoadFromStream(shortened)) << size;
    }
    // Damages the width, height, size or format of the first image, so that they don't match.
    for (int offset : {25 + 24, 25 + 28, 25 + 8, 25 + 36}) {
        QByteArray damaged = bytes;
        damaged[offset] = char(damaged[offset] + 100);
        TMemoryStream damagedStream(damaged);
        EXPECT_FALSE(copy.LoadFromStream(damagedStream)) << offset;
    }
    EXPECT_EQ(copy.GetImageWidth(copy.GetImageFromIndex(0)), 17);

    stream.SetPosition(0);
    ASSERT_TRUE(copy.LoadFromStream(stream));
    ASSERT_EQ(copy.ImageCount(), 4);
    TPXBitmap picture;
    copy.CopyToPXBitmap(copy.GetImageByIdentifier("three"), picture);
    EXPECT_TRUE(picture.Equals(*Picture(3, px32RGB)));
    copy.CopyToPXBitmap(copy.GetImageFromIndex(1), picture);
    EXPECT_TRUE(picture.Equals(*Picture(2, px8p)));
}

TEST_P(ImageCache, ServesSeveralThreads) {
    std::vector<std::thread> threads;
    std::atomic<int> wrong = 0;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 100; ++i) {
                // The numbers of the threads don't overlap: thread 0 uses 0 to 2, thread 1 uses 3
                // to 5 and so on. A picture that reaches the wrong thread is therefore noticed.
                auto image = List.AddPXBitmap(*Picture(t * 3 + i % 3));
                TPXBitmap* bitmap = List.GetBitmap(image);
                wrong += !bitmap->Equals(*Picture(t * 3 + i % 3));
                List.ReleaseBitmap(bitmap, i % 2 == 0);
                if (i % 3 == 0)
                    List.Delete(image);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
    // Of the 100 images in each thread, those with i = 0, 3, ... 99 are deleted, which is 34, so
    // 66 remain.
    EXPECT_EQ(List.ImageCount(), 4 * 66);
}

// A store of 256 KiB that can't grow has no room for a second picture beside the large one.
TEST(ImageCache, AChangeThatTheDiskRefusesLeavesTheOldPicture) {
    // The small picture takes 300 * 100 * 3 = 90,000 bytes, more than the limit of 30,000, so the
    // change must fail. Two large ones would take 360,000 bytes, more than 0x40000 = 262,144, so
    // the new one has to take the place of the old.
    for (const auto& [height, limit, isTaken] : {std::tuple{100, 30'000, false}, {200, 0x40000, true}}) {
        TPXVirtualImageList list("test", true);
        TPXBitmap before(300, height, clRed), after(300, height, clBlue), now;
        const auto image = list.AddPXBitmap(before);
        {
            // The limit starts after the first picture is stored and ends with the block, before
            // the image is read back.
            const TFullDisk disk{rlim_t(limit)};
            if (isTaken)
                list.CopyFromPXBitmap(image, after);
            else
                EXPECT_THROW(list.CopyFromPXBitmap(image, after), EStreamError);
        }
        list.CopyToPXBitmap(image, now);
        EXPECT_TRUE(now.Equals(isTaken ? after : before)) << height;
    }
}

#ifdef PIXOLAN_MISSING_BLOCK
TEST(ImageCache, APictureThatTheMemoryRefusesTakesNoRoom) {
    TPXVirtualImageList list("test", true);
    TPXBitmap picture(300, 200, clRed);
    {
        const TMissingBlock memory(0, 100'000);
        // The pixels take 300 * 200 * 3 = 180,000 bytes. When they can't be had, the list returns
        // a null handle instead of throwing, and no empty entry may stay behind.
        EXPECT_FALSE(list.AddPXBitmap(picture));
    }
    EXPECT_EQ(list.ImageCount(), 0);
}
#endif

TEST(ImageCache, WhatTheTargetWasBeforeDoesNotCount) {
    TPXVirtualImageList list("test", false);
    // The fourth bytes are 0 and have no meaning.
    TPXBitmap opaque(4, 4, px32RGB, clRed), target(4, 4, px32RGB);
    auto image = list.AddPXBitmap(opaque);
    // The target now takes fourth bytes for alpha. If that outlasted the copy, the zeros of the
    // opaque picture would make it fully transparent.
    target.SetAlphaLocation(iaRGBA);
    list.CopyToPXBitmap(image, target);
    EXPECT_EQ(target.Alpha(1, 1), 255);

    TPXBitmap* lent = list.GetBitmap(image);
    lent->Canvas();
    TPXBitmapOrigin origin;
    // While the bitmap is lent, the list gives the address of its own pixels and no copy, here
    // with the top row first.
    EXPECT_EQ(list.GetImageBits(image, origin), lent->Scanline(0));
    EXPECT_EQ(origin, pxboTOPLEFT);
}
