/*
 * Converts numbers to text and back, both in a fixed form with a point and in the form of the
 * user's locale. It also reads and writes lists of ranges, finds fractions and narrows integers.
 * Text that can't be read gives nothing or a default, except in StrToFloatAnySep, which raises
 * EPXException, as the narrowing functions do for values out of range.
 */
#include "foundation/text/numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <QLocale>
#include <QStringList>

#include "foundation/definitions/errors.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"

namespace pixolan {

QString FloatToStrDot(double value) {
    // Also true for negative zero, which thus loses its sign.
    if (value == 0)
        return "0";
    QString text = QString::number(value, 'g', 15).toUpper();
    qsizetype exponent = text.indexOf('E');
    if (exponent < 0)
        return text;
    // Reading the exponent as a number drops its plus sign and leading zeros: 1E+20 becomes 1E20,
    // and 1E-07 becomes 1E-7.
    return text.left(exponent + 1) + QString::number(text.mid(exponent + 1).toInt());
}

std::optional<double> TryStrToFloatDot(const QString& text) {
    bool isNumber;
    double value = text.trimmed().toDouble(&isNumber);
    return isNumber && std::isfinite(value) ? std::optional(value) : std::nullopt;
}

QChar GetDecimalSeparator() {
    return QLocale().decimalPoint().at(0);
}

static std::optional<double> ParseAnySep(QString text) {
    constexpr QChar ArabicSeparator(0x66B);
    for (QChar& character : text) {
        if (character == ',' || character == ArabicSeparator)
            character = '.';
        else if (character.isDigit())
            character = QChar('0' + character.digitValue());
    }
    return TryStrToFloatDot(text);
}

double StrToFloatAnySep(const QString& text) {
    if (std::optional<double> value = ParseAnySep(text))
        return *value;
    throw EPXException("Not a float");
}

double StrToFloatAnySepDef(const QString& text, double byDefault) {
    return ParseAnySep(text).value_or(byDefault);
}

static QString DecimalsText(double value, int decimals) {
    return FormatText("%." + QString::number(decimals) + "n", value);
}

QString FormatFloatPlaces(double value, int places, bool stripZeros) {
    constexpr int MaxPlaces = 10;
    places = std::clamp(places, 0, MaxPlaces);
    const double size = std::abs(value);
    int decimals = places;
    // With 2 places, 0.00123 gives ceil(2.91) = 3 and so 2 + 3 - 1 = 4 decimals: 0.0012.
    if (places > 0 && size < 1 && size >= 1e-10) // zeros that come first don't count
        decimals = std::min(MaxPlaces, places + int(std::ceil(-std::log10(size))) - 1);
    QString text = DecimalsText(size, decimals);
    if (stripZeros && decimals > 0) {
        while (text.endsWith('0'))
            text.chop(1);
        if (text.endsWith(GetDecimalSeparator()))
            text.chop(1);
    }
    // The sign is added last, and only if a digit other than 0 is left, so -0.001 without places
    // is "0" and not "-0".
    bool hasDigits = std::any_of(text.cbegin(), text.cend(), [](QChar c) { return c >= '1' && c <= '9'; });
    return value < 0 && hasDigits ? '-' + text : text;
}

QString FormatIntRounded(int value, int digits) {
    double rounded = value;
    // In 64 bits, because the lowest int has no positive counterpart in 32.
    int surplus = int(QString::number(std::abs(int64_t(value))).size()) - digits;
    if (digits > 0 && surplus > 0) {
        double unit = std::pow(10.0, surplus);
        // 12345 with 2 digits has a surplus of 3, so 12.345 is rounded to 12 and gives 12000. By
        // default, nearbyint rounds halves to even: 2500 with 1 digit gives 2000.
        rounded = std::nearbyint(value / unit) * unit;
    }
    return DecimalsText(rounded, 0);
}

QString FormatBytesOrKB(int64_t size, int limit) {
    return size < limit ? FormatText(LookupMsgWord(PXMsg_XBytes), FormatText("%.0n", size))
                        : FormatText("%.0n KB", size / 1024);
}

QString FormatByteSize(int64_t size) {
    constexpr int64_t MB = 1 << 20, GB = 1 << 30;
    if (size < 10 * MB)
        return FormatBytesOrKB(size, 1024);
    return size < GB ? FormatFloatPlaces(double(size) / MB, 2, true) + " MB"
                     : FormatFloatPlaces(double(size) / GB, 2, true) + " GB";
}

static void SortAndUnify(TPXArrayOfInteger& values) {
    std::sort(values.begin(), values.end());
    values.erase(std::unique(values.begin(), values.end()), values.end());
}

QString IntegerListToRangeText(TPXArrayOfInteger values, bool sort) {
    if (sort)
        SortAndUnify(values);
    QStringList items;
    for (size_t first = 0, last; first < values.size(); first = last + 1) {
        last = first;
        // The sum is made in 64 bits, so the highest int doesn't overflow. The values 1, 2, 3, 7
        // become "1-3, 7"; a duplicate in an unsorted list begins a new item.
        while (last + 1 < values.size() && values[last + 1] == int64_t(values[last]) + 1)
            ++last;
        QString item = QString::number(values[first]);
        items.append(last == first ? item : item + '-' + QString::number(values[last]));
    }
    return items.join(", ");
}

static int ToIntDef(const QString& text, int byDefault) {
    bool isNumber;
    int value = text.trimmed().toInt(&isNumber);
    return isNumber ? value : byDefault;
}

// The text counts from 1 and the result from 0: "2-4" with a `maxValue` of 3 gives 1 and 2.
TPXArrayOfInteger ParseIntegerRangeList(const QString& text, int maxValue, bool sort) {
    TPXArrayOfInteger values;
    auto add = [&](int first, int last) {
        for (int number = std::max(first, 1); number <= std::min(last, maxValue); ++number)
            values.push_back(number - 1);
    };
    for (const QString& item : text.split(',')) {
        qsizetype hyphen = item.indexOf('-');
        int first = ToIntDef(hyphen < 0 ? item : item.left(hyphen), -1);
        int last = hyphen < 0 ? first : ToIntDef(item.mid(hyphen + 1), -1);
        if (first >= 0 && last >= 0) {
            add(first, last);
        } else {
            // An end that can't be read is -1, for which `add` does nothing, so "3-" gives just
            // the value 2.
            add(first, first);
            add(last, last);
        }
    }
    if (sort)
        SortAndUnify(values);
    return values;
}

bool IntInRangeList(int value, const QString& list) {
    constexpr int Highest = std::numeric_limits<int>::max(), Lowest = std::numeric_limits<int>::min();
    for (const QString& item : QString(list).remove(' ').remove('#').split(',')) {
        // Searches from the second character, as a hyphen in front is a sign: "-5-3" runs from -5
        // to 3.
        qsizetype hyphen = item.indexOf('-', 1);
        bool matches = item.endsWith('+') ? value >= ToIntDef(item.chopped(1), Highest)
                       : hyphen > 0       ? value >= ToIntDef(item.left(hyphen), Highest) &&
                                          value <= ToIntDef(item.mid(hyphen + 1), Lowest)
                                    : item == QString::number(value);
        if (matches)
            return true;
    }
    return false;
}

// Expands the value as a continued fraction until the error is below `tolerance`. For 0.75 and a
// tolerance of 0.01, `rest` becomes 1.33 and gives 1/1, then 3 and gives 3/4.
TPXFraction FloatToFraction(double value, double tolerance) {
    constexpr double Largest = std::numeric_limits<int32_t>::max();
    constexpr int32_t NearlyInfinite = 999999999;
    int sign = value < 0 ? -1 : 1;
    double magnitude = std::abs(value);
    // Must come before the conversions to int32_t, which are undefined for NaN.
    if (std::isnan(value))
        return {};
    if (magnitude >= Largest)
        return {int32_t(sign * Largest), 1};
    if (magnitude > 0 && magnitude < 1e-19)
        return {sign, NearlyInfinite};

    double numerator = std::trunc(magnitude), denominator = 1, previous = 0, rest = magnitude;
    // Whole numbers skip the loop and keep the denominator 1. The condition also rules out a
    // division by zero in the next line.
    while (rest != std::trunc(rest)) {
        rest = 1 / (rest - std::trunc(rest));
        double next = denominator * std::trunc(rest) + previous;
        // Only denominators follow the recurrence; the numerator is the nearest whole number for
        // each.
        double nextNumerator = std::trunc(magnitude * next + 0.5);
        // The last fraction that fits into 32 bits is kept.
        if (next > Largest || nextNumerator > Largest)
            break;
        previous = denominator;
        denominator = next;
        numerator = nextNumerator;
        if (std::abs(magnitude - numerator / denominator) < tolerance)
            break;
    }
    return {int32_t(sign * numerator), int32_t(denominator)};
}

int PixelsToPoints(double pixels) {
    return RoundCoordinate(pixels * 72 / 96);
}

int PointsToPixels(int points) {
    // The double factor keeps the product from overflowing int.
    return RoundCoordinate(points * 96.0 / 72);
}

template <typename T>
static T Checked(int64_t value, const char* error) {
    // Compared in 64 bits, which hold the limits of the three types used below.
    if (value < int64_t(std::numeric_limits<T>::min()) || value > int64_t(std::numeric_limits<T>::max()))
        throw EPXException(error);
    return T(value);
}

int32_t Int64ToIntChecked(int64_t value) {
    return Checked<int32_t>(value, "Integer out of range");
}

uint32_t Int64ToDWordChecked(int64_t value) {
    return Checked<uint32_t>(value, "DWord out of range");
}

uint16_t Int64ToWordChecked(int64_t value) {
    return Checked<uint16_t>(value, "Word out of range");
}

QString BoolToText(bool value, bool asDigit) {
    return asDigit ? (value ? "1" : "0") : (value ? "true" : "false");
}

// Case doesn't matter, but blanks do: " true" gives the default.
bool TextToBoolDef(const QString& text, bool byDefault) {
    QString upper = text.toUpper();
    if (upper == "1" || upper == "TRUE" || upper == "T")
        return true;
    return upper == "0" || upper == "FALSE" || upper == "F" ? false : byDefault;
}

}
