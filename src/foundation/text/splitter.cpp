#include "foundation/text/splitter.h"

namespace pixolan {

TPXStringSplitter::TPXStringSplitter(const QString& text, const QString& delimiters, TSpaces spaces) {
    // Blanks may be delimiters themselves, so those at the ends are removed first.
    QString rest = spaces == BypassSpaces ? text.trimmed() : text;
    if (rest.isEmpty())
        return;
    qsizetype start = 0;
    for (qsizetype at = 0; at <= rest.size(); ++at) {
        if (at < rest.size() && !delimiters.contains(rest[at]))
            continue;
        QString piece = rest.mid(start, at - start);
        fStrings.append(spaces == BypassSpaces ? piece.trimmed() : piece);
        start = at + 1;
        if (spaces == BypassSpaces && at < rest.size()) {
            while (start < rest.size() && rest[start].isSpace())
                ++start;
            at = start - 1;
        }
    }
}

}
