#include "layers/svg/svg_document.h"

#include <QRegularExpression>
#include <QXmlStreamReader>

namespace pixolan {

namespace {

// Far deeper than drawings are, and shallow enough for everything that descends by calling itself.
constexpr size_t kDeepest = 256;

bool Describes(const TSVGElement& element) {
    return element.Name == u"title" || element.Name == u"desc";
}

bool IsElement(const TSVGElement& node) {
    return !node.Name.isEmpty() && node.Name[0] != u'!' && node.Name[0] != u'?';
}

// Comments that hold two hyphens in a row are emptied.
QString WithSoundComments(QStringView text) {
    QString sound;
    for (qsizetype start, end;
         (start = text.indexOf(u"<!--")) >= 0 && (end = text.indexOf(u"-->", start + 4)) >= 0;) {
        const bool isSound = text.indexOf(u"--", start + 4) == end;
        sound.append(text.first(isSound ? end : start + 4)).append(u"-->");
        text = text.sliced(end + 3);
    }
    return sound.append(text);
}

// A reference to half a character becomes that half, and joins the other.
QString WithWholeCharacters(const QString& text) {
    const QRegularExpression half(QStringLiteral("&#x([dD][89a-fA-F][[:xdigit:]]{2});"));
    QString whole;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : half.globalMatch(text)) {
        whole.append(QStringView(text).sliced(done, match.capturedStart() - done));
        whole.append(QChar(match.capturedView(1).toUShort(nullptr, 16)));
        done = match.capturedEnd();
    }
    return whole.append(QStringView(text).sliced(done));
}

// What XML forbids, and programs write that put their files together as plain text.
QString Repaired(QString text) {
    text.removeIf([](QChar c) { return c < u' ' && c != u'\t' && c != u'\n' && c != u'\r'; });
    text.replace(QRegularExpression(QStringLiteral("&(?!#?\\w+;)")), QStringLiteral("&amp;"));
    text.replace(QLatin1String("&nbsp;"), QLatin1String("&#160;"));
    return WithWholeCharacters(WithSoundComments(text));
}

}

QStringView TSVGElement::Attribute(QStringView name) const {
    for (const auto& [key, value] : Attributes)
        if (key == name)
            return QStringView(value).trimmed();
    return {};
}

QStringView TSVGElement::Href() const {
    const QStringView plain = Attribute(u"href");
    return plain.isEmpty() ? Attribute(u"xlink:href") : plain;
}

const TSVGElement* TSVGElement::Child(QStringView name) const {
    for (const TSVGElement& child : Children)
        if (child.Name == name)
            return &child;
    return nullptr;
}

QString TSVGElement::InnerText() const {
    QString text;
    for (const TSVGElement& child : Children)
        if (!Describes(child))
            text += child.Name.isEmpty() ? child.Text : child.InnerText();
    return text;
}

QString TSVGElement::Title() const {
    for (const char16_t* name : {u"title", u"desc"})
        if (const TSVGElement* child = Child(name))
            if (const QString text = child->InnerText().trimmed(); !text.isEmpty())
                return text;
    return {};
}

TSVGDocument::TSVGDocument(const QString& text) : fText(text.trimmed()) {
    Read();
    if (fError.isEmpty())
        return;
    if (QString repaired = Repaired(fText); repaired != fText) {
        fText = std::move(repaired);
        Read();
    }
}

void TSVGDocument::Read() {
    fTop = {};
    QXmlStreamReader reader(fText);
    reader.setNamespaceProcessing(false);
    std::vector<TSVGElement*> open{&fTop};
    while (!reader.atEnd()) {
        std::vector<TSVGElement>& siblings = open.back()->Children;
        switch (reader.readNext()) {
        case QXmlStreamReader::StartElement: {
            TSVGElement& element = siblings.emplace_back(TSVGElement{reader.qualifiedName().toString()});
            const QXmlStreamAttributes attributes = reader.attributes();
            element.Attributes.reserve(size_t(attributes.size()));
            for (const QXmlStreamAttribute& attribute : attributes)
                element.Attributes.emplace_back(attribute.qualifiedName().toString(),
                                                attribute.value().toString());
            // No value holds a less-than sign.
            element.End = std::clamp<qsizetype>(reader.characterOffset(), 1, fText.size());
            element.Start = fDeclaresEntities ? element.End : fText.lastIndexOf(u'<', element.End - 1);
            open.push_back(&element);
            if (open.size() > kDeepest)
                reader.raiseError(QStringLiteral("Elements are nested too deeply"));
            break;
        }
        case QXmlStreamReader::EndElement:
            open.pop_back();
            if (open.size() == 1) {
                fError.clear();
                return;
            }
            break;
        case QXmlStreamReader::Characters:
            siblings.push_back({.Name = {}, .Text = reader.text().toString()});
            break;
        case QXmlStreamReader::Comment:
            siblings.push_back({.Name = QStringLiteral("!--"), .Text = reader.text().toString()});
            break;
        case QXmlStreamReader::StartDocument:
            if (!reader.documentVersion().isEmpty())
                siblings.push_back({.Name = QStringLiteral("?xml"), .End = fText.indexOf(u'>') + 1});
            break;
        case QXmlStreamReader::DTD:
            fDeclaresEntities = !reader.entityDeclarations().isEmpty();
            break;
        default:
            break;
        }
    }
    fError = reader.errorString();
}

const TSVGElement& TSVGDocument::Root() const {
    return !Nodes().empty() && IsElement(Nodes().back()) ? Nodes().back() : fTop;
}

void TSVGDocument::IndexIds(const TSVGElement& element) const {
    if (const QStringView id = element.Attribute(u"id"); !id.isEmpty() && !fIds.contains(id))
        fIds.insert(id, &element);
    for (const TSVGElement& child : element.Children)
        IndexIds(child);
}

const TSVGElement* TSVGDocument::FindSVGElementById(QStringView id) const {
    if (!std::exchange(fHasIds, true))
        IndexIds(fTop);
    return fIds.value(id);
}

QString TSVGDocument::StartTag(const TSVGElement& element) const {
    if (element.Start >= 0 && element.End > element.Start)
        return fText.mid(element.Start, element.End - element.Start);
    // The text itself names entities that only the document knows.
    QString tag = u'<' + element.Name;
    for (const auto& [name, value] : element.Attributes)
        tag += u' ' + name + QLatin1String("=\"") + value.toHtmlEscaped() + u'"';
    return tag + u'>';
}

QString TSVGDocument::Content(const TSVGElement& element) const {
    if (element.Name.isEmpty())
        return element.Text.toHtmlEscaped();
    if (element.Name == u"!--")
        return QLatin1String("<!--") + element.Text + QLatin1String("-->");
    QString content = StartTag(element);
    if (!IsElement(element) || content.endsWith(u"/>"))
        return content;
    for (const TSVGElement& child : element.Children)
        if (!Describes(child))
            content += Content(child);
    return content + QLatin1String("</") + element.Name + u'>';
}

QString GetSVGAttribute(const QString& element, QStringView name) {
    return TSVGDocument(element).Root().Attribute(name).toString();
}

QString GetSVGInnerText(const QString& element) {
    return TSVGDocument(element).Root().InnerText();
}

}
