// The base of all file dialogs. Qt opens each of them in the folder of the last one, and looks into that
// folder at once. If it is on a network share whose server has stopped answering since, the program would
// freeze.
#pragma once

#include <QFileDialog>

namespace pixolan {

class TFileWindow : public QFileDialog {
public:
    explicit TFileWindow(QWidget* parent = nullptr);
};

// Opens the dialog in `folder`. If that is empty or can't be shown, it opens in the program's current folder
// if that has changed since the last call, or else in the folder of the last dialog.
void ShowFolder(QFileDialog& dialog, const QString& folder);

// Sets the folder that dialogs take for the program's current one. The process doesn't change to it, as its
// disk couldn't be unmounted then.
void SetFolderForDialogs(const QString& folder);
const QString& FolderForDialogs();

// Must be called when the dialog has ended and its result has been read. Keeps Qt from remembering a folder
// on a share; the next dialog opens there only if the server answers.
void LeaveShare(QFileDialog& dialog);

}
