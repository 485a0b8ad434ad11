// The filter text of file dialogs: descriptions and masks in turn, separated by vertical bars, as in
// "JPEG (*.jpg)|*.jpg;*.jpeg|All files|*.*". Entries count from 1.
#pragma once

#include <QStringList>

namespace pixolan {

// Returns the entries in the form that Qt's dialogs take.
QStringList ToNameFilters(const QString& filter);

// Returns the first entry that mentions the extension (".jpg"); 1 when none does. Filters for opening also
// have an entry for all formats, which mentions each extension twice: `ownEntry` finds the format's own entry
// after it.
int FindFilterIndexOfExt(const QString& filter, const QString& extension, bool ownEntry);

// Returns the first extension of an entry, with its dot; empty when the entry takes any file.
QString GetFilterExtension(const QString& filter, int index);

// Returns the extension of a file name, with its dot and in lower case. The text after the last dot counts as
// extension only when the filter names it: "Mr.Smith" and "v1.2 draft" have none. "photo.v2" has none either,
// although some medical pictures have this extension.
QString ExtensionInFilter(const QString& fileName, const QString& filter);
// Appends `extension` (".png") to the name, unless it has one already.
QString CompleteFileName(const QString& fileName, const QString& extension, const QString& filter);

}
