/*
 * Checks the small containers: number lists with a current value, hash maps whose order of
 * iteration is relied on, and streams that only count or only read. The lists take a wrong index
 * quietly when inserting or deleting but throw when exchanging.
 */
#include "foundation/containers/lists.h"

#include <gtest/gtest.h>

#include "support/printing.h"

namespace pixolan {

TEST(NumberList, DescribesWhatWasGiven) {
    TPXIntegerList list;
    EXPECT_EQ(list.AsString(), "");
    for (int value : {1, 2, 4})
        list.Add(value);
    EXPECT_EQ(list.AsString(), "1, 2, 4");
    list.SetCurrentValue(4);
    EXPECT_EQ(list.AsString(), "4 (1, 2, 4)");
    // A list cut down to one value is no longer shown beside the current value, which stays 4.
    list.SetCount(1);
    EXPECT_EQ(list.AsString(), "4");

    TPXDoubleList range;
    range.SetCurrentValue(2.5);
    range.SetRangeMax(10);
    range.SetRangeStep(0.5);
    EXPECT_EQ(range.AsString(), "2.5 (0 - 10, Step: 0.5)");
    // A step of 1 is taken for granted and left out of the text.
    range.SetRangeStep(1);
    EXPECT_EQ(range.AsString(), "2.5 (0 - 10)");
}

TEST(NumberList, EditsAndChecksIndices) {
    TPXDoubleList list;
    // Index 5 of an empty list appends, and deleting at -1 or 2 does nothing, so two items remain.
    list.Insert(5, -0.0);
    list.Insert(0, 3);
    list.Delete(-1);
    list.Delete(2);
    EXPECT_EQ(list.Count(), 2);
    // 0.0 and -0.0 are equal for ==, so the search must tell them apart in another way.
    EXPECT_EQ(list.IndexOf(0.0), -1);
    EXPECT_EQ(list.IndexOf(-0.0), 1);
    list.ExchangeItems(0, 1);
    EXPECT_EQ(list.Item(1), 3);
    try {
        list.ExchangeItems(0, 2);
        FAIL();
    } catch (const EPXException& error) {
        EXPECT_EQ(error.Text(), "Index out of bounds (2)");
    }
}

TEST(NumberList, CurrentValueGoesThroughTheEvents) {
    int device = 7, set = 0;
    TPXIntegerList list([&](auto&, int32_t& value) { value = device; },
                        [&](auto&, int32_t& value) {
                            device = value;
                            ++set;
                        });
    EXPECT_EQ(list.CurrentValue(), 7);
    list.SetCurrentValue(9);
    // Equals the value the device now has, so the setter isn't called again.
    list.SetCurrentValue(9);
    EXPECT_EQ(device, 9);
    EXPECT_EQ(set, 1);
}

// Palettes are created in this order.
TEST(IntegerMap, IteratesByBucketAndLatestFirst) {
    TPXIntegerMap map(11);
    // The second 3 finds its old entry, so seven inserts make six keys and the value of 3 adds up
    // to 6.
    for (int key : {3, 13, 21, -5, 10, 3, 23})
        map.Insert(key).Value += key;
    EXPECT_EQ(map.KeysCount(), 6);
    std::vector<int> keys;
    for (bool more = map.IterateBegin(); more; more = map.IterateNext())
        keys.push_back(map.IterateGetKey());
    // 10 and 21 differ by 11, the size given to the map, and 10 comes first as the later of the
    // two.
    EXPECT_EQ(keys, (std::vector<int>{10, 21, 23, 13, 3, -5}));
    EXPECT_EQ(*map.Value(3), 6);
    EXPECT_EQ(map.Value(4), nullptr);
    map.Clear();
    EXPECT_FALSE(map.IterateBegin() || map.KeyExists(3));
}

TEST(RGBMap, KeepsColoursAndValues) {
    TPXRGBMap map;
    EXPECT_TRUE(map.Insert({1, 2, 3}, 5));
    // False means that the colour was known, but its value still changes to 6.
    EXPECT_FALSE(map.Insert({1, 2, 3}, 6));
    EXPECT_TRUE(map.Insert({3, 2, 1}));
    ASSERT_TRUE(map.IterateBegin());
    EXPECT_EQ(map.IterateGetKey(), (TRGB{3, 2, 1}));
    ASSERT_TRUE(map.IterateNext());
    EXPECT_EQ(map.IterateGetKey(), (TRGB{1, 2, 3}));
    EXPECT_EQ(map.IterateGetValue(), 6);
}

TEST(SmallStreams, CountAndRead) {
    TNullStream counter;
    // Nothing is stored or filled, so null will do as a buffer.
    counter.WriteBuffer(nullptr, 10);
    counter.SetPosition(4);
    counter.Read(nullptr, 2);
    EXPECT_EQ(counter.Position(), 6);
    EXPECT_EQ(counter.Size(), 10);
    // From the end, the offset counts backwards: 10 - 3 = 7.
    EXPECT_EQ(counter.Seek(3, soEnd), 7);

    const char memory[] = "abcd";
    TPXMemStream stream(memory, 4);
    EXPECT_EQ(stream.Write("x", 1), 0);
    stream.SetPosition(2);
    TPXByteArray array;
    array.AddByte('_');
    // Asks for 100 bytes and takes the 2 that are left, after the one already in the array.
    EXPECT_EQ(array.AppendFromStream(stream, 100), 2);
    EXPECT_EQ(std::string(array.Data(), array.Data() + array.Size()), "_cd");
}

}
