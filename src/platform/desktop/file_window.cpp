#include "platform/desktop/file_window.h"

#include <utility>

#include <QDir>
#include <QFileInfo>
#include <QSettings>
#include <QSignalBlocker>
#include <QUrl>

#include "platform/files/disk_answers.h"

namespace pixolan {

// The folder of the last dialog if it is on a share, else empty
static QString LastFolderOnShare;

static QString FolderOfProgram;

void SetFolderForDialogs(const QString& folder) {
    FolderOfProgram = folder;
}

const QString& FolderForDialogs() {
    return FolderOfProgram;
}

// Qt's constructor looks into the program's current folder, and into the folder of the last dialog of any
// program, which is in the settings.
static void LeaveSilentFolders() {
    const QString home = QDir::homePath();
    if (!DiskAnswers(QDir::currentPath()))
        QDir::setCurrent(home);
    QSettings settings(QSettings::UserScope, QStringLiteral("QtProject"));
    const QString lastVisited = QStringLiteral("FileDialog/lastVisited");
    if (!DiskAnswers(settings.value(lastVisited).toUrl().toLocalFile()))
        settings.setValue(lastVisited, QUrl::fromLocalFile(home).toString());
}

static bool CanBeShown(const QString& folder) {
    return DiskAnswers(folder) && QFileInfo(folder).isDir();
}

TFileWindow::TFileWindow(QWidget* parent) : QFileDialog((LeaveSilentFolders(), parent)) {
    if (CanBeShown(LastFolderOnShare))
        setDirectory(LastFolderOnShare);
}

static QString UsualFolder() {
    static QString known;
    const QString current = FolderOfProgram.isEmpty() ? QDir::currentPath() : FolderOfProgram;
    return std::exchange(known, current) == current ? LastFolderOnShare : current;
}

void ShowFolder(QFileDialog& dialog, const QString& folder) {
    if (const QString shown = CanBeShown(folder) ? folder : UsualFolder(); CanBeShown(shown))
        dialog.setDirectory(shown);
}

void LeaveShare(QFileDialog& dialog) {
    const QString folder = dialog.directory().path();
    LastFolderOnShare = IsOnShare(folder) ? folder : QString();
    if (LastFolderOnShare.isEmpty())
        return;
    const QSignalBlocker quiet(dialog);
    dialog.setDirectory(QDir::homePath());
}

}
