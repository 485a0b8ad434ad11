#include "viewer/input/file_menu.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QKeyEvent>
#include <QTimer>
#include <QWidget>

#include "foundation/desktop/clipboard_files.h"
#include "support/printing.h"

namespace pixolan {

TEST(FileMenu, ProgramMayDoTheCommandsItself) {
    QWidget control;
    control.show();
    const auto choose = [](int entry) {
        QTimer::singleShot(0, qApp, [entry] {
            QWidget* menu = QApplication::activePopupWidget();
            ASSERT_TRUE(menu);
            std::vector<int> keys(size_t(entry), Qt::Key_Down);
            keys.push_back(Qt::Key_Return);
            for (int key : keys) {
                QKeyEvent press(QEvent::KeyPress, key, {});
                QApplication::sendEvent(menu, &press);
            }
        });
    };
    QString asked;
    bool handle = true;
    const TPXFileMenuEvent onCommand = [&](const QStringList&, const QString& verb) {
        asked = verb;
        return handle;
    };
    EXPECT_FALSE(ShowShellContextMenu(control, {}, {}));
    CopyFilesToClipboard({"/before"});
    choose(2);
    EXPECT_TRUE(ShowShellContextMenu(control, {"/a.png"}, {}, onCommand));
    EXPECT_EQ(asked, "cut");
    EXPECT_EQ(PasteFilesFromClipboard()->Files, QStringList("/before"));
    handle = false;
    choose(2);
    EXPECT_TRUE(ShowShellContextMenu(control, {"/a.png"}, {}, onCommand));
    EXPECT_EQ(PasteFilesFromClipboard()->Files, QStringList("/a.png"));
    EXPECT_TRUE(PasteFilesFromClipboard()->IsCut);
}

}
