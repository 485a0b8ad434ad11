#include "io/picture/image_index.h"

#include <algorithm>

#include <QRegularExpression>

#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include "io/archives/archive_paths.h"
#include "io/formats/detection.h"
#include "io/formats/video_masks.h"
#include "params/io_params.h"

namespace pixolan {

TIndexedFileName SplitFileNameAndIndex(const QString& text) {
    qsizetype separator = text.lastIndexOf("::");
    if (separator < 0 || CheckFileExists(text))
        return {text, {}};
    // The colons of an address such as http://[::1]/ aren't followed by an index, nor are those in the name
    // of a member of an archive.
    const QString ending = text.mid(separator + 2);
    const bool isNumber =
        !ending.isEmpty() && std::ranges::all_of(ending, [](QChar c) { return c.isDigit(); });
    if (!isNumber && (GetURLProtocol(text) != pxurlNone || IsArchivePath(text, true, true)))
        return {text, {}};
    return {text.left(separator), ending.toInt()};
}

bool ReadParamsOfPicture(const QString& name, TIOParams& params) try {
    const TIndexedFileName file = SplitFileNameAndIndex(name);
    params.SetImageIndex(file.Index.value_or(0));
    const TIOFileType type = DetectFileFormat(file.Name, dmContentThenExtension);
    // Films would be reported as unreadable.
    const bool isFilm = type == ioAVI || (type == 0 && MediaTypeOfFileName(file.Name) != 0);
    return !isFilm && params.Read(file.Name, type);
} catch (const std::exception&) {
    return false;
}

QString WithoutLogin(const QString& name) {
    static const QRegularExpression Login("^([^/]*//)[^/]*@");
    return GetURLProtocol(name) == pxurlNone ? name : QString(name).replace(Login, "\\1");
}

}
