// Text, selection and undo.
#include <QAbstractTextDocumentLayout>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTextBlock>

#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_area.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/list_markers.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// Changes, reads and measures the text, and keeps the selection and the names of undo steps. Edit
// wraps a change in an edit block under a name, Replace adds the removal of the selection and the
// length limit, and ReplaceAllText loads a new text and forgets the undo steps. UndoStepAdded
// pairs the document's step count with the name that Edit has set, and Undo and Redo only move
// fUndoState along that list. Lines exist only after layout, so LaidOut asks for a block's
// rectangle before its lines are read.
const QTextLayout& LaidOut(const QTextBlock& block) {
    block.document()->documentLayout()->blockBoundingRect(block);
    return *block.layout();
}

int LineCountOf(const QTextBlock& block) {
    // A block without laid-out lines still counts as one. LineFromChar and GetLineIndex both rely
    // on this count, so their numbers agree.
    return std::max(LaidOut(block).lineCount(), 1);
}

TDialogPlace PlaceOf(int x, int y) {
    // Callers that pass no position have 0, 0, which leaves the place to the dialog.
    return x == 0 && y == 0 ? TDialogPlace() : TPoint{x, y};
}

}

// Changing

void TPXRichEdit::Edit(TPXUndoName name, const std::function<void(QTextCursor&)>& edit) {
    Quietly([&] {
        // UndoStepAdded reads this name when the document reports a step. So it has to be set
        // until the edit block below has ended, which the inner scope ensures.
        const TTemporarily named(fNextUndoName, name);
        QTextCursor cursor = Selection();
        {
            const TEditBlock block(cursor);
            const int start = cursor.selectionStart();
            // This is asked before the edit, because afterwards the paragraph may already have its
            // first letter. Only then does the direction follow that letter.
            const bool awaitsLetter = fBiDiMode == bdLeftToRight && AwaitsLetter(Document().findBlock(start));
            edit(cursor);
            if (awaitsLetter)
                FollowFirstLetter(Document(), start);
            // The edit may end before `start`, as when a typed mark is joined with letters in
            // front of it. The paragraph behind the edit is included by the 1.
            FitListMarkers(Document(), std::min(start, cursor.selectionStart()), cursor.selectionEnd() + 1);
        }
        fArea->setTextCursor(cursor);
    });
    fArea->viewport()->update(); // the numbers of a list may have changed far away
}

void TPXRichEdit::Replace(TPXUndoName name, const std::function<void(QTextCursor&)>& insert) {
    Edit(name, [&](QTextCursor& cursor) {
        if (cursor.hasSelection()) {
            // New text takes over the look of the text it replaces, which can't be read any more
            // after the removal.
            const TPXCharStyle style = TypingStyle(cursor);
            cursor.removeSelectedText();
            cursor.setCharFormat(ToFormat(style));
        }
        const int length = GetTextLengthEx();
        insert(cursor);
        // With a limit of 10 and 8 characters left, inserting 5 gives an excess of 3. Text that
        // was already too long isn't cut: with 12 characters, inserting 5 gives 17 - 12 = 5, so
        // just the new text goes.
        int excess = fMaxLength > 0 ? GetTextLengthEx() - std::max(fMaxLength, length) : 0;
        if (excess <= 0)
            return;
        // If the cut would fall between the halves of a surrogate pair, the first half goes too.
        excess += Document().characterAt(cursor.position() - excess).isLowSurrogate();
        // The excess is removed backwards from the caret, so `insert` has to leave the cursor
        // behind what it has inserted.
        cursor.setPosition(std::max(cursor.position() - excess, 0), QTextCursor::KeepAnchor);
        cursor.removeSelectedText();
    });
}

void TPXRichEdit::ReplaceAllText(const std::function<void()>& load) {
    Quietly([&] {
        load();
        // Loading may add undo steps and mark the document as modified, so both are reset only
        // afterwards.
        ClearUndo();
        fArea->setTextCursor(QTextCursor(&Document()));
        SetModified(false);
    });
}

// Returns the style for new text. A link that ends at the caret doesn't continue, and what the user adds is
// neither hidden nor protected.
TPXCharStyle TPXRichEdit::TypingStyle(const QTextCursor& cursor) const {
    const QTextCharFormat format =
        cursor.hasSelection() ? FormatAt(Document(), cursor.selectionStart()) : cursor.charFormat();
    if (!format.hasProperty(pxtpSize))
        return fText->DefaultStyle();
    TPXCharStyle style = CharStyleOf(format);
    const QTextCharFormat next = FormatAt(Document(), cursor.selectionEnd());
    // The style stays a link only if the text behind has the same address and the caret isn't at
    // an edge of the paragraph, so within one link. Between two links with different addresses,
    // new text belongs to neither.
    if (cursor.atBlockStart() || cursor.atBlockEnd() || !next.isAnchor() || next.anchorHref() != style.URL) {
        style.Link = false;
        style.URL.clear();
    }
    // Edits named unUnknown, such as SetSelText, keep both flags. Typing and pasting have names of
    // their own and drop them.
    if (fNextUndoName != unUnknown)
        style.Protected = style.Hidden = false;
    return style;
}

TPXRichEdit::TTyped TPXRichEdit::Typed(const QString& text) const {
    const auto isMark = [](QChar c) { return c.category() == QChar::Mark_NonSpacing; };
    const QString composed = WithComposedLetters(text);
    QTextCursor letter = Selection();
    letter.setPosition(letter.selectionStart());
    const QString before = letter.block().text().left(letter.positionInBlock());
    // A combining mark belongs to the letter before it, so it may have to be joined with text that
    // is already there. At the start of a paragraph there is none.
    if (!text.isEmpty() && isMark(text[0]) && !before.isEmpty()) {
        qsizetype start = before.size() - 1;
        // The letter may carry marks already. The search goes back over them to the letter itself,
        // and stops at the start of the paragraph at the latest.
        while (start > 0 && isMark(before[start]))
            --start;
        const QString joined = WithComposedLetters(before.mid(start) + text);
        const int length = int(before.size() - start);
        letter.setPosition(letter.position() - length, QTextCursor::KeepAnchor);
        // Joined text that is shorter than its parts has been composed: "e" and a typed acute
        // accent are 2 characters and become 1. This replaces the letter in front of the
        // selection, so that letter must not be protected.
        if (joined.size() < length + text.size() && UserMayChange(letter))
            return {joined, length, true};
    }
    // The last value tells that the text to insert differs from what was typed.
    return {composed, 0, composed != text};
}

bool TPXRichEdit::HasRoomFor(const TTyped& typed) const {
    // Letters that are replaced make room as well. At a limit of 10, an accent on the last of 10
    // letters gives 10 - 1 + 1 and still fits.
    const int replaced = SelLength() + typed.LettersBefore;
    return fMaxLength <= 0 || GetTextLengthEx() - replaced + typed.Text.size() <= fMaxLength;
}

void TPXRichEdit::Type(const TTyped& typed) {
    Replace(unTyping, [&](QTextCursor& cursor) {
        if (typed.LettersBefore == 0)
            return InsertPlain(cursor, typed.Text);
        // The letter keeps its format, and what is typed next gets the one that has been chosen for it.
        const QTextCharFormat next = cursor.charFormat();
        // Replace has removed any selection, so the cursor stands where it started. Typed counted
        // LettersBefore back from that same position.
        cursor.setPosition(cursor.position() - typed.LettersBefore, QTextCursor::KeepAnchor);
        cursor.insertText(typed.Text, FormatAt(Document(), cursor.selectionStart()));
        cursor.setCharFormat(next);
    });
}

// Sets the style of text that the text field inserts by itself.
void TPXRichEdit::PrepareTyping() {
    // With a selection, setting the format would restyle the selected text, so this is done for a
    // bare caret only.
    if (const QTextCharFormat format = ToFormat(TypingStyle(Selection()));
        SelLength() == 0 && fArea->currentCharFormat() != format)
        fArea->setCurrentCharFormat(format);
}

void TPXRichEdit::InsertPlain(QTextCursor& cursor, const QString& text) const {
    // The text goes in where the selection starts. The position is kept, so that only the new text
    // is searched for addresses.
    const int start = cursor.selectionStart();
    cursor.insertText(WithComposedLetters(WithoutStructure(text)), ToFormat(TypingStyle(cursor)));
    MarkAddresses(start, cursor.position());
}

void TPXRichEdit::MarkAddresses(int from, int to) const {
    if (!fAutoURLDetect)
        return;
    // Restyling changes no characters, so the positions found in this copy of the text stay right
    // throughout the loop.
    for (auto matches = AddressPattern().globalMatch(GetTextRange(from, to)); matches.hasNext();) {
        const QRegularExpressionMatch match = matches.next();
        const int start = from + int(match.capturedStart());
        // A link that has an address of its own keeps it.
        if (!FormatAt(Document(), start).anchorHref().isEmpty())
            continue;
        // The link gets no address of its own, so that it still leads to its text after a correction.
        const TEditBlock block{QTextCursor(&Document())};
        RestyleRange(Document(), start, from + int(match.capturedEnd()),
                     [](TPXCharStyle& style) { style.Link = true; });
    }
}

bool TPXRichEdit::UserMayChange(const QTextCursor& range) const {
    const auto isProtected = [](const QTextCharFormat& format) { return CharStyleOf(format).Protected; };
    // A bare caret is blocked only between two protected characters, so text can be added right
    // before or behind a protected part. For a selection, a single protected piece is enough.
    bool found = !range.hasSelection() && range.position() > 0 &&
                 isProtected(FormatAt(Document(), range.position() - 1)) &&
                 isProtected(FormatAt(Document(), range.position()));
    for (const TPXTextPiece& piece : PiecesOf(range))
        found = found || isProtected(piece.Format);
    return !ReadOnly() && !found;
}

// The whole text

QString TPXRichEdit::Text() const {
    return fText->Text();
}

void TPXRichEdit::SetText(const QString& text, TPXParaAlignment alignment) {
    ReplaceAllText([&] {
        fText->SetText(text, alignment);
        const TEditBlock block{QTextCursor(&Document())};
        // The addresses are marked while loading, so their undo steps are cleared with the rest
        // and the text counts as unmodified.
        MarkAddresses(0, GetTextLengthEx());
    });
}

QString TPXRichEdit::RTFText() const {
    return fText->RTFText();
}

void TPXRichEdit::SetRTFText(const QString& rtf) {
    ReplaceAllText([&] { fText->SetRTFText(rtf); });
}

void TPXRichEdit::Clear() {
    SetText({});
}

bool TPXRichEdit::Modified() const {
    return Document().isModified();
}

void TPXRichEdit::SetModified(bool modified) {
    Document().setModified(modified);
}

int TPXRichEdit::GetTextLengthEx() const {
    return fText->Length();
}

QString TPXRichEdit::GetTextRange(int startPos, int endPos) const {
    return fText->TextBetween(startPos, endPos < 0 ? GetTextLengthEx() : endPos);
}

QString TPXRichEdit::WordAtCursor() const {
    QTextCursor word = Selection();
    // The word at the end of the selection is taken. The cursor is a copy, so the user's selection
    // doesn't change.
    word.setPosition(word.selectionEnd());
    word.select(QTextCursor::WordUnderCursor);
    return word.selectedText().trimmed();
}

// The selection

QTextCursor TPXRichEdit::Selection() const {
    return fArea->textCursor();
}

TCharRange TPXRichEdit::GetSelection() const {
    const QTextCursor cursor = Selection();
    return {cursor.selectionStart(), cursor.selectionEnd()};
}

void TPXRichEdit::SetSelection(int startPos, int endPos, bool scrollCaret) {
    const int length = GetTextLengthEx();
    QTextCursor cursor(&Document());
    // The anchor goes to the start and the caret to the end, so 10 and 5 select backwards with the
    // caret at 5. A negative end means the end of the text.
    cursor.setPosition(std::clamp(startPos, 0, length));
    cursor.setPosition(endPos < 0 ? length : std::min(endPos, length), QTextCursor::KeepAnchor);
    // Setting a cursor scrolls to it. The position is kept beforehand, so that it can be restored
    // if the caller doesn't want that.
    const QPoint scrolled(fArea->horizontalScrollBar()->value(), fArea->verticalScrollBar()->value());
    Quietly([&] {
        fArea->setTextCursor(cursor);
        if (scrollCaret)
            return;
        fArea->horizontalScrollBar()->setValue(scrolled.x());
        fArea->verticalScrollBar()->setValue(scrolled.y());
    });
}

void TPXRichEdit::SetSelLength(int length) {
    // A negative length selects backwards: -3 at 10 selects 10 to 7. The lower bound keeps the end
    // at 0 or more, as SetSelection would take a negative one as the end of the text.
    SetSelection(SelStart(), SelStart() + std::clamp(length, -SelStart(), GetTextLengthEx()), true);
}

void TPXRichEdit::SelectAll(bool lineOnly) {
    const int start = lineOnly ? GetLineIndex(LineFromChar(SelStart())) : 0;
    SetSelection(start, lineOnly ? start + GetLineLength(SelStart()) : -1, true);
}

TPXSelectionTypes TPXRichEdit::SelectionTypes() const {
    const QString text = SelText();
    const qsizetype objects = text.count(QChar::ObjectReplacementCharacter), letters = text.size() - objects;
    // Two letters and one picture give slText, slMultiChar and slObject. Line breaks count as
    // letters.
    return TPXSelectionTypes::FromBits((letters > 0) << slText | (objects > 0) << slObject |
                                       (letters > 1) << slMultiChar | (objects > 1) << slMultiObject);
}

QString TPXRichEdit::SelText() const {
    QStringList parts;
    for (const TCharRange& range : RangesOf(Selection()))
        parts << GetTextRange(range.cpMin, range.cpMax);
    return parts.join(u'\n');
}

void TPXRichEdit::SetSelText(const QString& text) {
    Replace(unUnknown, [&](QTextCursor& cursor) { InsertPlain(cursor, text); });
    // Without fUndoOnReplace the whole undo list goes, not only this step.
    if (!fUndoOnReplace)
        ClearUndo();
}

QString TPXRichEdit::SelRTFText() const {
    TPXTextContent content = ContentOf(Selection());
    // A selection that ends behind a paragraph mark holds nothing of the next paragraph.
    if (content.Blocks.size() > 1 && content.Blocks.back().Runs.empty() &&
        content.Blocks.back().Rows.empty()) {
        content.Blocks.pop_back();
        // The paragraph mark would be lost with the empty block, so it is recorded here.
        content.EndsParagraph = true;
    }
    return QString::fromLatin1(WriteRTF(content));
}

void TPXRichEdit::SetSelRTFText(const QString& rtf) {
    if (rtf.isEmpty())
        return;
    // A fragment such as {\b x} has no header. It is put into a group with one, so that ReadRTF
    // gets a complete document.
    const QByteArray bytes = RTFBytes(rtf.contains(u"\\rtf") ? rtf : "{\\rtf1 " + rtf + '}');
    Replace(unUnknown,
            [&](QTextCursor& cursor) { InsertContent(cursor, ReadRTF(bytes, TypingStyle(cursor))); });
}

// Lines

int TPXRichEdit::LineFromChar(int charIndex) const {
    charIndex = charIndex < 0 ? SelStart() : std::min(charIndex, GetTextLengthEx());
    const QTextBlock own = Document().findBlock(charIndex);
    int lines = 0;
    // Each block before the wanted one is laid out and counted, so the time grows with the
    // position in the text.
    for (QTextBlock block = Document().begin(); block != own; block = block.next())
        lines += LineCountOf(block);
    const QTextLine line = LaidOut(own).lineForTextPosition(charIndex - own.position());
    return lines + (line.isValid() ? line.lineNumber() : 0);
}

int TPXRichEdit::GetLineIndex(int lineNo) const {
    lineNo = lineNo < 0 ? LineFromChar(-1) : lineNo;
    for (QTextBlock block = Document().begin(); block.isValid(); block = block.next()) {
        if (lineNo < LineCountOf(block))
            return block.position() + (lineNo > 0 ? block.layout()->lineAt(lineNo).textStart() : 0);
        lineNo -= LineCountOf(block);
    }
    // The text has fewer lines than that.
    return -1;
}

int TPXRichEdit::GetLineLength(int charIndex) const {
    const QTextBlock block = Document().findBlock(charIndex);
    const QTextLine line =
        block.isValid() ? LaidOut(block).lineForTextPosition(charIndex - block.position()) : QTextLine();
    // A position outside the text has no block and gives 0, as does a block without lines.
    return line.isValid() ? line.textLength() : 0;
}

int TPXRichEdit::CharFromPos(int x, int y) const {
    // This undoes GetCharPos step by step: margin, scale, then the place of the text area. With a
    // margin of 4, a scale of 2 and the area at 3, x = 30 becomes (30 - 4) / 2 - 3 = 10.
    const QPointF point = QPointF(QPoint(x, y) - contentsRect().topLeft()) / Scale() - fArea->pos();
    return fArea->cursorForPosition(point.toPoint()).position();
}

TPoint TPXRichEdit::GetCharPos(int charIndex) const {
    QTextCursor cursor(&Document());
    cursor.setPosition(std::clamp(charIndex, 0, GetTextLengthEx()));
    const QPoint point =
        (fArea->cursorRect(cursor).topLeft() + fArea->pos()) * Scale() + contentsRect().topLeft();
    return {point.x(), point.y()};
}

// Formatted text

void TPXRichEdit::InsertFormattedText(int index, const QString& newText, const TFont* font) {
    if (newText.isEmpty())
        return;
    // Cursors move with their text. Text that is inserted at either end of the selection doesn't become part
    // of it.
    QTextCursor start = Selection(), end = start;
    const bool isBare = !start.hasSelection();
    start.setPosition(SelStart());
    end.setPosition(GetSelection().cpMax);
    end.setKeepPositionOnInsert(true);
    // With 5 to 8 selected, 3 characters inserted at 5 push the selection to 8 to 11, while at 8
    // they leave it alone. The start has to stay if the new text replaces the selection or there
    // is only a caret, which then remains in front of the text.
    start.setKeepPositionOnInsert(isBare || index < 0);
    Quietly([&] {
        if (index >= 0)
            SetSelStart(index);
        Replace(unUnknown, [&](QTextCursor& cursor) {
            TPXCharStyle style = TypingStyle(cursor);
            if (font)
                style.SetFont(*font);
            // InsertPlain asks TypingStyle for its style, which reads the format of this cursor.
            // So the font has to be set on the cursor.
            cursor.setCharFormat(ToFormat(style));
            InsertPlain(cursor, newText);
        });
        // If the text has replaced a selection, it is selected now. Otherwise the old selection or
        // caret returns. Neither scrolls.
        SetSelection(start.position(), index < 0 && !isBare ? SelStart() : end.position(), false);
    });
}

void TPXRichEdit::InsertFormattedText(int index, const QString& newText, TFontStyles fontStyle,
                                      const QString& fontName, TColor fontColor, int fontHeight) {
    TFont font;
    // The font of the selection is the start, so an empty name, clDefault and a height of 0 keep
    // what it has. The font style is always replaced.
    fSelAttributes.AssignTo(font);
    font.SetStyle(fontStyle);
    if (!fontName.isEmpty())
        font.SetName(fontName);
    if (fontColor != clDefault)
        font.SetColor(fontColor);
    // The sign of the height doesn't matter to callers: 12 and -12 both give -12.
    if (fontHeight != 0)
        font.SetHeight(-std::abs(fontHeight));
    InsertFormattedText(index, newText, &font);
}

void TPXRichEdit::AddFormattedText(const QString& newText, const TFont* font) {
    InsertFormattedText(GetTextLengthEx(), newText, font);
}

void TPXRichEdit::AddFormattedText(const QString& newText, TFontStyles fontStyle, const QString& fontName,
                                   TColor fontColor, int fontHeight) {
    InsertFormattedText(GetTextLengthEx(), newText, fontStyle, fontName, fontColor, fontHeight);
}

void TPXRichEdit::AddLine(const QString& newText) {
    // Unlike AddFormattedText, this leaves the caret behind the added line.
    SetSelStart(GetTextLengthEx());
    SetSelText(newText + u'\n');
}

void TPXRichEdit::RemoveCurrentFormatting() {
    if (SelLength() > 0)
        fSelAttributes.Assign(fDefAttributes);
}

bool TPXRichEdit::PromptForFont(int posX, int posY) {
    TFont old;
    fSelAttributes.AssignTo(old);
    TFont font = old;
    // The control may be destroyed while the dialog is open. No member may be touched before this
    // pointer has been tested.
    const QPointer<QObject> alive(this);
    if (!ExecuteFontDialog(font, PlaceOf(posX, posY)) || !alive)
        return false;
    TPXCharStyle chosen;
    chosen.SetFont(font);
    // Only what the user has changed in the dialog is applied. If the selection has two fonts and
    // a new size is chosen, both font names stay.
    fSelAttributes.Change([&](TPXCharStyle& style) {
        style.Name = font.Name() != old.Name() ? chosen.Name : style.Name;
        style.Charset = font.Charset() != old.Charset() ? chosen.Charset : style.Charset;
        style.Pitch = font.Pitch() != old.Pitch() ? chosen.Pitch : style.Pitch;
        style.Color = font.Color() != old.Color() ? chosen.Color : style.Color;
        style.Size = font.Height() != old.Height() ? chosen.Size : style.Size;
        if (font.Style() != old.Style())
            style.SetStyles(font.Style());
    });
    return true;
}

bool TPXRichEdit::PromptForColor(int posX, int posY) {
    // A link with the automatic colour is blue. Its colour is converted to RGB here, so that the user can
    // choose black for it.
    const bool hasLink = fSelAttributes.Link() || !fSelAttributes.ConsistentAttributes().Has(caLink);
    // A selection in which only some text is a link counts as a link here.
    TColor color = hasLink ? ColorToRGB(fSelAttributes.Color()) : fSelAttributes.Color();
    const QPointer<QObject> alive(this);
    if (!ExecuteColorDialog(color, PlaceOf(posX, posY)) || !alive)
        return false;
    fSelAttributes.SetColor(color);
    return true;
}

// Undo. The document keeps every step; the limit only says how far back Undo goes.

void TPXRichEdit::UndoStepAdded() {
    // Steps that end behind fUndoState have been undone, and the new one takes their place. With
    // steps ending at 1, 2 and 3 and one undone, the third is dropped before the new step is added
    // with the end 3.
    while (!fUndoSteps.empty() && fUndoSteps.back().End > fUndoState)
        fUndoSteps.pop_back();
    const int before = std::exchange(fUndoState, Document().availableUndoSteps());
    // A joined change moves the end of the last step, so both carry one name and count as one
    // towards the limit.
    if (fJoinsUndoStep && !fUndoSteps.empty())
        fUndoSteps.back().End = fUndoState;
    else if (fUndoState > before)
        fUndoSteps.push_back({fUndoState, fNextUndoName});
    SetUndoLimit(fUndoLimit);
}

void TPXRichEdit::SetUndoLimit(int limit) {
    fUndoLimit = std::max(limit, 0);
    // Dropping the oldest step raises the floor to its end. With a limit of 2 and ends 1, 2 and 3,
    // the floor becomes 1 and Undo stops there. A higher limit later doesn't bring the step back.
    for (; int(fUndoSteps.size()) > fUndoLimit; fUndoSteps.pop_front())
        fUndoFloor = fUndoSteps.front().End;
}

bool TPXRichEdit::CanUndo() const {
    return Document().availableUndoSteps() > fUndoFloor;
}

bool TPXRichEdit::CanRedo() const {
    return Document().isRedoAvailable();
}

void TPXRichEdit::Undo() {
    if (CanUndo() && !ReadOnly())
        Quietly([&] {
            fArea->undo();
            // The step stays in the list, as RedoName needs its name. Only the state moves.
            fUndoState = Document().availableUndoSteps();
            fArea->viewport()->update();
        });
}

void TPXRichEdit::Redo() {
    if (CanRedo() && !ReadOnly())
        Quietly([&] {
            fArea->redo();
            fUndoState = Document().availableUndoSteps();
            fArea->viewport()->update();
        });
}

void TPXRichEdit::ClearUndo() {
    const bool modified = Modified();
    Document().clearUndoRedoStacks();
    SetModified(!modified); // or the document would compare with a step that no longer exists
    SetModified(modified);
    fUndoSteps.clear();
    // The document counts from 0 again. With the old floor, CanUndo would refuse the first new
    // steps.
    fUndoFloor = fUndoState = 0;
}

TPXUndoName TPXRichEdit::UndoName() const {
    const auto step =
        std::find_if(fUndoSteps.rbegin(), fUndoSteps.rend(), [&](auto& s) { return s.End <= fUndoState; });
    return step == fUndoSteps.rend() ? unUnknown : step->Name;
}

TPXUndoName TPXRichEdit::RedoName() const {
    const auto step =
        std::find_if(fUndoSteps.begin(), fUndoSteps.end(), [&](auto& s) { return s.End > fUndoState; });
    return step == fUndoSteps.end() ? unUnknown : step->Name;
}

}
