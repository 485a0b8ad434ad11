/*
 * Builds pages of labels and fields row by row in a grid, and offers helpers that create, enable,
 * show and fill such controls. Callers add rows from top to bottom and then take the finished
 * widget from Page, which settles where spare height goes.
 */
#include "dialogs/properties/control_grid.h"

#include <QLabel>
#include <QSlider>

#include "dialogs/forms/list_items.h"
#include "dialogs/forms/number_field.h"
#include "dialogs/pxxColorButton.h"

namespace pixolan {

namespace {

constexpr int Gap = 8;

}

TControlGrid::TControlGrid(TPXCaptions& captions, int columns) : fCaptions(captions), fColumns(columns) {
    fGrid->setColumnStretch(columns - 1, 1);
    fGrid->setHorizontalSpacing(Gap);
}

// A cell with neither control nor group stays empty but still takes up its columns, so the cells
// after it keep their place.
void TControlGrid::Row(std::initializer_list<TCell> cells, bool grows) {
    int column = 0;
    for (const TCell& cell : cells) {
        if (cell.Control)
            fGrid->addWidget(cell.Control, fRows, column, 1, cell.Columns);
        else if (cell.Group)
            fGrid->addLayout(cell.Group, fRows, column, 1, cell.Columns);
        column += cell.Columns;
    }
    fGrid->setRowStretch(fRows++, grows);
    fGrows |= grows;
}

QLabel* TControlGrid::Heading(const TPXWording& text) {
    QLabel* heading = fCaptions.NewHeading(text);
    // The first heading needs no gap above it, as nothing precedes it.
    heading->setContentsMargins(0, fRows > 0 ? 8 : 0, 0, 0);
    Row({{heading, fColumns}});
    return heading;
}

QWidget* TControlGrid::Page() {
    // If no row grows, the empty row after the last one takes the spare height, which keeps the
    // rows together at the top.
    fGrid->setRowStretch(fRows, !fGrows);
    return fPage;
}

QSpinBox* TControlGrid::Number(int minimum, int maximum, int value, const TPXWording& hint) {
    QSpinBox* field = fCaptions.Hint(NewSpinBox(minimum, maximum, value), hint);
    field->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    return field;
}

QSlider* TControlGrid::Track(int minimum, int maximum, int value, const TPXWording& hint) {
    auto* track = new QSlider(Qt::Horizontal);
    track->setRange(minimum, maximum);
    track->setValue(value);
    track->setMinimumWidth(80);
    return fCaptions.Hint(track, hint);
}

TPXColorButton* TControlGrid::Color(const TPXWording& hint, TColor color) {
    auto* button = new TPXColorButton;
    button->SetSelectedColor(color);
    return fCaptions.Hint(button, hint);
}

TPXOwnerDrawComboBox* TControlGrid::DrawnList(const std::vector<TPXWording>& items, const TPXWording& hint) {
    auto* list = new TPXOwnerDrawComboBox;
    InitComboBoxItems(*list, 0);
    fCaptions.Items(list, items);
    return fCaptions.Hint(list, hint);
}

QLayout* SideBySide(std::initializer_list<QWidget*> controls) {
    auto* row = new QHBoxLayout;
    row->setSpacing(Gap);
    // A null stands for a stretch that pushes the controls after it to the far side.
    for (QWidget* control : controls)
        control ? row->addWidget(control) : row->addStretch(1);
    return row;
}

// A hidden control normally gives up its space; with this policy the others don't move when it is
// hidden or shown.
void KeepRoomFor(std::initializer_list<QWidget*> controls) {
    for (QWidget* control : controls) {
        QSizePolicy policy = control->sizePolicy();
        policy.setRetainSizeWhenHidden(true);
        control->setSizePolicy(policy);
    }
}

void EnableControls(bool enabled, std::initializer_list<QWidget*> controls) {
    for (QWidget* control : controls)
        control->setEnabled(enabled);
}

void ShowControls(bool shown, std::initializer_list<QWidget*> controls) {
    for (QWidget* control : controls)
        control->setVisible(shown);
}

// Widens the range where needed, since a spin box would otherwise limit the number. Showing 1500
// in a field from 1 to 1000 makes the range 1 to 1500, and it stays that wide.
void ShowNumber(QSpinBox& field, int number) {
    if (number == field.value())
        return;
    field.setRange(std::min(field.minimum(), number), std::max(field.maximum(), number));
    field.setValue(number);
}

}
