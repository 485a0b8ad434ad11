// The filter text of file dialogs: descriptions and masks in turn, separated by vertical bars, as in
// "JPEG (*.jpg)|*.jpg;*.jpeg|All files|*.*". Entries count from 1.
#pragma once

#include <QStringList>

namespace pixolan {

// The entries as Qt's dialogs take them.
QStringList ToNameFilters(const QString& filter);

// The entry that first mentions the extension (".jpg"); 1 when none does. Filters for opening mention each
// format twice in an entry for all of them: `ownEntry` finds the one that comes after.
int FindFilterIndexOfExt(const QString& filter, const QString& extension, bool ownEntry);

// The first extension of an entry, with its dot; empty when it takes any.
QString GetFilterExtension(const QString& filter, int index);

// The extension that a file name has, with its dot and in lower case. What follows a dot is one only when the
// filter names it: "Mr.Smith" and "v1.2 draft" have none. Nor has "photo.v2", although medical pictures may
// be called so.
QString ExtensionInFilter(const QString& fileName, const QString& filter);
// The name with `extension` (".png"), unless it has one already.
QString CompleteFileName(const QString& fileName, const QString& extension, const QString& filter);

}
