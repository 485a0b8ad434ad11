// Fields for numbers.
#pragma once

#include <QDoubleSpinBox>
#include <QSpinBox>

namespace pixolan {

// A field for whole numbers, which rounds a decimal one. The caller's layout takes ownership.
QSpinBox* NewSpinBox(int minimum, int maximum, int value = 0);

// A length or another decimal number. It shows four significant digits, and keeps the exact value until the
// user types. A full stop and a comma are both decimal separators. In a number with both, the first one is
// for the thousands, and the field removes it. The initial step and minimum are those of the settings for
// margins.
class TPXNumberField : public QDoubleSpinBox {
public:
    explicit TPXNumberField(QWidget* parent = nullptr);

    // Sets the value without the signal `valueChanged`, which is only for changes by the user.
    void SetValueQuietly(double value);

    QString textFromValue(double value) const override;
    double valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;
    void fixup(QString&) const override {}
};

}
