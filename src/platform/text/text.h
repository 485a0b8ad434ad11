// Byte text of files and devices, and the filling of patterns such as "Page %d of %d".
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <variant>

#include <QByteArray>
#include <QByteArrayView>
#include <QLocale>
#include <QString>

namespace pixolan {

// Byte text without a declared encoding: UTF-8 when all of it is valid UTF-8, else Windows-1252.
// (For text that is Latin-1 by the rule of its format, use QString's own fromLatin1 and toLatin1.)
QString AnsiToText(QByteArrayView bytes);

// Does the same for a field of fixed length, whose text ends at its first zero byte.
QString AnsiFieldToText(QByteArrayView field);

// Returns Windows-1252 when the text fits and reads back as itself, else UTF-8.
QByteArray TextToAnsi(const QString& text);

// Returns exactly `length` bytes: the text, cut at a whole character when it is too long, then zeros.
QByteArray TextToAnsiField(const QString& text, int length);

// One value for a pattern. Texts, numbers and characters convert to it implicitly.
class TTextArgument {
public:
    TTextArgument(const QString& text) : fValue(text) {}
    TTextArgument(const QByteArray& ansi) : fValue(AnsiToText(ansi)) {}
    TTextArgument(const char* utf8) : fValue(QString::fromUtf8(utf8)) {}
    TTextArgument(QChar character) : fValue(QString(character)) {}
    TTextArgument(std::floating_point auto number) : fValue(double(number)) {}
    template <typename Number>
    requires std::integral<Number> || std::is_enum_v<Number> TTextArgument(Number number)
        : fValue(TInteger{int64_t(number), sizeof(Number) <= 4, number < Number(0)}) {}

private:
    friend class TPlaceholder;
    struct TInteger {
        int64_t Bits;
        bool Is32Bit;
        bool IsNegative;
    };
    std::variant<QString, double, TInteger> fValue;
};

// Fills the placeholders of a pattern. The pattern may come from a translation or a file, as it can't do any
// harm.
//
//   %s text   %d integer   %u the same without sign   %x upper-case hexadecimal   %% a percent sign
//   %f fixed decimals   %n the same with thousand separators
//
// "%8.3f": at least 8 characters, 3 decimals (the default is 2); "%-8s": blanks on the right; "%.4d" and
// "%.8x": leading zeros; "%.10s": at most 10 characters; "%1:s": argument 1, counted from 0. A placeholder
// without an argument stays in the text as it is. A number given to %s, or a text given to %d, is written in
// its own form.
QString FillPattern(const QString& pattern, std::span<const TTextArgument> arguments, const QLocale& locale);

// Formats texts for the user, with the decimal and thousand separators of the user's locale.
template <typename... Arguments>
QString FormatText(const QString& pattern, const Arguments&... arguments) {
    return FillPattern(pattern, std::array<TTextArgument, sizeof...(Arguments)>{TTextArgument(arguments)...},
                       QLocale());
}

// Formats texts for files, streams and logs, with full stop and comma whatever the locale.
template <typename... Arguments>
QString FormatTextDot(const QString& pattern, const Arguments&... arguments) {
    return FillPattern(pattern, std::array<TTextArgument, sizeof...(Arguments)>{TTextArgument(arguments)...},
                       QLocale::c());
}

}
