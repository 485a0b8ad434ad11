// Single properties of an XMP packet, which is changed in place: all else in it keeps its bytes.
#pragma once

#include <QStringList>

namespace pixolan {

// `property` has the usual prefix ("dc:title"), whichever the packet gives it. Only what is said of the
// picture itself counts, and not of those that it was put together from. The text is as it stands in the
// packet; empty where that has none.
QString XmpProperty(const QByteArray& packet, const char* property);
// Entries of a list, or parted by semicolons where there is none. No text takes the property out. One that
// the packet doesn't have isn't added.
void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts);

}
