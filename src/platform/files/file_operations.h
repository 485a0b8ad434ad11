// What a file manager does with files and folders: copy, move, delete, rename.
//
// Names are taken exactly; wildcards have no meaning. Links are handled as links. Every routine returns true
// only when everything that was asked for has happened, and goes on with the next name after a failure.
#pragma once

#include <QStringList>

#include "platform/set.h"

class QWidget;

namespace pixolan {

enum TFileOperationOption : uint8_t {
    pxfoRenameOnCollision, // a name that is taken becomes "name (2).ext"
    pxfoConfirm,           // ask before files are replaced or deleted; otherwise they simply are
    pxfoShowProgress,      // with a button that stops the work
    pxfoShowErrors
};
using TFileOperationOptions = TSet<TFileOperationOption, uint8_t>;

// A folder that already exists in `folder` is joined with the new one. Nothing is copied or moved onto
// itself, and a file is replaced only when its copy is complete.
bool ShellCopyFiles(QWidget* parent, const QStringList& files, const QString& folder,
                    TFileOperationOptions options);
bool ShellMoveFiles(QWidget* parent, const QStringList& files, const QString& folder,
                    TFileOperationOptions options);

// Moves files to the wastebasket if `allowUndo` is set, else deletes them. Files that can't go to the
// wastebasket, as on a full disk, stay where they are, unless pxfoConfirm is set and the user agrees to
// delete them for good.
bool ShellDeleteFiles(QWidget* parent, const QStringList& files, bool allowUndo,
                      TFileOperationOptions options);

// `newName` is a name without a folder. An existing file is never replaced.
bool ShellRenameFile(QWidget* parent, const QString& oldName, const QString& newName,
                     TFileOperationOptions options);

}
