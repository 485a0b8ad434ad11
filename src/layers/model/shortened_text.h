// Shortens texts for places with little room.
#pragma once

#include <QString>

namespace pixolan {

inline QString Shortened(const QString& text, qsizetype length) {
    if (text.size() <= length)
        return text;
    return text.left(text[length - 1].isHighSurrogate() ? length - 1 : length) + QLatin1String("...");
}

}
