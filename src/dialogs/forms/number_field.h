// Fields for numbers.
#pragma once

#include <QDoubleSpinBox>
#include <QSpinBox>

namespace pixolan {

// For a layout to take over.
QSpinBox* NewSpinBox(int minimum, int maximum, int value = 0);

// A length or another decimal number. It shows four significant digits and keeps the rest until the user
// types. Full stop and comma both separate the decimals, so thousands are never separated. Step and minimum
// start as the settings have them for margins.
class TPXNumberField : public QDoubleSpinBox {
public:
    explicit TPXNumberField(QWidget* parent = nullptr);

    // For the program's own writes: `valueChanged` is the user's.
    void SetValueQuietly(double value);

    QString textFromValue(double value) const override;
    double valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;
    void fixup(QString&) const override {}
};

}
