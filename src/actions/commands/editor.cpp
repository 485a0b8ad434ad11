/*
 * Carries out editing commands on a text control by looking at its class again in each call. A
 * TPXRichEdit, found by Own(), does the work with its own methods; for the others, OnQtEditor
 * casts the control and hands it to a generic lambda, and small overloads cover the points where
 * QLineEdit differs. The methods for rich editors use Foreign() instead and don't test it for
 * null, so IsRich() must be true before they are called. A TEditor holds nothing but the pointer,
 * so the zoom of Qt's editors is kept in a property of the control itself.
 */
#include "actions/commands/editor.h"

#include <algorithm>

#include <QAbstractTextDocumentLayout>
#include <QApplication>
#include <QClipboard>
#include <QLineEdit>
#include <QMimeData>
#include <QPainter>
#include <QPlainTextEdit>
#include <QTextBlock>
#include <QTextEdit>
#include <QTextList>

#include "actions/commands/action_list.h"
#include "layers/rich_edit/text_printing.h"
#include "layers/rich_text/rich_text.h"
#include "viewer/layers/plain_text_editor.h"

namespace pixolan {

namespace {

// Qt's editor has no zoom, so its font is scaled, and this property holds the percentage.
constexpr char ZoomProperty[] = "pixolanZoom";

// Qt's three editors have these methods under the same names.
template <typename Work>
auto OnQtEditor(QWidget& control, Work work) {
    // The return type is deduced, so `work` must return the same type for all three classes.
    if (auto* line = qobject_cast<QLineEdit*>(&control))
        return work(*line);
    // QPlainTextEdit doesn't derive from QTextEdit, so it needs a cast of its own.
    if (auto* plain = qobject_cast<QPlainTextEdit*>(&control))
        return work(*plain);
    // This cast isn't checked. The control must have passed IsEditor, and a TPXRichEdit must have
    // been handled through Own() before.
    return work(static_cast<QTextEdit&>(control));
}

// QLineEdit has neither a cursor object nor a document. This overload is preferred to the generic
// one below, also for derived classes, as OnQtEditor passes them as QLineEdit.
bool HasSelected(const QLineEdit& edit) {
    return edit.hasSelectedText();
}

bool HasSelected(const auto& edit) {
    return edit.textCursor().hasSelection();
}

bool HasUndo(const QLineEdit& edit) {
    return edit.isUndoAvailable();
}

bool HasUndo(const auto& edit) {
    return edit.document()->isUndoAvailable();
}

bool HasRedo(const QLineEdit& edit) {
    return edit.isRedoAvailable();
}

bool HasRedo(const auto& edit) {
    return edit.document()->isRedoAvailable();
}

void Insert(QLineEdit& edit, const QString& text) {
    edit.insert(text);
}

void Insert(auto& edit, const QString& text) {
    edit.insertPlainText(text);
}

// Indexed by TPXParaAlignment.
constexpr Qt::AlignmentFlag Alignments[] = {Qt::AlignLeft, Qt::AlignRight, Qt::AlignHCenter,
                                            Qt::AlignJustify};

}

// Must accept only classes that Own() or OnQtEditor can handle. Any other class would end in the
// unchecked cast to QTextEdit.
bool TEditor::IsEditor(const QObject& object) {
    return dynamic_cast<const TPXRichEdit*>(&object) || qobject_cast<const QTextEdit*>(&object) ||
           qobject_cast<const QPlainTextEdit*>(&object) || qobject_cast<const QLineEdit*>(&object);
}

QTextEdit* TEditor::Foreign() const {
    auto* edit = qobject_cast<QTextEdit*>(fControl);
    // The result is null for a QTextEdit that takes only plain text and for a TPXEdit, so
    // formatting isn't offered for them.
    return edit && edit->acceptRichText() && !dynamic_cast<TPXEdit*>(edit) ? edit : nullptr;
}

bool TEditor::ReadOnly() const {
    return Own() ? Own()->ReadOnly() : OnQtEditor(*fControl, [](auto& edit) { return edit.isReadOnly(); });
}

bool TEditor::HasSelection() const {
    return Own() ? Own()->SelLength() > 0
                 : OnQtEditor(*fControl, [](auto& edit) { return HasSelected(edit); });
}

bool TEditor::CanPaste() const {
    // Only the address counts, as the key of this question.
    static constexpr char question = 0;
    const TPXRichEdit* own = Own();
    // The 4 sets an own editor without any option apart from Qt's editors, which all share the
    // state 0. An own editor for plain text without objects gives 4 + 2 = 6.
    const int state = own ? 4 | own->PlainText() << 1 | own->AllowObjects() : 0;
    return TActionList::Instance().OncePerClipboard(&question, uint64_t(state), [&] {
        // The clipboard may return null. For Qt's editors the answer only tells whether there is
        // text, not whether the control is read-only.
        const QMimeData* offered = QApplication::clipboard()->mimeData();
        return own ? own->CanPaste() : offered && offered->hasText();
    });
}

bool TEditor::CanUndo() const {
    return Own() ? Own()->CanUndo() : OnQtEditor(*fControl, [](auto& edit) { return HasUndo(edit); });
}

bool TEditor::CanRedo() const {
    return Own() ? Own()->CanRedo() : OnQtEditor(*fControl, [](auto& edit) { return HasRedo(edit); });
}

void TEditor::Cut() const {
    // Both branches of the conditional operator must be void here and in the similar methods
    // below.
    Own() ? Own()->CutToClipboard() : OnQtEditor(*fControl, [](auto& edit) { edit.cut(); });
}

void TEditor::Copy() const {
    Own() ? Own()->CopyToClipboard() : OnQtEditor(*fControl, [](auto& edit) { edit.copy(); });
}

void TEditor::Paste() const {
    Own() ? Own()->PasteFromClipboard() : OnQtEditor(*fControl, [](auto& edit) { edit.paste(); });
}

void TEditor::Delete() const {
    // Inserting an empty text replaces the selection with nothing and leaves the clipboard alone.
    // Without a selection, Qt's editors stay unchanged.
    Own() ? Own()->SetSelText({}) : OnQtEditor(*fControl, [](auto& edit) { Insert(edit, {}); });
}

void TEditor::Undo() const {
    Own() ? Own()->Undo() : OnQtEditor(*fControl, [](auto& edit) { edit.undo(); });
}

void TEditor::Redo() const {
    Own() ? Own()->Redo() : OnQtEditor(*fControl, [](auto& edit) { edit.redo(); });
}

void TEditor::SelectAll() const {
    Own() ? Own()->SelectAll() : OnQtEditor(*fControl, [](auto& edit) { edit.selectAll(); });
}

void TEditor::Clear() const {
    if (TPXRichEdit* own = Own()) {
        own->SetFilename({});
        own->Clear();
        own->SetModified(false);
    } else {
        Foreign()->clear();
        // Comes after clear(), so that emptying the editor doesn't count as a change to be saved.
        Foreign()->document()->setModified(false);
    }
}

void TEditor::PastePlain() const {
    Own() ? Own()->PasteAsPlainText() : Foreign()->insertPlainText(QApplication::clipboard()->text());
}

void TEditor::Print(const QString& title) const {
    if (Own())
        return Own()->Print(title);
    // The pages are laid out on a copy, so that printing doesn't disturb the layout on the screen.
    // The caller owns what clone() returns.
    const std::unique_ptr<QTextDocument> text(Foreign()->document()->clone());
    PrintTextPages(*text, title, [&](QPainter& painter, const QRectF& area) {
        // The desktop's text colour may be white.
        QAbstractTextDocumentLayout::PaintContext context;
        // Limits the drawing to the part of the text that belongs to this page.
        context.clip = area;
        context.palette.setColor(QPalette::Text, Qt::black);
        DrawFormattedText(painter, *text, area,
                          [&](QPainter& dest) { text->documentLayout()->draw(&dest, context); });
    });
}

bool TEditor::HasStyle(TFontStyle style) const {
    if (Own())
        return Own()->SelAttributes().Style().Has(style);
    const QFont font = Foreign()->currentFont();
    // Any style other than bold and italic is taken for underline, here and in SetStyle.
    return style == fsBold ? font.bold() : style == fsItalic ? font.italic() : font.underline();
}

// Sets only one style, so that each part of the selection keeps its other styles.
void TEditor::SetStyle(TFontStyle style, bool on) const {
    TPXRichEdit* own = Own();
    // QFont::bold() is also true for DemiBold, so such text counts as bold and gets the Normal
    // weight when the style is switched off.
    if (style == fsBold)
        own ? own->SelAttributes().SetBold(on) : Foreign()->setFontWeight(on ? QFont::Bold : QFont::Normal);
    else if (style == fsItalic)
        own ? own->SelAttributes().SetItalic(on) : Foreign()->setFontItalic(on);
    else
        own ? own->SelAttributes().SetUnderline(on) : Foreign()->setFontUnderline(on);
}

void TEditor::StepFontSize(int points) const {
    if (Own())
        return Own()->SelAttributes().SetSize(std::max(Own()->SelAttributes().Size() + points, 1));
    // The text may have no size of its own, and resolve() then takes that of the editor: with an
    // editor font of 12 points, a step of 1 leads to 13.
    const QFont font = Foreign()->currentFont().resolve(Foreign()->font());
    // The whole selection gets this one size, even if its parts had different ones. A size of 2
    // with a step of -5 gives 1, as Qt needs a size above 0.
    Foreign()->setFontPointSize(std::max(font.pointSize() + points, 1));
}

TPXParaAlignment TEditor::Alignment() const {
    if (Own())
        return Own()->Paragraph().Alignment();
    // Left is not tested but is the result when none of these flags is set.
    for (TPXParaAlignment alignment : {paRightJustify, paCenter, paJustify})
        if (Foreign()->alignment().testFlag(Alignments[alignment]))
            return alignment;
    return paLeftJustify;
}

void TEditor::SetAlignment(TPXParaAlignment alignment) const {
    Own() ? Own()->Paragraph().SetAlignment(alignment) : Foreign()->setAlignment(Alignments[alignment]);
}

bool TEditor::HasBullets() const {
    if (Own())
        return Own()->Paragraph().Numbering() == nbBullet;
    const QTextList* list = Foreign()->textCursor().currentList();
    // Qt numbers its list styles downwards: disc is -1, circle -2, square -3, and decimal -4. So
    // this accepts the three bullets and rejects numbered lists.
    return list && list->format().style() >= QTextListFormat::ListSquare;
}

void TEditor::SetBullets(bool on) const {
    if (Own())
        return Own()->Paragraph().SetNumbering(on ? nbBullet : nbNone);
    QTextCursor cursor = Foreign()->textCursor();
    if (on) {
        cursor.createList(QTextListFormat::ListDisc);
        return;
    }
    const int end = cursor.selectionEnd();
    // Makes the changes to all paragraphs a single step for undo.
    cursor.beginEditBlock();
    // Goes through each paragraph that the selection touches. With paragraphs at 0, 10 and 20, a
    // selection from 5 to 20 includes all three; without a selection, only the paragraph of the
    // cursor is changed.
    for (QTextBlock block = cursor.document()->findBlock(cursor.selectionStart());
         block.isValid() && block.position() <= end; block = block.next()) {
        // Copied before remove(), which adds the indent of the list to the paragraph. Writing this
        // copy back restores the former indent.
        QTextBlockFormat format = block.blockFormat();
        if (QTextList* list = block.textList()) {
            list->remove(block);
            // The copy still refers to the list and would put the paragraph back into it.
            format.setObjectIndex(-1);
            QTextCursor(block).setBlockFormat(format);
        }
    }
    cursor.endEditBlock();
}

int TEditor::Zoom() const {
    if (Own())
        return Own()->Zoom();
    // The property doesn't exist until SetZoom has run for the control, which means 100 percent.
    const QVariant zoom = fControl->property(ZoomProperty);
    return zoom.isValid() ? zoom.toInt() : 100;
}

void TEditor::SetZoom(int percent) const {
    if (Own())
        return Own()->SetZoom(percent);
    QFont font = fControl->font();
    // A font with its size in pixels reports -1 points and can't be scaled this way. A percentage
    // of 0 would make the next call divide by zero.
    if (font.pointSizeF() <= 0 || percent <= 0)
        return;
    // The current size already includes the old zoom, which is therefore divided out. From 12
    // points at 100, a zoom of 150 gives 18, and 75 after that gives 18 * 75 / 150 = 9.
    font.setPointSizeF(font.pointSizeF() * percent / Zoom());
    fControl->setFont(font);
    // Stored last, since Zoom() above must still return the old percentage.
    fControl->setProperty(ZoomProperty, percent);
}

}
