// Helpers for the layout of the property forms.
#pragma once

#include <initializer_list>

#include <QGridLayout>

#include "dialogs/forms/captions.h"
#include "platform/graphics/graphics.h"

class QSlider;
class QSpinBox;

namespace pixolan {

class TPXColorButton;
class TPXOwnerDrawComboBox;

// Rows of controls in columns. The last column takes the remaining width.
class TControlGrid {
public:
    struct TCell {
        TCell(QWidget* control = nullptr, int columns = 1) : Control(control), Columns(columns) {}
        TCell(QLayout* group, int columns = 1) : Group(group), Columns(columns) {}

        QWidget* Control = nullptr;
        QLayout* Group = nullptr;
        int Columns;
    };

    TControlGrid(TPXCaptions& captions, int columns);

    // The Tab key goes through the controls in this order. A row that `grows` takes the remaining height.
    void Row(std::initializer_list<TCell> cells, bool grows = false);
    // Adds a heading across all columns, with some room above it.
    QLabel* Heading(const TPXWording& text);
    // Returns the finished page. The caller's layout takes ownership.
    QWidget* Page();

    // New controls, to be added to a row.
    QLabel* Label(TMsgLanguageWords word) { return fCaptions.NewLabel({word, ":"}); }
    QSpinBox* Number(int minimum, int maximum, int value, const TPXWording& hint = {});
    QSlider* Track(int minimum, int maximum, int value, const TPXWording& hint = {});
    TPXColorButton* Color(const TPXWording& hint, TColor color = clWhite);
    TPXOwnerDrawComboBox* DrawnList(const std::vector<TPXWording>& items, const TPXWording& hint = {});

private:
    TPXCaptions& fCaptions;
    const int fColumns;
    QWidget* const fPage = new QWidget;
    QGridLayout* const fGrid = new QGridLayout(fPage);
    int fRows = 0;
    bool fGrows = false;
};

// Places controls side by side, from the left. A null stands for the remaining room.
QLayout* SideBySide(std::initializer_list<QWidget*> controls);
// Keeps the place of each control while it is hidden.
void KeepRoomFor(std::initializer_list<QWidget*> controls);
void EnableControls(bool enabled, std::initializer_list<QWidget*> controls);
void ShowControls(bool shown, std::initializer_list<QWidget*> controls);
// Shows a number, for which it widens the range of the field if necessary. Text that is being typed is kept
// if it means the same number.
void ShowNumber(QSpinBox& field, int number);

}
