/*
 * Builds the controls of a tab from the parameters in the effect's table row and keeps them in
 * step with the effect being edited. A control sends the user's change through Edit, which alters
 * the effect and then calls the owner's Edited; the form in previews.cpp answers by calling Fill.
 * Fill runs the functions registered with OnFill in the order of registration, so later ones may
 * read what earlier ones have set. While it runs, fFilling turns Edit off, which breaks the circle
 * of a control being set, reporting a change and editing the effect again.
 */
#include "dialogs/effects/effect_page.h"

#include <cmath>

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QSlider>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/number_field.h"
#include "dialogs/pxgradientbar.h"
#include "dialogs/pxxColorButton.h"
#include "platform/desktop/dialogs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

using enum TParameterKind;

// The row must outlive the page, since Row and the functions of the controls refer to it and to
// its parameters. A parameter of kind ByHand gets no control here.
TEffectPage::TEffectPage(IEffectPageOwner& owner, const TEffectRow& row)
    : Row(row), fOwner(owner), fColumns(new QHBoxLayout(this)), fGrid(new QGridLayout) {
    fColumns->setContentsMargins({});
    auto* column = new QVBoxLayout;
    column->addLayout(fGrid);
    column->addStretch(1);
    // Derived pages insert their own columns at index 0, so this one stays last.
    fColumns->addLayout(column, 3);
    fGrid->setColumnStretch(1, 1);
    fGrid->setVerticalSpacing(4);
    for (const TEffectParameter& parameter : row.Parameters)
        if (parameter.Kind != ByHand)
            AddParameter(parameter);
}

const TPXBitmap& TEffectPage::Source() const {
    return *fOwner.SourceView().PXBitmap();
}

void TEffectPage::Fill() {
    const QScopedValueRollback filling(fFilling, true);
    for (const auto& show : fShow)
        show();
}

void TEffectPage::Edit(const std::function<void(TPXImageEffect&)>& change) {
    if (fFilling)
        return;
    // The effect is changed before the owner hears of it, since Edited fills the controls from the
    // new values.
    change(Effect());
    fOwner.Edited();
}

void TEffectPage::AddBelow(QWidget* widget) {
    fGrid->addWidget(widget, fGrid->rowCount(), 0, 1, 3);
}

void TEffectPage::AddFileButton(TMsgLanguageWords caption, QFileDialog::AcceptMode mode,
                                TMsgLanguageWords kind, const char* extension,
                                const std::function<void(const QString&)>& use) {
    QPushButton* button = fOwner.Captions().NewButton({caption, "..."});
    AddBelow(button);
    // The function keeps copies of the arguments, but of `extension` just the pointer, so pass a
    // string that lasts, such as a literal.
    connect(button, &QPushButton::clicked, this, [=, this] {
        const QString name = AskForFile(mode, kind, extension);
        // An exception must not leave a function that a Qt signal calls, so it ends here as a
        // message.
        try {
            if (!name.isEmpty())
                use(name);
        } catch (const std::exception& error) {
            ShowErrorMessage(this, QString::fromUtf8(error.what()));
        }
    });
}

QString TEffectPage::AskForFile(QFileDialog::AcceptMode mode, TMsgLanguageWords kind, const char* extension) {
    const QString word = LookupMsgWord(kind);
    TFileDialogOptions options{.Title = word,
                               .Filter = QStringLiteral("%1|*.%2").arg(word, QLatin1String(extension)),
                               .Folder = fOwner.FiltersFolder()};
    const bool saves = mode == QFileDialog::AcceptSave;
    // A dialog for opening gets a second filter that matches files with other extensions too.
    if (!saves)
        options.Filter += QStringLiteral("|%1|*").arg(LookupMsgWord(PXMsg_AllFiles));
    const QString name = saves ? ExecuteSaveDialog(options) : ExecuteOpenDialog(options);
    // A cancelled dialog leaves the remembered folder as it was.
    if (!name.isEmpty())
        fOwner.FiltersFolder() = QFileInfo(name).path();
    return name;
}

void TEffectPage::AddParameter(const TEffectParameter& parameter) {
    TPXCaptions& captions = fOwner.Captions();
    // PXMsg_Count stands for no heading.
    if (parameter.Heading != PXMsg_Count)
        AddBelow(captions.NewHeading(parameter.Heading));
    const auto set = [this, &parameter](double value) {
        Edit([&](TPXImageEffect& effect) { parameter.Set(effect, value); });
    };
    const auto get = [this, &parameter] { return parameter.Get(Effect()); };

    std::vector<QWidget*> controls;
    if (parameter.Kind == Switch) {
        QCheckBox* box = captions.NewCheckBox(parameter.Word);
        connect(box, &QCheckBox::toggled, this, set);
        OnFill([=] { box->setChecked(get() != 0); });
        controls = {box};
    } else if (parameter.Kind == Choice) {
        std::vector<TPXWording> words;
        for (const TEffectChoice& choice : parameter.Choices)
            words.emplace_back(choice.Word);
        QComboBox* list = captions.NewList(words);
        // Items carry the parameter's value, so the values need not match the positions in the
        // list. If the effect has a value that is not among them, findData returns -1 and the list
        // shows no choice.
        for (int i = 0; i < list->count(); ++i)
            list->setItemData(i, parameter.Choices[size_t(i)].Value);
        connect(list, &QComboBox::currentIndexChanged, this, [=] { set(list->currentData().toInt()); });
        OnFill([=] { list->setCurrentIndex(list->findData(int(get()))); });
        controls = {list};
    } else if (parameter.Kind == Color) {
        auto* button = new TPXColorButton;
        button->setFixedSize(60, 22);
        button->OnSelectColor = [=](TPXColorButton& sender) { set(sender.SelectedColor()); };
        OnFill([=] { button->SetSelectedColor(TColor(get())); });
        controls = {button};
    } else {
        controls = NewNumberControls(parameter);
    }

    const int line = fGrid->rowCount();
    QLabel* label = nullptr;
    // A check box shows the parameter's word itself.
    if (parameter.Kind != Switch) {
        label = captions.NewLabel({parameter.Word, parameter.Kind == Percent ? " (%):" : ":"});
        // The last control is the buddy, so the label's shortcut leads to the number field and not
        // to the slider beside it.
        label->setBuddy(controls.back());
        fGrid->addWidget(label, line, 0);
    }
    // A single control also takes the column of the number field.
    fGrid->addWidget(controls.front(), line, 1, 1, controls.size() == 1 ? 2 : 1,
                     parameter.Kind == Color ? Qt::AlignLeft : Qt::Alignment());
    if (controls.size() > 1)
        fGrid->addWidget(controls.back(), line, 2);
    // The label joins the list this late because the lines above rely on the first and last
    // entries being the controls.
    if (label)
        controls.push_back(label);
    const auto showIfUsed = [this, &parameter, controls] {
        for (QWidget* control : controls)
            control->setVisible(Row.Uses(parameter, Effect()));
    };
    // By now the widgets are in the layout and so have a parent; showing one without a parent
    // would open it as a window of its own.
    showIfUsed();
    OnFill(showIfUsed);
}

// Returns a slider or a gradient bar, and a field beside it.
std::vector<QWidget*> TEffectPage::NewNumberControls(const TEffectParameter& parameter) {
    // With two decimals there are 100 steps per unit, so the value 0.75 is position 75.
    const double steps = std::pow(10, parameter.Decimals); // steps of the slider per unit
    const auto set = [this, &parameter](double value) {
        Edit([&](TPXImageEffect& effect) { parameter.Set(effect, value); });
    };
    // Worked out at each call because the form may exchange the source for one of another size.
    // For Across in a picture 640 pixels wide it is 639, the last column.
    const auto maximum = [this, &parameter] {
        return parameter.Kind == Across ? SourceSize().Width - 1
               : parameter.Kind == Down ? SourceSize().Height - 1
                                        : parameter.Maximum;
    };

    auto* field = new TPXNumberField;
    field->setDecimals(parameter.Decimals);
    field->setSingleStep(parameter.Decimals > 1 ? 0.05 : 1);
    field->setAlignment(Qt::AlignRight);
    // This range serves the size hint in the next line and gives way to the parameter's own when
    // Fill runs.
    field->setRange(-999.9, 999.9); // the widest numbers
    field->setMinimumWidth(field->sizeHint().width());
    connect(field, &QDoubleSpinBox::valueChanged, this, set);
    // The range is set before the value, as setValue clamps to it.
    OnFill([=, this, &parameter] {
        // Both calls would replace the text while the user is typing.
        if (field->minimum() != parameter.Minimum || field->maximum() != maximum())
            field->setRange(parameter.Minimum, maximum());
        if (field->value() != parameter.Get(Effect()))
            field->setValue(parameter.Get(Effect()));
    });

    if (parameter.Kind == Level) {
        auto* bar = new TPXGradientBar;
        bar->SetDirection(gdHorizontal);
        bar->SetEndColor(clBlack);
        bar->SetBeginColor(clWhite);
        bar->setFixedHeight(16);
        bar->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
        bar->OnChange = [=](TPXGradientBar& sender) { set(sender.ColorIndex()); };
        // Reads the field, whose own function was registered first and has already set it.
        OnFill([=] { bar->SetColorIndex(int(field->value())); });
        return {bar, field};
    }
    auto* slider = new QSlider(Qt::Horizontal);
    // Tab skips the slider and goes to the field, which sets the same value.
    slider->setFocusPolicy(Qt::ClickFocus);
    connect(slider, &QSlider::valueChanged, this, [=](int position) { set(position / steps); });
    OnFill([=] {
        slider->setRange(RoundCoordinate(field->minimum() * steps),
                         RoundCoordinate(field->maximum() * steps));
        // At least 1, as a range of 10 steps would otherwise give 10 / 24 = 0.
        slider->setPageStep(
            std::max((slider->maximum() - slider->minimum()) / 24, 1)); // 15 degrees of a turn
        slider->setValue(RoundCoordinate(field->value() * steps));
    });
    return {slider, field};
}

}
