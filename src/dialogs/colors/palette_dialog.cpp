/*
 * Shows a palette as a grid of cells in a modal dialog and returns the colour that is clicked.
 * Moving the mouse records the entry below it in fMouseCol, which paintEvent outlines, and
 * releasing the left button takes that entry and closes the dialog. The palette has to be set
 * before Execute, which raises an exception if it is empty.
 */
#include "dialogs/colors/palette_dialog.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>

#include "foundation/definitions/errors.h"
#include "foundation/pxwords.h"
#include "platform/desktop/windows.h"

namespace pixolan {

namespace {

constexpr int Border = 8;
constexpr int CellSize = 16;
constexpr int CellsInRow = 32;
constexpr int MostEntries = 256;

}

TPixolanPaletteDialog::TPixolanPaletteDialog(QWidget* owner) : QDialog(owner) {
    setWindowTitle(LookupMsgWord(PXMsg_ColorPalette));
    // Without tracking, Qt reports moves only while a button is held, and the entry under the
    // mouse would not be followed.
    setMouseTracking(true);
    auto* cancel = new QPushButton(LookupMsgWord(PXMsg_Cancel), this);
    cancel->resize(cancel->sizeHint().expandedTo({75, 25}));
    // Has room for 256 entries: 528 pixels wide, with eight rows of cells above the button.
    setFixedSize(CellsInRow * CellSize + 2 * Border,
                 MostEntries / CellsInRow * CellSize + 3 * Border + cancel->height());
    cancel->move(width() - Border - cancel->width(), height() - Border - cancel->height());
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
}

void TPixolanPaletteDialog::SetCustomPos(TPoint position) {
    const TRect area = GetMonitorArea();
    if (position.X + width() < area.Right && position.Y + height() < area.Bottom)
        move(position.X, position.Y);
}

bool TPixolanPaletteDialog::Execute() {
    if (fPalette.empty())
        throw EPXException(QStringLiteral("Invalid Palette!"));
    return ExecuteModal(*this);
}

void TPixolanPaletteDialog::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    for (int i = 0; i < NumCol(); ++i) {
        const TColor color = fPalette[size_t(i)].ToColor();
        painter.setPen(i == fMouseCol ? Qt::black : color == fSelCol ? QColor(0x55, 0x55, 0x55) : Qt::white);
        painter.setBrush(ToQColor(color));
        painter.drawRect(i % CellsInRow * CellSize + Border, i / CellsInRow * CellSize + Border, CellSize - 2,
                         CellSize - 2);
    }
}

void TPixolanPaletteDialog::mouseMoveEvent(QMouseEvent* event) {
    const QPoint at = event->position().toPoint() - QPoint(Border, Border);
    const int column = at.x() / CellSize, entry = at.y() / CellSize * CellsInRow + column;
    // The negative coordinates need their own test, since -5 / 16 is 0 and would count as the
    // first column. Within the grid, the offset (42, 32) gives column 2 of row 2, entry 66.
    // Outside it, the last entry stays marked.
    if (at.x() < 0 || at.y() < 0 || column >= CellsInRow || entry >= NumCol() || entry == fMouseCol)
        return;
    fMouseCol = entry;
    update();
}

// A click between the cells chooses the one that was last under the mouse.
void TPixolanPaletteDialog::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || fMouseCol < 0)
        return;
    fSelCol = fPalette[size_t(fMouseCol)].ToColor();
    accept();
}

bool ExecutePaletteDialog(TColor& color, std::span<const TRGB> palette, const TDialogPlace& place) {
    TPixolanPaletteDialog dialog(QApplication::activeWindow());
    if (place)
        dialog.SetCustomPos(*place);
    // The dialog only refers to the palette, which is enough here because it ends within this
    // call.
    dialog.SetPalette(palette);
    if (!dialog.Execute())
        return false;
    color = dialog.SelCol();
    return true;
}

}
