/*
 * Checks the splitting and matching of file names, dates given as day counts or file times, and
 * texts and fonts written to streams. Stored values are read back from position 0 in the order
 * they were written, since the bytes carry no mark of their type. The last tests follow the stream
 * position as searching and copying move it.
 */
#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <QTimeZone>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/file_names.h"
#include "foundation/storage/stored_text.h"
#include "support/printing.h"

namespace pixolan {

TEST(FileNames, ComeApart) {
    // Only the slash separates folders, so C: and the backslash belong to the name. A name that
    // starts with its only dot is kept whole, yet still has the extension jpg.
    struct {
        const char *FileName, *Path, *Name, *WithoutExtension, *Extension;
    } cases[] = {
        {"/a.b/Photo.JPEG", "/a.b/", "Photo.JPEG", "Photo", "jpeg"},
        {"/a.b/photo", "/a.b/", "photo", "photo", ""},
        {".jpg", "", ".jpg", ".jpg", "jpg"},
        {"/x/C:\\odd|name.tar.gz", "/x/", "C:\\odd|name.tar.gz", "C:\\odd|name.tar", "gz"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(ExtractFilePath(c.FileName), c.Path);
        EXPECT_EQ(ExtractFileName(c.FileName), c.Name);
        EXPECT_EQ(ExtractFileNameNoExt(c.FileName), c.WithoutExtension);
        EXPECT_EQ(GetFileExtLower(c.FileName, false), c.Extension);
    }
    // An empty path stays empty instead of becoming the root: /a/ + /b/ + nothing gives /a//b/.
    EXPECT_EQ(AddTrailingPathDelimiter("/a") + AddTrailingPathDelimiter("/b/") + AddTrailingPathDelimiter(""),
              "/a//b/");
}

TEST(FileNames, MatchMasks) {
    // ps lies within psd and eps but must match neither, as whole extensions are compared. The
    // mask *.* also takes names without an extension.
    struct {
        const char *Extension, *Mask;
        bool Matches;
    } cases[] = {
        {"jpg", "*.JPG;*.png", true}, {".PNG", "*.JPG;*.png", true}, {"", "*.*", true},  {"", "*.png", false},
        {"j", "*.j", true},           {"ps", "*.psd;*.eps", false},  {".", "*.", false},
    };
    for (auto& c : cases)
        EXPECT_EQ(ExtMatchesMask(c.Extension, c.Mask), c.Matches) << c.Extension << " " << c.Mask;
    EXPECT_EQ(FirstMaskExtension("*.jpg;*.png"), ".jpg");
    TPXFolderFilter filter = DecodeFolderFileTypes(pxfCustom, "*.jpg;*.png");
    EXPECT_TRUE(filter.AllowUnknown && filter.IncludeVideos);
    EXPECT_EQ(filter.Extensions, "jpg,png");
    EXPECT_EQ(DecodeFolderFileTypes(pxfCustom, "*").Extensions, "");
}

TEST(FileDates, ConvertBothWays) {
    // 2000-01-01 is day 36526, and 125911584000000000 steps after 1601.
    QDateTime noon(QDate(2000, 1, 1), QTime(12, 0));
    EXPECT_EQ(DateTimeToDays(noon), 36526.5);
    EXPECT_EQ(DaysToDateTime(36526.5), noon);
    // Day 0 is 1899-12-30. For -1.25 the whole part goes back a day and the fraction still counts
    // forward, so the result is 06:00 on the 29th.
    EXPECT_EQ(DaysToDateTime(-1.25), QDateTime(QDate(1899, 12, 29), QTime(6, 0)));
    EXPECT_EQ(DateTimeToDays(DaysToDateTime(-1.25)), -1.25);
    EXPECT_EQ(FileTimeToDateTime(125911584000000000),
              QDateTime::fromString("2000-01-01T00:00:00Z", Qt::ISODate));
    EXPECT_EQ(DateTimeToFileTimeUTC(FileTimeToDateTime(125911584000000000)), 125911584000000000u);
    EXPECT_FALSE(FileTimeToDateTime(0).isValid() || FileTimeToDateTime(~0ull).isValid());
    EXPECT_FALSE(DaysToDateTime(0).isValid() || DaysToDateTime(1e300).isValid());
}

TEST(StoredText, HasItsFixedForms) {
    TMemoryStream stream;
    StreamWriteString(stream, "");
    StreamWriteString(stream, "é");
    StreamWriteAnsiString(stream, "ab");
    StreamWriteStringList(stream, {"x", "é"});
    // Counts take four bytes, lowest first. A plain string has two bytes per character (e9 00),
    // while list items have one (e9).
    EXPECT_EQ(stream.Bytes().toHex(' '), "00 00 00 00 01 00 00 00 e9 00 02 00 00 00 61 62 "
                                         "02 00 00 00 01 00 00 00 78 01 00 00 00 e9");
    stream.SetPosition(0);
    EXPECT_EQ(StreamReadString(stream), "");
    EXPECT_EQ(StreamReadString(stream), "é");
    EXPECT_EQ(StreamReadAnsiString(stream), "ab");
    EXPECT_EQ(StreamReadStringList(stream), (QStringList{"x", "é"}));
}

TEST(StoredText, FontsReadBack) {
    TFont font, read;
    font.SetName("Liberation Sans");
    font.SetColor(TColor(0x123456));
    font.SetHeight(-33);
    font.SetStyle({fsBold, fsStrikeOut});
    font.SetCharset(204);
    TMemoryStream stream;
    StreamWriteFont(stream, font);
    stream.SetPosition(0);
    StreamReadFont(stream, read);
    EXPECT_TRUE(read == font);
}

TEST(StoredText, HostileCountsAreRefused) {
    // Only 8 bytes follow the count, so none of these values can be met and the readers have to
    // throw.
    for (int32_t count : {-1, 100, INT32_MAX}) {
        TMemoryStream stream;
        stream.WriteValue(count);
        stream.WriteBytes("abcdefgh");
        for (auto read : std::initializer_list<void (*)(TStream&)>{
                 [](TStream& s) { StreamReadString(s); }, [](TStream& s) { StreamReadAnsiString(s); },
                 [](TStream& s) { StreamReadStringList(s); }}) {
            stream.SetPosition(0);
            EXPECT_THROW(read(stream), EPlatformError);
        }
    }
}

TEST(StreamSearch, FindsOverlappingAndSplitMatches) {
    QByteArray text(70000, 'a');
    // The first aab starts at 65531, after a long run of a, so a failed partial match must not
    // lose the letters already seen. The second starts at 65536.
    text.replace(65530, 9, "aaabxxaab");
    TMemoryStream stream(text);
    EXPECT_EQ(StreamFindAnsi(stream, "aab", text.size()), text.indexOf("aab"));
    EXPECT_EQ(StreamFindAnsi(stream, "aab", text.size()), text.lastIndexOf("aab"));
    EXPECT_EQ(StreamFindAnsi(stream, "aab", text.size()), -1);
    stream.SetPosition(0);
    // xx starts at 65534, past the 65533 bytes that may be searched.
    EXPECT_EQ(StreamFindAnsi(stream, "xx", 65533), -1);
}

TEST(StreamCopy, CountsAndReports) {
    TMemoryStream source(QByteArray(30 << 20, 'x')), copy;
    source.SetPosition(5);
    std::vector<int> reported;
    auto report = [&](void*, int percent) { reported.push_back(percent); };
    // A count of 0 copies the whole source from its start, despite the position of 5. The reports
    // fit steps of 10 MiB: 10 / 30 is 33 percent, 20 / 30 is 67.
    EXPECT_EQ(CopyStreamWithProgress(copy, source, 0, nullptr, report), 30 << 20);
    EXPECT_EQ(reported, (std::vector<int>{33, 67, 100}));
    source.SetPosition((30 << 20) - 100);
    EXPECT_EQ(CopyStreamWithProgress(copy, source, 1000), 100);
    EXPECT_EQ(CopyStreamWithProgress(copy, source, -1), 0);
    EXPECT_EQ(copy.Size(), (30 << 20) + 100);
}

}
