#include "platform/desktop/file_window.h"

#include <utility>

#include <QAbstractItemView>
#include <QDir>
#include <QFileInfo>
#include <QSettings>
#include <QSignalBlocker>
#include <QStyledItemDelegate>
#include <QUrl>

#include "platform/files/disk_answers.h"
#include "platform/text/direction_marks.h"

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

namespace {

class TNamePainter : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        if (index.column() == 0)
            option->text.prepend(LeftToRightMark);
    }
};

}

// In an Arabic or Hebrew window, Qt shows the file "1.png" as "png.1". The system's own dialogs have no such
// lists.
static void KeepNamesInOrder(QFileDialog& dialog) {
    for (const char* files : {"listView", "treeView"})
        if (auto* list = dialog.findChild<QAbstractItemView*>(files))
            list->setItemDelegate(new TNamePainter(list));
}

TFileWindow::TFileWindow(QWidget* parent) : QFileDialog((LeaveSilentFolders(), parent)) {
    KeepNamesInOrder(*this);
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
