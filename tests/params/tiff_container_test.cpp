/*
 * Reads and writes TIFF directories in streams held in memory. Most files are written as
 * hexadecimal text, so that every offset and count in them is known. ReadTIFFHeader gives the byte
 * order and the first directory, and TPXTIFFIFDReader follows the chain from there and looks up
 * values by tag. The last test goes the other way: TPXTIFFIFDWriter stores the values first and
 * the directory after them, and the reader has to get them all back.
 */
#include "params/tiff/tiff_container.h"

#include <gtest/gtest.h>

#include "params/tiff/tiff_bytes.h"

using namespace pixolan;

namespace {

// Converts bytes written as text, such as "49 49 2A 00".
QByteArray Hex(const char* text) {
    // QByteArray::fromHex skips what isn't a hexadecimal digit, so the blanks are only for the
    // eye.
    return QByteArray::fromHex(text);
}

// Opens one directory of the chain and puts the number of pages into imageCount. If the header is
// refused, the reader comes back without tags and imageCount is left alone. The reader keeps a
// pointer to the stream, which therefore has to outlive it.
TPXTIFFIFDReader OpenFirst(TStream& stream, int imageIndex, int& imageCount, int64_t base = 0) {
    // The header is read from the current position, while the offsets in the file count from the
    // base, so the reader is told the base separately.
    stream.SetPosition(base);
    TPXTIFFIFDReader reader;
    reader.Stream = &stream;
    reader.StreamBase = base;
    if (auto layout = ReadTIFFHeader(stream)) {
        reader.SetLayout(*layout);
        reader.ReadIFD(imageIndex, layout->FirstIFD, imageCount);
    }
    return reader;
}

}

TEST(TiffContainer, KnowsHeaders) {
    // The bytes after a header matter: the first directory must begin inside the file. Offset 8
    // needs more than 8 bytes, and offset 16 in the form with 8-byte offsets (2B) more than 16.
    // That form also states its offset size, which must be 8, followed by a zero.
    struct {
        const char* bytes;
        bool valid;
    } cases[] = {
        {"4949 2A00 08000000 0000", true},
        {"4D4D 002A 00000008 0000", true},
        {"4949 2900 08000000 0000", true}, // version 41 is accepted
        {"4949 2B00 0800 0000 1000000000000000 00", true},
        {"4949 2B00 0400 0000 1000000000000000 00", false}, // offsets of 4 bytes
        {"4949 2B00 0800 0100 1000000000000000 00", false},
        {"4949 2A00 FF000000 0000", false}, // beyond the end
        {"4949 2A00 00000000 0000", false},
        {"4949 2A00 08", false},
        {"5049 2A00 08000000 0000", false},
        {"", false},
    };
    for (auto& test : cases) {
        TMemoryStream stream(Hex(test.bytes));
        EXPECT_EQ(ReadTIFFHeader(stream).has_value(), test.valid) << test.bytes;
    }
}

// The same directory in both byte orders, with values of all kinds inside and outside the entries
TEST(TiffContainer, ReadsValuesInBothByteOrders) {
    // The directory starts at 8 and takes 2 + 6 * 12 + 4 = 78 bytes, so the outside values begin
    // at 86 = 0x56. The fraction takes 8 bytes up to 0x5E, the three shorts 6 up to 0x64, and the
    // text 7 and a filler up to 0x6C.
    TMemoryStream little(Hex("4949 2A00 08000000 0600"
                             "0001 0300 01000000 02010000" // SHORT 0x0102
                             "0101 0500 01000000 56000000" // RATIONAL 7/2
                             "0201 0300 03000000 5E000000" // SHORT 1, 2, 3
                             "0301 0200 07000000 64000000" // ASCII abc\0def
                             "0401 0A00 01000000 6C000000" // SRATIONAL -1/0
                             "0501 0800 01000000 FFFF0000" // SSHORT -1
                             "00000000"
                             "07000000 02000000 0100 0200 0300 61626300 646566 00 FFFFFFFF 00000000"));
    // A short stands at the left of its 4-byte field in this order too, as 0102 0000. Read as one
    // 32-bit number it would be far too large.
    TMemoryStream big(Hex("4D4D 002A 00000008 0006"
                          "0100 0003 00000001 01020000"
                          "0101 0005 00000001 00000056"
                          "0102 0003 00000003 0000005E"
                          "0103 0002 00000007 00000064"
                          "0104 000A 00000001 0000006C"
                          "0105 0008 00000001 FFFF0000"
                          "00000000"
                          "00000007 00000002 0001 0002 0003 61626300 646566 00 FFFFFFFF 00000000"));
    for (TMemoryStream* stream : {&little, &big}) {
        int count = 0;
        TPXTIFFIFDReader reader = OpenFirst(*stream, 0, count);
        ASSERT_EQ(reader.NumTags(), 6);
        EXPECT_EQ(count, 1);
        // The last argument is the default, and -5 occurs nowhere in the file, so it can only come
        // from there.
        EXPECT_EQ(reader.ReadInteger(0x100, 0, -5), 0x0102);
        EXPECT_EQ(reader.ReadRational(0x100, 0, -5), 0x0102);
        // The whole number of 7/2 is cut off to 3, not rounded.
        EXPECT_EQ(reader.ReadInteger(0x101, 0, -5), 3);
        EXPECT_EQ(reader.ReadURational(0x101, 0, -5), 3.5);
        EXPECT_EQ(reader.ReadArrayIntegers(0x102), (std::vector<int64_t>{1, 2, 3}));
        // An index behind the last value gives 0, whereas a missing tag gives the default.
        EXPECT_EQ(reader.ReadInteger(0x102, 3, -5), 0) << "behind the last value";
        // With true the text ends at its first zero byte, with false all 7 bytes come back.
        EXPECT_EQ(reader.ReadString(0x103, true), "abc");
        EXPECT_EQ(reader.ReadString(0x103, false), QByteArray("abc\0def", 7));
        // With a denominator of 0 the numerator alone is the result.
        EXPECT_EQ(reader.ReadRational(0x104, 0, -5), -1);
        // ReadInteger ignores the sign of a 16-bit value, so -1 comes back as 65535.
        EXPECT_EQ(reader.ReadInteger(0x105, 0, -5), 65535);
        EXPECT_EQ(reader.ReadInteger(0x106, 0, -5), -5) << "absent";
    }
}

TEST(TiffContainer, FractionsWithoutASignMayHaveLargeNumbers) {
    // The first and the last case have the same numerator, 4294967295. Beside 28633115 it is a
    // large number and gives 150, but beside 3 it is read as -1 and gives -1/3.
    const struct {
        uint32_t Numerator, Denominator;
        double Value;
    } cases[] = {{4294967295, 28633115, 150}, {42949672, 4294967295, 0.01}, {uint32_t(-1), 3, -1 / 3.0}};
    for (const auto& [numerator, denominator, value] : cases) {
        // The single entry points to 0x1A = 26, right behind the directory: 8 + 2 + 12 + 4.
        TMemoryStream stream(Hex("4949 2A00 08000000 0100 0001 0500 01000000 1A000000 00000000") +
                             TiffBytes(numerator, true) + TiffBytes(denominator, true));
        int count = 0;
        EXPECT_NEAR(OpenFirst(stream, 0, count).ReadRational(0x100, 0, 0), value, 1e-5);
    }
}

TEST(TiffContainer, RawDataMayStandInsideTheEntry) {
    // Three bytes fit into the 4-byte field of the entry, so it holds the data itself. Taken as an
    // offset, 0A0B0C00 would lead far beyond the end.
    TMemoryStream stream(Hex("4949 2A00 08000000 0100 0001 0700 03000000 0A0B0C00 00000000 00"));
    int count = 0;
    TPXTIFFIFDReader reader = OpenFirst(stream, 0, count);
    EXPECT_EQ(reader.ReadRawData(0x100), Hex("0A0B0C"));
    EXPECT_EQ(reader.ReadRawDataAsStream(0x100)->ReadBytes(100), Hex("0A0B0C"));
}

TEST(TiffContainer, FollowsChainsToTheirEnd) {
    // Directories with one entry each, 18 bytes long, from offset 8 on. Only their links differ.
    auto file = [](std::vector<uint32_t> links, int emptyOne = -1) {
        QByteArray bytes = Hex("4949 2A00 08000000");
        for (size_t i = 0; i < links.size(); ++i) {
            // The value of the entry is the number of the directory, and its count is 1.
            bytes +=
                int(i) == emptyOne ? Hex("0000") : Hex("0100 0001 0300 01000000") + char(i) + Hex("000000");
            bytes.append(reinterpret_cast<const char*>(&links[i]), 4);
        }
        return bytes;
    };
    struct {
        const char* what;
        QByteArray bytes;
        int pages;
    } cases[] = {
        {"three pages", file({26, 44, 0}), 3},
        {"the third points back to the first", file({26, 44, 8}), 3},
        {"a page that points to itself", file({8}), 1},
        {"a link into the header", file({26, 4}), 2},
        {"a link behind the end", file({26, 4000}), 2},
        {"an empty directory between two pages", file({26, 32, 0}, 1), 2},
        {"the last link is cut off", file({26, 0}).chopped(2), 2},
    };
    for (auto& test : cases)
        for (int base : {0, 1000}) {
            // The same file is read at the start of a stream and behind 1000 other bytes. Its
            // links don't change, since they count from the base.
            TMemoryStream stream(QByteArray(base, 'x') + test.bytes);
            int count = 0;
            // The last page is opened, so the reader has to follow the whole chain and still stop
            // where it leads back, out of the file or to nothing.
            TPXTIFFIFDReader reader = OpenFirst(stream, test.pages - 1, count, base);
            EXPECT_EQ(count, test.pages) << test.what << " at " << base;
            EXPECT_EQ(reader.NumTags(), 1) << test.what << " at " << base;
            // One page too far gives no tags.
            EXPECT_EQ(OpenFirst(stream, test.pages, count, base).NumTags(), 0) << test.what;
        }
}

TEST(TiffContainer, ClaimsOfTheFileAreNotBelieved) {
    // 4,294,967,295 values of 8 bytes each, 65,535 entries, and offsets beyond the end
    TMemoryStream stream(Hex("4949 2A00 08000000 FFFF"
                             "0001 0C00 FFFFFFFF 08000000"
                             "0101 0200 FFFFFFFF 08000000"
                             "0201 0400 02000000 F0FFFFFF"
                             "0301 6300 01000000 00000000"));
    // The file has 58 bytes: 10 up to the entry count and 4 entries of 12. Only the entries that
    // are really there may be read.
    int count = 0;
    TPXTIFFIFDReader reader = OpenFirst(stream, 0, count);
    EXPECT_EQ(reader.NumTags(), 4);
    // Not more than 58 / 8 = 7 values of 8 bytes could lie in the whole file, so memory may not be
    // reserved for the number that is claimed.
    EXPECT_LE(reader.ReadArrayIntegers(0x100).size(), 7u);
    EXPECT_EQ(reader.ReadString(0x101, false), "");
    EXPECT_EQ(reader.ReadRawData(0x101), "");
    EXPECT_EQ(reader.ReadInteger(0x102, 1, 5), 0);
    EXPECT_EQ(reader.ReadInteger(0x103, 0, 5), 0) << "unknown type";
    EXPECT_TRUE(reader.ReadWideString(0x102).isEmpty());
}

TEST(TiffContainer, WritesWhatItReads) {
    TMemoryStream stream;
    std::atomic<bool> aborting = false;
    // 9 bytes are written, so the next position is odd. The offset of a directory has to be even,
    // which is checked below.
    stream.WriteBytes(Hex("4949 2A00 00000000 FF")); // an odd position
    // The writer is given this flag, and it is still false after a write that succeeds.
    TPXTIFFIFDWriter writer(aborting);
    const double rationals[] = {3.5, 0.004};
    const uint16_t two[] = {1, 2}, three[] = {1, 2, 3};
    const uint32_t one[] = {70000}, longs[] = {70000, 80000};
    TMemoryStream block("stream of bytes");
    // The tags are written from the highest to the lowest, so that their order in the directory
    // has to come from sorting.
    writer.WriteStream(stream, 0x10A, tdUndefined, &block);
    writer.WriteMultiRational(stream, 0x109, rationals);
    writer.WriteMultiLong(stream, 0x108, longs);
    // One long or two shorts fit into the entry, two longs or three shorts have to go outside.
    // Both ways are covered.
    writer.WriteMultiLong(stream, 0x107, one);
    writer.WriteMultiShort(stream, 0x106, three);
    writer.WriteMultiShort(stream, 0x105, two);
    writer.WriteWideString(stream, 0x104, "wide");
    writer.WriteString(stream, 0x103, "five!");
    writer.WriteString(stream, 0x102, "four");
    writer.WriteArrayOfByte(stream, 0x101, tdUndefined, "abc");
    // An empty text gets no entry, so 0x100 is absent from the ten tags below.
    writer.WriteString(stream, 0x100, "");
    // With a list of wanted tags only those are written, and this list is empty, so 0x99 is left
    // out.
    const TPXTIFFIFDWriter::TTagList none;
    writer.WriteSingleShort(0x99, 7, &none);
    // The directory has to come last, as it holds the offsets of the values written before it.
    const uint32_t directory = writer.WriteDirectory(stream);
    EXPECT_EQ(directory % 2, 0u);
    EXPECT_FALSE(aborting);

    // The stream has no link to the directory in its header, so the reader is given the offset
    // directly and keeps its default layout.
    TPXTIFFIFDReader reader;
    reader.Stream = &stream;
    int count = 0;
    ASSERT_TRUE(reader.ReadIFD(0, directory, count));
    ASSERT_EQ(reader.NumTags(), 10);
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(reader.GetTagID(i), 0x101 + i) << "entries are sorted";
    EXPECT_EQ(reader.ReadRawData(0x101), "abc");
    EXPECT_EQ(reader.ReadString(0x102, true), "four");
    // Four letters fill the field exactly and are stored without a closing zero. Five letters get
    // one, which makes 6.
    EXPECT_EQ(reader.GetDataNum(1), 4);
    EXPECT_EQ(reader.ReadString(0x103, true), "five!");
    EXPECT_EQ(reader.GetDataNum(2), 6);
    EXPECT_EQ(reader.ReadWideString(0x104), "wide");
    EXPECT_EQ(reader.ReadArrayIntegers(0x105), (std::vector<int64_t>{1, 2}));
    EXPECT_EQ(reader.ReadArrayIntegers(0x106), (std::vector<int64_t>{1, 2, 3}));
    EXPECT_EQ(reader.ReadArrayIntegers(0x107), (std::vector<int64_t>{70000}));
    EXPECT_EQ(reader.ReadArrayIntegers(0x108), (std::vector<int64_t>{70000, 80000}));
    EXPECT_EQ(reader.ReadRational(0x109, 0, 0), 3.5);
    EXPECT_DOUBLE_EQ(reader.ReadRational(0x109, 1, 0), 0.004);
    EXPECT_EQ(reader.ReadRawData(0x10A), "stream of bytes");
}
