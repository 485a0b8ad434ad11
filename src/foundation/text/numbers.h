// Numbers and their texts.
#pragma once

#include <cstdint>
#include <optional>

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

// For files, whatever the locale

// Up to 15 digits and a full stop: "0.1", "1E-5", "1E20".
QString FloatToStrDot(double value);
// No other separator is understood.
std::optional<double> TryStrToFloatDot(const QString& text);

// For people: separators of the locale

// Full stop and comma are both understood as the decimal separator, so thousands can't be separated: "1.234"
// is 1.234. The first raises EPXException "Not a float".
double StrToFloatAnySep(const QString& text);
double StrToFloatAnySepDef(const QString& text, double byDefault);
QChar GetDecimalSeparator();

// With thousand separators and `places` decimals (0 to 10). Numbers below 1 get as many significant digits
// instead: 0.000123 is "0.00012".
QString FormatFloatPlaces(double value, int places, bool stripZeros);
// With thousand separators, rounded to `digits` leading digits when that is above 0.
QString FormatIntRounded(int value, int digits);
// "500 bytes" below the limit, else "4 KB".
QString FormatBytesOrKB(int64_t size, int limit);
// "4 KB", "20 MB", "1.5 GB".
QString FormatByteSize(int64_t size);

// Ranges

// "1-3, 5". Sorting also drops what occurs twice.
QString IntegerListToRangeText(TPXArrayOfInteger values, bool sort);
// Numbers that people count from 1, such as "1, 3, 5-7", as indices from 0. Those outside 1 to `maxValue` are
// left out.
TPXArrayOfInteger ParseIntegerRangeList(const QString& text, int maxValue, bool sort);
// Lists such as "1,3,5-7,10+".
bool IntInRangeList(int value, const QString& list);

// Conversions

struct TPXFraction {
    int32_t Numerator = 0;
    int32_t Denominator = 1;

    friend bool operator==(const TPXFraction&, const TPXFraction&) = default;
};
// The first fraction of the continued fraction that is nearer than the tolerance.
TPXFraction FloatToFraction(double value, double tolerance);

// At 96 dots per inch.
int PixelsToPoints(double pixels);
int PointsToPixels(int points);

// These raise EPXException, such as "Integer out of range".
int32_t Int64ToIntChecked(int64_t value);
uint32_t Int64ToDWordChecked(int64_t value);
uint16_t Int64ToWordChecked(int64_t value);

// "true" and "false", or "1" and "0".
QString BoolToText(bool value, bool asDigit);
// Understands 1, 0, true, false, t and f in any case.
bool TextToBoolDef(const QString& text, bool byDefault);

}
