/*
 * Separates a page index from a file name or URL, and removes the login from a URL for display.
 */
#include "io/component/image_index.h"

#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include <QRegularExpression>
#include <algorithm>

namespace pixolan {

TIndexedFileName SplitFileNameAndIndex(const QString& text) {
    qsizetype separator = text.lastIndexOf("::");
    if (separator < 0 || CheckFileExists(text))
        return {text, {}};
    // The colons of an address such as http://[::1]/ are no index.
    const QString ending = text.mid(separator + 2);
    // "a.tif::3" gives "a.tif" and 3. In a local name, an ending that isn't a number is cut off
    // too and gives 0.
    const bool isNumber =
        !ending.isEmpty() && std::ranges::all_of(ending, [](QChar c) { return c.isDigit(); });
    if (!isNumber && GetURLProtocol(text) != pxurlNone)
        return {text, {}};
    return {text.left(separator), ending.toInt()};
}

QString WithoutLogin(const QString& name) {
    // Turns "user:pw@host/a" after the "//" into "host/a"; an @ behind the next slash stays.
    static const QRegularExpression Login("^([^/]*//)[^/]*@");
    return GetURLProtocol(name) == pxurlNone ? name : QString(name).replace(Login, "\\1");
}

}
