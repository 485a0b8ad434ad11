/*
 * Shortens paths from the left, folder by folder, and groups digits for display.
 */
#include "demo/path_texts.h"

#include <QLocale>

namespace pixolan {

namespace {

const QString Ellipsis = QStringLiteral(".../");

}

// "/a/b/c/" becomes "/.../b/c/" and that "/.../c/": dots from an earlier cut go first, so they
// don't pile up.
QString CutFirstFolder(const QString& dir) {
    if (dir == QLatin1String("/"))
        return {};
    const bool fromRoot = dir.startsWith(QLatin1Char('/'));
    QString rest = dir.mid(fromRoot ? 1 : 0);
    if (rest.startsWith(Ellipsis))
        rest.remove(0, Ellipsis.size());
    const qsizetype slash = rest.indexOf(QLatin1Char('/'));
    rest = slash < 0 ? QString() : Ellipsis + rest.mid(slash + 1);
    return fromRoot ? QLatin1Char('/') + rest : rest;
}

QString ShortenPathToWidth(const QString& path, const TTextWidth& textWidth, int maxWidth) {
    const qsizetype end = path.lastIndexOf(QLatin1Char('/')) + 1;
    QString dir = path.left(end);
    const QString name = path.mid(end);
    QString result = path;
    while (!dir.isEmpty() && textWidth(result) > maxWidth) {
        // "/.../" is followed by ".../" and then by nothing. The name itself is never cut, so the
        // result can still be too wide.
        dir = dir == QLatin1Char('/') + Ellipsis ? Ellipsis : CutFirstFolder(dir);
        result = dir + name;
    }
    return result;
}

QString InsertThousandsSeparators(const QString& digits, const QString& separator) {
    QString result = digits;
    // Goes from right to left, so insertions don't shift the places still to come: "1234567" turns
    // into "1234,567", then "1,234,567".
    for (qsizetype i = digits.size() - 3; i > 0; i -= 3)
        result.insert(i, separator);
    return result;
}

QString IntToStrThousands(int64_t value) {
    return InsertThousandsSeparators(QString::number(value), QLocale().groupSeparator());
}

}
