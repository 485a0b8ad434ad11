// The end of a quoted text in the dictionary's JSON form.
#pragma once

#include <QString>

namespace pixolan {

// A backslash at the end of a text would hide the closing quote from the reader, so it is written as \u005c.
// A text that itself ends in \u005c gets another "u005c", so that the reader can tell the two apart.
inline constexpr QLatin1String BackslashCode("u005c", 5);

// Whether the text ends in a backslash that any number of codes may follow.
inline bool EndsInBackslash(QStringView text) {
    while (text.endsWith(BackslashCode))
        text.chop(BackslashCode.size());
    return text.endsWith(u'\\');
}

}
