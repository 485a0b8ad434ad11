/*
 * Translates between file names and filter texts, in which entry n has its masks in field 2n - 1,
 * counted from 0. Searches for an extension run over the text as a whole and share one pattern
 * that ignores case.
 */
#include "platform/desktop/dialog_filter.h"

#include <QRegularExpression>

namespace pixolan {

// Matches whole extensions only: ".ps" is not found in ".psd".
static QRegularExpression WholeExtension(const QString& extension) {
    return QRegularExpression(QRegularExpression::escape(extension) + QStringLiteral("(?![\\w-])"),
                              QRegularExpression::CaseInsensitiveOption);
}

QStringList ToNameFilters(const QString& filter) {
    const QStringList fields = filter.split(QLatin1Char('|'));
    QStringList filters;
    // A last description without masks is left out.
    for (qsizetype i = 0; i + 1 < fields.size(); i += 2) {
        // Without "(*", indexOf gives -1, and left(-1) keeps the whole description.
        const QString description = fields[i].left(fields[i].indexOf(QLatin1String("(*"))).trimmed();
        QStringList masks = fields[i + 1].split(QLatin1Char(';'), Qt::SkipEmptyParts);
        masks.removeDuplicates();
        // For Qt "*.*" only matches names with a dot.
        masks.replaceInStrings(QStringLiteral("*.*"), QStringLiteral("*"));
        filters << QStringLiteral("%1 (%2)").arg(description, masks.join(QLatin1Char(' ')));
    }
    return filters;
}

int FindFilterIndexOfExt(const QString& filter, const QString& extension, bool ownEntry) {
    std::vector<qsizetype> places;
    for (auto found = WholeExtension(extension).globalMatch(filter); found.hasNext() && places.size() < 3;)
        places.push_back(found.next().capturedStart());
    if (extension.isEmpty() || places.empty())
        return 1;
    // In "All (*.png)|*.png|PNG (*.png)|*.png" the third match has two bars before it, which gives
    // entry 2 / 2 + 1 = 2; the first match has none and gives entry 1.
    const qsizetype place = ownEntry && places.size() == 3 ? places.back() : places.front();
    return int(filter.left(place).count(QLatin1Char('|')) / 2 + 1);
}

QString GetFilterExtension(const QString& filter, int index) {
    if (index <= 0)
        return {};
    // Entry 2 has its masks in field 3. There "*.jpg;*.jpeg" gives ".jpg", while "*.*" becomes
    // ".*", whose remaining star makes the result empty.
    QString mask =
        filter.section(QLatin1Char('|'), 2 * index - 1, 2 * index - 1).section(QLatin1Char(';'), 0, 0);
    if (mask.startsWith(QLatin1Char('*')))
        mask.remove(0, 1);
    return mask.contains(QLatin1Char('*')) ? QString() : mask.toLower();
}

QString ExtensionInFilter(const QString& fileName, const QString& filter) {
    // Only the extension is matched, as a pattern finds nothing in a name that isn't UTF-8.
    static const QRegularExpression Word(QStringLiteral("^\\.(?!v\\d+$)[\\w-]+$"),
                                         QRegularExpression::CaseInsensitiveOption);
    const qsizetype dot = fileName.lastIndexOf(QLatin1Char('.'));
    // A dot that begins the name, as in "/home/.png", starts no extension.
    const QString extension =
        dot > 0 && fileName[dot - 1] != QLatin1Char('/') ? fileName.mid(dot) : QString();
    const bool isNamed =
        Word.match(extension).hasMatch() && filter.contains(WholeExtension(QLatin1Char('*') + extension));
    return isNamed ? extension.toLower() : QString();
}

QString CompleteFileName(const QString& fileName, const QString& extension, const QString& filter) {
    if (extension.isEmpty() || !ExtensionInFilter(fileName, filter).isEmpty())
        return fileName;
    // "photo." becomes "photo.png", not "photo..png".
    return (fileName.endsWith(QLatin1Char('.')) ? fileName.chopped(1) : fileName) + extension;
}

}
