#include "foundation/desktop/free_file_name.h"

#include <sys/stat.h>

#include "foundation/desktop/file_names.h"
#include "platform/files/native_names.h"

namespace pixolan {

QString FreeFileName(const QString& fileName) {
    const QString stem = ExtractFilePath(fileName) + ExtractFileNameNoExt(fileName);
    QString name = fileName;
    struct stat facts {};
    for (int number = 2; lstat(NativeName(name).constData(), &facts) == 0; ++number)
        name = stem + QStringLiteral(" (%1)").arg(number) + fileName.mid(stem.size());
    return name;
}

}
