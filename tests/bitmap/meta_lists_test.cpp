/*
 * Checks two lists of metadata: the markers of a JPEG file, and the IPTC datasets, which are found
 * by record and number. Each list is filled by hand or from a block, written out, and read again,
 * and the bytes are compared where the form is fixed. Shortened input is the other half: a stream
 * that ends early must be refused and leave the list as it was, while a damaged IPTC block still
 * gives the datasets before the damage.
 */
#include "bitmap/metadata/meta_lists.h"

#include <QFile>

#include <gtest/gtest.h>

#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;
using namespace Qt::StringLiterals;

// Shows the type in hex and the last two bytes of the data, so the test data end in a short tag
// such as x1 or p2.
static QByteArray Contents(const TPXMarkerList& list) {
    QByteArray all;
    for (int i = 0; i < list.Count(); ++i)
        all += QByteArray::number(list.GetMarkerType(i), 16) + ':' + list.GetMarkerData(i).right(2) + ' ';
    return all;
}

TEST(MarkerList, SortsIntoTheOrderOfAFile) {
    // The length of 12 takes in the zero after the name. The number of the piece and the total of
    // 3 follow, as in a profile that is split over several markers.
    auto profile = [](char number) {
        return QByteArray("ICC_PROFILE\0", 12) + number + '\3' + "p" + char('0' + number);
    };
    TPXMarkerList list;
    list.AddMarker(0xFE, "comment 1");
    list.AddMarker(0xE2, profile(3));
    list.AddMarker(0xE1, "http://ns.adobe.com/xap/1.0/ x1");
    list.AddMarker(0xE2, profile(1));
    list.AddMarker(0xE2, "MPF a");
    list.AddMarker(0xE0, "JFIF");
    list.AddMarker(0xE1, "http://ns.adobe.com/xmp/extension/ x2");
    list.AddMarker(0xE1, QByteArray("Exif\0\0II", 8));
    list.AddMarker(0xE2, profile(2));
    list.AddMarker(0xE1, "http://ns.adobe.com/xmp/extension/ x3");
    // Within E1, Exif goes before XMP and XMP before its extensions, which keep the order they
    // were added in. The pieces of the profile are ordered by their number.
    list.Sort();
    EXPECT_EQ(Contents(list), "e0:IF e1:II e1:x1 e1:x2 e1:x3 e2: a e2:p1 e2:p2 e2:p3 fe: 1 ");
}

TEST(MarkerList, ComesBackFromAStream) {
    TPXMarkerList list, copy;
    // A marker's length field has 16 bits and counts its own two bytes, so 65535 - 2 = 65533 bytes
    // of data are the most.
    list.AddMarker(0xE1, QByteArray(65533, 'x'));
    list.AddMarker(0xFE, {});
    EXPECT_THROW(list.AddMarker(0xE1, QByteArray(65534, 'x')), std::exception);
    TMemoryStream stream;
    list.SaveToStream(stream);
    stream.SetPosition(0);
    ASSERT_TRUE(copy.LoadFromStream(stream));
    EXPECT_EQ(Contents(copy), Contents(list));

    QByteArray bytes = stream.Bytes();
    // A failed load must not touch the list, so the two markers read above are still there each
    // time.
    for (qsizetype size : {0, 3, 5, 9, 40, 65542}) {
        TMemoryStream shortened(bytes.left(size));
        EXPECT_FALSE(copy.LoadFromStream(shortened)) << size;
        EXPECT_EQ(copy.Count(), 2) << size;
    }
}

TEST(IPTCInfoList, ReadsAndKeepsWhatOthersWrite) {
    QFile file(TestData("bitmap/exiftool.iptc"));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    TPXIPTCInfoList list;
    ASSERT_TRUE(list.LoadFromStandardBuffer(file.readAll()));
    EXPECT_FALSE(list.UserChanged());
    EXPECT_EQ(list.Strings(list.IndexOf(2, 5)), "Hafen bei Nacht");
    EXPECT_EQ(list.Strings(list.IndexOf(2, 80)), QStringLiteral("Jörg Müller"));
    // IndexOf gives the first of several keywords, and the next one follows it in the list.
    EXPECT_EQ(list.Strings(list.IndexOf(2, 25) + 1), "ship");
    EXPECT_EQ(list.Strings(list.IndexOf(2, 99)), "");

    // The block declares its texts as UTF-8, so changed texts must be UTF-8 as well.
    list.SetStrings(list.IndexOf(2, 80), QStringLiteral("Jérôme"));
    EXPECT_EQ(list.GetItemData(list.IndexOf(2, 80)), QStringLiteral("Jérôme").toUtf8());
    EXPECT_TRUE(list.UserChanged());
}

// At some of these sizes, the size field contains the byte that begins a dataset.
TEST(IPTCInfoList, ReadsBlocksOfEverySize) {
    // From 7168 to 7423 the high byte of the size is 0x1C, so a reader that searched for this byte
    // instead of counting would begin at the wrong place.
    for (int size = 7100; size < 7500; ++size) {
        TPXIPTCInfoList list, copy;
        list.AddStringItem(2, 5, "title");
        list.AddBufferItem(2, 120, QByteArray(size, 'c'));
        for (bool header : {true, false}) {
            ASSERT_TRUE(copy.LoadFromStandardBuffer(list.SaveToStandardBuffer(header))) << size;
            ASSERT_EQ(copy.Strings(copy.IndexOf(2, 5)), "title") << size;
            ASSERT_EQ(copy.GetItemLength(copy.IndexOf(2, 120)), size);
        }
    }
}

TEST(IPTCInfoList, WritesTheStandardForm) {
    TPXIPTCInfoList list;
    EXPECT_EQ(list.SaveToStandardBuffer(true), QByteArray());
    list.AddBufferItem(2, 0, "\4\2");
    // The dataset takes 5 + 2 bytes and one zero to make the length even, 8 in all. The header
    // adds 26: 14 for the Photoshop name, 4 for 8BIM, 2 for the number, 2 for an empty name and 4
    // for the size.
    EXPECT_EQ(list.SaveToStandardBuffer(true).size(), 34);
    EXPECT_EQ(list.SaveToStandardBuffer(false).size(), 8);
    list.AddStringItem(2, 120, "abc");
    // The version that was added by hand is written as it is, not a second time. Both datasets
    // take 7 + 8 bytes, and a zero fills them up to 16.
    EXPECT_EQ(list.SaveToStandardBuffer(false), QByteArray("\x1C\x02\0\0\x02\4\x02\x1C\x02\x78\0\x03"
                                                           "abc\0",
                                                           16));
    // The short length field ends at 32767, so this dataset needs the long form, with its length
    // in further bytes.
    list.AddBufferItem(2, 121, QByteArray(40000, 'x'));
    QByteArray buffer = list.SaveToStandardBuffer(true);
    ASSERT_TRUE(list.LoadFromStandardBuffer(buffer));
    EXPECT_EQ(list.GetItemLength(list.IndexOf(2, 121)), 40000);
}

TEST(IPTCInfoList, SaysInWhichLettersItsTextsAre) {
    TPXIPTCInfoList list;
    list.AddStringItem(2, 80, QStringLiteral("Jérôme"));
    // All letters of this name exist in Latin-1, so each takes one byte and no character set is
    // named.
    EXPECT_EQ(list.SaveToStandardBuffer(false), "\x1C\x02\0\0\x02\0\x02\x1C\x02\x50\0\x06J\xE9r\xF4me"_ba);
    // Latin-1 has no Ł or ź, so all texts change to UTF-8, also the name added before, which grows
    // from 6 to 8 bytes.
    list.AddStringItem(2, 120, QStringLiteral("Łódź"));
    // Record 1 names UTF-8 as the character set. Record 2 begins with its version.
    EXPECT_EQ(list.SaveToStandardBuffer(false),
              "\x1C\x01\x5A\0\x03\x1B%G\x1C\x02\0\0\x02\0\x02\x1C\x02\x50\0\x08J\xC3\xA9r\xC3\xB4me"
              "\x1C\x02\x78\0\x07\xC5\x81\xC3\xB3"
              "d\xC5\xBA"_ba);
}

// The limit matters because all pages of a file may share one list.
TEST(IPTCInfoList, TakesNoMoreThanAJpegHasRoomFor) {
    const QByteArray keyword("\x1c\2\x19\0\1k", 6);
    TPXIPTCInfoList list;
    // One keyword takes 6 bytes, so 10,000 of them fit into the 64 KB of a marker. Of a million,
    // about 10,900 would fit; the load still succeeds and drops the rest.
    ASSERT_TRUE(list.LoadFromStandardBuffer(keyword.repeated(10'000)));
    EXPECT_EQ(list.Count(), 10'000);
    ASSERT_TRUE(list.LoadFromStandardBuffer(keyword.repeated(1'000'000)));
    EXPECT_LT(list.Count(), 20'000);
}

TEST(IPTCInfoList, StopsAtDamage) {
    const QByteArray title("\x1C\x02\x05\0\x02hi", 7);
    // Rest follows a sound title, which must always be read. In the third case 0x8004 announces a
    // length of four bytes, and 80 00 00 00 is negative as a signed number.
    static const struct {
        const char* What;
        QByteArray Rest;
        int Count;
    } Cases[] = {{"nothing more", "", 1},
                 {"longer than the block", QByteArray("\x1C\x02\x78\0\x09xyz", 8), 1},
                 {"a negative length", QByteArray("\x1C\x02\x78\x80\x04\x80\0\0\0xyz", 12), 1},
                 {"half a long header", QByteArray("\x1C\x02\x78\x80\x04\0", 6), 1},
                 {"no header", QByteArray("\x1C\x02", 2), 1},
                 {"another one", QByteArray("\x1C\x02\x78\0\x03xyz", 8), 2}};
    for (const auto& c : Cases) {
        TPXIPTCInfoList list;
        EXPECT_TRUE(list.LoadFromStandardBuffer(title + c.Rest)) << c.What;
        EXPECT_EQ(list.Count(), c.Count) << c.What;
        EXPECT_EQ(list.Strings(0), "hi");
    }
    TPXIPTCInfoList list;
    // None of these holds a dataset. The last one ends in a name length of 255 with nothing behind
    // it.
    for (QByteArray bytes : {QByteArray(), QByteArray("\x1C"), QByteArray("Photoshop 3.0"),
                             QByteArray("Photoshop 3.0\0"
                                        "8BIM\4\4",
                                        20),
                             QByteArray("Photoshop 3.0\0"
                                        "8BIM\4\4\xFF",
                                        21)})
        EXPECT_FALSE(list.LoadFromStandardBuffer(bytes));
}

TEST(IPTCInfoList, ComesBackFromAStream) {
    TPXIPTCInfoList list, copy;
    list.AddStringItem(2, 5, "title");
    // A zero at the start shows that the data are kept by length and not as text up to the first
    // zero.
    list.AddBufferItem(3, 7, QByteArray("\0\1", 2));
    TMemoryStream stream;
    list.SaveToStream(stream);
    stream.SetPosition(0);
    ASSERT_TRUE(copy.LoadFromStream(stream));
    EXPECT_EQ(copy.GetItemData(copy.IndexOf(3, 7)), QByteArray("\0\1", 2));
    // Every stream that lacks at least its last byte must be refused, and the two datasets in the
    // copy must outlast all these attempts.
    for (qsizetype size = 0; size < stream.Size(); ++size) {
        TMemoryStream shortened(stream.Bytes().left(size));
        EXPECT_FALSE(copy.LoadFromStream(shortened)) << size;
    }
    EXPECT_EQ(copy.Count(), 2);
}
