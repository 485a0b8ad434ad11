// The text forms of a dictionary.
#include <cmath>

#include "foundation/containers/dictionary.h"
#include "foundation/containers/dictionary_quoting.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

// Puts a backslash before each quote and leaves existing backslashes alone, in line with Parse,
// which keeps escapes as written.
QString Escaped(const QString& text) {
    QString result = text;
    return result.replace('"', QStringLiteral("\\\""));
}

// A backslash at the end would be read as an escape of the closing quote, so BackslashCode is put
// between them.
QString JSONText(const QString& text) {
    return '"' + Escaped(text) + (EndsInBackslash(text) ? BackslashCode : QLatin1String()) + '"';
}

// The parser reads a number without a full stop as a 32-bit integer, so larger numbers always get one.
QString JSONNumber(double value) {
    QString text = FloatToStrDot(value);
    const qsizetype exponent = text.indexOf('E');
    // The addition goes before an exponent: 1E20 becomes 1.0E20, and 3000000000 becomes
    // 3000000000.0. Small whole numbers such as 5 stay as they are and are read back as integers.
    if (!text.contains('.') && (exponent >= 0 || std::abs(value) > INT32_MAX))
        text.insert(exponent >= 0 ? exponent : text.size(), QStringLiteral(".0"));
    return text;
}

// Must be declared before the overload for values. A dictionary converts implicitly to a value, so
// without this line the call for a nested dictionary would pick the value overload again and
// recurse without end. The same holds for the XML and structure forms.
void DumpJSON(const TPXDictionary& dictionary, QString& out);

void DumpJSON(const TPXDictionaryValue& value, QString& out) {
    if (const QString* text = value.AsText()) {
        out += JSONText(*text);
    } else if (const double* number = value.AsDouble()) {
        out += JSONNumber(*number);
    } else if (const TPXDictionary* dictionary = value.AsDictionary()) {
        DumpJSON(*dictionary, out);
    } else if (const TPXDictionaryList* list = value.AsList()) {
        out += '[';
        for (const TPXDictionaryValue& item : *list) {
            // Recognises the first item by its address, so equal items are still separated.
            if (&item != &list->front())
                out += ',';
            DumpJSON(item, out);
        }
        out += ']';
    } else {
        // Integers and truth values are left, and their plain text serves as JSON without quotes.
        out += value.ToText();
    }
}

void DumpJSON(const TPXDictionary& dictionary, QString& out) {
    out += '{';
    bool first = true;
    dictionary.ForEach([&](const QString& key, const TPXDictionaryValue& value) {
        // The exchange yields true only at the first entry, so commas stand between entries and an
        // empty dictionary gives {}.
        if (!std::exchange(first, false))
            out += ',';
        out += JSONText(key) + ':';
        DumpJSON(value, out);
    });
    out += '}';
}

void DumpXML(const TPXDictionary& dictionary, QString& out);

void DumpXML(const TPXDictionaryValue& value, QString& out) {
    if (const TPXDictionary* dictionary = value.AsDictionary())
        DumpXML(*dictionary, out);
    else if (const TPXDictionaryList* list = value.AsList())
        for (const TPXDictionaryValue& item : *list)
            DumpXML(item, out);
    else
        out += value.AsText() ? Escaped(*value.AsText()) : value.ToText();
}

// Writes the elements one after another with no element around them all. An empty dictionary adds
// nothing between the tags of its own element.
void DumpXML(const TPXDictionary& dictionary, QString& out) {
    dictionary.ForEach([&](const QString& key, const TPXDictionaryValue& value) {
        const QString name = Escaped(key);
        out += '<' + name + '>';
        DumpXML(value, out);
        out += QStringLiteral("</") + name + '>';
    });
}

void DumpLine(int indent, const QString& text, QString& out) {
    out += QString(indent, ' ') + text + QStringLiteral("\r\n");
}

void DumpStructure(const TPXDictionary& dictionary, int indent, QString& out);

void DumpStructure(const TPXDictionaryValue& value, int indent, QString& out) {
    // Covers the kinds that fit one line; dictionaries and lists put their contents on lines of
    // their own.
    auto line = [&](const char* name, const QString& text) {
        DumpLine(indent, QStringLiteral("TPXDictionaryValue%1(").arg(QLatin1String(name)) + text + ')', out);
    };
    if (const TPXDictionary* dictionary = value.AsDictionary()) {
        DumpLine(indent, QStringLiteral("TPXDictionary("), out);
        DumpStructure(*dictionary, indent + 2, out);
        DumpLine(indent, QStringLiteral(")"), out);
    } else if (const TPXDictionaryList* list = value.AsList()) {
        DumpLine(indent, QStringLiteral("TObjectList("), out);
        for (const TPXDictionaryValue& item : *list)
            DumpStructure(item, indent + 2, out);
        DumpLine(indent, QStringLiteral(")"), out);
    } else if (const QString* text = value.AsText()) {
        line("WideString", '"' + Escaped(*text) + '"');
    } else {
        // Dictionaries, lists and texts have been dealt with, so what is neither integer nor
        // double is a truth value.
        line(value.AsInteger() ? "Integer" : value.AsDouble() ? "Double" : "Boolean", value.ToText());
    }
}

void DumpStructure(const TPXDictionary& dictionary, int indent, QString& out) {
    // Each level of nesting adds four blanks: a key at 0 has its dictionary at 2, and the keys in
    // that are at 4.
    dictionary.ForEach([&](const QString& key, const TPXDictionaryValue& value) {
        DumpLine(indent, '"' + Escaped(key) + QStringLiteral("\":"), out);
        DumpStructure(value, indent + 2, out);
    });
}

}

// Each form appends to the one string that is passed down through all levels, so nested parts
// needn't be joined afterwards.
QString TPXDictionary::Dump(TPXDictionaryParserLang language) const {
    QString out;
    if (language == pxplJSON)
        DumpJSON(*this, out);
    else if (language == pxplXML)
        DumpXML(*this, out);
    else
        DumpStructure(*this, 0, out);
    return out;
}

}
