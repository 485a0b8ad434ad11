#include "viewer/input/file_menu.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QFile>
#include <QKeyEvent>
#include <QMenu>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QTimer>
#include <QWidget>

#include "foundation/definitions/errors.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/desktop/own_verbs.h"
#include "platform/controls/application.h"
#include "support/printing.h"
#include "support/waiting.h"

namespace pixolan {

// Chooses an entry of the menu that is about to open.
static void Choose(const QString& entry) {
    QTimer::singleShot(0, qApp, [entry] {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        const QList<QAction*> actions = menu->actions();
        const auto action = std::ranges::find(actions, entry, &QAction::text);
        if (action != actions.end())
            menu->setActiveAction(*action);
        QKeyEvent press(QEvent::KeyPress, action != actions.end() ? Qt::Key_Return : Qt::Key_Escape, {});
        QApplication::sendEvent(menu, &press);
    });
}

TEST(FileMenu, ProgramMayDoTheCommandsItself) {
    QWidget control;
    control.show();
    QString asked;
    bool handle = true;
    const TPXFileMenuEvent onCommand = [&](const QStringList&, const QString& verb) {
        asked = verb;
        return handle;
    };
    EXPECT_FALSE(ShowShellContextMenu(control, {}, {}));
    CopyFilesToClipboard({"/before"});
    Choose("Cut");
    EXPECT_TRUE(ShowShellContextMenu(control, {"/a.png"}, {}, onCommand));
    EXPECT_EQ(asked, "cut");
    EXPECT_EQ(PasteFilesFromClipboard()->Files, QStringList("/before"));
    handle = false;
    Choose("Cut");
    EXPECT_TRUE(ShowShellContextMenu(control, {"/a.png"}, {}, onCommand));
    EXPECT_EQ(PasteFilesFromClipboard()->Files, QStringList("/a.png"));
    EXPECT_TRUE(PasteFilesFromClipboard()->IsCut);
}

TEST(FileMenu, PicturesArePrintedAndAFileTellsItsProperties) {
    static QStringList done;
    const TTemporarily verbs(OwnVerbs(),
                             TOwnVerbs{[](const QString& file) {
                                           if (file.endsWith("bad.png"))
                                               throw EPXException("damaged");
                                           done << "print " + ExtractFileName(file);
                                       },
                                       [](const QString& file) { done << "show " + ExtractFileName(file); }});
    const QTemporaryDir folder;
    const QString a = folder.filePath("a.png"), b = folder.filePath("b.jpg"), text = folder.filePath("c.txt"),
                  bad = folder.filePath("bad.png");
    for (const QString& name : {a, b, text, bad})
        QFile(name).open(QIODevice::WriteOnly);
    QWidget control;
    control.show();
    const auto choose = [&](const QStringList& files, const char* entry) {
        Choose(entry);
        EXPECT_TRUE(ShowShellContextMenu(control, files, {}));
    };
    QStringList told;
    SetExceptionViewer([&](const QString& reason) { told << reason; });
    const auto boxIsBack = qScopeGuard([] { SetExceptionViewer({}); });
    choose({a, bad, b}, "Print");
    EXPECT_TRUE(WaitUntil([&] { return told == QStringList("damaged"); }));
    choose({a, text}, "Print"); // not in the menu
    choose({text}, "Properties");
    choose({a, b}, "Properties"); // not for several files
    EXPECT_EQ(done, QStringList({"print a.png", "print b.jpg", "show c.txt"}));
}

}
