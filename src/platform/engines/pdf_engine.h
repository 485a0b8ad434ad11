// The two engines for PDF documents: one reads, changes and writes their structure, the other shows them.
//
// Both use the user space of a page: points, y upwards, whatever the page's rotation. Pages count from 0, and
// the caller must check indexes. Failures raise EPdfError.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QByteArray>
#include <QHash>
#include <QImage>
#include <QPolygonF>
#include <QRectF>
#include <QTransform>

#include "platform/engines/engine.h"
#include "platform/graphics/paper_painting.h"

namespace pixolan {

class EPdfError : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

class EPdfPassword : public EPdfError {
public:
    EPdfPassword() : EPdfError(QStringLiteral("The PDF document needs a password")) {}
};

// The engine is still at work. The same call gets the answer later.
class EPdfBusy : public EPdfError {
public:
    using EPdfError::EPdfError;
};

// ---- Structure ----

// Dates have the form of the file: "D:20240131120000+01'00'".
struct TPdfInfo {
    QString Title, Author, Subject, Keywords, Creator, Producer, CreationDate, ModDate;
};

struct TPdfPageFrame {
    QRectF Box;       // the part that is shown
    int Quarters = 0; // clockwise, 0 to 3
};

// An image whose samples an encoder has packed already.
struct TPdfImage {
    QSize Size;
    bool Bilevel = false; // else red, green and blue of 8 bits
    QByteArray Data = {};
    QByteArray Filter = {};     // "/DCTDecode"; empty for none
    QByteArray Parameters = {}; // of the filter: "<< /K -1 >>"
    QByteArray Alpha = {};      // a byte per pixel; empty: opaque

    bool operator==(const TPdfImage&) const = default;
};

struct TPdfTextStyle {
    QString FontName; // as PostScript names it: "Times-BoldItalic"
    double Size = 0;
    QRgb Color = 0;
    QTransform Baseline = {}; // the first letter stands at its origin, and the line runs along its x axis
};

// The content of a form's text field, for the function that draws it.
struct TPdfFormText {
    QString Text;
    QRectF Box;
    int Quarters = 0;         // quarter turns counter-clockwise
    TPdfTextStyle Style = {}; // a size of 0 stands for one that fits
    Qt::AlignmentFlag Alignment = Qt::AlignLeft;
    bool IsMultiline = false;
    bool IsList = false;          // each line is a choice
    std::vector<int> Chosen = {}; // indexes of its lines
    int Cells = 0;                // cells that hold a letter each; 0: none
    std::optional<QRgb> BackColor = {}, LineColor = {};
    double LineWidth = 1;
};
// Draws the texts of a page that shows `area`. The result has one page of the same size, whose top left
// corner is that of the area.
class IPdfStructure;
using TPdfFormPainter =
    std::function<std::unique_ptr<IPdfStructure>(const QRectF& area, const std::vector<TPdfFormText>&)>;

// How a drawing fades or blends as a whole. An empty mode is the normal one; others are named as in
// "Multiply".
struct TPdfGroup {
    QByteArray BlendMode = {};
    double Opacity = 1;
};

// An operator of a page's content, with its operands and the range of bytes that they take there.
struct TPdfOperation {
    QByteArray Operator;
    std::vector<double> Numbers;
    QByteArray Name;       // the last operand that is a name
    QByteArray Text;       // all strings, also those in a list
    double Tightening = 0; // the sum of the numbers in a list, which narrow a text
    qsizetype Start = 0;
    qsizetype End = 0;
};

struct TPdfContent {
    QByteArray Bytes;
    std::vector<TPdfOperation> Operations;
};

// The content of a page without the operations that only draw figures, for reading its texts. `Operations` is
// empty if all lines run the same way, or if there are too many operations for the size of the file.
struct TPdfTextContent {
    QByteArray Bytes = {};
    std::vector<TPdfOperation> Operations = {};
    qsizetype LeftOut = 0; // bytes
};

// How a font's letters are written, and how far each of them moves the next one.
struct TPdfFontLetters {
    int Bytes = 1;                     // of each letter
    QHash<ushort, double> Widths = {}; // in thousandths of the font's size
    double OtherWidth = 500;           // of all others; a guess for standard fonts, which often tell none
    std::optional<ushort> Blank = {};

    double WidthOf(ushort letter) const { return Widths.value(letter, OtherWidth); }
};

struct TPdfAnnotationData {
    QByteArray Subtype; // "/FreeText"
    QRectF Box;
    QString Text;
    bool Locked = false;
    int TargetPage = -1;                // of a link within the document
    QString Address;                    // of a link that leaves the document
    std::optional<QRgb> BackColor = {}; // of a free text or a figure
    // For free text
    TPdfTextStyle Style = {}; // without a baseline; a size of 0 stands for one that fits
    int Quarters = 0;         // quarter turns counter-clockwise
    double LineWidth = 0;     // of its frame, which has the colour of the letters

    // Whether it may be opaque, so that nobody sees what is below.
    bool MayHidePage() const { return Subtype == "/Stamp" || BackColor; }
};

// A free text or a line without an appearance in the file, which the engine that shows pages leaves out.
struct TPdfUnseenNote {
    TPdfFormText Text = {}; // without a box when there is only a line
    QPolygonF Line = {};    // the line of a text begins at what the text refers to
    std::optional<QRgb> BackColor = {}, LineColor = {}; // of the line
    double LineWidth = 1;
    bool IsClosed = false;
    bool IsDashed = false;
    QByteArray StartShape = {}, EndShape = {}; // "/OpenArrow"
    double Opacity = 1;
};

// Hebrew, Arabic and their neighbours.
constexpr char16_t FirstFromRight = 0x590, LastFromRight = 0x8FF;
constexpr bool IsFromRight(QChar letter) {
    return letter >= FirstFromRight && letter <= LastFromRight;
}
// Returns a rare Chinese letter for one that is written from right to left, and any other letter itself.
constexpr QChar StandInFor(QChar letter) {
    return IsFromRight(letter) ? QChar(letter.unicode() + 0x3000) : letter;
}
constexpr QChar LetterBehind(QChar standIn) {
    const QChar letter(standIn.unicode() - 0x3000);
    return IsFromRight(letter) ? letter : standIn;
}

class IPdfStructure {
public:
    virtual ~IPdfStructure() = default;

    virtual QString FileVersion() = 0;
    virtual TPdfInfo Info() = 0;
    virtual void SetInfo(const TPdfInfo& info) = 0;
    // Streams keep their coding, and a protected document its protection.
    virtual QByteArray Write() = 0;
    virtual bool IsProtected() = 0;
    // Many protected documents can be read without a password, but not changed.
    virtual bool NeedsPassword() = 0;
    // Gives this document the protection of `source`, which must live until this one is written.
    virtual void ProtectAs(IPdfStructure& source) = 0;
    // Whether there is an electronic signature. It only holds for the bytes that were opened, so none is
    // written.
    virtual bool IsSigned() = 0;
    virtual bool HasForm() = 0;
    // Writes what the form fields show as a part of the pages. `paint` draws the fields whose appearance is
    // missing in the file, or outdated.
    virtual QByteArray WriteFlattened(const TPdfFormPainter& paint) = 0;

    virtual int PageCount() = 0;
    // Whether the pages were found where the file says, and as many as it says. Otherwise the engine that
    // shows them may see others.
    virtual bool HasWholePageTree() = 0;
    virtual TPdfPageFrame Frame(int page) = 0;
    virtual void SetRotation(int page, int quarters) = 0;
    virtual void InsertPage(int index, QSize size) = 0;
    // Also copies what belongs to the pages in their document: hidden layers, bookmarks, tags, attached
    // files. The source may be this document.
    virtual void ImportPages(IPdfStructure& source, const std::vector<int>& pages, int index) = 0;
    // `index` counts without the moved pages.
    virtual void MovePages(const std::vector<int>& pages, int index) = 0;
    // Nothing of the page is written any more, even if something else refers to it.
    virtual void DeletePage(int page) = 0;
    // Gives the page the look of the page `look`, which is removed. Links to the page still work.
    virtual void ReplacePage(int page, int look) = 0;
    // Removes the attached files, which belong to the document and not to a page.
    virtual void DropAttachments() = 0;

    // Lets readers find and copy the words of a document that Qt has written. `texts` has the texts of each
    // page. Some words have unseen letters over them, in fonts whose names begin with `UnseenFont`.
    virtual void TellWords(const std::vector<std::vector<TDrawnText>>& texts) = 0;
    static constexpr const char* UnseenFont = "/Unseen";

    // Draws over the content of the page. `place` maps the unit square, or the user space of the source's
    // page.
    virtual void DrawImage(int page, const TPdfImage& image, const QTransform& place, double opacity) = 0;
    // `textStyle` is for a source that is nothing but a text: see `TextFormStyle`.
    virtual void DrawPage(int page, IPdfStructure& source, int sourcePage, const QTransform& place,
                          const std::optional<TPdfTextStyle>& textStyle, const TPdfGroup& group = {}) = 0;

    // Returns no operations when there are too many to take a page apart, when they can't be read, or when
    // `goesOn` answers false.
    virtual TPdfContent Content(int page, const std::function<bool()>& goesOn) = 0;
    // Takes less than a second for a plan of 100 MB.
    virtual TPdfTextContent TextContent(int page) = 0;
    virtual void SetContent(int page, const QByteArray& content) = 0;
    // Writes an unprotected document with a copy of the page for each of the contents, or with one that keeps
    // its content. The copies have no annotations. They are turned like the page, or `toUpright` turns their
    // content instead: readers take lines apart that run up or down before their page is turned. Such copies
    // are for reading text, and have no pictures.
    // With stand-ins (see `StandInFor`), readers return each line from left to right. Without them, each
    // reader has its own order for lines with letters that are written from right to left. Letters at
    // different heights, which readers take for separate lines, are put on one height. Copies with their true
    // heights then follow behind all others.
    virtual QByteArray WriteVariants(int page, const std::vector<QByteArray>& contents,
                                     const std::optional<QTransform>& toUpright = {},
                                     bool usesStandIns = false) = 0;
    // These functions take the names that the page's content uses for its fonts, objects and forms.
    // `FontName` returns the font's own name, or the given one if it has none.
    virtual QString FontName(int page, const QByteArray& font) = 0;
    virtual TPdfFontLetters FontLetters(int page, const QByteArray& font) = 0;
    virtual bool IsImage(int page, const QByteArray& object) = 0;
    virtual std::optional<TPdfTextStyle> TextFormStyle(int page, const QByteArray& form) = 0;

    virtual std::vector<TPdfAnnotationData> Annotations(int page) = 0;
    // Takes little time for a page without such notes, however long the document is.
    virtual std::vector<TPdfUnseenNote> UnseenNotes(int page) = 0;
    // Adds an annotation behind all others, without an appearance. Free text is black and has a plain font.
    virtual void AddAnnotation(int page, const TPdfAnnotationData& data) = 0;
    // `change` may only move and scale.
    virtual void TransformAnnotation(int page, int index, const QTransform& change) = 0;
    virtual void SetAnnotationText(int page, int index, const QString& text) = 0;
    // The first page of `look`, turned counter-clockwise, fills the annotation's new box.
    virtual void SetAnnotationLook(int page, int index, IPdfStructure& look, const QRectF& box,
                                   int quarters) = 0;
    virtual void RemoveAnnotation(int page, int index) = 0;
};

class IPdfStructureEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"pdf_structure", "libqpdf-dev"};

    virtual std::unique_ptr<IPdfStructure> Create() = 0;
    virtual std::unique_ptr<IPdfStructure> Open(const QByteArray& document, const QByteArray& password) = 0;
    // Returns nothing when the document is no PDF, is damaged beyond repair or needs another password.
    virtual std::optional<int> CountPages(const QByteArray& document, const QByteArray& password) = 0;
};

// ---- Showing ----

struct TPdfRenderOptions {
    bool Annotations = true;
    bool OptimizeForLCD = false;
};

struct TPdfText {
    QString Text;
    std::vector<QRectF> Boxes; // one for each run of letters
};

// Every call for a page reads that page again, which takes some milliseconds. A page is given up when it
// takes out of all proportion to the document's size.
class IPdfDisplay {
public:
    virtual ~IPdfDisplay() = default;

    virtual int PageCount() = 0;
    // Returns the size of the page as it is shown, after its rotation.
    virtual QSizeF PageSize(int page) = 0;
    // Draws `part` of the page, which has `size` pixels as a whole. The result has Format_ARGB32 and
    // transparent paper.
    virtual QImage Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) = 0;
    // A `count` of -1 stands for all letters. `toShown` leads from user space to the page as it is shown, in
    // points from its upper left corner: some versions of the library give places there.
    virtual TPdfText Text(int page, const QTransform& toShown, int first = 0, int count = -1) = 0;
    // Returns how many letters come before `point`, which must lie on a letter. `start` must lie on the
    // page's first letter.
    virtual int LettersBefore(int page, const QTransform& toShown, QPointF start, QPointF point) = 0;

    // Long calls ask `goesOn`, which returns false to end them with an error. It may be empty.
    virtual void SetGoesOn(std::function<bool()> goesOn) = 0;
    // Calls that would take longer than this raise EPdfBusy. Without a value they never do.
    virtual void SetPatience(std::optional<int> milliseconds) = 0;
    // Frees what is only needed for the next call.
    virtual void Rest() = 0;
};

class IPdfDisplayEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"pdf_display", "qt6-pdf-dev"};

    virtual std::unique_ptr<IPdfDisplay> Open(const QByteArray& document, const QString& password,
                                              const std::function<bool()>& goesOn = {}) = 0;
};

}
