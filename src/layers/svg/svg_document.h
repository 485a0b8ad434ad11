// The elements of an SVG text, as an XML reader finds them.
#pragma once

#include <functional>
#include <vector>

#include <QHash>
#include <QString>

#include "platform/budget.h"

namespace pixolan {

struct TSVGElement {
    // Empty for characters between elements; "!--" for a comment, "?xml" for the declaration. Those of SVG
    // have no prefix, whatever the file calls them.
    QString Name;
    std::vector<std::pair<QString, QString>> Attributes = {};
    QString Text = {}; // of characters and comments
    std::vector<TSVGElement> Children = {};
    qsizetype Start = 0, End = 0; // of the start tag in the document's text
    bool IsPicture = false;       // a group with what is to be drawn as one, and an id of its own

    // Trimmed; empty when it is absent.
    QStringView Attribute(QStringView name) const;
    QStringView Href() const;
    const TSVGElement* Child(QStringView name) const;
    // Of the values of its attributes together.
    qsizetype Characters() const;
    // The characters in it and in its children, without titles and descriptions.
    QString InnerText() const;
    // The text of its title, or else of its description.
    QString Title() const;
};

// Who follows `use` elements goes no deeper: neither through more of them, nor into what lies in each other
// that way.
inline constexpr int DeepestSVGUse = 32, DeepestSVGElement = 512;

// Never raises: of a damaged text it holds what stands before the damage. No outside file is opened.
class TSVGDocument {
public:
    // A long text is read for seconds. `goesOn` is asked meanwhile, and later when work is taken from the
    // budget; what stands behind its False is missing.
    explicit TSVGDocument(const QString& text, std::function<bool()> goesOn = {});
    TSVGDocument(const TSVGDocument&) = delete;
    TSVGDocument& operator=(const TSVGDocument&) = delete;

    const QString& Error() const { return fError; } // empty for a sound text
    qsizetype Length() const { return fText.size(); }
    // For all that is done with the document, where one part of it can ask for many looks at others.
    TWorkBudget& Work() const { return fWork; }
    // The root element and what stands before it.
    const std::vector<TSVGElement>& Nodes() const { return fTop.Children; }
    const TSVGElement& Root() const; // without a name when there is none
    const TSVGElement* FindSVGElementById(QStringView id) const;
    // What a `use` element shows; nullptr when there is no such element.
    const TSVGElement* TargetOf(const TSVGElement& use) const;

    // Writes what the document's style sheets say into the `style` of each element. Raises EPlatformError
    // when that takes out of all proportion to the document.
    void ApplyStyleSheets();
    // Puts each of these elements into a group that is marked as a picture. Neighbours can share one, unless
    // they blend, which the value says.
    void MarkPictures(const QHash<const TSVGElement*, bool>& elements, bool joinsNeighbours);

    // Both can be read without the document.
    QString StartTag(const TSVGElement& element) const;
    QString Content(const TSVGElement& element) const; // without title and description

private:
    void Read();
    void AddContent(const TSVGElement& element, QString& content) const;
    void IndexIds(const TSVGElement& element) const;

    QString fText;
    mutable TWorkBudget fWork;
    QString fError;
    TSVGElement fTop;
    bool fDeclaresEntities = false;
    mutable QHash<QStringView, const TSVGElement*> fIds; // filled at the first question
    mutable bool fHasIds = false;
};

// Of a file: drawings may be compressed as a whole.
QByteArray UnpackSVG(const QByteArray& file);

// Of the first element in a text; empty when there is none.
QString GetSVGAttribute(const QString& element, QStringView name);
QString GetSVGInnerText(const QString& element);

}
