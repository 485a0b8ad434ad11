/*
 * Makes an editor appear to screen readers as a single text field that can be edited. A factory
 * gives Qt a TSpokenText for the editor, and an invalid interface for the text field inside it.
 * TSpokenText answers questions about text, selection and places with the help of the editor, and
 * passes edits to the editor's own methods. In the other direction, it listens to the field and
 * the document and reports moves of the caret and changes, which it finds by comparison with the
 * copy in fText.
 */
#include "layers/rich_edit/spoken_text.h"

#include <algorithm>
#include <tuple>

#include <QAccessibleWidget>
#include <QScrollBar>
#include <QTextBlock>
#include <QTextDocument>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_area.h"
#include "layers/rich_text/text_styles.h"

namespace pixolan {

// Describes an editor and its text. Positions on the screen include the editor's scale, which the text field
// inside it doesn't know.
class TSpokenText final : public QAccessibleWidget,
                          public QAccessibleTextInterface,
                          public QAccessibleEditableTextInterface {
public:
    explicit TSpokenText(TPXRichEdit& editor)
        : QAccessibleWidget(&editor, QAccessible::EditableText), fEditor(editor),
          fText(editor.fArea->toPlainText()) {
        // The receiver of both connections is fLife, so they end with this object, which isn't a
        // QObject itself.
        QObject::connect(editor.fArea, &QTextEdit::cursorPositionChanged, &fLife, [this] {
            QAccessibleTextCursorEvent moved(&fEditor, fEditor.fArea->textCursor().position());
            QAccessible::updateAccessibility(&moved);
        });
        QObject::connect(&editor.Document(), &QTextDocument::contentsChange, &fLife,
                         [this](int position, int removed, int added) { Tell(position, removed, added); });
    }

    // Hides the scene from screen readers.
    int childCount() const override { return 0; }
    QAccessibleInterface* child(int) const override { return nullptr; }

    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.multiLine = state.selectableText = true;
        state.readOnly = fEditor.ReadOnly();
        state.editable = !state.readOnly;
        return state;
    }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Value && fEditor.fArea ? fEditor.fArea->toPlainText()
                                                           : QAccessibleWidget::text(kind);
    }
    // The text interfaces are offered only while there is a text area, since methods such as
    // cursorPosition use fArea without a check.
    void* interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::TextInterface)
            return fEditor.fArea ? static_cast<QAccessibleTextInterface*>(this) : nullptr;
        if (type == QAccessible::EditableTextInterface)
            return fEditor.fArea ? static_cast<QAccessibleEditableTextInterface*>(this) : nullptr;
        return QAccessibleWidget::interface_cast(type);
    }

    // ---- The text ----

    int characterCount() const override { return fEditor.GetTextLengthEx(); }
    QString text(int start, int end) const override { return fEditor.GetTextRange(start, end); }
    QString textAtOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                         int* end) const override {
        std::tie(*start, *end) = QAccessible::qAccessibleTextBoundaryHelper(At(offset), unit);
        return text(*start, *end);
    }
    QString textBeforeOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                             int* end) const override {
        textAtOffset(offset, unit, start, end);
        // If the unit is the first one, start is 0 already, and end becomes 0 too, which is an
        // empty range.
        return *start > 0 ? textAtOffset(*start - 1, unit, start, end) : text(0, *end = 0);
    }
    QString textAfterOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                            int* end) const override {
        textAtOffset(offset, unit, start, end);
        return textAtOffset(*end, unit, start, end);
    }
    QString attributes(int offset, int* start, int* end) const override;

    void deleteText(int start, int end) override { replaceText(start, end, {}); }
    void insertText(int offset, const QString& text) override { replaceText(offset, offset, text); }
    // Selects the range and replaces the selection. deleteText and insertText come here too, so
    // they share the check for ReadOnly: inserting at 5 replaces the empty range from 5 to 5.
    void replaceText(int start, int end, const QString& text) override {
        if (fEditor.ReadOnly())
            return;
        fEditor.SetSelection(start, end, false);
        fEditor.SetSelText(text);
    }

    // ---- Caret and selection ----

    int cursorPosition() const override { return fEditor.fArea->textCursor().position(); }
    void setCursorPosition(int position) override { fEditor.SetSelection(position, position, true); }
    int selectionCount() const override { return fEditor.SelLength() > 0 ? 1 : 0; }
    void selection(int, int* start, int* end) const override {
        *start = fEditor.SelStart();
        *end = *start + fEditor.SelLength();
    }
    void addSelection(int start, int end) override { fEditor.SetSelection(start, end, false); }
    void setSelection(int, int start, int end) override { fEditor.SetSelection(start, end, false); }
    void removeSelection(int) override { setCursorPosition(cursorPosition()); }

    // ---- Places on the screen ----

    QRect characterRect(int offset) const override;
    int offsetAtPoint(const QPoint& point) const override;
    void scrollToSubstring(int start, int end) override;

private:
    // QTextCursor ignores a position beyond the text and would stay at 0, so the offset is first
    // brought into the range from 0 to the length.
    QTextCursor At(int offset) const {
        QTextCursor place(&fEditor.Document());
        place.setPosition(std::clamp(offset, 0, characterCount()));
        return place;
    }
    // The numbers may include the end of the last paragraph, which isn't part of the text.
    void Tell(int position, int removed, int added) {
        // The copy is renewed even if nothing is reported, or the next comparison would start from
        // an old text. A change of format alone counts the same letters as removed and added, so
        // both pieces are equal and nothing is said. Counts that reach beyond the end are cut by
        // mid.
        const QString before = std::exchange(fText, fEditor.fArea->toPlainText());
        const QString gone = before.mid(position, removed), come = fText.mid(position, added);
        if (gone == come)
            return;
        QAccessibleTextUpdateEvent changed(&fEditor, position, gone, come);
        QAccessible::updateAccessibility(&changed);
    }

    TPXRichEdit& fEditor;
    QString fText; // as it was last reported
    QObject fLife;
};

// Returns the attributes in the form of IAccessible2, as Qt does everywhere. After the last letter, they are
// the same as for that letter.
QString TSpokenText::attributes(int offset, int* start, int* end) const {
    offset = std::clamp(offset, 0, std::max(characterCount() - 1, 0));
    const QTextBlock block = At(offset).block();
    // An empty paragraph has no fragments. It keeps this format, and its range is the whole
    // paragraph.
    QTextCharFormat format = block.charFormat();
    *start = block.position();
    *end = *start + block.length();
    for (auto part = block.begin(); !part.atEnd(); ++part)
        if (const QTextFragment fragment = part.fragment(); fragment.contains(offset)) {
            format = fragment.charFormat();
            *start = fragment.position();
            *end = *start + fragment.length();
        }
    const TPXCharStyle style = CharStyleOf(format);
    const QColor color = ToQColor(style.Color);
    const auto either = [](bool is, const char* so, const char* otherwise) {
        return QString::fromLatin1(is ? so : otherwise);
    };
    // All values go in with a single call of arg, so a "%2" in the name of a font isn't replaced
    // by a later value.
    return QStringLiteral(
               "font-family:\"%1\";font-size:%2pt;font-weight:%3;font-style:%4;color:rgb(%5,%6,%7);%8")
        .arg(style.Name, QString::number(double(style.Size) / TwipsPerPoint),
             either(style.Bold, "bold", "normal"), either(style.Italic, "italic", "normal"),
             QString::number(color.red()), QString::number(color.green()), QString::number(color.blue()),
             either(style.Underline != utNone, "text-underline-style:solid;text-underline-type:single;", ""));
}

// Returns the place of a letter on the screen. After the last letter of a line, this is the place of the
// caret.
QRect TSpokenText::characterRect(int offset) const {
    const QTextCursor place = At(offset);
    const int inBlock = place.positionInBlock();
    const QTextLine line = place.block().layout()->lineForTextPosition(inBlock);
    if (!line.isValid())
        return {};
    // negative for letters that run from right to left
    const double width = line.cursorToX(inBlock, QTextLine::Trailing) - line.cursorToX(inBlock);
    const QRectF caret = fEditor.fArea->cursorRect(place);
    const double scale = fEditor.Scale();
    // The field measures without the scale. At a scale of 2, a letter of width -8 in a line of
    // height 20 gives a box from -16 to 0 that is 40 high. Its left edge then moves the corner to
    // the left.
    const QRectF letter = QRectF(0, 0, width * scale, caret.height() * scale).normalized();
    const TPoint corner = fEditor.GetCharPos(offset);
    // After the last letter the width is 0. The box still gets at least one pixel, so that it
    // isn't empty.
    return QRectF(letter.topLeft() + fEditor.mapToGlobal(QPointF(corner.X, corner.Y)),
                  letter.size().expandedTo({1, 1}))
        .toAlignedRect();
}

int TSpokenText::offsetAtPoint(const QPoint& point) const {
    const QPoint place = fEditor.mapFromGlobal(point);
    // If this is the place behind the letter under the point, say 5 for letter 4, the second try
    // finds the letter. characterRect decides, so a point that is in neither box gives -1.
    const int nearest = fEditor.CharFromPos(place.x(), place.y());
    for (const int offset : {nearest, nearest - 1})
        if (offset >= 0 && characterRect(offset).contains(point))
            return offset;
    return -1;
}

void TSpokenText::scrollToSubstring(int start, int) {
    QScrollBar& bar = *fEditor.fArea->verticalScrollBar();
    // This is relative to the visible part, so adding its top to the value of the bar brings the
    // line to the upper edge: with the bar at 300, a line at 250 in a field 200 high gives 550. A
    // line further up has a negative top, which scrolls back.
    const QRect place = fEditor.fArea->cursorRect(At(start));
    if (place.top() < 0 || place.bottom() > fEditor.fArea->viewport()->height())
        bar.setValue(bar.value() + place.top());
}

// Silences the text field inside an editor, which would report each change a second time.
class TUnspokenField final : public QAccessibleWidget {
public:
    explicit TUnspokenField(QWidget& field) : QAccessibleWidget(&field) {}
    bool isValid() const override { return false; }
};

// The parent is checked too, since the viewport of a text area is a widget of its own. Children
// that aren't widgets are left out because the cast needs one. Null means that this factory has
// nothing for the object.
static QAccessibleInterface* NewSpokenText(const QString&, QObject* object) {
    if (auto* editor = dynamic_cast<TPXRichEdit*>(object))
        return new TSpokenText(*editor);
    const bool isInside = dynamic_cast<TPXTextArea*>(object) || dynamic_cast<TPXTextArea*>(object->parent());
    return isInside && object->isWidgetType() ? new TUnspokenField(static_cast<QWidget&>(*object)) : nullptr;
}

void StartSpeakingOfTexts() {
    QAccessible::installFactory(NewSpokenText);
}

void StopSpeakingOfTexts() {
    QAccessible::removeFactory(NewSpokenText);
}

}
