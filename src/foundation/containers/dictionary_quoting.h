// The end of a quoted text in the dictionary's JSON form.
#pragma once

#include <QString>

namespace pixolan {

// A final backslash would hide the closing quote from the reader, so it is written as \u005c. To tell the two
// apart, a text that ends in these very characters gets the same five behind it.
inline constexpr QLatin1String BackslashCode("u005c", 5);

// Whether it ends in a backslash and any number of codes.
inline bool EndsInBackslash(QStringView text) {
    while (text.endsWith(BackslashCode))
        text.chop(BackslashCode.size());
    return text.endsWith(u'\\');
}

}
