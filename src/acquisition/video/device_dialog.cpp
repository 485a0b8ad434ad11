#include "acquisition/video/device_dialog.h"

#include "platform/desktop/windows.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QSlider>
#include <QSpinBox>

namespace pixolan {

static void AddNumber(QFormLayout& form, const TCameraControl& control,
                      const std::function<void(int)>& change) {
    auto* slider = new QSlider(Qt::Horizontal);
    auto* number = new QSpinBox;
    slider->setRange(control.Minimum, control.Maximum);
    slider->setSingleStep(control.Step);
    slider->setValue(control.Value);
    slider->setMinimumWidth(180);
    number->setRange(control.Minimum, control.Maximum);
    number->setSingleStep(control.Step);
    number->setValue(control.Value);
    QObject::connect(slider, &QSlider::valueChanged, number, &QSpinBox::setValue);
    QObject::connect(number, &QSpinBox::valueChanged, slider, &QSlider::setValue);
    QObject::connect(number, &QSpinBox::valueChanged, change);
    auto* row = new QHBoxLayout;
    row->addWidget(slider);
    row->addWidget(number);
    form.addRow(control.Name, row);
}

static void AddControl(QFormLayout& form, const TCameraControl& control,
                       const std::function<void(int)>& change) {
    if (control.Kind == TCameraControl::Number) {
        AddNumber(form, control, change);
    } else if (control.Kind == TCameraControl::Switch) {
        auto* box = new QCheckBox;
        box->setChecked(control.Value != 0);
        QObject::connect(box, &QCheckBox::toggled, change);
        form.addRow(control.Name, box);
    } else {
        auto* list = new QComboBox;
        for (const auto& [value, name] : control.Choices)
            list->addItem(name, value);
        list->setCurrentIndex(list->findData(control.Value));
        QObject::connect(list, &QComboBox::currentIndexChanged, [=] { change(list->currentData().toInt()); });
        form.addRow(control.Name, list);
    }
}

void ExecuteDeviceDialog(const QString& title, const std::vector<TCameraControl>& controls,
                         const std::function<void(uint32_t id, int value)>& apply) {
    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(title);
    auto* form = new QFormLayout(&dialog);
    std::vector<bool> changed(controls.size());
    for (size_t i = 0; i < controls.size(); ++i)
        AddControl(*form, controls[i], [&, i](int value) {
            changed[i] = true;
            apply(controls[i].Id, value);
        });
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    form->addRow(buttons);
    if (ExecuteModal(dialog))
        return;
    for (size_t i = 0; i < controls.size(); ++i)
        if (changed[i] && controls[i].Value >= controls[i].Minimum)
            apply(controls[i].Id, controls[i].Value);
}

}
