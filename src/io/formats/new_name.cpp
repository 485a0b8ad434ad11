// Completes the new name that the user types for a file.
#include "foundation/desktop/file_names.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "platform/desktop/dialog_filter.h"

namespace pixolan {

QString NameForFile(const QString& fileName, const QString& typed) {
    const TIOFileType type = GetFileTypeByFileName(fileName), named = GetFileTypeByFileName(typed);
    // The typed extension may also name the format of the content. If photo.png really holds a
    // JPEG picture, new.jpg stays as typed, while new.gif is completed with ".png".
    const bool isTrue = named != 0 && (named == type || named == DetectFileFormat(fileName, dmContent));
    if (typed.isEmpty() || type == 0 || isTrue || IsDirectoryPath(fileName))
        return typed;
    return CompleteFileName(typed, fileName.mid(fileName.lastIndexOf('.')), {});
}

}
