#include "foundation/desktop/folder_walk.h"

#include <QDir>
#include <QRegularExpression>

#include "foundation/desktop/file_names.h"

namespace pixolan {

static QRegularExpression MaskExpression(const QString& mask) {
    QString pattern =
        mask == "*.*" ? ".*" : QRegularExpression::escape(mask).replace("\\*", ".*").replace("\\?", ".");
    return QRegularExpression(QRegularExpression::anchoredPattern(pattern),
                              QRegularExpression::CaseInsensitiveOption |
                                  QRegularExpression::DotMatchesEverythingOption);
}

bool FileNameMatchesMask(const QString& name, const QString& mask) {
    return MaskExpression(mask).match(name).hasMatch();
}

static bool IsWanted(const QFileInfo& entry, TPXDirItems wanted) {
    bool isOrdinary = entry.isDir() || entry.isFile();
    return wanted.Has(entry.isDir() ? pxdiFolders : pxdiFiles) &&
           (wanted.Has(pxdiHidden) || (isOrdinary && !entry.isHidden()));
}

QFileInfoList GetDirContent(const QString& pathMask, TPXDirItems wanted) {
    QString folder = ExtractFilePath(pathMask);
    QRegularExpression mask = MaskExpression(ExtractFileName(pathMask));
    QFileInfoList entries =
        QDir(folder.isEmpty() ? "." : folder)
            .entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                           QDir::Name | QDir::IgnoreCase);
    entries.removeIf([&](const QFileInfo& entry) {
        return !mask.match(entry.fileName()).hasMatch() || !IsWanted(entry, wanted);
    });
    return entries;
}

QString FindFirstMatchingFile(const QString& pathMask, TPXDirItems wanted) {
    QFileInfoList found = GetDirContent(pathMask, wanted);
    return found.isEmpty() ? QString() : ExtractFilePath(pathMask) + found.first().fileName();
}

}
