// The clipboard, and data that is dropped.
#include <QClipboard>
#include <QMimeData>
#include <QRegularExpression>
#include <QSet>
#include <QTextDocument>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/object_dialogs.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

// Turns data from the clipboard or a drop into text, formatted content or objects, and offers the
// selection as such data. FormatsOf ranks the ways to paste what is offered, and InsertData
// follows the one that was asked for, or else the best. Paste stands before them: it refuses data
// without a usable format and protected text, lets DoQueryAcceptData step in, and then runs
// InsertData inside Replace. These types are tried in this order when reading, while copying
// offers the same RTF under each of them.
const QStringList& RTFTypes() {
    static const QStringList types{"text/rtf", "application/rtf", "text/richtext"};
    return types;
}

// The ways to paste data. The last three are used only on request.
const auto AsRTF = QLatin1String("Rich Text Format");
const auto AsHTML = QLatin1String("HTML");
const auto AsPicture = QLatin1String("Bitmap Image");
const auto AsText = QLatin1String("Unformatted Text");
const auto AsRTFWithoutObjects = QLatin1String("Rich Text Format Without Objects");
const auto AsFile = QLatin1String("Embedded Object");
const auto AsLink = QLatin1String("Link Source");

// Loads no resources, as pasted HTML may name a pipe or a device as its picture or style sheet.
class TClosedDocument : public QTextDocument {
protected:
    QVariant loadResource(int, const QUrl&) override { return {}; }
};

QString RTFTypeOf(const QMimeData& data) {
    const auto found =
        std::find_if(RTFTypes().begin(), RTFTypes().end(), [&](auto& type) { return data.hasFormat(type); });
    // An empty string means that the data has no RTF; callers test for that.
    return found == RTFTypes().end() ? QString() : *found;
}

// Returns the ways in which `data` can be pasted, the best one first.
QStringList FormatsOf(const QMimeData& data, const TPXRichEdit& edit) {
    QStringList formats;
    // A control for plain text takes words only, even if the data also has formats or a picture.
    if (!edit.PlainText()) {
        const bool hasPicture = edit.AllowObjects() && (data.hasImage() || data.hasFormat("image/png"));
        if (!RTFTypeOf(data).isEmpty())
            formats << AsRTF;
        // Browsers also offer a copied picture as HTML that only names the picture.
        if (data.hasHtml() && (data.hasFormat("text/plain") || !hasPicture))
            formats << AsHTML;
        if (hasPicture)
            formats << AsPicture;
    }
    if (TPXRichEdit::HasWords(data))
        formats << AsText;
    return formats;
}

QString WordsOf(const QMimeData& data) {
    // Data may come with RTF and no plain text. HasWords accepts it as well, so its words are
    // taken out of the RTF here.
    return data.hasText() ? data.text() : ReadableTextOf(ReadRTF(data.data(RTFTypeOf(data)), {}));
}

void RemoveObjects(TPXTextBlocks& blocks) {
    for (TPXTextBlock& block : blocks) {
        std::erase_if(block.Runs, [](const TPXTextRun& run) { return run.Object != nullptr; });
        // Cells hold blocks of their own, which may be tables again, so the search goes down into
        // each of them.
        for (TPXTableRow& row : block.Rows)
            for (TPXTextBlocks& cell : row.Cells)
                RemoveObjects(cell);
    }
}

// Qt takes minutes for some pages of a few kilobytes. The time grows with the depth of nested elements, the
// number of rules in style sheets, and the number of places in a table, even if most of them are empty.
bool IsQuickToRead(const QString& html) {
    static const QRegularExpression tag(R"(<(/?)([a-z]\w*)([^>]*))",
                                        QRegularExpression::CaseInsensitiveOption),
        span(R"(\b(col|row)span\s*=\s*["']?\s*(\d+))", QRegularExpression::CaseInsensitiveOption);
    // These elements often come without an end tag. If they counted, a flat page with a thousand
    // line breaks would seem to be a thousand levels deep.
    static const QSet<QString> oftenUnclosed{"area", "br",    "col", "dd",    "dt",    "hr",
                                             "img",  "input", "li",  "link",  "meta",  "p",
                                             "td",   "th",    "tr",  "tbody", "thead", "wbr"};
    constexpr int64_t mostSteps = 5'000'000, mostPlaces = 200'000;
    TBudget steps(mostSteps);
    const int64_t rules = html.count(u'{');
    int64_t depth = 0, rows = 0, columns = 0, widestRow = 0;
    for (auto tags = tag.globalMatch(html); tags.hasNext();) {
        const QRegularExpressionMatch found = tags.next();
        const QString name = found.captured(2).toLower();
        const bool opens = found.capturedView(1).isEmpty();
        // Surplus end tags stop at 0, so they can't make up for elements that are opened later.
        if (!oftenUnclosed.contains(name))
            depth = std::max<int64_t>(depth + (opens ? 1 : -1), 0);
        if (name == u"tr" && opens) {
            ++rows;
            columns = 0;
        } else if ((name == u"td" || name == u"th") && opens) {
            ++columns;
            for (auto spans = span.globalMatch(found.captured(3)); spans.hasNext();) {
                const QRegularExpressionMatch more = spans.next();
                const bool isAcross = more.capturedView(1).front().toLower() == u'c';
                (isAcross ? columns : rows) +=
                    std::min<int64_t>(more.capturedView(2).toLongLong(), mostPlaces);
            }
            widestRow = std::max(widestRow, columns);
        }
        // Each tag costs its depth plus the number of rules: at depth 10 with 1,000 rules that is
        // 1,010 steps, so about 4,950 such tags use up the budget. Rows add up over all tables and
        // are multiplied by the widest row, so 1,000 rows and 201 columns are 201,000 places and
        // too many.
        if (!steps.Take(depth + rules) || rows * widestRow > mostPlaces)
            return false;
    }
    return true;
}

TPXTextContent ContentOfHTML(const QString& html, const TPXCharStyle& plain) {
    TClosedDocument document;
    // The style sheet has to be set before the HTML, as it only affects what is read afterwards.
    // It gives text without a font of its own the style at the caret. An apostrophe in the font
    // name would end the quoted name, so it is removed.
    document.setDefaultStyleSheet(QStringLiteral("body { font-family: '%1'; font-size: %2pt }")
                                      .arg(QString(plain.Name).remove(u'\''))
                                      .arg(plain.Size / TwipsPerPoint));
    // The rule above applies to the body element, so a fragment without one gets it here.
    document.setHtml(html.contains(u"<body", Qt::CaseInsensitive) ? html : "<body>" + html);
    // The count includes the paragraph mark that ends every document, which isn't part of the
    // content.
    return ContentOf(document, 0, document.characterCount() - 1);
}

}

QMimeData* TPXRichEdit::SelectionAsData() const {
    auto data = std::make_unique<QMimeData>();
    TPXTextContent content = ContentOf(Selection());
    if (content.Blocks.size() == 1)
        content.Blocks.front().Style.Numbering = nbNone; // text from a single item isn't a list
    // Only these words lose the numbering. SelRTFText reads the selection anew, so the RTF keeps
    // the list.
    data->setText(ReadableTextOf(content));
    if (fPlainText)
        return data.release();
    // SelRTFText makes its string from Latin-1 bytes, so this conversion gives back exactly those
    // bytes.
    const QByteArray rtf = SelRTFText().toLatin1();
    for (const QString& type : RTFTypes())
        data->setData(type, rtf);
    // A single selected picture is also offered as such, for programs that don't read RTF. Its
    // stored bytes are passed on without encoding them again.
    if (const std::optional<TPXTextObject> object = SelectedObject();
        object && object->PictureKind == TPXPictureKind::PNG)
        data->setData("image/png", object->Picture);
    // The caller becomes the owner; for a copy, that is the clipboard.
    return data.release();
}

bool TPXRichEdit::AcceptsData(const QMimeData* data) const {
    return data && !FormatsOf(*data, *this).isEmpty();
}

void TPXRichEdit::InsertData(QTextCursor& cursor, const QMimeData& data, const QString& asked) const {
    // If nothing can be pasted, value(0) gives an empty string rather than failing, and the last
    // branch handles it.
    const QString format = asked.isEmpty() ? FormatsOf(data, *this).value(0) : asked;
    const TPXCharStyle style = TypingStyle(cursor);
    if (format == AsRTF || format == AsRTFWithoutObjects) {
        const QByteArray rtf = data.data(RTFTypeOf(data));
        TPXTextContent content = ReadRTF(rtf, style);
        if (format == AsRTFWithoutObjects)
            RemoveObjects(content.Blocks);
        // Data may be labelled as RTF without being any. Its plain text is used then.
        IsRTF(rtf) ? InsertContent(cursor, content) : InsertPlain(cursor, data.text());
    } else if (format == AsHTML) {
        const QString html = data.html();
        // A page that would keep Qt busy for too long is pasted as plain text, without its
        // formats.
        IsQuickToRead(html) ? InsertContent(cursor, ContentOfHTML(html, style))
                            : InsertPlain(cursor, data.text());
    } else if (format == AsPicture) {
        // PNG data is kept as it is. Only if there is none, the image is taken from the data and
        // made into an object.
        TPXTextObject picture{.Picture = data.data("image/png")};
        if (const QImage image = picture.Picture.isEmpty() ? data.imageData().value<QImage>() : QImage();
            !image.isNull())
            picture = PictureObject(image);
        // Decoding serves as the test here too: bytes that aren't a picture insert no object.
        if (const QImage image = DecodePicture(picture); !image.isNull())
            InsertObjectAt(cursor, picture, image, style);
    } else {
        InsertPlain(cursor, WordsOf(data));
    }
}

void TPXRichEdit::Paste(const QMimeData* data, const QString& format) {
    // AcceptsData comes first because it also refuses a null pointer, which the later parts would
    // dereference. DoQueryAcceptData is asked last, so only about data that could really be
    // pasted, and ends the paste by returning true.
    if (AcceptsData(data) && UserMayChange(Selection()) && !DoQueryAcceptData(*data, true))
        Replace(unPaste, [&](QTextCursor& cursor) { InsertData(cursor, *data, format); });
}

void TPXRichEdit::CutToClipboard() {
    if (SelLength() == 0 || !UserMayChange(Selection()))
        return;
    // Copying reads the selection, so it has to come before the removal.
    CopyToClipboard();
    Edit(unCut, [](QTextCursor& cursor) { cursor.removeSelectedText(); });
}

void TPXRichEdit::CopyToClipboard() {
    if (SelLength() > 0)
        QApplication::clipboard()->setMimeData(SelectionAsData());
}

bool TPXRichEdit::HasWords(const QMimeData& data) {
    return data.hasText() || !RTFTypeOf(data).isEmpty();
}

bool TPXRichEdit::CanPaste() const {
    return AcceptsData(QApplication::clipboard()->mimeData());
}

void TPXRichEdit::PasteFromClipboard() {
    Paste(QApplication::clipboard()->mimeData());
}

void TPXRichEdit::PasteAsPlainText() {
    // Paste would also accept data with only a picture, in which WordsOf finds nothing to insert.
    // So the words are tested for here.
    if (const QMimeData* data = QApplication::clipboard()->mimeData(); data && HasWords(*data))
        Paste(data, AsText);
}

bool TPXRichEdit::PasteSpecialDialog() {
    if (!fAllowObjects || !CanPaste())
        return false;
    const QMimeData& offered = *QApplication::clipboard()->mimeData();
    QStringList formats = FormatsOf(offered, *this);
    // CanPaste has found at least one format, so there is a first one. RTF without objects is
    // listed right behind RTF and is never chosen by default.
    if (formats.first() == AsRTF)
        formats.insert(1, AsRTFWithoutObjects);
    // Without any URL, value(0) is an empty one and not local, so the two ways for files aren't
    // offered.
    if (offered.urls().value(0).isLocalFile())
        formats << AsFile << AsLink;
    const std::optional<QString> format = ChoosePasteFormat(this, formats);
    // The data is fetched again, as the clipboard may have changed meanwhile.
    const QMimeData* data = QApplication::clipboard()->mimeData();
    // After a cancelled dialog `format` is empty and equals neither name, so both branches are
    // skipped. If the clipboard has become empty, InsertObjectFromInfo throws and Paste does
    // nothing.
    if (format == AsFile || format == AsLink)
        InsertObjectFromInfo(
            {.CreateType = format == AsFile ? ctFromData : ctLinkFromData, .DataObject = data});
    else if (format)
        Paste(data, *format);
    return format.has_value();
}

}
