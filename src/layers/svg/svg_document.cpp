/*
 * Reads the text of an SVG drawing into a tree of elements, and writes elements back as text.
 * Texts, comments and the XML declaration are nodes of the same tree, told apart by names that no
 * element can have. Reading happens in the constructor, with a second attempt on repaired text if
 * the first fails. Style sheets and picture groups can then be worked into the tree. Tags that are
 * unchanged since reading are copied from the stored text by their offsets, and others are rebuilt
 * from their attributes. Packed files have to be unpacked before they are read.
 */
#include "layers/svg/svg_document.h"

#include <QRegularExpression>
#include <QXmlStreamReader>

#include "foundation/storage/zlib_streams.h"
#include "layers/svg/svg_style_sheet.h"
#include "platform/files/streams.h"
#include "platform/text/xml_tags.h"

namespace pixolan {

namespace {

// Much deeper than real drawings, but shallow enough for recursive functions.
constexpr size_t Deepest = 256;

bool Describes(const TSVGElement& element) {
    return element.Name == u"title" || element.Name == u"desc";
}

// Text nodes have an empty name, comments begin with an exclamation mark and the XML declaration
// with a question mark. The top node above the root has no name either.
bool IsElement(const TSVGElement& node) {
    return !node.Name.isEmpty() && node.Name[0] != u'!' && node.Name[0] != u'?';
}

// Converts the names that SVG knows to their usual form, whatever prefixes the file uses.
class TPrefixes {
public:
    // An empty prefix and a null one differ here: empty drops the prefix of SVG names, while null
    // makes Usual leave the name as it is. With svg declared for the SVG namespace, svg:rect
    // becomes rect.
    void Declare(const QXmlStreamAttributes& attributes) {
        for (const QXmlStreamAttribute& attribute : attributes)
            if (attribute.qualifiedName().startsWith(u"xmlns:"))
                fUsual[attribute.qualifiedName().mid(6).toString()] =
                    attribute.value() == u"http://www.w3.org/2000/svg"     ? QStringLiteral("")
                    : attribute.value() == u"http://www.w3.org/1999/xlink" ? QStringLiteral("xlink:")
                                                                           : QString();
    }

    QString Usual(QStringView name) const {
        const qsizetype colon = name.indexOf(u':');
        const QString prefix = colon < 0 ? QString() : fUsual.value(name.first(colon).toString());
        return prefix.isNull() ? name.toString() : prefix + name.sliced(colon + 1).toString();
    }

private:
    QHash<QString, QString> fUsual; // null for other namespaces
};

// Empties comments that contain two successive hyphens.
QString WithSoundComments(QStringView text) {
    QString sound;
    for (qsizetype start, end;
         (start = text.indexOf(u"<!--")) >= 0 && (end = text.indexOf(u"-->", start + 4)) >= 0;) {
        // The comment is sound if its first pair of hyphens is the one that closes it. In "<!-- a
        // -- b -->" an earlier pair is found, so only "<!---->" remains.
        const bool isSound = text.indexOf(u"--", start + 4) == end;
        sound.append(text.first(isSound ? end : start + 4)).append(u"-->");
        text = text.sliced(end + 3);
    }
    return sound.append(text);
}

// Replaces references to the two halves of a surrogate pair by the character.
QString WithWholeCharacters(const QString& text) {
    const QRegularExpression half(QStringLiteral("&#x([dD][89a-fA-F][[:xdigit:]]{2});"));
    QString whole;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : half.globalMatch(text)) {
        whole.append(QStringView(text).sliced(done, match.capturedStart() - done));
        // Each half is added as one UTF-16 unit, so D83D followed by DE00 forms a single character
        // again. XML allows no references to the halves themselves.
        whole.append(QChar(match.capturedView(1).toUShort(nullptr, 16)));
        done = match.capturedEnd();
    }
    return whole.append(QStringView(text).sliced(done));
}

// Repairs what XML forbids, but programs write that create their files as plain text.
QString Repaired(QString text) {
    text.removeIf([](QChar c) { return c < u' ' && c != u'\t' && c != u'\n' && c != u'\r'; });
    // Escapes an ampersand that begins no reference: "A & B" becomes "A &amp; B", but "&lt;"
    // stays.
    text.replace(QRegularExpression(QStringLiteral("&(?!#?\\w+;)")), QStringLiteral("&amp;"));
    // XML doesn't predefine this HTML entity, so the reader would report an error.
    text.replace(QLatin1String("&nbsp;"), QLatin1String("&#160;"));
    return WithWholeCharacters(WithSoundComments(text));
}

}

// The result is a view into the element's own string, so it must not outlive the attribute. A
// missing attribute gives a null view.
QStringView TSVGElement::Attribute(QStringView name) const {
    for (const auto& [key, value] : Attributes)
        if (key == name)
            return QStringView(value).trimmed();
    return {};
}

// The attribute no longer needs its prefix, but old documents have it.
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

qsizetype TSVGElement::Characters() const {
    qsizetype characters = 0;
    for (const auto& attribute : Attributes)
        characters += attribute.second.size();
    return characters;
}

QString TSVGElement::InnerText() const {
    QString text;
    // A lambda can't name itself, so it gets itself as an argument to recurse.
    const auto add = [&](const auto& self, const TSVGElement& element) -> void {
        for (const TSVGElement& child : element.Children)
            if (child.Name.isEmpty())
                text += child.Text;
            else if (!Describes(child))
                self(self, child);
    };
    add(add, *this);
    return text;
}

// A blank title doesn't count, so the description is used instead.
QString TSVGElement::Title() const {
    for (const char16_t* name : {u"title", u"desc"})
        if (const TSVGElement* child = Child(name))
            if (const QString text = child->InnerText().trimmed(); !text.isEmpty())
                return text;
    return {};
}

// A negative countedSize stands for the length of the trimmed text. The initializers build on each
// other, so the class must declare fText, fCountedSize and fWork in this order.
TSVGDocument::TSVGDocument(const QString& text, std::function<bool()> goesOn, int64_t countedSize)
    : fText(text.trimmed()), fCountedSize(countedSize < 0 ? fText.size() : countedSize),
      fWork(ReadingSteps, fCountedSize, std::move(goesOn)) {
    try {
        Read();
        // Repairs are tried only after a failure, so text that can be read stays exactly as
        // written.
        if (fError.isEmpty())
            return;
        if (QString repaired = Repaired(fText); repaired != fText) {
            // The offsets in the elements refer to fText, so the repaired text has to replace it
            // before the second reading. If the repair changes nothing, the first error stays.
            fText = std::move(repaired);
            Read();
        }
    } catch (const EPlatformError& error) {
        fError = error.Text();
    }
}

void TSVGDocument::Read() {
    constexpr int stepsOfPiece = 150, stepsOfLetter = 5; // entities can multiply the letters
    // Drops what a failed first reading has left.
    fTop = {};
    fWork.Take(ComparedXmlAttributes(fText));
    QXmlStreamReader reader(fText);
    // Without namespace processing, undeclared prefixes are no error, and the xmlns declarations
    // arrive as attributes, where TPrefixes finds them.
    reader.setNamespaceProcessing(false);
    TPrefixes prefixes;
    // Holds the path from the top node to the innermost open element. Nodes are added only to the
    // innermost one, so a growing vector moves closed elements but none that this path points to.
    std::vector<TSVGElement*> open{&fTop};
    while (!reader.atEnd()) {
        fWork.Take(stepsOfPiece);
        std::vector<TSVGElement>& siblings = open.back()->Children;
        switch (reader.readNext()) {
        case QXmlStreamReader::StartElement: {
            const QXmlStreamAttributes attributes = reader.attributes();
            // Must come before the names are converted, as an element can use a prefix that it
            // declares itself.
            prefixes.Declare(attributes);
            TSVGElement& element = siblings.emplace_back(TSVGElement{prefixes.Usual(reader.qualifiedName())});
            bool isAsWritten = !fDeclaresEntities && element.Name == reader.qualifiedName();
            element.Attributes.reserve(size_t(attributes.size()));
            for (const QXmlStreamAttribute& attribute : attributes) {
                element.Attributes.emplace_back(prefixes.Usual(attribute.qualifiedName()),
                                                attribute.value().toString());
                isAsWritten &= element.Attributes.back().first == attribute.qualifiedName();
                fWork.Take(stepsOfLetter * attribute.value().size());
            }
            // No attribute value contains a less-than sign, so the last one begins the tag.
            element.End = std::clamp<qsizetype>(reader.characterOffset(), 1, fText.size());
            element.Start = isAsWritten ? fText.lastIndexOf(u'<', element.End - 1) : element.End;
            open.push_back(&element);
            // The top node counts too, so 255 nested elements pass and the next one ends the loop
            // with an error.
            if (open.size() > Deepest)
                reader.raiseError(QStringLiteral("Elements are nested too deeply"));
            break;
        }
        case QXmlStreamReader::EndElement:
            open.pop_back();
            // Only the top node is left, so the root is complete. Whatever follows it is not read.
            if (open.size() == 1) {
                fError.clear();
                return;
            }
            break;
        case QXmlStreamReader::Characters:
            fWork.Take(stepsOfLetter * reader.text().size());
            siblings.push_back({.Name = {}, .Text = reader.text().toString()});
            break;
        case QXmlStreamReader::Comment:
            siblings.push_back({.Name = QStringLiteral("!--"), .Text = reader.text().toString()});
            break;
        case QXmlStreamReader::StartDocument:
            // The reader reports the start of a document even if it has no XML declaration.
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
    // Reached only if the root was never closed, because of an error or because the text ended
    // early.
    fError = reader.errorString();
}

// Reading stops at the end of the root, which makes it the last node. Without one, callers get the
// nameless top node, so the reference is valid in any case.
const TSVGElement& TSVGDocument::Root() const {
    return !Nodes().empty() && IsElement(Nodes().back()) ? Nodes().back() : fTop;
}

void TSVGDocument::IndexIds(const TSVGElement& element) const {
    // The first element in document order keeps an id that occurs twice.
    if (const QStringView id = element.Attribute(u"id"); !id.isEmpty() && !fIds.contains(id))
        fIds.insert(id, &element);
    for (const TSVGElement& child : element.Children)
        IndexIds(child);
}

const TSVGElement* TSVGDocument::FindSVGElementById(QStringView id) const {
    // The index is built at the first search, even though the method is const.
    if (!std::exchange(fHasIds, true))
        IndexIds(fTop);
    return fIds.value(id);
}

const TSVGElement* TSVGDocument::TargetOf(const TSVGElement& use) const {
    const QStringView href = use.Href();
    // Skips one character if there is a number sign, otherwise none. An empty href finds nothing,
    // as empty ids are not indexed.
    return FindSVGElementById(href.sliced(href.startsWith(u'#')));
}

void TSVGDocument::ApplyStyleSheets() {
    TSVGStyleSheet sheet;
    const auto read = [&](const auto& self, const TSVGElement& element) -> void {
        if (element.Name == u"style")
            sheet.Read(element.InnerText(), fWork);
        for (const TSVGElement& child : element.Children)
            self(self, child);
    };
    // All sheets are read before any is applied, since a sheet can follow the elements that it
    // styles.
    read(read, fTop);
    if (sheet.IsEmpty())
        return;
    std::vector<TSVGSelected> path; // from the root to the element
    const auto apply = [&](const auto& self, TSVGElement& element) -> void {
        path.emplace_back(element);
        const QStringView own = element.Attribute(u"style");
        // The new style must be complete before the old attribute is erased, because own is a view
        // into it.
        if (QString style = sheet.StyleOf(path, own, fWork); style != own) {
            std::erase_if(element.Attributes,
                          [](const auto& attribute) { return attribute.first == u"style"; });
            element.Attributes.emplace_back(QStringLiteral("style"), std::move(style));
            // Makes StartTag rebuild the tag, as the stored text still has the old style.
            element.Start = element.End;
        }
        for (TSVGElement& child : element.Children)
            if (IsElement(child))
                self(self, child);
        path.pop_back();
    };
    for (TSVGElement& node : fTop.Children)
        if (IsElement(node))
            apply(apply, node);
}

// Wraps each given element in a group with a numbered id. A value of true keeps the element in a
// group of its own. With joinsNeighbours, neighbours marked false, false, true give two groups:
// the first two elements share drawn-picture-1 and the third gets drawn-picture-2. The keys are
// addresses of nodes, and moving the nodes makes them useless afterwards.
void TSVGDocument::MarkPictures(const QHash<const TSVGElement*, bool>& elements, bool joinsNeighbours) {
    int count = 0;
    const auto mark = [&](const auto& self, TSVGElement& parent) -> void {
        std::vector<TSVGElement> children;
        // The new list never gets longer than the old one, so with this reservation joined stays
        // valid while nodes are added.
        children.reserve(parent.Children.size());
        TSVGElement* joined = nullptr; // the picture that a neighbour can be added to
        for (TSVGElement& child : parent.Children) {
            const auto found = elements.constFind(&child);
            if (found == elements.cend()) {
                // The children must be searched before the move, while they still have the
                // addresses in the hash.
                self(self, child);
                // Text and comments between two elements don't separate them. They end up behind
                // the joined group.
                if (IsElement(child))
                    joined = nullptr;
                children.push_back(std::move(child));
                continue;
            }
            if (!joined || *found) {
                const QString id = QStringLiteral("drawn-picture-%1").arg(++count);
                joined = &children.emplace_back(TSVGElement{.Name = QStringLiteral("g"),
                                                            .Attributes = {{QStringLiteral("id"), id}},
                                                            .Start = child.End,
                                                            .End = child.End,
                                                            .IsPicture = true});
            }
            joined->Children.push_back(std::move(child));
            if (!joinsNeighbours || *found)
                joined = nullptr;
        }
        parent.Children = std::move(children);
    };
    mark(mark, fTop);
    // The index points to nodes that have moved, so the next search must build it anew.
    fIds.clear();
    fHasIds = false;
}

QString TSVGDocument::StartTag(const TSVGElement& element) const {
    if (element.Start >= 0 && element.End > element.Start)
        return fText.mid(element.Start, element.End - element.Start);
    // The tag's original text can't be used, as it may depend on entities, prefixes and style sheets of the
    // document.
    QString tag = u'<' + element.Name;
    for (const auto& [name, value] : element.Attributes)
        tag += u' ' + name + QLatin1String("=\"") + value.toHtmlEscaped() + u'"';
    return tag + u'>';
}

void TSVGDocument::AddContent(const TSVGElement& element, QString& content) const {
    if (element.Name.isEmpty()) {
        // The reader has resolved the references, so the special characters need escaping again.
        content += element.Text.toHtmlEscaped();
    } else if (element.Name == u"!--") {
        content += QLatin1String("<!--") + element.Text + QLatin1String("-->");
    } else {
        content += StartTag(element);
        // The XML declaration and a copied tag that closes itself need no end tag. Rebuilt tags
        // never close themselves, so they get one even without children.
        if (!IsElement(element) || content.endsWith(u"/>"))
            return;
        for (const TSVGElement& child : element.Children)
            if (!Describes(child))
                AddContent(child, content);
        content += QLatin1String("</") + element.Name + u'>';
    }
}

QString TSVGDocument::Content(const TSVGElement& element) const {
    QString content;
    AddContent(element, content);
    return content;
}

static bool IsPacked(const QByteArray& file) {
    return file.startsWith("\x1F\x8B");
}

int64_t CountedSVGSize(const QByteArray& file, int64_t unpacked) {
    constexpr int64_t usualShrinking = 10;
    // A packed file of 1,000 bytes that unpacks to 50,000 counts as 10,000.
    return IsPacked(file) ? std::min<int64_t>(unpacked, usualShrinking * file.size()) : unpacked;
}

QByteArray UnpackSVG(const QByteArray& file) {
    if (!IsPacked(file))
        return file;
    // Compression reduces drawings to a tenth, and regular ones to a thirtieth.
    const int64_t largest = std::min<int64_t>((8 << 20) + 40 * int64_t(file.size()), 64 << 20);
    TMemoryStream packed(file);
    TInflatingStream stream(packed, file.size());
    return stream.ReadBytes(std::min(stream.Size(), largest));
}

QString GetSVGAttribute(const QString& element, QStringView name) {
    // The document is gone after this statement, so the view has to be copied into a string.
    return TSVGDocument(element).Root().Attribute(name).toString();
}

QString GetSVGInnerText(const QString& element) {
    return TSVGDocument(element).Root().InnerText();
}

}
