/*
 * Fills the "%" placeholders of a pattern with arguments. FillPattern looks for percent signs and
 * lets a TPlaceholder parse each one and then write its argument, where the argument's type
 * decides first and the letter second. Numbers with decimals are rounded on their decimal digits
 * rather than in binary. Whatever can't be filled stays in the result as text.
 */
#include "platform/text/text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/text/direction_marks.h"

namespace pixolan {

// Rounds halves away from zero: 0.125 is "0.13" with two decimals.
static QString FixedText(double value, int decimals, bool thousands, const QLocale& locale) {
    // Infinity and NaN have no digits or exponent for the steps below.
    if (!std::isfinite(value))
        return std::isnan(value) ? "NAN" : value < 0 ? "-INF" : "INF";
    // Enough digits to tell a true half from a number just below it.
    QString exponential = QString::number(std::abs(value), 'e', 30);
    int exponent = exponential.mid(exponential.indexOf('e') + 1).toInt();
    QString digits = exponential.left(exponential.indexOf('e')).remove('.');
    // Zeros put the units digit first: 0.125 has the digits "125" and exponent -1, which gives
    // "0125". With two decimals three digits are kept, and the "5" after them rounds "012" up to
    // "013". More than `decimals + 2` zeros would change nothing, as the deciding digit is then a
    // zero already.
    if (exponent < 0)
        digits.prepend(QString(std::min(-exponent, decimals + 2), '0'));
    qsizetype whole = std::max(exponent, 0) + 1;
    qsizetype kept = whole + decimals;
    if (digits.size() > kept) {
        bool up = digits[kept] >= '5';
        digits.truncate(kept);
        // Carries through nines: 9.996 with two decimals turns "999" into "000", and the carry
        // left over makes it "1000" with two whole digits, "10.00".
        for (qsizetype i = kept - 1; up && i >= 0; --i) {
            up = digits[i] == '9';
            digits[i] = up ? QChar('0') : QChar(digits[i].unicode() + 1);
        }
        if (up) {
            digits.prepend('1');
            ++whole;
        }
    } else {
        digits = digits.leftJustified(kept, '0');
    }
    // A negative number that rounds to zero loses its sign: -0.001 is "0.00".
    bool isZero = std::all_of(digits.cbegin(), digits.cend(), [](QChar c) { return c == '0'; });
    if (decimals > 0)
        digits.insert(whole, locale.decimalPoint());
    // Goes from right to left, so that a separator doesn't shift the places still to come: 1234567
    // gets them at 4 and 1.
    if (thousands)
        for (qsizetype i = whole - 3; i > 0; i -= 3)
            digits.insert(i, locale.groupSeparator());
    return value < 0 && !isZero ? '-' + digits : digits;
}

static bool HasWordsFromRight(const QString& text) {
    return std::ranges::any_of(
        text, [](QChar c) { return c.direction() == QChar::DirR || c.direction() == QChar::DirAL; });
}

// One "%..." of a pattern.
class TPlaceholder {
public:
    // Returns false when no placeholder begins at `start`, the position of a percent sign.
    bool Parse(const QString& pattern, qsizetype start) {
        qsizetype at = start + 1;
        // The first number is an index if a colon follows, else the width: "%1:8d" is argument 1
        // in 8 characters, "%8d" the next argument in 8.
        int number = ReadNumber(pattern, at);
        if (number >= 0 && at < pattern.size() && pattern[at] == ':') {
            fIndex = number;
            ++at;
            number = -1;
        }
        if (number < 0) {
            fIsLeft = at < pattern.size() && pattern[at] == '-';
            at += fIsLeft;
            number = ReadNumber(pattern, at);
        }
        fWidth = std::max(number, 0);
        if (at < pattern.size() && pattern[at] == '.') {
            ++at;
            fPrecision = std::max(ReadNumber(pattern, at), 0);
        }
        // The words of the whole pattern decide, not those of the argument, as they surround the
        // inserted text.
        fIsolates = HasWordsFromRight(pattern);
        fKind = at < pattern.size() ? pattern[at].toLower().toLatin1() : '\0';
        fEnd = at + 1;
        // strchr also finds the closing zero of its string, so a missing letter, or one outside
        // Latin-1, must be ruled out first.
        return fKind != '\0' && strchr("sduxfn", fKind);
    }

    int Index() const { return fIndex; }
    qsizetype End() const { return fEnd; }

    QString Fill(const TTextArgument& argument, const QLocale& locale) const {
        QString text = Text(argument, locale);
        return fIsLeft ? text.leftJustified(fWidth) : text.rightJustified(fWidth);
    }

private:
    static constexpr int MaxWidth = 255;

    // Returns -1 without a digit, which differs from a written 0. The limit applies at each digit,
    // so a long number can't overflow; it holds for widths, precisions and indexes alike.
    static int ReadNumber(const QString& pattern, qsizetype& at) {
        int number = -1;
        for (; at < pattern.size() && pattern[at] >= '0' && pattern[at] <= '9'; ++at)
            number = std::min(std::max(number, 0) * 10 + pattern[at].digitValue(), MaxWidth);
        return number;
    }

    QString Text(const TTextArgument& argument, const QLocale& locale) const {
        if (auto* text = std::get_if<QString>(&argument.fValue)) {
            const QString part = fKind == 's' && fPrecision >= 0 ? text->left(fPrecision) : *text;
            // Between Arabic words, the name "2027.jpg" would be shown as "jpg.2027".
            return fIsolates ? IsolationStart + part + IsolationEnd : part;
        }
        int decimals = fPrecision < 0 ? 2 : fPrecision;
        if (auto* number = std::get_if<double>(&argument.fValue)) {
            bool wantsInteger = fKind == 'd' || fKind == 'u' || fKind == 'x';
            return FixedText(*number, wantsInteger ? 0 : decimals, fKind == 'n', locale);
        }
        auto& integer = std::get<TTextArgument::TInteger>(argument.fValue);
        // A 32-bit number was widened with its sign. Cutting it back makes -1 "FFFFFFFF" with %x,
        // not sixteen digits.
        uint64_t bits = integer.Is32Bit ? uint32_t(integer.Bits) : uint64_t(integer.Bits);
        if (fKind == 'f' || fKind == 'n')
            return FixedText(integer.IsNegative ? double(integer.Bits) : double(bits), decimals, fKind == 'n',
                             locale);
        if (fKind == 'x')
            return QString::number(bits, 16).toUpper().rightJustified(fPrecision, '0');
        bool hasSign = integer.IsNegative && fKind != 'u';
        // Negating as unsigned also works for the smallest 64-bit number. The sign is added after
        // the zeros: -5 with "%.4d" is "-0005".
        QString digits = QString::number(hasSign ? -uint64_t(integer.Bits) : bits);
        return (hasSign ? "-" : "") + digits.rightJustified(fPrecision, '0');
    }

    int fIndex = -1;
    bool fIsLeft = false;
    int fWidth = 0;
    int fPrecision = -1;
    char fKind = '\0';
    bool fIsolates = false;
    qsizetype fEnd = 0;
};

QString FillPattern(const QString& pattern, std::span<const TTextArgument> arguments, const QLocale& locale) {
    QString result;
    qsizetype done = 0;
    // An explicit index also moves the sequence on: "%1:s %s" takes arguments 1 and 2.
    size_t next = 0;
    for (qsizetype at; (at = pattern.indexOf('%', done)) >= 0;) {
        result += pattern.mid(done, at - done);
        if (at + 1 < pattern.size() && pattern[at + 1] == '%') {
            result += '%';
            done = at + 2;
            continue;
        }
        TPlaceholder placeholder;
        bool isPlaceholder = placeholder.Parse(pattern, at);
        if (isPlaceholder && placeholder.Index() >= 0)
            next = size_t(placeholder.Index());
        if (isPlaceholder && next < arguments.size()) {
            // Scanning resumes behind the placeholder, so a percent sign inside an argument is not
            // parsed.
            result += placeholder.Fill(arguments[next++], locale);
            done = placeholder.End();
        } else {
            // Only the percent sign is consumed; the rest is scanned again as ordinary text.
            result += '%';
            done = at + 1;
        }
    }
    return result + pattern.mid(done);
}

}
