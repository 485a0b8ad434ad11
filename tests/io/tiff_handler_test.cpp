// Tests the editor of TIFF pages and tags, also with files whose numbers are wrong.
#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tags_reader.h"
#include "io/editing/tiff_handler.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// The entries go in as the raw memory of TTIFFTAG, twelve bytes each in little-endian order,
// between a count of two bytes and a link of four. A directory of one entry therefore takes 18
// bytes, and the offsets in the tests below rely on that.
QByteArray Directory(const std::vector<TTIFFTAG>& entries, uint32_t next = 0) {
    return TiffBytes(uint16_t(entries.size()), true) +
           QByteArray(reinterpret_cast<const char*>(entries.data()),
                      qsizetype(entries.size() * sizeof(TTIFFTAG))) +
           TiffBytes(next, true);
}

// Six grey pixels at offset 8 without a byte count, and their directory at offset 16
QByteArray Page(std::vector<TTIFFTAG> more = {}, uint32_t next = 0) {
    more.insert(more.end(),
                {{256, tdLong, 1, 2}, {257, tdLong, 1, 3}, {258, tdShort, 1, 8}, {273, tdLong, 1, 8}});
    // The header and the pixels take eight bytes each. The four entries make the page end at 70,
    // one more at 82 and two more at 94, which is where the tests put what those extra entries
    // point to.
    return TiffHeaderBytes(true, 42, 16) + "pixels.." + Directory(more, next);
}

std::vector<int> Widths(TPXTIFFHandler& handler) {
    std::vector<int> widths;
    TPXBitmap bitmap;
    // A page that can't be decoded adds -1, so a failure shows in the list without shifting the
    // pages behind it.
    for (int page = 0; page < handler.PageCount(); ++page)
        widths.push_back(handler.GetPageBitmap(bitmap, page) ? bitmap.Width() : -1);
    return widths;
}

}

// The widths identify the pages. 1, 2, 3 becomes 2, 3, 1 by moving, 3, 2, 1 by exchanging, 1, 3,
// 2, 1 by inserting the last page in front, and 1, 3, 1 by deleting.
TEST(TiffHandler, MovesPagesAndEditsTags) {
    TPXTIFFHandler handler;
    for (int width : {1, 2, 3}) {
        TPXBitmap bitmap(width, 5, clRed);
        ASSERT_TRUE(handler.InsertPageAsImage(bitmap, -1));
    }
    handler.MovePage(0, 2);
    handler.ExchangePage(0, 1);
    EXPECT_EQ(handler.InsertPage(0, handler, 2), 0);
    handler.DeletePage(2);
    handler.SetValue(1, 285, ttAscii, "a name");
    handler.SetValue(1, 286, ttRational, 1.5);
    handler.SetValue(1, 50000, ttSShort, -2);
    handler.ChangeTagCode(1, handler.FindTag(1, 273), 50001);
    handler.CopyTag(1, handler.FindTag(1, 285), handler, 2);
    EXPECT_THROW(handler.DeleteTag(1, 99), EPXException);
    // A handler keeps to one byte order and to classic TIFF: a big-endian file can't join these
    // pages, and the constructor refuses a BigTIFF file.
    EXPECT_THROW(handler.InsertTIFFFile(TestData("tiff/rgb16_bigendian.tif"), 0), EPXException);
    EXPECT_THROW(TPXTIFFHandler(TestData("tiff/bigtiff_tiles.tif")), EPXException);

    TMemoryStream file;
    handler.WriteStream(file);
    file.SetPosition(0);
    TPXTIFFHandler again(file);
    EXPECT_EQ(Widths(again), (std::vector{1, 3, 1}));
    EXPECT_EQ(again.GetValue(1, again.FindTag(1, 50000)), -2);
    EXPECT_EQ(again.GetFloat(1, again.FindTag(1, 286)), 1.5);
    file.SetPosition(0);
    const auto tags = TPXTIFTagsReader::CreateFromStream(file, 2);
    EXPECT_EQ(tags.ImageCount(), 3);
    EXPECT_EQ(tags.GetString(285), "a name");
    // A page without this directory must give a reader without tags, not one that falls back to
    // the tags of the page.
    EXPECT_FALSE(TPXTIFTagsReader::CreateFromIFD(tags, 34853).TagExists(256));
}

TEST(TiffHandler, WritesBackOnlyWhatItCouldReadWhole) {
    QByteArray nested = Page({{330, tdLong, 1, 82}}),
               manyStrips = Page({{324, tdLong, 5000, 94}, {325, tdLong, 5000, 20094}});
    // Each directory of 18 bytes points to the one right behind it, beginning at 82, until the
    // fortieth ends the chain with 0.
    for (int depth = 0; depth < 40; ++depth)
        nested += Directory({{330, tdLong, 1, depth < 39 ? uint32_t(nested.size() + 18) : 0}});
    // All 5000 tiles claim the same 40000 bytes from offset 8, together 200 MB in a file of 40094
    // bytes. Storing each tile separately would break the limit on the written size below.
    manyStrips +=
        TiffBytes(uint32_t(8), true).repeated(5000) + TiffBytes(uint32_t(40000), true).repeated(5000);
    const struct {
        const char* Name;
        QByteArray File;
        bool IsWritten;
    } cases[] = {
        {"no byte count", Page(), true},
        {"a byte count that is too small", Page({{279, tdLong, 1, 2}}), true},
        {"pages that loop", Page({}, 16), true},
        {"many tiles in one place", manyStrips, true},
        {"no byte count, compressed", Page({{259, tdShort, 1, 5}}), false},
        {"values behind the end", Page({{270, tdAscii, 50, 60}}), false},
        {"pixels behind the end", Page({{279, tdLong, 1, 500}}), false},
        {"a page behind the end", Page({}, 5000), false},
        {"a directory inside itself", Page({{34665, tdLong, 1, 16}}), false},
        {"nested too deep", nested, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        TMemoryStream source(c.File), written, shortened(c.File);
        TPXTIFFHandler handler(source);
        EXPECT_EQ(handler.PageCount(), 1);
        // The index lies behind the only page. The result still tells whether the file could be
        // read whole, and a refused file must keep its bytes.
        EXPECT_EQ(DeleteTIFFPage(shortened, 1), int(c.IsWritten));
        if (c.IsWritten) {
            handler.WriteStream(written);
            EXPECT_TRUE(written.Bytes().contains("pixels"));
            EXPECT_LT(written.Size(), 3 * c.File.size());
        } else {
            EXPECT_THROW(handler.WriteStream(written), EPXException);
            EXPECT_EQ(shortened.Bytes(), c.File);
        }
    }
}

TEST(TiffHandler, InjectedExifKeepsItsMakerNoteInEitherByteOrder) {
    TIOParams params;
    params.EXIF_HasEXIFData = true;
    params.SetEXIF_FNumber(5.6);
    params.EXIF_UserComment = "ab";
    // The directory takes 18 bytes, so its three numbers of two bytes follow at offset 18. They
    // are little-endian, although one of the files below is not.
    TMemoryStream note(Directory({{1, tdShort, 3, 18}}) + QByteArray("\1\0\2\0\3\0", 6));
    params.EXIF_MakerNote().ReadFromStream(note, note.Size(), true, 0, true);
    for (const char* name : {"tiff/pyramid.tif", "tiff/rgb16_bigendian.tif"}) {
        TMemoryStream file(TFileStream(TestData(name), fmOpenRead).ReadBytes(INT64_MAX));
        // Neither file has a page 1. The failed call must leave the stream usable, as the next one
        // works on it again.
        EXPECT_FALSE(InjectEXIFIntoTIFF(file, file, params, 1));
        ASSERT_TRUE(InjectEXIFIntoTIFF(file, file, params, 0));
        file.SetPosition(0);
        // The text behind the eight bytes of the prefix follows the byte order of the file, which
        // its first letter tells.
        EXPECT_TRUE(file.Bytes().contains(file.Bytes()[0] == 'I' ? QByteArrayLiteral("UNICODE\0a\0b\0")
                                                                 : QByteArrayLiteral("UNICODE\0\0a\0b")));
        TIOParams found;
        ASSERT_TRUE(found.Read(file, ioTIFF));
        EXPECT_DOUBLE_EQ(found.EXIF_FNumber(), 5.6) << name;
        EXPECT_EQ(found.EXIF_MakerNote().GetIntegerArray(1), (std::vector<int64_t>{1, 2, 3})) << name;
    }
}

// Every save looks for pictures below a page.
TEST(TiffPage, TellsSoonWhatHangsBelow) {
    // The list of offsets begins where the page ends, at 82, and the empty directories of six
    // bytes begin behind it, at 400082.
    constexpr uint32_t Count = 100'000, List = 82, First = List + 4 * Count;
    QByteArray linked = Page({{330, tdLong, Count, List}});
    for (uint32_t i = 0; i < Count; ++i)
        linked += TiffBytes(First + 6 * i, true);
    // Each directory links to the next, so every offset in the list starts a chain that runs to
    // the end of the file. Following each chain anew would take about five thousand million steps.
    for (uint32_t i = 1; i <= Count; ++i)
        linked += Directory({}, First + 6 * i);
    // An offset of 0 in the entry stands for no directory, so this page has nothing below it.
    TMemoryStream chain(linked), unused(Page({{330, tdLong, 1, 0}}));
    EXPECT_TRUE(PicturesBelowTIFFPage(chain, 0).HasOthers);
    EXPECT_FALSE(PicturesBelowTIFFPage(unused, 0).HasOthers);
}
