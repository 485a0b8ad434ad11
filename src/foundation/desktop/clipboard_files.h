// Lists of files on the clipboard, as file managers exchange them.
#pragma once

#include <optional>

#include <QStringList>

class QMimeData;

namespace pixolan {

// Returns false for an empty list.
bool CopyFilesToClipboard(const QStringList& files);
// The program that pastes the files moves them.
bool CutFilesToClipboard(const QStringList& files);

struct TPXPastedFiles {
    QStringList Files;
    bool IsCut = false;

    bool operator==(const TPXPastedFiles&) const = default;
};
// Returns nothing when the clipboard holds no files.
std::optional<TPXPastedFiles> PasteFilesFromClipboard();
bool ClipboardHasFiles();
// Must be called after cut files were pasted. Removes those from the clipboard that are no longer in their
// place, unless it holds something else by now.
void ForgetMovedFiles(const TPXPastedFiles& pasted);
// Returns the local files that pasted or dropped data names.
QStringList LocalFilesOf(const QMimeData& data);

// Returns the names of all formats in which the clipboard offers its content.
QStringList GetClipboardFormatList();
// Compares without regard to case.
bool HasClipboardFormat(const QString& name);

}
