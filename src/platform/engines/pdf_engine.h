// The two engines for PDF documents: one reads, changes and writes their structure, the other shows them.
//
// Both speak in the user space of a page: points, y upwards, whatever the page's rotation. Pages count from
// 0, and an index is the caller's to check. What fails raises EPdfError.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QByteArray>
#include <QImage>
#include <QPolygonF>
#include <QRectF>
#include <QTransform>

#include "platform/engines/engine.h"

namespace pixolan {

class EPdfError : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

class EPdfPassword : public EPdfError {
public:
    EPdfPassword() : EPdfError(QStringLiteral("The PDF document needs a password")) {}
};

// Still at work: whoever asks the same again later gets the answer.
class EPdfBusy : public EPdfError {
public:
    using EPdfError::EPdfError;
};

// ---- Structure ----

// Dates are in the form of the file: "D:20240131120000+01'00'".
struct TPdfInfo {
    QString Title, Author, Subject, Keywords, Creator, Producer, CreationDate, ModDate;
};

struct TPdfPageFrame {
    QRectF Box;       // what is shown
    int Quarters = 0; // clockwise, 0 to 3
};

// Samples as an encoder has left them.
struct TPdfImage {
    QSize Size;
    bool Bilevel = false; // else red, green and blue of 8 bits
    QByteArray Data = {};
    QByteArray Filter = {};     // "/DCTDecode"; empty for none
    QByteArray Parameters = {}; // of the filter: "<< /K -1 >>"
    QByteArray Alpha = {};      // a byte a pixel; empty: opaque

    bool operator==(const TPdfImage&) const = default;
};

struct TPdfTextStyle {
    QString FontName; // as PostScript names it: "Times-BoldItalic"
    double Size = 0;
    QRgb Color = 0;
    QTransform Baseline = {}; // the first letter stands at its origin, and the line runs along its x axis
};

// What a text field of a form holds, for whoever draws it.
struct TPdfFormText {
    QString Text;
    QRectF Box;
    int Quarters = 0;         // that it is turned by, counter-clockwise
    TPdfTextStyle Style = {}; // a size of 0: whichever fits
    Qt::AlignmentFlag Alignment = Qt::AlignLeft;
    bool IsMultiline = false;
    bool IsList = false;          // each line is a choice
    std::vector<int> Chosen = {}; // of its lines
    int Cells = 0;                // that have a letter each; 0: none
    std::optional<QRgb> BackColor = {}, LineColor = {};
    double LineWidth = 1;
};
// Draws the texts of a page that shows `area`. The answer's only page is as large, and its top left corner is
// the area's.
class IPdfStructure;
using TPdfFormPainter =
    std::function<std::unique_ptr<IPdfStructure>(const QRectF& area, const std::vector<TPdfFormText>&)>;

// What fades or blends as one. An empty mode is the normal one; others are named as in "Multiply".
struct TPdfGroup {
    QByteArray BlendMode = {};
    double Opacity = 1;
};

// An operator of a page's content, and the bytes that it and its operands take there.
struct TPdfOperation {
    QByteArray Operator;
    std::vector<double> Numbers;
    QByteArray Name; // the last operand that is one
    qsizetype Start = 0;
    qsizetype End = 0;
};

struct TPdfContent {
    QByteArray Bytes;
    std::vector<TPdfOperation> Operations;
};

struct TPdfAnnotationData {
    QByteArray Subtype; // "/FreeText"
    QRectF Box;
    QString Text;
    bool Locked = false;
    int TargetPage = -1; // of a link within the document
    QString Address;     // of a link out of it
    // Of free text
    TPdfTextStyle Style = {}; // without a baseline; a size of 0: whichever fits
    int Quarters = 0;         // that it is turned by, counter-clockwise
    std::optional<QRgb> BackColor = {};
    double LineWidth = 0; // of its frame, which has the colour of the letters
};

// A free text or a line that the file has no picture of, and that the engine which shows pages leaves out.
struct TPdfUnseenNote {
    TPdfFormText Text = {};                             // without a box when there is only a line
    QPolygonF Line = {};                                // of a text: from what it points to
    std::optional<QRgb> BackColor = {}, LineColor = {}; // of the line
    double LineWidth = 1;
    bool IsClosed = false;
    bool IsDashed = false;
    QByteArray StartShape = {}, EndShape = {}; // "/OpenArrow"
    double Opacity = 1;
};

class IPdfStructure {
public:
    virtual ~IPdfStructure() = default;

    virtual QString FileVersion() = 0;
    virtual TPdfInfo Info() = 0;
    virtual void SetInfo(const TPdfInfo& info) = 0;
    // Streams keep their coding, and a protected document its protection.
    virtual QByteArray Write() = 0;
    virtual bool IsProtected() = 0;
    // Many protected documents can be read by anybody, and only not be changed.
    virtual bool NeedsPassword() = 0;
    // From now on as `source` is, which must live until this is written.
    virtual void ProtectAs(IPdfStructure& source) = 0;
    // By somebody's electronic signature, which holds for the bytes that were opened. None is written.
    virtual bool IsSigned() = 0;
    virtual bool HasForm() = 0;
    // With what the form fields show as a part of the pages. `paint` is for those whose file has no picture
    // of them, or an outdated one.
    virtual QByteArray WriteFlattened(const TPdfFormPainter& paint) = 0;

    virtual int PageCount() = 0;
    virtual TPdfPageFrame Frame(int page) = 0;
    virtual void SetRotation(int page, int quarters) = 0;
    virtual void InsertPage(int index, QSize size) = 0;
    // With what belongs to them in their document: layers that are hidden, bookmarks, tags, attached files.
    // The source may be this document.
    virtual void ImportPages(IPdfStructure& source, const std::vector<int>& pages, int index) = 0;
    // `index` counts without the moved pages.
    virtual void MovePages(const std::vector<int>& pages, int index) = 0;
    // Nothing of it is written any more, whoever refers to it.
    virtual void DeletePage(int page) = 0;
    // Gives it the look of the page `look`, which goes. What leads to the page still does.
    virtual void ReplacePage(int page, int look) = 0;
    // The files that the document carries with it, which belong to no page.
    virtual void DropAttachments() = 0;

    // Over what the page has. `place` maps the unit square, or the user space of the source's page.
    virtual void DrawImage(int page, const TPdfImage& image, const QTransform& place, double opacity) = 0;
    // A source that is nothing but a text says so by its style: see `TextFormStyle`.
    virtual void DrawPage(int page, IPdfStructure& source, int sourcePage, const QTransform& place,
                          const std::optional<TPdfTextStyle>& textStyle, const TPdfGroup& group = {}) = 0;

    virtual TPdfContent Content(int page) = 0;
    virtual void SetContent(int page, const QByteArray& content) = 0;
    // An unprotected document with a copy of the page for each of these contents, upright or turned as it is,
    // and without annotations.
    virtual QByteArray WriteVariants(int page, const std::vector<QByteArray>& contents, bool upright) = 0;
    // By the names that the content uses.
    virtual QString FontName(int page, const QByteArray& font) = 0;
    virtual bool IsImage(int page, const QByteArray& object) = 0;
    virtual std::optional<TPdfTextStyle> TextFormStyle(int page, const QByteArray& form) = 0;

    virtual std::vector<TPdfAnnotationData> Annotations(int page) = 0;
    // Quick for a page without any, however long the document is.
    virtual std::vector<TPdfUnseenNote> UnseenNotes(int page) = 0;
    // As the last one, and without a look. Free text is black, and its font a plain one.
    virtual void AddAnnotation(int page, const TPdfAnnotationData& data) = 0;
    // `change` only moves and scales.
    virtual void TransformAnnotation(int page, int index, const QTransform& change) = 0;
    virtual void SetAnnotationText(int page, int index, const QString& text) = 0;
    // The first page of `look`, turned counter-clockwise, fills the annotation's new box.
    virtual void SetAnnotationLook(int page, int index, IPdfStructure& look, const QRectF& box,
                                   int quarters) = 0;
    virtual void RemoveAnnotation(int page, int index) = 0;
};

class IPdfStructureEngine : public IEngine {
public:
    static constexpr TEngineName cName{"pdf_structure", "libqpdf-dev"};

    virtual std::unique_ptr<IPdfStructure> Create() = 0;
    virtual std::unique_ptr<IPdfStructure> Open(const QByteArray& document, const QByteArray& password) = 0;
    // Nothing when the document is no PDF, is damaged beyond repair or wants another password.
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

// Every call that names a page reads that page anew, which takes some milliseconds. A page that takes out of
// all proportion to the document's size is given up.
class IPdfDisplay {
public:
    virtual ~IPdfDisplay() = default;

    virtual int PageCount() = 0;
    // As the page is shown: turned.
    virtual QSizeF PageSize(int page) = 0;
    // `part` of the page at `size` pixels, in Format_ARGB32. The paper is transparent.
    virtual QImage Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) = 0;
    // A count of -1: all.
    virtual TPdfText Text(int page, int first = 0, int count = -1) = 0;
    // How many letters come before `point`. It lies on a letter, and `start` on the page's first one.
    virtual int LettersBefore(int page, QPointF start, QPointF point) = 0;

    // Asked while a call takes long; false ends it with an error. Empty: nobody is asked.
    virtual void SetGoesOn(std::function<bool()> goesOn) = 0;
    // Calls that would take longer than so many milliseconds raise EPdfBusy. Nothing: they are waited for.
    virtual void SetPatience(std::optional<int> milliseconds) = 0;
    // Lets go of what else is only needed for the next question.
    virtual void Rest() = 0;
};

class IPdfDisplayEngine : public IEngine {
public:
    static constexpr TEngineName cName{"pdf_display", "qt6-pdf-dev"};

    virtual std::unique_ptr<IPdfDisplay> Open(const QByteArray& document, const QString& password,
                                              const std::function<bool()>& goesOn = {}) = 0;
};

}
