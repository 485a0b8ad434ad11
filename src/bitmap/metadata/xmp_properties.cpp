#include "bitmap/metadata/xmp_properties.h"

#include <array>
#include <optional>

#include <QRegularExpression>
#include <QXmlStreamReader>

namespace pixolan {

namespace {

constexpr std::array<std::array<const char*, 2>, 8> Namespaces{{
    {"dc", "http://purl.org/dc/elements/1.1/"},
    {"exif", "http://ns.adobe.com/exif/1.0/"},
    {"MicrosoftPhoto", "http://ns.microsoft.com/photo/1.0/"},
    {"MP", "http://ns.microsoft.com/photo/1.2/"},
    {"mwg-rs", "http://www.metadataworkinggroup.com/schemas/regions/"},
    {"photoshop", "http://ns.adobe.com/photoshop/1.0/"},
    {"tiff", "http://ns.adobe.com/tiff/1.0/"},
    {"xmp", "http://ns.adobe.com/xap/1.0/"},
}};

// Those of a tag, one after the other, as a text between quotes can look like a further one.
std::vector<TXmpPart> AttributesOf(const QString& packet, qsizetype tag, qsizetype end) {
    static const QRegularExpression attribute(R"(\s([^\s=]+)\s*=\s*(["'])(.*?)\2)",
                                              QRegularExpression::DotMatchesEverythingOption);
    std::vector<TXmpPart> parts;
    for (auto all = attribute.globalMatch(packet.mid(tag, end - tag)); all.hasNext();) {
        const auto found = all.next();
        parts.push_back({{tag + found.capturedStart(), tag + found.capturedEnd(),
                          tag + found.capturedStart(3), tag + found.capturedEnd(3), true},
                         found.captured(1)});
    }
    return parts;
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

// The parser compares each attribute of a tag with all others: a hundred thousand would take it minutes.
bool HasEndlessTag(const QString& packet) {
    constexpr int Most = 5000;
    int count = 0;
    bool isNext = false; // behind an equals sign
    for (const QChar letter : packet) {
        if (letter == u'<')
            count = 0;
        if (isNext && (letter == u'"' || letter == u'\'') && ++count > Most)
            return true;
        isNext = letter == u'=' || (isNext && letter.isSpace());
    }
    return false;
}

std::optional<TXmpPlace> Find(const QString& packet, const QString& property) {
    const QString prefix = property.section(':', 0, 0), name = property.section(':', 1);
    if (packet.isEmpty() || HasEndlessTag(packet))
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
                    for (const TXmpPart& attribute : AttributesOf(packet, start, text))
                        if (attribute.Name == each.qualifiedName())
                            return attribute;
            continue;
        }
        const bool isWanted = isSpace(in) && reader.name() == name;
        reader.skipCurrentElement();
        const qsizetype end = reader.characterOffset();
        if (isWanted && !reader.hasError())
            return TXmpPlace{start, end, text,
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
    const std::optional<TXmpPlace> place = Find(text, property);
    return place ? text.mid(place->TextStart, place->TextEnd - place->TextStart) : QString();
}

void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts) {
    const QString old = LettersWith(property, packet);
    const std::optional<TXmpPlace> place = Find(old, property);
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

QString XmpElement(const QByteArray& packet, const char* property) {
    const QString text = LettersWith(property, packet);
    const std::optional<TXmpPlace> place = Find(text, property);
    return place && !place->IsAttribute ? text.mid(place->Start, place->End - place->Start) : QString();
}

void SetXmpElement(QByteArray& packet, const char* property, const QString& element) {
    if (const auto place = Find(LettersWith(property, packet), property); place && !place->IsAttribute)
        packet.replace(place->Start, place->End - place->Start, element.toLatin1());
}

std::vector<TXmpPart> XmpParts(const QString& element) {
    const auto bare = [](QStringView name) { return name.mid(name.indexOf(':') + 1).toString(); };
    std::vector<TXmpPart> parts;
    std::vector<size_t> open;
    QXmlStreamReader reader(Readable(element));
    reader.setNamespaceProcessing(false); // its prefixes are declared before it
    while (!reader.atEnd()) {
        reader.readNext();
        const qsizetype at = reader.characterOffset();
        if (reader.isStartElement()) {
            const qsizetype start = element.lastIndexOf('<', at - 1);
            open.push_back(parts.size());
            parts.push_back({{start, at, at, at, false}, bare(reader.qualifiedName())});
            for (TXmpPart& attribute : AttributesOf(element, start, at)) {
                attribute.Name = bare(attribute.Name);
                parts.push_back(std::move(attribute));
            }
        } else if (reader.isEndElement()) {
            TXmpPart& part = parts[open.back()];
            open.pop_back();
            part.End = at;
            if (at > part.TextStart)
                part.TextEnd = element.lastIndexOf(QLatin1String("</"), at - 1);
        }
    }
    return reader.hasError() ? std::vector<TXmpPart>() : parts;
}

}
