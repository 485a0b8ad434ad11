/*
 * Provides two number fields that tolerate either decimal separator: one rounds to whole numbers,
 * the other shows a shortened form of an exact value. Qt calls `validate` as the user types,
 * `valueFromText` to read the text and `textFromValue` to display a value. The last two depend on
 * each other in TPXNumberField, since unchanged text is recognised by formatting the current value
 * again.
 */
#include "dialogs/forms/number_field.h"

#include <climits>
#include <cmath>

#include <QLocale>
#include <QRegularExpression>

#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

constexpr int SignificantDigits = 4;
// Limits both the stored precision and the decimals shown for very small values.
constexpr int KeptDecimals = 8;

class TWholeNumberField : public QSpinBox {
public:
    int valueFromText(const QString& text) const override { return QSpinBox::valueFromText(Whole(text)); }

protected:
    QValidator::State validate(QString& text, int& position) const override {
        // Checks a rounded copy, so the text that the user is typing stays as it is.
        QString whole = Whole(text);
        return QSpinBox::validate(whole, position);
    }

private:
    // Rounds a decimal number. Before three digits, the separator is for the thousands.
    static QString Whole(const QString& text) {
        static const QRegularExpression Decimal(QStringLiteral("^\\s*-?\\d*[.,\\x{66B}](\\d*)\\s*$"),
                                                QRegularExpression::UseUnicodePropertiesOption);
        const QRegularExpressionMatch found = Decimal.match(text);
        if (!found.hasMatch())
            return text;
        // "1.250" becomes "1250", whereas "2.5" goes on to be rounded to 3.
        if (found.capturedLength(1) == 3)
            return QString(text).remove(found.capturedStart(1) - 1, 1);
        const double number = StrToFloatAnySepDef(text.trimmed(), NAN);
        // NaN fails this comparison, so unreadable or huge numbers go to the base class unchanged.
        return std::abs(number) < INT_MAX ? QLocale::c().toString(std::round(number), 'f', 0) : text;
    }
};

}

QSpinBox* NewSpinBox(int minimum, int maximum, int value) {
    auto* box = new TWholeNumberField;
    // The range must come first, because setValue clamps to it and a new spin box ends at 99.
    box->setRange(minimum, maximum);
    box->setValue(value);
    return box;
}

TPXNumberField::TPXNumberField(QWidget* parent) : QDoubleSpinBox(parent) {
    // Precedes the range, whose bounds Qt rounds to the current number of decimals.
    setDecimals(KeptDecimals);
    setRange(PXGlobalSettings().PrintDialogMarginsMinValue(), 999999);
    setSingleStep(PXGlobalSettings().PrintDialogMarginsIncrement());
}

void TPXNumberField::SetValueQuietly(double value) {
    const QSignalBlocker quiet(this);
    setValue(value);
}

QString TPXNumberField::textFromValue(double value) const {
    // Zero has no logarithm. For 0.05 the result is -1, which allows five decimals; 12.3456 has
    // two whole digits and shows as 12.35.
    const int wholeDigits = value == 0 ? 1 : int(std::floor(std::log10(std::abs(value)))) + 1;
    int decimals =
        wholeDigits < SignificantDigits ? std::min(SignificantDigits - wholeDigits, KeptDecimals) : 0;
    const QString digits = QString::number(value, 'f', decimals);
    // Drops trailing zeros, so 0.05000 needs two decimals. The count stops at 0, which protects
    // the zeros of a number such as 100.
    for (auto last = digits.rbegin(); decimals > 0 && *last == '0'; ++last)
        --decimals;
    QLocale ungrouped = locale();
    // A group separator would be read back as a decimal one.
    ungrouped.setNumberOptions(QLocale::OmitGroupSeparator);
    // The sign of some languages is more than one character.
    return QString(value < 0, '-') + ungrouped.toString(std::abs(value), 'f', decimals);
}

double TPXNumberField::valueFromText(const QString& text) const {
    // Qt reads the text back whenever the field loses the focus, which must not round the value.
    return text == textFromValue(value()) ? value() : StrToFloatAnySepDef(text.trimmed(), value());
}

QValidator::State TPXNumberField::validate(QString& text, int& position) const {
    // Needs a second, different separator: "1,234.5" becomes "1234.5", but "1,234" stays a decimal
    // number.
    static const QRegularExpression Thousands(QStringLiteral("^\\s*-?\\d{1,3}([.,])\\d{3}(?=(?!\\1)[.,])"),
                                              QRegularExpression::UseUnicodePropertiesOption);
    if (const QRegularExpressionMatch found = Thousands.match(text); found.hasMatch()) {
        // Moves the cursor back by one if it was behind the removed character.
        position -= position > found.capturedStart(1);
        text.remove(found.capturedStart(1), 1);
    }
    // The digits and separators of all scripts.
    static const QRegularExpression Number(QStringLiteral("^\\s*-?\\d*[.,\\x{66B}]?\\d*\\s*$"),
                                           QRegularExpression::UseUnicodePropertiesOption);
    if (!Number.match(text).hasMatch() || (minimum() >= 0 && text.contains(QLatin1Char('-'))))
        return QValidator::Invalid;
    const double number = StrToFloatAnySepDef(text.trimmed(), NAN);
    // An empty text or a lone minus gives NaN, which fails both comparisons and so remains
    // Intermediate, letting the user type on.
    return number >= minimum() && number <= maximum() ? QValidator::Acceptable : QValidator::Intermediate;
}

}
