#include "bitmap/metadata/xmp_properties.h"

#include <algorithm>
#include <array>
#include <optional>

#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <QXmlStreamReader>

#include "platform/budget.h"
#include "platform/text/xml_tags.h"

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

// Returns the name with its usual prefix, or an empty text for a property of another program.
QString UsualName(QStringView space, QStringView name) {
    for (const auto& [prefix, address] : Namespaces) {
        const QLatin1String whole(address);
        // Some programs leave out the last slash.
        if (whole.startsWith(space) && whole.size() - space.size() <= 1)
            return QLatin1String(prefix) + u':' + name.toString();
    }
    return {};
}

// Returns the attributes of a tag. They are matched one after the other, because a text between quotes can
// look like another attribute.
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

// Replaces what XML doesn't allow but some programs write: control characters and references to them, and a
// byte order mark at the beginning.
QString Readable(QString packet) {
    if (packet.startsWith(QLatin1String("\xEF\xBB\xBF")))
        packet.replace(0, 3, "   ");
    for (QChar& letter : packet)
        if (letter == u'&' || (letter < u' ' && letter != u'\t' && letter != u'\n' && letter != u'\r'))
            letter = u' ';
    return packet;
}

// The places of a packet's properties, by their usual names. The packet is read as Latin 1, so a letter is a
// byte.
class TXmpIndex {
public:
    explicit TXmpIndex(const QByteArray& packet);

    const TXmpPlace* Find(const char* property) const {
        const auto found = fPlaces.constFind(QLatin1String(property));
        return found == fPlaces.cend() ? nullptr : &*found;
    }
    // Called when the property moves to another place, or disappears with `nullopt`. Adjusts the places after
    // it. Returns false when the packet has to be read again.
    bool Move(const char* property, const std::optional<TXmpPlace>& place);

private:
    // Of several properties with the same name, the first one counts.
    void Add(const QString& name, const TXmpPlace& place) {
        constexpr qsizetype most = 10'000; // the standards know some hundred
        if (fPlaces.contains(name))
            fRepeated.insert(name);
        else if (!name.isEmpty() && fPlaces.size() < most)
            fPlaces.insert(name, place);
    }

    QHash<QString, TXmpPlace> fPlaces;
    QSet<QString> fRepeated;
};

TXmpIndex::TXmpIndex(const QByteArray& packet) {
    const QString text = Readable(QString::fromLatin1(packet));
    if (!TBudget(ReadingSteps, text.size()).Take(ComparedXmlAttributes(text)))
        return;
    QXmlStreamReader reader(text);
    for (const auto& [usual, address] : Namespaces)
        reader.addExtraNamespaceDeclaration({usual, address}); // some cameras forget them
    while (!reader.atEnd()) {
        if (reader.readNext() != QXmlStreamReader::StartElement)
            continue;
        const qsizetype start = text.lastIndexOf('<', reader.characterOffset() - 1),
                        behind = reader.characterOffset();
        const QStringView in = reader.namespaceUri();
        if (in == u"adobe:ns:meta/" || in == u"http://www.w3.org/1999/02/22-rdf-syntax-ns#") {
            QHash<QString, QString> names;
            for (const QXmlStreamAttribute& each : reader.attributes())
                if (const QString name = UsualName(each.namespaceUri(), each.name()); !name.isEmpty())
                    names[each.qualifiedName().toString()] = name;
            if (!names.isEmpty())
                for (const TXmpPart& attribute : AttributesOf(text, start, behind))
                    Add(names.value(attribute.Name), attribute);
            continue;
        }
        const QString name = UsualName(in, reader.name());
        reader.skipCurrentElement();
        const qsizetype end = reader.characterOffset();
        if (!reader.hasError())
            Add(name, {start, end, behind,
                       end > behind ? text.lastIndexOf(QLatin1String("</"), end - 1) : end, false});
    }
}

bool TXmpIndex::Move(const char* property, const std::optional<TXmpPlace>& place) {
    const QString name = QLatin1String(property);
    const TXmpPlace old = fPlaces.take(name);
    const qsizetype longer = (place ? place->End : old.Start) - old.End;
    for (TXmpPlace& other : fPlaces)
        if (other.Start >= old.End)
            for (qsizetype TXmpPlace::*part :
                 {&TXmpPlace::Start, &TXmpPlace::End, &TXmpPlace::TextStart, &TXmpPlace::TextEnd})
                other.*part += longer;
    if (place)
        fPlaces.insert(name, *place);
    return place || !fRepeated.contains(name);
}

// The packets that were last searched. Most searches alternate between the old and the new packet, and all
// pages of a document may have the same one.
class TKnownPackets {
public:
    std::optional<TXmpPlace> Find(const QByteArray& packet, const char* property) {
        // Searching for the name first saves reading a packet with a depth map, which has millions of
        // letters.
        const std::string_view bytes(packet.constData(), size_t(packet.size())), name(property);
        if (bytes.find(name.substr(name.find(':') + 1)) == bytes.npos)
            return std::nullopt;
        const TXmpPlace* const place = IndexOf(packet).Find(property);
        return place ? std::optional(*place) : std::nullopt;
    }

    // `place` is where the property was found.
    void Replace(QByteArray& packet, const char* property, const TXmpPlace& place, const QByteArray& fresh) {
        TXmpIndex index = IndexOf(packet);
        packet.replace(place.Start, place.End - place.Start, fresh);
        if (index.Move(property, PlaceOf(fresh, place)))
            Remember({KeyOf(packet), std::move(index)});
    }

private:
    using TKey = std::pair<qsizetype, size_t>; // size and hash
    struct TKnown {
        TKey Key;
        TXmpIndex Index;
    };

    static TKey KeyOf(const QByteArray& packet) {
        return {packet.size(), qHash(packet, size_t(QHashSeed::globalSeed()))};
    }

    const TXmpIndex& IndexOf(const QByteArray& packet) {
        const TKey key = KeyOf(packet);
        const auto known = std::ranges::find(fKnown, key, &TKnown::Key);
        if (known == fKnown.end())
            return Remember({key, TXmpIndex(packet)});
        std::rotate(fKnown.begin(), known, known + 1);
        return fKnown.front().Index;
    }

    const TXmpIndex& Remember(TKnown packet) {
        constexpr size_t most = 4;
        fKnown.insert(fKnown.begin(), std::move(packet));
        if (fKnown.size() > most)
            fKnown.pop_back();
        return fKnown.front().Index;
    }

    static std::optional<TXmpPlace> PlaceOf(const QByteArray& fresh, const TXmpPlace& old) {
        if (fresh.isEmpty())
            return std::nullopt;
        const qsizetype end = old.Start + fresh.size();
        if (old.IsAttribute)
            return TXmpPlace{old.Start, end, old.TextStart, end - (old.End - old.TextEnd), true};
        const qsizetype text = old.Start + fresh.indexOf('>') + 1;
        return TXmpPlace{old.Start, end, text, std::max(text, old.Start + fresh.lastIndexOf("</")), false};
    }

    std::vector<TKnown> fKnown; // the last one first
};

TKnownPackets& KnownPackets() {
    static thread_local TKnownPackets packets;
    return packets;
}

// A list stays a list. Translations of an old title are removed with it.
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

// Leaves out attributes that described the old text, such as its language.
QString NewElement(QString start, const QString& content) {
    static const QRegularExpression notes(R"(\s(?!xmlns)[^\s=]+\s*=\s*("[^"]*"|'[^']*'))"), end(R"([\s>])");
    start.chop(start.endsWith(QLatin1String("/>")) ? 2 : 1);
    start = start.remove(notes) + '>';
    return start + content + "</" + start.mid(1, start.indexOf(end) - 1) + '>';
}

}

QString XmpProperty(const QByteArray& packet, const char* property) {
    const std::optional<TXmpPlace> place = KnownPackets().Find(packet, property);
    return place ? QString::fromLatin1(packet.mid(place->TextStart, place->TextEnd - place->TextStart))
                 : QString();
}

void SetXmpProperty(QByteArray& packet, const char* property, const QStringList& texts) {
    const std::optional<TXmpPlace> place = KnownPackets().Find(packet, property);
    if (!place)
        return;
    // Text from presentations may have these characters as line breaks. Strict programs would reject the
    // whole packet because of them.
    static const QRegularExpression notInXml(R"([\x00-\x08\x0B\x0C\x0E-\x1F\x{FFFE}\x{FFFF}])");
    QStringList escaped;
    for (QString text : texts)
        escaped +=
            QString::fromLatin1(text.replace(notInXml, " ").toHtmlEscaped().replace('\'', "&#39;").toUtf8());
    const auto part = [&](qsizetype from, qsizetype to) {
        return QString::fromLatin1(packet.mid(from, to - from));
    };
    const QString start = part(place->Start, place->TextStart), text = part(place->TextStart, place->TextEnd);
    const QString fresh = texts.isEmpty()      ? QString()
                          : place->IsAttribute ? start + escaped.join("; ") + part(place->TextEnd, place->End)
                                               : NewElement(start, InFormOf(text, escaped));
    KnownPackets().Replace(packet, property, *place, fresh.toLatin1());
}

QString XmpElement(const QByteArray& packet, const char* property) {
    const std::optional<TXmpPlace> place = KnownPackets().Find(packet, property);
    return place && !place->IsAttribute
               ? QString::fromLatin1(packet.mid(place->Start, place->End - place->Start))
               : QString();
}

void SetXmpElement(QByteArray& packet, const char* property, const QString& element) {
    if (const auto place = KnownPackets().Find(packet, property); place && !place->IsAttribute)
        KnownPackets().Replace(packet, property, *place, element.toLatin1());
}

std::vector<TXmpPart> XmpParts(const QString& element) {
    const auto bare = [](QStringView name) { return name.mid(name.indexOf(':') + 1).toString(); };
    std::vector<TXmpPart> parts;
    std::vector<size_t> open;
    QXmlStreamReader reader(Readable(element));
    reader.setNamespaceProcessing(false); // the prefixes are declared outside of the element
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
