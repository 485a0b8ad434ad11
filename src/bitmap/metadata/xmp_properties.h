// Single properties of an XMP packet. The packet is changed in place: everything else in it keeps its bytes.
#pragma once

#include <vector>

#include <QStringList>

namespace pixolan {

// `property` has the usual prefix ("dc:title"), whatever prefix the packet uses. Only properties of the
// picture itself count, not those of pictures that it was made from. Returns the text as it is in the packet,
// or an empty text when the packet has none.
QString XmpProperty(const QByteArray& packet, const char* property);
// Writes the texts as entries of a list; in an attribute they are separated by semicolons. Without texts the
// property is removed. A property that the packet doesn't have isn't added.
void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts);

// For a property with parts of its own: returns the whole element as it is in the packet, or replaces it.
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
// Returns the element itself and all elements and attributes within it, ordered by their starts, or nothing
// for a damaged element.
std::vector<TXmpPart> XmpParts(const QString& element);

}
