/*
 * Opens the modal palette dialog from a test, plays mouse events into it, and checks the colour
 * that comes back, what a rejected dialog leaves behind and that an empty palette throws.
 */
#include "dialogs/colors/palette_dialog.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMouseEvent>
#include <QTimer>

#include "foundation/definitions/errors.h"

namespace pixolan {

namespace {

void Mouse(QWidget& window, QEvent::Type type, QPoint at) {
    const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
    QMouseEvent event(type, at, window.mapToGlobal(at), button, button, {});
    QApplication::sendEvent(&window, &event);
}

}

TEST(PaletteDialog, GivesTheEntryUnderTheMouse) {
    std::vector<TRGB> palette(40);
    palette[33] = {1, 2, 3};
    TColor color = clNone;
    // Queued before the dialog opens, so it runs in the dialog's own event loop.
    QTimer::singleShot(0, qApp, [] {
        QWidget* dialog = QApplication::activeModalWidget();
        ASSERT_TRUE(dialog);
        Mouse(*dialog, QEvent::MouseButtonRelease, {100, 150});
        EXPECT_TRUE(dialog->isVisible()) << "no entry was under the mouse yet";
        // Past a border of 8, cells are 16 wide and 32 make a row, so this is row 1, column 1:
        // entry 32 + 1 = 33.
        Mouse(*dialog, QEvent::MouseMove, {8 + 16 + 3, 8 + 16 + 3});
        const QImage picture = dialog->grab().toImage();
        EXPECT_EQ(picture.pixel(8 + 16 + 5, 8 + 16 + 5), qRgb(3, 2, 1));
        EXPECT_EQ(picture.pixel(8 + 16, 8 + 16), qRgb(0, 0, 0)) << "the frame of the entry under the mouse";
        // Row 1, column 20 would be entry 52 of 40, so entry 33 stays chosen.
        Mouse(*dialog, QEvent::MouseMove, {8 + 16 * 20, 8 + 16 + 3});
        Mouse(*dialog, QEvent::MouseButtonRelease, {8 + 16 * 20, 8 + 16 + 3});
    });
    EXPECT_TRUE(ExecutePaletteDialog(color, palette));
    EXPECT_EQ(color, RGB(3, 2, 1));

    QTimer::singleShot(0, qApp, [] { static_cast<QDialog*>(QApplication::activeModalWidget())->reject(); });
    EXPECT_FALSE(ExecutePaletteDialog(color, palette));
    EXPECT_EQ(color, RGB(3, 2, 1));
    EXPECT_THROW(ExecutePaletteDialog(color, {}), EPXException);
}

}
