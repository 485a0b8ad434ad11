/*
 * Builds the control for one scanner option and pairs it with a function that refreshes the
 * control from a newer state of that option. The option's type and its list of choices decide
 * between check box, button, list, number field and text field. What the user enters goes out
 * through `onChange`, and the refreshing functions are built so that they don't set it off in
 * turn.
 */
#include "platform/scanners/option_editors.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QPushButton>

namespace pixolan {

using TOnChange = std::function<void(const QVariant&)>;

// The texts follow the order of the units' numbers; a unit beyond the table gets no suffix.
static QString UnitText(TScanUnit unit) {
    static constexpr const char* Texts[] = {"", " px", " bit", " mm", " dpi", " %", " µs"};
    return size_t(unit) < std::size(Texts) ? Texts[size_t(unit)] : "";
}

static TOptionEditor ChoiceEditor(const TOnChange& onChange) {
    auto* box = new QComboBox;
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setMinimumContentsLength(12);
    // Unlike `currentIndexChanged`, this signal comes only from the user, so refilling the list
    // stays silent. The value is taken from the item's data, as the text is localized and carries
    // a unit.
    QObject::connect(box, &QComboBox::activated, [=](int index) { onChange(box->itemData(index)); });
    return {box, [box](const TScanOption& option) {
                box->clear();
                for (const QVariant& choice : option.Choices)
                    box->addItem(option.Type == TScanOptionType::Text
                                     ? choice.toString()
                                     : QLocale().toString(choice.toDouble()) + UnitText(option.Unit),
                                 choice);
                // A value that is not among the choices gives -1, which leaves the list without a
                // selection.
                box->setCurrentIndex(int(option.Choices.indexOf(option.Value)));
            }};
}

static TOptionEditor NumberEditor(const TOnChange& onChange) {
    auto* box = new QDoubleSpinBox;
    // Typing 300 reports one value instead of 3, 30 and 300.
    box->setKeyboardTracking(false);
    QObject::connect(box, &QDoubleSpinBox::valueChanged, onChange);
    return {box, [box](const TScanOption& option) {
                // `valueChanged` is emitted for changes by code too, even when a new range merely
                // clamps the old value.
                const QSignalBlocker quiet(box);
                const bool isWhole = option.Type == TScanOptionType::Integer ||
                                     (option.Step >= 1 && option.Minimum == std::trunc(option.Minimum));
                // Precedes the range and the value, because the box rounds both to its decimals.
                box->setDecimals(isWhole ? 0 : 2);
                box->setRange(option.HasRange ? option.Minimum : -32767,
                              option.HasRange ? option.Maximum : 32767);
                box->setSingleStep(option.Step > 0 ? option.Step : 1);
                box->setSuffix(UnitText(option.Unit));
                box->setValue(option.Value.toDouble());
            }};
}

TOptionEditor MakeOptionEditor(const TScanOption& option, const TOnChange& onChange) {
    if (option.Type == TScanOptionType::Switch) {
        auto* box = new QCheckBox(option.Title);
        QObject::connect(box, &QCheckBox::clicked, onChange);
        return {box, [box](const TScanOption& now) { box->setChecked(now.Value.toBool()); }};
    }
    if (option.Type == TScanOptionType::Button) {
        auto* button = new QPushButton(option.Title);
        button->setAutoDefault(false);
        QObject::connect(button, &QPushButton::clicked, onChange);
        return {button, [](const TScanOption&) {}};
    }
    if (!option.Choices.isEmpty())
        return ChoiceEditor(onChange);
    if (option.Type != TScanOptionType::Text)
        return NumberEditor(onChange);
    auto* line = new QLineEdit;
    QObject::connect(line, &QLineEdit::editingFinished, [=] {
        // The signal also comes when the field merely loses the focus. `setText` resets the
        // modified flag, so an untouched field reports nothing.
        if (line->isModified())
            onChange(line->text());
    });
    return {line, [line](const TScanOption& now) { line->setText(now.Value.toString()); }};
}

}
