/*
 * Builds rows of controls that are bound to save parameters, and moves values both ways between
 * them. While a derived page is constructed, methods such as AddList create a control, register a
 * function that shows the parameter in it, and connect its signal to Store. Fill runs the
 * registered functions in their order of creation. A change by the user goes through Store, which
 * writes the parameter and then tells the owner. Both keep fFilling set meanwhile, so signals that
 * are caused by code write nothing.
 */
#include "dialogs/options/format_page.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QSlider>

#include "dialogs/forms/number_field.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/colors/color_spaces.h"
#include "platform/text/text.h"

namespace pixolan {

// The page and its controls refer to the owner's parameters directly, so these must stay in place
// as long as the page exists. New values assigned to them show only after the next Fill.
TFormatPage::TFormatPage(IFormatPageOwner& owner, TPXCaptions& captions, const QString& title,
                         TPreviewParam kind, TIOFileType fileType)
    : Title(title), Kind(kind), FileType(fileType), fOwner(owner), fParams(owner.EditedParams()),
      fCaptions(captions) {
    (new QHBoxLayout(this))->setSpacing(16);
    // Derived constructors add controls at once, and these need a form layout in fRows.
    BeginColumn();
}

void TFormatPage::Fill() {
    // A box for 0 to 100 that is given 150 changes to 100 and signals it. Without the flag, that
    // signal would overwrite the parameter with 100.
    const QScopedValueRollback filling(fFilling, true);
    for (const std::function<void()>& fill : fFills)
        fill();
}

void TFormatPage::SetSimplified(bool simplified) {
    // Hides the caption together with the control. This takes the layout that was current when the
    // row was added, hence the pairs.
    for (const auto& [rows, control] : fAdvancedRows)
        rows->setRowVisible(control, !simplified);
    for (QWidget* group : fAdvancedGroups)
        group->setHidden(simplified);
}

// Controls that change while `store` runs are set by the page, not by the user.
void TFormatPage::Store(const std::function<void()>& store, bool changesResult) {
    if (fFilling)
        return;
    // The flag stays set during Edited too, so the owner can fill the page from there without
    // starting another store.
    const QScopedValueRollback filling(fFilling, true);
    store();
    fOwner.Edited(changesResult);
}

// The depth goes to the parameters and the pixel format to the owner. pxNull tells the owner that
// there is no format for this depth.
void TFormatPage::SetDepth(const TColorDepth& depth) {
    fParams.AskForDepth(depth.BitsPerSample, depth.SamplesPerPixel);
    fOwner.Imply(depth.Format);
}

TFormatPage::TAccess<QString> TFormatPage::AsText(QByteArray& ansi) {
    return {[&ansi] { return AnsiToText(ansi); }, [&ansi](const QString& text) { ansi = TextToAnsi(text); }};
}

// Layout

void TFormatPage::BeginColumn() {
    fRows = new QFormLayout;
    static_cast<QHBoxLayout*>(layout())->addLayout(fRows, 1);
}

void TFormatPage::BeginAdvancedGroup(TMsgLanguageWords title) {
    QGroupBox* group = fCaptions.NewGroup(title);
    fRows = new QFormLayout(group);
    static_cast<QHBoxLayout*>(layout())->addWidget(group, 1);
    fAdvancedGroups.push_back(group);
}

// The list must not be empty. Returns the widget that stands in the field column: the control
// itself, or a container around several. Advanced needs this widget to find the row.
QWidget* TFormatPage::AddRow(TMsgLanguageWords label, std::initializer_list<QWidget*> controls) {
    QWidget* field = *controls.begin();
    if (controls.size() > 1) {
        field = new QWidget;
        auto* row = new QHBoxLayout(field);
        row->setContentsMargins({});
        for (QWidget* control : controls)
            row->addWidget(control);
    }
    QLabel* caption = fCaptions.NewLabel({label, ":"});
    caption->setBuddy(*controls.begin());
    fRows->addRow(caption, field);
    return field;
}

// Controls

QComboBox* TFormatPage::AddList(const char* name, TMsgLanguageWords label,
                                const std::vector<TPXWording>& items, TAccess<int> access) {
    QComboBox* list = fCaptions.NewList(items);
    list->setObjectName(name);
    OnFill([=] { list->setCurrentIndex(access.Get()); });
    // Qt sends this signal only for a choice by the user, so code may call setCurrentIndex without
    // causing a store.
    connect(list, &QComboBox::activated, this, [=, this](int index) { Store([&] { access.Set(index); }); });
    AddRow(label, {list});
    return list;
}

QCheckBox* TFormatPage::AddCheckBox(const char* name, TMsgLanguageWords label, TAccess<bool> access) {
    QCheckBox* box = fCaptions.NewCheckBox(label);
    box->setObjectName(name);
    OnFill([=] { box->setChecked(access.Get()); });
    connect(box, &QCheckBox::toggled, this, [=, this](bool on) { Store([&] { access.Set(on); }); });
    fRows->addRow(box);
    return box;
}

QLineEdit* TFormatPage::AddText(const char* name, TMsgLanguageWords label, TAccess<QString> access) {
    auto* edit = new QLineEdit;
    edit->setObjectName(name);
    OnFill([=] { edit->setText(access.Get()); });
    connect(edit, &QLineEdit::textChanged, this,
            [=, this](const QString& text) { Store([&] { access.Set(text); }); });
    AddRow(label, {edit});
    return edit;
}

TPXColorButton* TFormatPage::AddColor(const char* name, TMsgLanguageWords label, TRGB& color) {
    auto* button = new TPXColorButton;
    button->setObjectName(name);
    button->setMaximumWidth(60);
    OnFill([button, &color] { button->SetSelectedColor(TRGBToColor(color)); });
    button->OnChange = [this, &color](TPXColorButton& sender) {
        Store([&] { color = ColorToTRGB(sender.SelectedColor()); });
    };
    button->OnGetPalette = [this](TPXColorButton&, std::span<const TRGB>& palette) {
        // A copy, as the result may be replaced while the user chooses.
        const std::span<const TRGB> present = fOwner.ResultPalette();
        // The colour buttons of a page share this copy, so the span they get is valid only until
        // the next request.
        fPalette.assign(present.begin(), present.end());
        palette = fPalette;
    };
    AddRow(label, {button});
    return button;
}

// Only makes the box; the caller places it with AddRow. In a box for -1 to 65535, the special text
// below stands for -1.
QSpinBox* TFormatPage::NewNumber(const char* name, int minimum, int maximum, TAccess<int> access,
                                 bool changesResult) {
    QSpinBox* box = NewSpinBox(minimum, maximum);
    box->setObjectName(name);
    if (minimum < 0) // means that there is none
        box->setSpecialValueText("–");
    OnFill([=] { box->setValue(access.Get()); });
    connect(box, &QSpinBox::valueChanged, this,
            [=, this](int value) { Store([&] { access.Set(value); }, changesResult); });
    return box;
}

void TFormatPage::AddTrack(const char* name, TMsgLanguageWords label, int maximum, TAccess<int> access) {
    QSpinBox* box = NewNumber(name, 0, maximum, access);
    auto* track = new QSlider(Qt::Horizontal);
    track->setRange(0, maximum);
    // For a maximum of 1000 the steps are 10 and 50, for 100 they are 1 and 5. Below 100 the
    // integer division would give a single step of 0.
    track->setSingleStep(maximum / 100);
    track->setPageStep(maximum / 20);
    track->setTickPosition(QSlider::TicksBelow);
    // Only the box writes the parameter; the slider passes its value to the box. The circle ends
    // because neither signals a value that it already has.
    connect(box, &QSpinBox::valueChanged, track, &QSlider::setValue);
    connect(track, &QSlider::valueChanged, box, [box](int value) {
        if (box->value() != value) // otherwise the user may be typing it
            box->setValue(value);
    });
    AddRow(label, {box, track});
}

}
