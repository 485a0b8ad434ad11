/*
 * Lists a folder once, keeps the names that match the mask, sorts them, and then hands them out
 * one at a time. File facts are read only when GetItem reaches a name, so the accessors describe
 * that entry until the next call. PopulateStrings and FindFirstMatchingFile are built on the same
 * walk.
 */
#include "foundation/desktop/folder_walk.h"

#include <algorithm>

#include "platform/files/native_names.h"

namespace pixolan {

// Doesn't use a regular expression, because that would match no name with bytes that aren't UTF-8.
bool FileNameMatchesMask(const QString& name, const QString& mask) {
    if (mask == "*.*")
        return true;
    // On a mismatch the scan returns to the last star and lets it take one more character. With
    // "*bd" and "abbd" the star first takes nothing, then "a", then "ab", after which "bd" fits.
    // Going back to earlier stars is never needed.
    qsizetype inName = 0, inMask = 0, afterStar = -1, starEnd = 0;
    while (inName < name.size()) {
        const QChar wanted = inMask < mask.size() ? mask[inMask] : QChar();
        if (wanted == '*') {
            afterStar = ++inMask;
            starEnd = inName;
        } else if (wanted == '?' || wanted.toCaseFolded() == name[inName].toCaseFolded()) {
            // A character stored as a surrogate pair takes two units, and "?" has to skip both.
            inName += wanted == '?' && name[inName].isHighSurrogate() ? 2 : 1;
            ++inMask;
        } else if (afterStar >= 0) {
            inMask = afterStar;
            inName = ++starEnd;
        } else {
            return false;
        }
    }
    // The name is used up, so what remains of the mask may only be stars, which match nothing as
    // well.
    return std::all_of(mask.begin() + inMask, mask.end(), [](QChar c) { return c == '*'; });
}

// fFolder is declared before fNames and thus ready when the folder is listed. Names equal but for
// case are ordered by a second, exact comparison, which makes the order definite.
TPXDirContent::TPXDirContent(const QString& pathMask)
    : fFolder(ExtractFilePath(pathMask)), fNames(ListFolder(fFolder.isEmpty() ? "." : fFolder)) {
    const QString mask = ExtractFileName(pathMask);
    fNames.removeIf([&](const QString& name) { return !FileNameMatchesMask(name, mask); });
    std::ranges::sort(fNames, [](const QString& a, const QString& b) {
        const int order = a.compare(b, Qt::CaseInsensitive);
        return order != 0 ? order < 0 : a < b;
    });
}

std::optional<QString> TPXDirContent::GetItem(TPXDirItems wanted) {
    while (!fNames.isEmpty()) {
        // Names that are passed over are gone too: a later call with other kinds doesn't return to
        // them.
        const QString name = fNames.takeFirst();
        // An entry without facts, such as a dangling link or a file deleted since the listing,
        // isn't ordinary and therefore counts as a hidden file.
        fFacts = GetFileSizeAndDates(fFolder + name).value_or(TPXFileFacts());
        fIsHidden = name.startsWith('.') || !fFacts.IsOrdinary;
        if (wanted.Has(IsFolder() ? pxdiFolders : pxdiFiles) && (wanted.Has(pxdiHidden) || !fIsHidden))
            return name;
    }
    fFacts = {};
    fIsHidden = false;
    return std::nullopt;
}

QStringList TPXDirContent::PopulateStrings(const QString& pathMask, TPXDirItems wanted, bool includePath) {
    TPXDirContent content(pathMask);
    QStringList names;
    while (const std::optional<QString> name = content.GetItem(wanted))
        names << (includePath ? content.fFolder + *name : *name);
    return names;
}

QString FindFirstMatchingFile(const QString& pathMask, TPXDirItems wanted) {
    const std::optional<QString> name = TPXDirContent(pathMask).GetItem(wanted);
    return name ? ExtractFilePath(pathMask) + *name : QString();
}

}
