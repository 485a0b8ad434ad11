/*
 * Checks the conversion between text and 8-bit strings, and the filling of placeholders in
 * patterns. Reading guesses the encoding from the bytes, so writing has to choose one that will be
 * guessed correctly. FormatText follows the user's locale and FormatTextDot doesn't, which makes
 * the latter's results the same everywhere; most of the pattern cases use it.
 */
#include "platform/text/text.h"

#include <QTextLayout>
#include <gtest/gtest.h>

#include "support/printing.h"

namespace pixolan {

TEST(AnsiText, IsUtf8WhenValidElseWindows1252) {
    EXPECT_EQ(AnsiToText("M\xC3\xBCnchen"), QString("München"));
    // The byte FC can't occur in UTF-8, so the whole text is read as Windows-1252, where 80 is the
    // euro sign.
    EXPECT_EQ(AnsiToText("M\xFCnchen \x80"), QString("München €"));
    // The field ends at its first zero, and the bytes behind it have no say in the encoding.
    EXPECT_EQ(AnsiFieldToText(QByteArrayView("abc\0\xFF\xFF", 6)), "abc");
}

TEST(AnsiText, ReadsBackWhatItWrote) {
    // In Windows-1252, "Ã©" would be the bytes C3 A9, which read back as "é", so it has to be
    // written as UTF-8 although it would fit.
    const QString texts[] = {"", "plain", "Grüße – 5 €", "写真 Ž", "Ã©", "😀"};
    for (const QString& text : texts)
        EXPECT_EQ(AnsiToText(TextToAnsi(text)), text);
    EXPECT_EQ(TextToAnsi("ä€"), "\xE4\x80");
}

TEST(AnsiText, FieldsAreCutBetweenCharacters) {
    // Each of these characters takes three bytes in UTF-8. The second would be cut after two, so
    // it is dropped and zeros fill the field.
    EXPECT_EQ(TextToAnsiField("写真", 5), QByteArray("写\0\0", 5));
    EXPECT_EQ(TextToAnsiField("abcdef", 4), "abcd");
    EXPECT_EQ(TextToAnsiField("é", 3), QByteArray("\xE9\0\0", 3));
}

TEST(FormatText, FillsPlaceholders) {
    // Numbers keep the width of their type: the int -1 becomes FFFFFFFF. As a double, 1.115 lies
    // just below the half and gives 1.11, while 0.125 is exact and gives 0.13.
    struct {
        QString Result, Expected;
    } cases[] = {
        {FormatTextDot("%s: %d of %d", "Page", 2, 3u), "Page: 2 of 3"},
        {FormatTextDot("%d%% %s", 50, QString("fertig")), "50% fertig"},
        {FormatTextDot("%u %x %.4x", -1, -1, 0xABC), "4294967295 FFFFFFFF 0ABC"},
        {FormatTextDot("%d %u", INT64_MIN, ~0ull), "-9223372036854775808 18446744073709551615"},
        {FormatTextDot("[%5d] [%-5d] [%.3d]", 42, 42, -7), "[   42] [42   ] [-007]"},
        {FormatTextDot("%1:s %0:s", "a", "b"), "b a"},
        {FormatTextDot("%f %.0n %.3n", 1.5, 1234567, 0.0005), "1.50 1,234,567 0.001"},
        // Halves are rounded away from zero, except for numbers that only look like halves. There is no
        // "-0.0".
        {FormatTextDot("%.2f %.2f %.0f %.1f %.1f", 0.125, 1.115, 99.5, -0.04, 0.96), "0.13 1.11 100 0.0 1.0"},
        {FormatTextDot("%.2f %.10f", 1e21, 1e-10), "1000000000000000000000.00 0.0000000001"},
    };
    for (auto& c : cases)
        EXPECT_EQ(c.Result, c.Expected);
}

TEST(FormatText, NamesStayWholeBetweenArabicWords) {
    QTextLayout line(FormatText("حذف %s الآن", "2027.jpg"));
    line.beginLayout();
    const QTextLine seen = line.createLine();
    line.endLayout();
    const qsizetype year = line.text().indexOf("2027");
    // The year must stand left of the extension, as in the name itself, although the line runs
    // from right to left. Adding 1 measures inside each run and not at its edge, where the
    // direction may change.
    EXPECT_LT(seen.cursorToX(int(year) + 1), seen.cursorToX(int(line.text().indexOf("jpg")) + 1));
}

TEST(FormatText, SurvivesForeignPatterns) {
    // A placeholder without an argument, or of an unknown kind, stays as it is written.
    EXPECT_EQ(FormatTextDot("%s %s %n", "one"), "one %s %n");
    EXPECT_EQ(FormatTextDot("100% sure %", 1), "100% sure %");
    EXPECT_EQ(FormatTextDot("%d %s %99999999999999999999:d", "text", 5), "text 5 %99999999999999999999:d");
    // The width is limited to 255, so a pattern can't demand a huge text.
    EXPECT_EQ(FormatTextDot("%999999999999d", 1).size(), 255);
    EXPECT_EQ(FormatTextDot("%s", "%s%d"), "%s%d");
}

TEST(FormatText, FollowsTheLocaleUnlessToldOtherwise) {
    QLocale before;
    QLocale::setDefault(QLocale(QLocale::German, QLocale::Germany));
    QString forPeople = FormatText("%.2n", 1234.5), forFiles = FormatTextDot("%.2n", 1234.5);
    // The default locale belongs to the whole process, so it is put back before anything is
    // checked.
    QLocale::setDefault(before);
    EXPECT_EQ(forPeople, "1.234,50");
    EXPECT_EQ(forFiles, "1,234.50");
}

}
