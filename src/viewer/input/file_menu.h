// The menu that file managers show for files.
#pragma once

#include <functional>

#include <QPoint>
#include <QStringList>

class QWidget;

namespace pixolan {

// Asked before a command runs, which is one of "open", "print", "cut", "copy", "delete", "rename" and
// "properties". True when the program has done it itself.
using TPXFileMenuEvent = std::function<bool(const QStringList& files, const QString& verb)>;

// Opens at a point of the control and returns when the chosen command has run. False without files. What
// fails is told to the user. Files are only deleted to the wastebasket, after a question.
bool ShowShellContextMenu(QWidget& control, const QStringList& files, QPoint at,
                          const TPXFileMenuEvent& onCommand = {});

}
