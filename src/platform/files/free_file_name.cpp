/*
 * Finds an unused name by counting up from 2 until lstat fails; nothing is created or reserved.
 */
#include "platform/files/free_file_name.h"

#include <sys/stat.h>

#include "platform/files/native_names.h"

namespace pixolan {

QString NumberedFileName(const QString& fileName, int number, bool isFolder) {
    // In "a.b/c" dot is 1 and start is 4, so the number goes to the end: "a.b/c (2)".
    const qsizetype start = fileName.lastIndexOf('/') + 1, dot = fileName.lastIndexOf('.');
    // A dot at the beginning hides the file.
    const qsizetype end = isFolder || dot <= start ? fileName.size() : dot;
    return fileName.left(end) + QStringLiteral(" (%1)").arg(number) + fileName.mid(end);
}

QString FreeFileName(const QString& fileName, bool isFolder) {
    QString name = fileName;
    struct stat facts {};
    // lstat also counts a link with a missing target as taken.
    for (int number = 2; lstat(NativeName(name).constData(), &facts) == 0; ++number)
        name = NumberedFileName(fileName, number, isFolder);
    return name;
}

}
