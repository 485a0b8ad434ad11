// Changes to Qt's file dialog that all file dialogs with a preview need.
#pragma once

#include <functional>

class QFileDialog;
class QWidget;

namespace pixolan {

// Adds the panel as another column. The dialog becomes Qt's own, as the desktop's can't be extended.
void AddSidePanel(QFileDialog& dialog, QWidget* panel);

// Also lists medical pictures without an extension, if the chosen type includes DICOM files. Only for
// opening, and for Qt's own dialog.
void ShowUnnamedPictures(QFileDialog& dialog);

// Calls `changed` when the user has selected or typed another name and no more input is waiting: holding down
// an arrow key must not load every file.
void WatchSelection(QFileDialog& dialog, std::function<void()> changed);

}
