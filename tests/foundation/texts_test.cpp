/*
 * Checks the text, encoding and desktop helpers against fixed results. The Base64 encoder is also
 * held against an outside program: SomeBytes() makes the input, Filter() pipes it through that
 * program, and the decoder then has to give the same bytes back. Span() lets byte arrays and
 * literals reach the PostScript encoders, which take spans.
 */
#include "foundation/text/texts.h"

#include <gtest/gtest.h>

#include <QProcess>
#include <QTemporaryDir>

#include "foundation/containers/sorting.h"
#include "foundation/desktop/system.h"
#include "foundation/text/encoders.h"
#include "platform/files/files.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "support/printing.h"

namespace pixolan {

// Without asterisks the filter is looked for anywhere in the text, and case doesn't count. "ab*"
// wants it at the start and "*ab" at the end. A filter in quotes has to be the whole text, while a
// lone quote is an ordinary character.
TEST(SearchFilter, MatchesAsTyped) {
    struct {
        const char *Filter, *Text;
        bool Matches;
    } cases[] = {
        {"*", "any", true},     {"", "any", true},        {"ab", "xABy", true},  {"ab*", "xab", false},
        {"ab*", "ABx", true},   {"*AB", "abab", true},    {"*ab", "abx", false}, {"*ab*", "xabx", true},
        {"\"ab\"", "AB", true}, {"\"ab\"", "abc", false}, {"\"", "a\"b", true},  {"**", "any", true},
    };
    for (auto& c : cases)
        EXPECT_EQ(TPXSearchFilter(c.Filter).Matches(c.Text), c.Matches) << c.Filter << " " << c.Text;
}

TEST(Texts, ShortenToTheWidth) {
    TBitmap bitmap;
    bitmap.SetSize(10, 10);
    TCanvas& canvas = bitmap.Canvas();
    QString text = "A long file name with many words.jpeg";
    EXPECT_EQ(ShortenTextToWidth(text, pxshEnd, canvas, 10000), text);
    int width = canvas.TextWidth(text) / 2;
    QString end = ShortenTextToWidth(text, pxshEnd, canvas, width);
    QString start = ShortenTextToWidth(text, pxshStart, canvas, width);
    EXPECT_TRUE(end.endsWith("...") && text.startsWith(end.chopped(3)));
    EXPECT_TRUE(start.startsWith("...") && text.endsWith(start.mid(3)));
    for (const QString& shortened : {end, start}) {
        EXPECT_LE(canvas.TextWidth(shortened), width);
        // The lower bound catches a text that was cut too far: less than 20 pixels may stay
        // unused.
        EXPECT_GT(canvas.TextWidth(shortened), width - 20);
    }
    // Even without any room, one character stays in front of the dots.
    EXPECT_EQ(ShortenTextToWidth(text, pxshEnd, canvas, 0), "A...");
}

TEST(GPS, ReadsAsDegreesMinutesSeconds) {
    EXPECT_EQ(FormatGPSCoordinate({48, 12, 30.5, "n"}), "48° 12' 30.5\" N");
    EXPECT_EQ(FormatGPSCoordinate({48, 12.5, 0, QString::fromLatin1("N\0", 2)}), "48° 12' 30\" N");
    EXPECT_EQ(FormatGPSCoordinate({}), "");
    // A negative value takes the first letter of "SN". The 0.1 degrees are 6 minutes, but 33.1 has
    // no exact binary form, so seconds of exactly 0 need rounding.
    TPXGPSCoordinate south = DecimalDegreesToGPS(-33.1, "SN");
    EXPECT_EQ(south.Degrees, 33);
    EXPECT_EQ(south.Minutes, 6);
    EXPECT_EQ(south.Seconds, 0);
    EXPECT_EQ(south.Ref, "S");
    EXPECT_DOUBLE_EQ(GPSToDecimalDegrees(south), -33.1);
}

TEST(GUID, IsCheckedWhenRead) {
    QString text = "{00020906-0000-0000-c000-000000000046}";
    std::optional<QUuid> guid = TextToGUID(text.toUpper());
    ASSERT_TRUE(guid);
    EXPECT_EQ(GUIDToAnsiStr(*guid, "<", "", ">"), "<0002090600000000c000000000000046>");
    for (const char* bad :
         {"", "{", "{00020906-0000-0000-c000-00000000004}", "{0002090g-0000-0000-c000-000000000046}"})
        EXPECT_FALSE(TextToGUID(bad)) << bad;
}

// Runs another program to check the result. Otherwise the test would only compare the library with itself.
static QByteArray Filter(const QString& program, const QStringList& arguments, const QByteArray& input) {
    QProcess process;
    process.start(program, arguments);
    process.write(input);
    // The program reads until its input ends. Without this it would never finish, and the wait
    // below has no time limit.
    process.closeWriteChannel();
    process.waitForFinished(-1);
    return process.readAllStandardOutput();
}

// Makes blocks of 50 bytes: 20 zeros, three bytes with the number of the block, then scattered
// values. Byte 70 is 70 / 50 = 1, and byte 23 is 23 * 23 * 31 >> 3 = 2049, of which a char keeps
// 1.
static QByteArray SomeBytes(int count) {
    QByteArray bytes;
    for (int i = 0; i < count; ++i)
        bytes.append(char(i % 50 < 20 ? 0 : i % 50 < 23 ? i / 50 : i * i * 31 >> 3));
    return bytes;
}

TEST(Base64, AgreesWithTheSystemsTool) {
    // 57 bytes fill exactly one line of 76 characters, and 58 start a second one.
    for (int count : {0, 1, 2, 3, 57, 58, 1000}) {
        QByteArray bytes = SomeBytes(count);
        TMemoryStream source(bytes), text, back;
        Base64EncodeStream(source, text, 76);
        EXPECT_EQ(QByteArray(text.Bytes()).replace("\r\n", "\n"), Filter("base64", {"-w", "76"}, bytes));
        // Writing has left the position at the end, where the decoder would find nothing.
        text.SetPosition(0);
        Base64DecodeStream(text, back);
        EXPECT_EQ(back.Bytes(), bytes);
    }
}

// Everything up to the comma of a data address is skipped, as are line breaks and spaces. Padding
// may be missing, and where it stands it ends the data, so the second half of "YWI=YWI=" is
// ignored.
TEST(Base64, ReadsAddressesAndRefusesGarbage) {
    struct {
        const char *Text, *Bytes;
    } cases[] = {
        {"data:text/plain;base64,YW\r\n Jj", "abc"}, {"YWI", "ab"}, {"YWI=YWI=", "ab"}, {"YQ==", "a"}};
    for (auto& c : cases) {
        TMemoryStream source((QByteArray(c.Text))), bytes;
        Base64DecodeStream(source, bytes);
        EXPECT_EQ(bytes.Bytes(), c.Bytes) << c.Text;
    }
    for (const char* bad : {"YW-j", "YWJjY", "=YWJ"}) {
        // Without the extra parentheses this would declare a function with a parameter named bad.
        TMemoryStream source((QByteArray(bad))), bytes;
        EXPECT_THROW(Base64DecodeStream(source, bytes), EStreamError) << bad;
    }
}

// The span only points into the bytes. A temporary made from a literal lives until the end of the
// full expression, which is long enough for the calls below.
static std::span<const uint8_t> Span(const QByteArray& bytes) {
    return {reinterpret_cast<const uint8_t*>(bytes.constData()), size_t(bytes.size())};
}

TEST(PostScriptEncoders, HaveTheirFixedForms) {
    EXPECT_EQ(Ascii85Encode(Span(QByteArray(4, '\0'))), "z~>\r\n");
    EXPECT_EQ(Ascii85Encode(Span("Man sure.")), "9jqo^F*2M7/c~>\r\n");
    // A count byte n above 128 repeats the next byte 257 - n times, so 0xFE, which is 254, gives
    // three. 0x80 ends the data. The literal is split because the a would otherwise count as a
    // hexadecimal digit.
    EXPECT_EQ(PackBitsEncode(Span("aaa")), "\xFE"
                                           "a\x80");
    // The 2 announces three bytes that stand as they are, abc, and 0xFF adds two more c.
    EXPECT_EQ(PackBitsEncode(Span("abccc")), QByteArray("\2abc\xFF"
                                                        "c\x80"));
    // One run holds at most 128 bytes, so 300 become 128 + 128 + 44, and 257 - 44 is 0xD5.
    QByteArray longRun = PackBitsEncode(Span(QByteArray(300, 'x')));
    EXPECT_EQ(longRun, "\x81x\x81x\xD5x\x80");
}

TEST(Sorting, OrdersThroughCallbacks) {
    std::vector<int> items;
    for (int i = 0; i < 1000; ++i)
        items.push_back(i * 7919 % 257);
    SortByCallbacks(
        int(items.size()), [&](int a, int b) { return items[size_t(a)] - items[size_t(b)]; },
        [&](int a, int b) { std::swap(items[size_t(a)], items[size_t(b)]); });
    EXPECT_TRUE(std::is_sorted(items.begin(), items.end()));
    // A single item needs neither comparison nor swap, so the callbacks may be null.
    SortByCallbacks(1, nullptr, nullptr);
}

TEST(System, ArgumentsNeverBecomeCommands) {
    EXPECT_EQ(ExecuteCommandCaptureOutput("echo", {"a; echo b", "$HOME"}), "a; echo b $HOME\n");
    EXPECT_EQ(ExecuteCommandCaptureOutput("no such program", {}), "");
}

TEST(System, ClipboardTextHasPlainLineEnds) {
    CopyTextToClipboard("one\r\ntwo é\rthree");
    EXPECT_TRUE(IsTextOnClipboard());
    EXPECT_EQ(PasteTextFromClipboard().value_or("nothing"), "one\ntwo é\nthree");
}

TEST(System, IntervalsSurviveTheJumpOfTheClock) {
    EXPECT_TRUE(TickIntervalElapsed(TickCount() - 100, 100));
    EXPECT_FALSE(TickIntervalElapsed(TickCount(), 1000));
}

}
