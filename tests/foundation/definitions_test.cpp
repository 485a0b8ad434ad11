/*
 * Checks the texts built for numbered errors and the rounding of fractional points to whole ones.
 */
#include <limits>

#include <gtest/gtest.h>

#include "foundation/pxxDefs.h"

namespace pixolan {
namespace {

TEST(Definitions, StandardErrorsHaveTheirTextsAndCodes) {
    // Kinds without a text of their own, such as 77 and -1, fall back to the one for unexpected
    // errors.
    const struct {
        int Kind;
        int Code;
        const char* Text;
    } cases[] = {
        {0, 999, "Read Error"},
        {4, 7, "Index out of bounds (7)"},
        {8, 21003, "Error creating GDI+ object (#21003)"},
        {11, 11028, "Unexpected Error (#11028)"},
        {12, 5, "PXVect is Unavailable"},
        {77, 12001, "Unexpected Error (#12001)"},
        {-1, 3, "Unexpected Error (#3)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FormatPXError(c.Kind, c.Code), c.Text) << c.Kind;
    EXPECT_STREQ(EPXException(QStringLiteral("Größe")).what(), "Größe");
}

TEST(Definitions, CoordinatesRoundToTheEvenNeighbourAndStayInRange) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(TDPoint(2.5, -2.5).ToPoint(), (TPoint{2, -2}));
    EXPECT_EQ(TDPoint(3.5, -0.5).ToPoint(), (TPoint{4, 0}));
    // Values beyond the 32-bit range are held at its limits and a NaN becomes 0, as a plain cast
    // of either would be undefined.
    EXPECT_EQ(TDPoint(1e300, -1e300).ToPoint(), (TPoint{INT32_MAX, INT32_MIN}));
    EXPECT_EQ(TDPoint(nan, 0).ToPoint(), (TPoint{0, 0}));
}

}

}
