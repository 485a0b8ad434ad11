// What the property forms are put together with.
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

// Rows of controls in columns. The last column takes the room that is left.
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

    // Tab goes through the controls in this order. A row that `grows` takes the height that is left.
    void Row(std::initializer_list<TCell> cells, bool grows = false);
    // Across all columns, with some room above it.
    QLabel* Heading(const TPXWording& text);
    // For a layout to take over.
    QWidget* Page();

    // New controls, for a row to take over.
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

// Side by side, from the left. A null stands for the room that is left.
QLayout* SideBySide(std::initializer_list<QWidget*> controls);
// Nothing moves when one of these is hidden.
void KeepRoomFor(std::initializer_list<QWidget*> controls);
void EnableControls(bool enabled, std::initializer_list<QWidget*> controls);
void ShowControls(bool shown, std::initializer_list<QWidget*> controls);
// Widens the range for a number outside it, which would else read as another. What is being typed stays when
// it means that number.
void ShowNumber(QSpinBox& field, int number);

}
