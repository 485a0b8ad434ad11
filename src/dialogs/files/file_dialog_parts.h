// What every file dialog with a preview needs of Qt's own.
#pragma once

#include <functional>

class QFileDialog;
class QWidget;

namespace pixolan {

// Makes the dialog Qt's own, since the desktop's has no room for anything, and gives it the panel as a
// further column.
void AddSidePanel(QFileDialog& dialog, QWidget* panel);

// Calls `changed` when the user has selected or typed another name and no further input waits: a held arrow
// key must not queue up one load for each file.
void WatchSelection(QFileDialog& dialog, std::function<void()> changed);

}
