// Single properties of an XMP packet, which is changed in place: all else in it keeps its bytes.
#pragma once

#include <vector>

#include <QStringList>

namespace pixolan {

// `property` has the usual prefix ("dc:title"), whichever the packet gives it. Only what is said of the
// picture itself counts, and not of those that it was put together from. The text is as it stands in the
// packet; empty where that has none.
QString XmpProperty(const QByteArray& packet, const char* property);
// Entries of a list, or parted by semicolons where there is none. No text takes the property out. One that
// the packet doesn't have isn't added.
void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts);

// One with parts of its own: the whole element as it stands in the packet, and another in its place.
QString XmpElement(const QByteArray& packet, const char* property);
void SetXmpElement(QByteArray& packet, const char* property, const QString& element);

struct TXmpPlace {
    qsizetype Start, End;         // an attribute with the space before it, or an element
    qsizetype TextStart, TextEnd; // within its quotes or tags
    bool IsAttribute;
};
struct TXmpPart : TXmpPlace {
    QString Name; // without a prefix
};
// The element itself, and all elements and attributes within it, by their starts. None where it is damaged.
std::vector<TXmpPart> XmpParts(const QString& element);

}
