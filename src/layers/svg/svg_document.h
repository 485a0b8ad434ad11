// The elements of an SVG document.
#pragma once

#include <functional>
#include <vector>

#include <QHash>
#include <QString>

#include "platform/budget.h"

namespace pixolan {

struct TSVGElement {
    // Empty for characters between elements; "!--" for a comment, "?xml" for the declaration. Names of SVG
    // have no prefix, even if they have one in the file.
    QString Name;
    std::vector<std::pair<QString, QString>> Attributes = {};
    QString Text = {}; // of characters and comments
    std::vector<TSVGElement> Children = {};
    qsizetype Start = 0, End = 0; // of the start tag in the document's text
    bool IsPicture = false;       // a group with an id of its own, which is drawn as one picture

    // Returns the trimmed value; empty if the attribute is absent.
    QStringView Attribute(QStringView name) const;
    QStringView Href() const;
    const TSVGElement* Child(QStringView name) const;
    // The number of characters in the values of all attributes.
    qsizetype Characters() const;
    // The text of the element and its children, without titles and descriptions.
    QString InnerText() const;
    // The text of the title, or else of the description.
    QString Title() const;
};

// Limits for following `use` elements: how many may be nested, and how deep the elements may be that are
// reached in this way.
inline constexpr int DeepestSVGUse = 32, DeepestSVGElement = 512;

// Reading a damaged text never raises; the document then contains what comes before the damage. External
// files are never opened.
class TSVGDocument {
public:
    // Reading a long text takes seconds. `goesOn` is called meanwhile, and later when work is taken from the
    // budget. If it returns false, the rest of the document is missing. The budget grows with `countedSize`,
    // which is the length of the text if it is negative.
    explicit TSVGDocument(const QString& text, std::function<bool()> goesOn = {}, int64_t countedSize = -1);
    TSVGDocument(const TSVGDocument&) = delete;
    TSVGDocument& operator=(const TSVGDocument&) = delete;

    const QString& Error() const { return fError; } // empty for a valid text
    qsizetype Length() const { return fText.size(); }
    int64_t CountedSize() const { return fCountedSize; }
    // The budget for all work on the document, where an element can refer to many others.
    TWorkBudget& Work() const { return fWork; }
    // The root element and everything before it.
    const std::vector<TSVGElement>& Nodes() const { return fTop.Children; }
    const TSVGElement& Root() const; // has no name if there is none
    const TSVGElement* FindSVGElementById(QStringView id) const;
    // Returns the element that `use` shows; nullptr if there is none.
    const TSVGElement* TargetOf(const TSVGElement& use) const;

    // Adds the properties from the document's style sheets to the `style` of each element. Raises
    // EPlatformError if that takes far too long for the size of the document.
    void ApplyStyleSheets();
    // Puts each of these elements into a group that is marked as a picture. With `joinsNeighbours`, adjacent
    // ones share a group, unless they blend, which is the value in `elements`.
    void MarkPictures(const QHash<const TSVGElement*, bool>& elements, bool joinsNeighbours);

    // The results can be read without the document.
    QString StartTag(const TSVGElement& element) const;
    QString Content(const TSVGElement& element) const; // without title and description

private:
    void Read();
    void AddContent(const TSVGElement& element, QString& content) const;
    void IndexIds(const TSVGElement& element) const;

    QString fText;
    const int64_t fCountedSize;
    mutable TWorkBudget fWork;
    QString fError;
    TSVGElement fTop;
    bool fDeclaresEntities = false;
    mutable QHash<QStringView, const TSVGElement*> fIds; // filled on first use
    mutable bool fHasIds = false;
};

// Returns the content of a file, which may be compressed as a whole.
QByteArray UnpackSVG(const QByteArray& file);
// Returns the size of a document that its time and memory are limited by. `unpacked` is the size of its text.
// A few kilobytes can unpack to megabytes, so a compressed file counts as ten times as large as it is.
int64_t CountedSVGSize(const QByteArray& file, int64_t unpacked);

// These read the first element in a text; empty if there is none.
QString GetSVGAttribute(const QString& element, QStringView name);
QString GetSVGInnerText(const QString& element);

}
