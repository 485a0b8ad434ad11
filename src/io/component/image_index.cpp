#include "io/component/image_index.h"

#include <QFileInfo>

namespace pixolan {

TIndexedFileName SplitFileNameAndIndex(const QString& text) {
    qsizetype separator = text.lastIndexOf("::");
    if (separator < 0 || QFileInfo::exists(text))
        return {text, {}};
    return {text.left(separator), text.mid(separator + 2).toInt()};
}

}
