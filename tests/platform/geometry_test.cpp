/*
 * Tests the intersection of rectangles and the bits that a set stores.
 */
#include "platform/geometry.h"
#include "platform/set.h"

#include <gtest/gtest.h>

using namespace pixolan;

TEST(Geometry, IntersectionOfSeparateRectanglesIsZero) {
    EXPECT_EQ(Intersection({0, 0, 10, 10}, {5, 2, 20, 8}), (TRect{5, 2, 10, 8}));
    // The rectangles only touch at x = 10, which counts as separate.
    EXPECT_EQ(Intersection({0, 0, 10, 10}, {10, 0, 20, 10}), TRect{});
}

TEST(Set, StoredBitsFollowTheOrdinals) {
    enum Fruit : uint8_t { apple, pear, plum };
    TSet<Fruit, uint8_t> set{apple, plum};
    // The ordinals 0 and 2 give 1 + 4 = 5.
    EXPECT_EQ(set.ToBits(), 0b101);
    EXPECT_EQ((set - TSet<Fruit, uint8_t>{apple}).ToBits(), 0b100);
    EXPECT_FALSE(set.Has(pear));
}
