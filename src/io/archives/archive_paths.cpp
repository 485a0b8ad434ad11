#include "io/archives/archive_paths.h"

#include <QRegularExpression>

#include "foundation/desktop/file_names.h"
#include "io/formats/file_formats.h"

namespace pixolan {

std::optional<TArchivePath> SplitPathAtArchive(const QString& path,
                                               const std::function<bool(const QString& file)>& isArchive) {
    static const QRegularExpression Extension(
        R"(\.(zipx?|cb[7rtz]|epub|7z|bzip2|bz2|gzip|cab|rar|tar|iso|chm|lzh)(?=/|\z))",
        QRegularExpression::CaseInsensitiveOption);
    for (const QRegularExpressionMatch& match : Extension.globalMatch(path))
        if (const QString file = path.left(match.capturedEnd()); isArchive(file))
            return TArchivePath{file, path.mid(file.size())};
    return std::nullopt;
}

std::optional<TArchivePath> SplitArchivePath(const QString& path, bool checkExists) {
    return SplitPathAtArchive(path,
                              [=](const QString& file) { return !checkExists || CheckFileExists(file); });
}

QString GetArchiveFileOfPath(const QString& path, bool checkExists) {
    const std::optional<TArchivePath> split = SplitArchivePath(path, checkExists);
    return split ? split->ArchiveFile : path;
}

bool IsArchivePath(const QString& path, bool needInnerPath, bool checkExists) {
    const std::optional<TArchivePath> split = SplitArchivePath(path, checkExists);
    return split && (!needInnerPath || !split->InnerPath.isEmpty());
}

QString PathWithinArchive(const QString& storedPath) {
    QStringList parts = QString(storedPath).replace('\\', '/').split('/', Qt::SkipEmptyParts);
    parts.removeAll(".");
    parts.removeAll("..");
    return parts.join('/');
}

bool IsArchiveName(const QString& fileName) {
    return GetFileTypeByFileName(fileName) == ioPlugInArchive;
}

}
