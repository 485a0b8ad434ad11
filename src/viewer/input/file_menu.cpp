/*
 * Shows a popup menu for a list of files and carries out the command that is chosen. Each entry
 * holds its verb as action data, and that string is the only link between the menu and the code
 * behind it. The verb goes to the caller's handler first, and to Run only when the handler doesn't
 * report it as done. Run then branches on the verb, so a new entry needs a branch there too.
 */
#include "viewer/input/file_menu.h"

#include <algorithm>

#include <QFileInfo>
#include <QMenu>
#include <QPointer>

#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/folders.h"
#include "foundation/pxwords.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "platform/controls/application.h"
#include "platform/desktop/dialogs.h"
#include "platform/desktop/windows.h"
#include "platform/files/file_operations.h"

namespace pixolan {

namespace {

void Run(QWidget& control, const QStringList& files, const QString& verb) {
    if (verb == QLatin1String("open") || verb == QLatin1String("print")) {
        // If one file fails, the others are still handled.
        for (const QString& file : files)
            Guarded([&] { ShellExecuteFile(file, verb == QLatin1String("open") ? sevOpen : sevPrint); });
    } else if (verb == QLatin1String("properties")) {
        // Here and in renaming only the first file counts, which is enough because the menu offers
        // both for a single file only.
        ShellExecuteFile(files.front(), sevProperties);
    } else if (verb == QLatin1String("cut")) {
        CutFilesToClipboard(files);
    } else if (verb == QLatin1String("copy")) {
        CopyFilesToClipboard(files);
    } else if (verb == QLatin1String("delete")) {
        ShellDeleteFiles(&control, files, true, {pxfoConfirm, pxfoShowProgress, pxfoShowErrors});
    } else if (verb == QLatin1String("rename")) {
        const QString oldName = QFileInfo(files.front()).fileName();
        const auto newName = ExecuteInputDialog(LookupMsgWord(PXMsg_RenameFile), {}, oldName, &control);
        // A dialog without a result counts as the old name, so neither that nor an unchanged name
        // touches the file. A value is therefore present wherever newName is dereferenced.
        if (newName.value_or(oldName) != oldName)
            ShellRenameFile(&control, files.front(), NameForFile(files.front(), *newName), {pxfoShowErrors});
    }
}

}

bool ShowShellContextMenu(QWidget& control, const QStringList& files, QPoint at,
                          const TPXFileMenuEvent& onCommand) {
    if (files.isEmpty())
        return false;
    // The menu runs an event loop and the handler is the caller's code, so the control can be
    // destroyed in either. This pointer is then null and Run isn't called.
    const QPointer<QWidget> alive(&control);
    QMenu menu(&control);
    const TParentGuard guard(menu);
    auto add = [&menu](TMsgLanguageWords word, const char* verb) {
        menu.addAction(LookupMsgWord(word))->setData(QString::fromLatin1(verb));
    };
    add(PXMsg_OpenFile, "open");
    // One file of an unknown type is enough to leave out printing for the whole list.
    if (std::ranges::all_of(files, [](const QString& file) {
            return GetBuiltinFileTypeByExtension(file, elWithRegistry) != 0;
        }))
        add(PXMsg_Print, "print");
    menu.addSeparator();
    add(PXMsg_Cut, "cut");
    add(PXMsg_Copy, "copy");
    menu.addSeparator();
    add(PXMsg_Delete, "delete");
    if (files.size() == 1) {
        add(PXMsg_RenameFile, "rename");
        menu.addSeparator();
        add(PXMsg_Properties, "properties");
    }
    if (const QAction* chosen = menu.exec(control.mapToGlobal(at))) {
        const QString verb = chosen->data().toString();
        try {
            // An empty handler is tested first, since calling it would throw.
            const bool isDone = onCommand && onCommand(files, verb);
            if (!isDone && alive)
                Run(control, files, verb);
        } catch (const std::exception&) {
            ReportCaughtException();
            return false;
        }
    }
    return true;
}

}
