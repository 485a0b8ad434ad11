// Splitting texts into lists.
#pragma once

#include <QStringList>

namespace pixolan {

// Splits a text at each of the characters of `delimiters`. "a,,b," has four pieces, the second and the last
// of them empty; an empty text has none.
class TPXStringSplitter {
public:
    enum TSpaces : uint8_t { KeepSpaces, BypassSpaces };
    TPXStringSplitter(const QString& text, const QString& delimiters, TSpaces spaces = KeepSpaces);

    int Count() const { return int(fStrings.size()); }
    const QStringList& Strings() const { return fStrings; }
    // Returns an empty text when there is no such piece.
    QString GetString(int index) const { return fStrings.value(index); }

private:
    QStringList fStrings;
};

}
