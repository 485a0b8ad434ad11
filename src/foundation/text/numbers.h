// Numbers and their texts.
#pragma once

#include <cstdint>
#include <optional>

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

// For files, whatever the locale

// Returns up to 15 digits, with a full stop: "0.1", "1E-5", "1E20".
QString FloatToStrDot(double value);
// Understands only the full stop as a separator.
std::optional<double> TryStrToFloatDot(const QString& text);

// For people: separators of the locale

// Full stop and comma are both understood as the decimal separator, so thousands can't be separated: "1.234"
// is 1.234. StrToFloatAnySep raises EPXException "Not a float".
double StrToFloatAnySep(const QString& text);
double StrToFloatAnySepDef(const QString& text, double byDefault);
QChar GetDecimalSeparator();

// Uses thousand separators and `places` decimals (0 to 10). Numbers below 1 get as many significant digits
// instead: 0.000123 is "0.00012".
QString FormatFloatPlaces(double value, int places, bool stripZeros);
// Uses thousand separators, and rounds to `digits` leading digits when that is above 0.
QString FormatIntRounded(int value, int digits);
// Returns a text such as "500 bytes" below the limit, and else such as "4 KB".
QString FormatBytesOrKB(int64_t size, int limit);
// Returns a text such as "4 KB", "20 MB" or "1.5 GB".
QString FormatByteSize(int64_t size);

// Ranges

// Returns a text such as "1-3, 5". Sorting also removes duplicates.
QString IntegerListToRangeText(TPXArrayOfInteger values, bool sort);
// Reads numbers that people count from 1, such as "1, 3, 5-7", and returns indices from 0. Numbers outside 1
// to `maxValue` are left out.
TPXArrayOfInteger ParseIntegerRangeList(const QString& text, int maxValue, bool sort);
// Understands lists such as "1,3,5-7,10+".
bool IntInRangeList(int value, const QString& list);

// Conversions

struct TPXFraction {
    int32_t Numerator = 0;
    int32_t Denominator = 1;

    friend bool operator==(const TPXFraction&, const TPXFraction&) = default;
};
// Returns the first fraction of the continued fraction that differs by less than the tolerance.
TPXFraction FloatToFraction(double value, double tolerance);

// These assume 96 dots per inch.
int PixelsToPoints(double pixels);
int PointsToPixels(int points);

// These raise EPXException, such as "Integer out of range".
int32_t Int64ToIntChecked(int64_t value);
uint32_t Int64ToDWordChecked(int64_t value);
uint16_t Int64ToWordChecked(int64_t value);

// Returns "true" and "false", or "1" and "0".
QString BoolToText(bool value, bool asDigit);
// Understands 1, 0, true, false, t and f in any case.
bool TextToBoolDef(const QString& text, bool byDefault);

}
