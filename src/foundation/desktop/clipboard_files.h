// Lists of files on the clipboard, as file managers exchange them.
#pragma once

#include <optional>

#include <QStringList>

class QMimeData;

namespace pixolan {

// False for an empty list.
bool CopyFilesToClipboard(const QStringList& files);
// Whoever pastes the files moves them.
bool CutFilesToClipboard(const QStringList& files);

struct TPXPastedFiles {
    QStringList Files;
    bool IsCut = false;

    bool operator==(const TPXPastedFiles&) const = default;
};
// Nothing when the clipboard holds no files.
std::optional<TPXPastedFiles> PasteFilesFromClipboard();
bool ClipboardHasFiles();
// After cut files were pasted: those that have gone from their place leave the clipboard too, unless it holds
// something else by now.
void ForgetMovedFiles(const TPXPastedFiles& pasted);
// The files on this machine that the data names, as pasted or dropped.
QStringList LocalFilesOf(const QMimeData& data);

// The names of all forms in which the clipboard offers its content.
QStringList GetClipboardFormatList();
// Without regard to case.
bool HasClipboardFormat(const QString& name);

}
