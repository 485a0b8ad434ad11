/*
 * Compares shortened paths and grouped digits with tables of expected texts.
 */
#include "demo/path_texts.h"

#include <gtest/gtest.h>

#include "support/printing.h"

using namespace pixolan;

TEST(PathTexts, FoldersAreLeftOutUntilThePathFits) {
    // Counts each character as one, so the widths can be checked by hand: the whole path has 30.
    const auto length = [](const QString& text) { return int(text.size()); };
    const QString path = "/home/me/.config/Pictures/2019";
    // The last name is never cut: at width 1 it stays, though it needs 4.
    const std::pair<int, const char*> cases[] = {
        {30, "/home/me/.config/Pictures/2019"},
        {29, "/.../me/.config/Pictures/2019"},
        {28, "/.../.config/Pictures/2019"},
        {25, "/.../Pictures/2019"},
        {17, "/.../2019"},
        {8, ".../2019"},
        {7, "2019"},
        {1, "2019"},
    };
    for (const auto& [width, expected] : cases)
        EXPECT_EQ(ShortenPathToWidth(path, length, width), expected) << width;
}

TEST(PathTexts, DigitsStandInThrees) {
    for (const auto& [digits, expected] :
         {std::pair("7", "7"), {"123", "123"}, {"1234", "1,234"}, {"1234567", "1,234,567"}})
        EXPECT_EQ(InsertThousandsSeparators(digits, ","), expected);
}
