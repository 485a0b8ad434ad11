#include "codecs/xmp_properties.h"

#include <array>
#include <optional>

#include <QRegularExpression>
#include <QXmlStreamReader>

namespace pixolan {

namespace {

constexpr std::array<std::array<const char*, 2>, 6> Namespaces{{
    {"dc", "http://purl.org/dc/elements/1.1/"},
    {"exif", "http://ns.adobe.com/exif/1.0/"},
    {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
    {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
    {"tiff", "http://ns.adobe.com/tiff/1.0/"},
    {"xmp", "http://ns.adobe.com/xap/1.0/"},
}};

struct TPlace {
    qsizetype Start, End;         // an attribute with the space before it, or an element
    qsizetype TextStart, TextEnd; // within its quotes or tags
    bool IsAttribute;
};

// One after the other, as a text between quotes can look like a further one.
std::optional<TPlace> FindAttribute(const QString& packet, qsizetype tag, QStringView name) {
    static const QRegularExpression attribute(R"(\s([^\s=]+)\s*=\s*(["'])(.*?)\2)",
                                              QRegularExpression::DotMatchesEverythingOption);
    for (auto all = attribute.globalMatch(packet, tag); all.hasNext();)
        if (const auto found = all.next(); found.capturedView(1) == name)
            return TPlace{found.capturedStart(), found.capturedEnd(), found.capturedStart(3),
                          found.capturedEnd(3), true};
    return std::nullopt;
}

// A character for each byte. None where there is no such property: with a depth map there are millions.
QString LettersWith(const char* property, const QByteArray& packet) {
    const std::string_view bytes(packet.constData(), size_t(packet.size())), name(property);
    const bool isThere = bytes.find(name.substr(name.find(':') + 1)) != bytes.npos;
    return isThere ? QString::fromLatin1(packet) : QString();
}

// In place of what no XML may have, though some programs write it there: control characters and references to
// them, or the mark of a byte order before all.
QString Readable(QString packet) {
    if (packet.startsWith(QLatin1String("\xEF\xBB\xBF")))
        packet.replace(0, 3, "   ");
    for (QChar& letter : packet)
        if (letter == u'&' || (letter < u' ' && letter != u'\t' && letter != u'\n' && letter != u'\r'))
            letter = u' ';
    return packet;
}

std::optional<TPlace> Find(const QString& packet, const QString& property) {
    const QString prefix = property.section(':', 0, 0), name = property.section(':', 1);
    if (packet.isEmpty())
        return std::nullopt;
    QString space;
    const auto isSpace = [&](QStringView uri) { // some programs leave its last slash out
        return space.startsWith(uri) && space.size() - uri.size() <= 1;
    };
    QXmlStreamReader reader(Readable(packet));
    for (const auto& [usual, address] : Namespaces) {
        reader.addExtraNamespaceDeclaration({usual, address}); // some cameras forget them
        if (prefix == QLatin1String(usual))
            space = address;
    }
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement)
            continue;
        const qsizetype text = reader.characterOffset(), start = packet.lastIndexOf('<', text - 1);
        const QStringView in = reader.namespaceUri();
        if (in == u"adobe:ns:meta/" || in == u"http://www.w3.org/1999/02/22-rdf-syntax-ns#") {
            for (const QXmlStreamAttribute& each : reader.attributes())
                if (isSpace(each.namespaceUri()) && each.name() == name)
                    return FindAttribute(packet, start, each.qualifiedName());
            continue;
        }
        const bool isWanted = isSpace(in) && reader.name() == name;
        reader.skipCurrentElement();
        const qsizetype end = reader.characterOffset();
        if (isWanted && !reader.hasError())
            return TPlace{start, end, text,
                          end > text ? packet.lastIndexOf(QLatin1String("</"), end - 1) : end, false};
    }
    return std::nullopt;
}

// A list stays one. What a title is in other languages goes with the old one.
QString InFormOf(const QString& element, const QStringList& texts) {
    static const QRegularExpression start(R"(^\s*<(([\w.-]+):(Alt|Bag|Seq))(\s[^<>]*?)?/?>)");
    const auto found = start.match(element);
    if (!found.hasMatch() && texts.size() == 1)
        return texts[0];
    if (!found.hasMatch()) // the packet may have another name for RDF
        return InFormOf("<rdf:Bag xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"/>", texts);
    const QString list = found.captured(1), entry = found.captured(2) + ":li",
                  language = found.captured(3) == "Alt" ? " xml:lang=\"x-default\"" : "",
                  between = "</" + entry + "><" + entry + language + '>';
    return '<' + list + found.captured(4) + "><" + entry + language + '>' + texts.join(between) + "</" +
           entry + "></" + list + '>';
}

// Without what was said of the old text, such as its language.
QString NewElement(QString start, const QString& content) {
    static const QRegularExpression notes(R"(\s(?!xmlns)[^\s=]+\s*=\s*("[^"]*"|'[^']*'))"), end(R"([\s>])");
    start.chop(start.endsWith(QLatin1String("/>")) ? 2 : 1);
    start = start.remove(notes) + '>';
    return start + content + "</" + start.mid(1, start.indexOf(end) - 1) + '>';
}

}

QString XmpProperty(const QByteArray& packet, const char* property) {
    const QString text = LettersWith(property, packet);
    const std::optional<TPlace> place = Find(text, property);
    return place ? text.mid(place->TextStart, place->TextEnd - place->TextStart) : QString();
}

void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts) {
    const QString old = LettersWith(property, packet);
    const std::optional<TPlace> place = Find(old, property);
    if (!place)
        return;
    // Presentations break lines with one of these. With it, strict programs would read nothing of the packet.
    static const QRegularExpression notInXml(R"([\x00-\x08\x0B\x0C\x0E-\x1F\x{FFFE}\x{FFFF}])");
    QStringList escaped;
    for (QString text : texts)
        escaped +=
            QString::fromLatin1(text.replace(notInXml, " ").toHtmlEscaped().replace('\'', "&#39;").toUtf8());
    const auto part = [&](qsizetype from, qsizetype to) { return old.mid(from, to - from); };
    const QString start = part(place->Start, place->TextStart), text = part(place->TextStart, place->TextEnd);
    const QString fresh = texts.isEmpty()      ? QString()
                          : place->IsAttribute ? start + escaped.join("; ") + part(place->TextEnd, place->End)
                                               : NewElement(start, InFormOf(text, escaped));
    packet.replace(place->Start, place->End - place->Start, fresh.toLatin1());
}

}
