// The menu that file managers show for files.
#pragma once

#include <functional>

#include <QPoint>
#include <QStringList>

class QWidget;

namespace pixolan {

// Called before a command runs, which is one of "open", "print", "cut", "copy", "delete", "rename" and
// "properties". Returns true when the program has carried it out itself.
using TPXFileMenuEvent = std::function<bool(const QStringList& files, const QString& verb)>;

// Opens the menu at a point of the control and returns when the chosen command has run. Returns false without
// files and after an exception. Errors are shown to the user. Files are deleted only to the wastebasket,
// after a question.
bool ShowShellContextMenu(QWidget& control, const QStringList& files, QPoint at,
                          const TPXFileMenuEvent& onCommand = {});

}
