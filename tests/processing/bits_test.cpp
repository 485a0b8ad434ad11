/*
 * Compares bit copying with a slow bit-by-bit model and pins down edge cases of palette search and
 * bitmap copying. The random data comes from a fixed seed, so a failure repeats.
 */
#include "processing/rows/bits.h"

#include <random>

#include <gtest/gtest.h>

#include "foundation/pxxDefs.h"
#include "platform/graphics/bitmap.h"
#include "processing/rows/row_conversion.h"

using namespace pixolan;

TEST(MoveBits, CopiesRunsAtAnyOffsetAndLeavesTheRest) {
    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        std::vector<uint8_t> source(12), target(16);
        for (uint8_t& byte : source)
            byte = uint8_t(random());
        for (uint8_t& byte : target)
            byte = uint8_t(random());
        int from = int(random() % 40), to = int(random() % 40), count = int(random() % 70);
        std::vector<uint8_t> expected = target;
        // The source has 96 bits, yet from + i can reach 39 + 68 = 107; bits past its end count as
        // 0. The target's 128 bits hold even the longest run.
        for (int i = 0; i < count; ++i)
            SetBufferBit(expected.data(), to + i, from + i < 96 && GetBufferBit(source.data(), from + i));
        MoveBits({source, from}, {target.data(), to}, count);
        ASSERT_EQ(target, expected) << from << " -> " << to << ", " << count;
    }
}

TEST(MoveBits, NothingForNegativeOffsets) {
    uint8_t source = 0xFF, target = 0;
    MoveBits({{&source, 1}, -1}, {&target, 0}, 8);
    MoveBits({{&source, 1}, 0}, {&target, -8}, 8);
    EXPECT_EQ(target, 0);
}

TEST(NearestPaletteColor, FirstOfEqualDistances) {
    std::vector<TRGB> palette{{0, 0, 0}, {10, 10, 10}, {30, 10, 10}, {20, 0, 10}};
    // Entries 1, 2 and 3 each differ from the colour by 10 in one channel, so the lowest index
    // wins.
    EXPECT_EQ(FindNearestPaletteColor(palette, {20, 10, 10}), 1);
    EXPECT_EQ(FindNearestPaletteColor({}, {20, 10, 10}), 0);
}

TEST(CopyTBitmap, AnEmptySourceGivesOnePixel) {
    TBitmap source(0, 0, pf8bit), target(30, 20, pf24bit);
    CopyTBitmap(source, target);
    EXPECT_EQ(target.Width(), 1);
    EXPECT_EQ(target.Height(), 1);
    EXPECT_EQ(target.PixelFormat(), pf8bit);
}
