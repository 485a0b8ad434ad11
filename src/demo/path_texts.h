// Formats paths and numbers for the status bar.
#pragma once

#include <functional>

#include <QString>

namespace pixolan {

using TTextWidth = std::function<int(const QString& text)>;

// Replaces folders on the left with "..." until the text is at most `maxWidth` pixels wide.
QString ShortenPathToWidth(const QString& path, const TTextWidth& textWidth, int maxWidth);
// Replaces only the first folder. `dir` ends with a slash.
QString CutFirstFolder(const QString& dir);

// Divides decimal digits into groups of three.
QString InsertThousandsSeparators(const QString& digits, const QString& separator);
// Uses the separator of the user's locale.
QString IntToStrThousands(int64_t value);

}
