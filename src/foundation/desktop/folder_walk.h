// What a folder holds.
#pragma once

#include <optional>

#include <QStringList>

#include "foundation/desktop/file_names.h"
#include "platform/set.h"

namespace pixolan {

enum TPXDirItem : uint8_t {
    pxdiFiles,
    pxdiFolders,
    pxdiHidden // without it neither names with a leading dot nor pipes, sockets, devices and dangling links
               // are listed
};
using TPXDirItems = TSet<TPXDirItem, uint8_t>;

// The entries of a folder that match a path mask such as "/home/me/*.jpg", sorted by name without regard to
// case. Links count as what they point to.
class TPXDirContent {
public:
    explicit TPXDirContent(const QString& pathMask);

    // The name of the next entry of the wanted kinds, without the folder; nothing after the last.
    std::optional<QString> GetItem(TPXDirItems wanted);

    // Of that entry. Dates are days since 1899-12-30.
    bool IsFolder() const { return fFacts.IsFolder; }
    bool IsHiddenFile() const { return fIsHidden; }
    int64_t FileSizeBytes() const { return fFacts.Size; }
    double CreateDate() const { return DateTimeToDays(fFacts.Created); }
    double EditDate() const { return DateTimeToDays(fFacts.Modified); }
    double AccessDate() const { return DateTimeToDays(fFacts.Accessed); }

    // All names at once.
    static QStringList PopulateStrings(const QString& pathMask, TPXDirItems wanted, bool includePath);

private:
    QString fFolder;
    QStringList fNames; // those still to come
    TPXFileFacts fFacts;
    bool fIsHidden = false;
};

// The full name of the first of them; empty when there is none.
QString FindFirstMatchingFile(const QString& pathMask, TPXDirItems wanted = {pxdiFiles});

// Masks know "*" and "?" only and match any case; "*.*" takes every name.
bool FileNameMatchesMask(const QString& name, const QString& mask);

}
