// A list of colours to choose one from.
#pragma once

#include <QComboBox>

#include "platform/graphics/colors.h"

namespace pixolan {

// Offers the standard, extended and system colours by name, a default colour, and one that the user chooses
// freely.
class TColorBox : public QComboBox {
public:
    explicit TColorBox(QWidget* parent = nullptr);

    TColor Selected() const;
    void SetSelected(TColor color);

private:
    void AddColor(const QString& name, TColor color);
    void ChooseCustomColor();

    int fLast = 0;
};

}
