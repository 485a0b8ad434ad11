/*
 * Fills a combo box with colour swatches and hands out the chosen colour as a TColor. The item
 * data of an entry holds its colour as an unsigned number, and both Selected and SetSelected go by
 * that number, not by the name. Entry 0 differs from the rest in that its colour changes: it takes
 * over a colour that SetSelected finds nowhere else. fLast keeps the index to go back to when the
 * colour dialog is cancelled.
 */
#include "demo/color_box.h"

#include <QPainter>
#include <QPointer>

#include "foundation/desktop/dialogs.h"

namespace pixolan {

namespace {

struct TNamedColor {
    const char* Name;
    TColor Color;
};

// The list shows them in this order after the custom and default entries, so Black is entry 2 and
// Red is entry 11.
constexpr TNamedColor Colors[] = {
    {"Black", clBlack},
    {"Maroon", clMaroon},
    {"Green", clGreen},
    {"Olive", clOlive},
    {"Navy", clNavy},
    {"Purple", clPurple},
    {"Teal", clTeal},
    {"Gray", clGray},
    {"Silver", clSilver},
    {"Red", clRed},
    {"Lime", clLime},
    {"Yellow", clYellow},
    {"Blue", clBlue},
    {"Fuchsia", clFuchsia},
    {"Aqua", clAqua},
    {"White", clWhite},
    {"Money Green", clMoneyGreen},
    {"Sky Blue", clSkyBlue},
    {"Cream", clCream},
    {"Medium Gray", clMedGray},
    {"Scroll Bar", clScrollBar},
    {"Background", clBackground},
    {"Active Caption", clActiveCaption},
    {"Inactive Caption", clInactiveCaption},
    {"Menu", clMenu},
    {"Window", clWindow},
    {"Window Frame", clWindowFrame},
    {"Menu Text", clMenuText},
    {"Window Text", clWindowText},
    {"Caption Text", clCaptionText},
    {"Active Border", clActiveBorder},
    {"Inactive Border", clInactiveBorder},
    {"Application Workspace", clAppWorkSpace},
    {"Highlight", clHighlight},
    {"Highlight Text", clHighlightText},
    {"Button Face", clBtnFace},
    {"Button Shadow", clBtnShadow},
    {"Gray Text", clGrayText},
    {"Button Text", clBtnText},
    {"Button Highlight", clBtnHighlight},
    {"3D Dark Shadow", cl3DDkShadow},
    {"3D Light", cl3DLight},
    {"Info Text", clInfoText},
    {"Info Background", clInfoBk},
};

// The fill leaves one black pixel on each side as a frame. The painter is a temporary, so it has
// finished with the pixmap before that is converted to an icon.
QIcon Swatch(TColor color) {
    QPixmap pixmap(14, 14);
    pixmap.fill(Qt::black);
    QPainter(&pixmap).fillRect(1, 1, 12, 12, ToQColor(color));
    return pixmap;
}

}

TColorBox::TColorBox(QWidget* parent) : QComboBox(parent) {
    // Has to be added first, as the handler below and SetSelected know it by index 0. It gets its
    // swatch only in SetSelected.
    addItem(QStringLiteral("Custom..."), QVariant(uint(clBlack)));
    AddColor(QStringLiteral("Default"), clDefault);
    for (const TNamedColor& color : Colors)
        AddColor(QString::fromLatin1(color.Name), color.Color);
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    // Qt sends this signal for a choice by the user but not for setCurrentIndex, so SetSelected
    // never opens the dialog.
    connect(this, &QComboBox::activated, this, [this](int index) {
        if (index == 0)
            ChooseCustomColor();
        fLast = currentIndex();
    });
}

void TColorBox::AddColor(const QString& name, TColor color) {
    addItem(Swatch(color), name, QVariant(uint(color)));
}

TColor TColorBox::Selected() const {
    return TColor(currentData().toUInt());
}

void TColorBox::SetSelected(TColor color) {
    int index = findData(QVariant(uint(color)));
    // -1 means that no entry has the colour, 0 that the custom entry already has it. Either way
    // entry 0 is the one to fill and select.
    if (index <= 0) {
        index = 0;
        setItemData(0, QVariant(uint(color)));
        setItemIcon(0, Swatch(color));
    }
    setCurrentIndex(index);
    fLast = index;
}

void TColorBox::ChooseCustomColor() {
    const QPointer<TColorBox> alive(this);
    TColor color = Selected();
    const bool isChosen = ExecuteColorDialog(color);
    if (!alive)
        return;
    if (isChosen)
        SetSelected(color);
    else
        setCurrentIndex(fLast);
}

}
