/*
 * Checks how numbers become text and text becomes numbers, and the helpers for ranges, fractions,
 * checked conversions and bits. Text for files has to be the same in every locale, while typed
 * input may use a comma or a dot; these tests therefore run once for each of several default
 * locales. The others compare with values worked out by hand.
 */
#include "foundation/text/numbers.h"

#include <cstring>

#include <gmock/gmock.h>

#include <QLocale>

#include "foundation/definitions/errors.h"
#include "foundation/storage/bits.h"
#include "support/printing.h"

namespace pixolan {

class TNumbersInLocale : public testing::TestWithParam<const char*> {
protected:
    void SetUp() override { QLocale::setDefault(QLocale(GetParam())); }
    void TearDown() override { QLocale::setDefault(fBefore); }
    // A QLocale made without arguments copies the default. This happens when the fixture is built,
    // before SetUp changes the default, so TearDown can put the old one back.
    QLocale fBefore;
};
// German and French use a decimal comma, and Persian has digits of its own as well.
INSTANTIATE_TEST_SUITE_P(Locales, TNumbersInLocale, testing::Values("C", "en_US", "de_DE", "fr_FR", "fa_IR"));

TEST_P(TNumbersInLocale, FilesAlwaysHaveTheDot) {
    // Text holds 15 digits, so 0.1 + 0.2 is written as 0.3 and comes back as that. Larger numbers
    // and those below 0.0001 get an exponent, and negative zero loses its sign.
    struct {
        double Value;
        const char* Text;
    } cases[] = {{1.5, "1.5"},
                 {0.1 + 0.2, "0.3"},
                 {1e-5, "1E-5"},
                 {0.0001, "0.0001"},
                 {1e20, "1E20"},
                 {-1e15, "-1E15"},
                 {123456789012345, "123456789012345"},
                 {-0.0, "0"}};
    for (auto& c : cases) {
        EXPECT_EQ(FloatToStrDot(c.Value), c.Text);
        // NAN equals nothing, so text that can't be read fails the comparison.
        EXPECT_EQ(TryStrToFloatDot(c.Text).value_or(NAN), c.Value == 0.1 + 0.2 ? 0.3 : c.Value);
    }
    EXPECT_FALSE(TryStrToFloatDot("1,5") || TryStrToFloatDot("") || TryStrToFloatDot("nan"));
}

TEST_P(TNumbersInLocale, InputMayHaveEitherSeparator) {
    for (const char* text : {"3,5", "3.5", " 3,5 "})
        EXPECT_EQ(StrToFloatAnySepDef(text, 0), 3.5);
    EXPECT_EQ(StrToFloatAnySep(QLocale().toString(3.5)), 3.5);
    // Two different separators in one number are refused and not guessed at.
    EXPECT_EQ(StrToFloatAnySepDef("1.234,5", -1), -1);
    EXPECT_THROW(StrToFloatAnySep("letters"), EPXException);
}

TEST(Numbers, ArePlainToPeople) {
    // Small numbers keep two significant digits instead of two places, 0.00012, unless they are as
    // tiny as 1e-12. The flag drops zeros at the end. Sizes are cut and not rounded: 5000 / 1024 =
    // 4.88 gives 4 KB.
    struct {
        QString Text, Expected;
    } cases[] = {
        {FormatFloatPlaces(0.000123, 2, true), "0.00012"},
        {FormatFloatPlaces(-0.000123, 2, true), "-0.00012"},
        {FormatFloatPlaces(1234.5, 2, true), "1,234.5"},
        {FormatFloatPlaces(1234.5, 2, false), "1,234.50"},
        {FormatFloatPlaces(0, 2, false), "0.00"},
        {FormatFloatPlaces(0, 2, true), "0"},
        {FormatFloatPlaces(100, 0, true), "100"},
        {FormatFloatPlaces(0.4, 0, false), "0"},
        {FormatFloatPlaces(0.7696, 2, true), "0.77"},
        {FormatFloatPlaces(0.0999, 2, true), "0.1"},
        {FormatFloatPlaces(-0.9996, 2, false), "-1.00"},
        {FormatFloatPlaces(1e-12, 2, false), "0.00"},
        {FormatIntRounded(1234567, 3), "1,230,000"},
        {FormatIntRounded(123, 3), "123"},
        {FormatByteSize(500), "500 bytes"},
        {FormatByteSize(5000), "4 KB"},
        {FormatByteSize(20 << 20), "20 MB"},
        {FormatByteSize(int64_t(3) << 30), "3 GB"},
    };
    for (auto& c : cases)
        EXPECT_EQ(c.Text, c.Expected);
}

TEST(Ranges, GoFromTextToListAndBack) {
    EXPECT_EQ(IntegerListToRangeText({5, 1, 2, 3, 3}, true), "1-3, 5");
    EXPECT_EQ(IntegerListToRangeText({}, true), "");
    // Text counts from 1 and the values from 0. Ranges end at the count of 6, so "5-7" gives 4 and
    // 5, and two billion is never counted up to.
    struct {
        const char* Text;
        TPXArrayOfInteger Values;
    } cases[] = {
        {"1, 3, 5-7", {0, 2, 4, 5}}, {"5-", {4}}, {"3-1, x, 0, -2", {1}}, {"2-2000000000", {1, 2, 3, 4, 5}}};
    for (auto& c : cases)
        EXPECT_EQ(ParseIntegerRangeList(c.Text, 6, true), c.Values) << c.Text;
    // "10+" has no upper end, so 12 belongs to it, while 8 and 9 fall into the gap before it.
    for (int value : {1, 3, 5, 7, 10, 12})
        EXPECT_TRUE(IntInRangeList(value, "#1, 3,5-7,10+")) << value;
    for (int value : {0, 4, 8, 9, -1})
        EXPECT_FALSE(IntInRangeList(value, "#1, 3,5-7,10+")) << value;
}

TEST(Fractions, AreTheNearestSmallOnes) {
    // 22/7 is 0.0013 off, within the tolerance of 0.002, so no larger denominator is looked for.
    // Values too small or too large give the nearest fraction that fits and not 0 or an overflow.
    struct {
        double Value, Tolerance;
        TPXFraction Expected;
    } cases[] = {
        {0.75, 1e-6, {3, 4}},         {-2, 1e-6, {-2, 1}},        {1 / 3.0, 5e-9, {1, 3}},
        {3.14159265, 2e-3, {22, 7}},  {0, 1e-6, {0, 1}},          {1e-30, 1e-6, {1, 999999999}},
        {1e30, 1e-6, {INT32_MAX, 1}}, {29.97, 5e-9, {2997, 100}},
    };
    for (auto& c : cases) {
        TPXFraction f = FloatToFraction(c.Value, c.Tolerance);
        EXPECT_EQ(f, c.Expected) << f.Numerator << "/" << f.Denominator;
    }
}

TEST(Numbers, OutOfRangeIsAnError) {
    EXPECT_EQ(Int64ToIntChecked(INT32_MIN), INT32_MIN);
    EXPECT_THROW(Int64ToIntChecked(int64_t(INT32_MAX) + 1), EPXException);
    EXPECT_THROW(Int64ToDWordChecked(-1), EPXException);
    EXPECT_EQ(Int64ToWordChecked(65535), 65535);
    EXPECT_THROW(Int64ToWordChecked(65536), EPXException);
}

TEST(Bits, FillTouchesNothingElse) {
    auto filled = [](int first, int last, bool value) {
        uint8_t row[4];
        // The row starts as the opposite of the value, so a bit changed outside the range shows
        // up.
        memset(row, value ? 0 : 0xFF, sizeof row);
        FillBits(row, first, last, value);
        return uint32_t(row[0]) << 24 | uint32_t(row[1]) << 16 | uint32_t(row[2]) << 8 | row[3];
    };
    // Bit 0 is the highest bit of the first byte and the last bit is included: 10 to 12 make
    // 00111000, 0x38, in the second byte.
    EXPECT_EQ(filled(10, 12, true), 0x00380000u);
    EXPECT_EQ(filled(3, 25, true), 0x1FFFFFC0u);
    EXPECT_EQ(filled(8, 15, true), 0x00FF0000u);
    EXPECT_EQ(filled(7, 16, false), 0xFE007FFFu);
}

TEST(Bits, CountMaskAndTurn) {
    // 3 * 24 = 72 bits, rounded up to 96, are 12 bytes. The third case needs more than 32 bits.
    EXPECT_EQ(CalcRowLength(3, 24, 32), 12);
    EXPECT_EQ(CalcRowLength(3, 1, 8), 1);
    EXPECT_EQ(CalcRowLength(2000000000, 48, 32), 12000000000);
    EXPECT_EQ(ColorCountToBitCount(256), 8);
    EXPECT_EQ(ColorCountToBitCount(5), 3);
    EXPECT_EQ(CalcColorCount(8, 1), 256);
    // 64 bits give more colours than the result can hold, so it stops at the maximum.
    EXPECT_EQ(CalcColorCount(16, 4), INT32_MAX);
    EXPECT_EQ(MaskBitWidth(0x07E0), 6);
    // The mask covers bits 5 to 10 counted from 0, so this position counts from 1.
    EXPECT_EQ(LowestSetBitPos(0x07E0), 6);
    EXPECT_EQ(ReverseDWordBits(0x00000013), 0xC8000000);
    uint8_t bytes[] = {0, 1, 2, 3, 4};
    // Starts at an odd offset, so the words needn't be aligned, and the byte before them must
    // stay.
    SwapWordBuffer(bytes + 1, 2);
    EXPECT_THAT(bytes, testing::ElementsAre(0, 2, 1, 4, 3));
}

}
