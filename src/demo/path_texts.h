// Paths and numbers as the status bar shows them.
#pragma once

#include <functional>

#include <QString>

namespace pixolan {

using TTextWidth = std::function<int(const QString& text)>;

// Leaves out folders from the left, "..." in their place, until the text is at most `maxWidth` pixels wide.
QString ShortenPathToWidth(const QString& path, const TTextWidth& textWidth, int maxWidth);
// One such step. `dir` ends with a slash.
QString CutFirstFolder(const QString& dir);

// Decimal digits in groups of three.
QString InsertThousandsSeparators(const QString& digits, const QString& separator);
// With the separator of the user's locale.
QString IntToStrThousands(int64_t value);

}
