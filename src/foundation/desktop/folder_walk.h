// Listing the entries of folders.
#pragma once

#include <optional>

#include <QStringList>

#include "foundation/desktop/file_names.h"
#include "platform/set.h"

namespace pixolan {

enum TPXDirItem : uint8_t {
    pxdiFiles,
    pxdiFolders,
    // Without this, names with a leading dot, pipes, sockets, devices and dangling links are left out.
    pxdiHidden
};
using TPXDirItems = TSet<TPXDirItem, uint8_t>;

// The entries of a folder that match a path mask such as "/home/me/*.jpg", sorted by name without regard to
// case. Links count as what they point to.
class TPXDirContent {
public:
    explicit TPXDirContent(const QString& pathMask);

    // Returns the name of the next entry of the wanted kinds, without the folder, or nothing after the last
    // one.
    std::optional<QString> GetItem(TPXDirItems wanted);

    // These describe the entry that GetItem returned last. Dates are days since 1899-12-30.
    bool IsFolder() const { return fFacts.IsFolder; }
    bool IsHiddenFile() const { return fIsHidden; }
    int64_t FileSizeBytes() const { return fFacts.Size; }
    double CreateDate() const { return DateTimeToDays(fFacts.Created); }
    double EditDate() const { return DateTimeToDays(fFacts.Modified); }
    double AccessDate() const { return DateTimeToDays(fFacts.Accessed); }

    // Returns all names at once.
    static QStringList PopulateStrings(const QString& pathMask, TPXDirItems wanted, bool includePath);

private:
    QString fFolder;
    QStringList fNames; // those still to come
    TPXFileFacts fFacts;
    bool fIsHidden = false;
};

// Returns the full name of the first matching entry, or an empty text.
QString FindFirstMatchingFile(const QString& pathMask, TPXDirItems wanted = {pxdiFiles});

// Masks know only "*" and "?" and ignore case; "*.*" matches every name.
bool FileNameMatchesMask(const QString& name, const QString& mask);

}
