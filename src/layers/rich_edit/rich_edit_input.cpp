// Keys, the strip at the left, the hover toolbar and the menu.
#include <QKeyEvent>
#include <QMenu>
#include <QTextBlock>
#include <QTextTable>

#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/fitting.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/spelling_marks.h"
#include "layers/rich_edit/text_area.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/list_markers.h"
#include "platform/events.h"

namespace pixolan {

namespace {

// Shared by all editors and not owned here. While it is null, menus are plain and no hover toolbar
// appears.
IPXRichEditCommands* gCommands = nullptr;

TShortCut ShortCutOf(const QKeyEvent& event) {
    const Qt::KeyboardModifiers held = event.modifiers();
    // The key is in the low byte and the modifiers are flags above it, so Ctrl+B is scCtrl | 'B'.
    // CommandOf relies on this when it splits the two again.
    return TShortCut(VirtualKeyOf(event) | (held & Qt::ShiftModifier ? scShift : 0) |
                     (held & Qt::ControlModifier ? scCtrl : 0) | (held & Qt::AltModifier ? scAlt : 0));
}

// A main window is one without a parent.
bool IsMainWindow(const QWidget& window) {
    return !window.parentWidget() && window.windowType() == Qt::Window;
}

void FillPlainMenu(QMenu& menu, TPXRichEdit& edit) {
    const auto add = [&](TMsgLanguageWords word, bool enabled, std::function<void()> command) {
        // The editor is the context of the action, so a command can't run after the editor has
        // been deleted. Whether it is enabled is decided once, when the menu is filled.
        menu.addAction(LookupMsgWord(word), &edit, std::move(command))->setEnabled(enabled);
    };
    // Copying and selecting need no write access, so they stay available in a read-only editor.
    const bool writes = !edit.ReadOnly(), selects = edit.SelLength() > 0;
    add(PXMsg_Undo, writes && edit.CanUndo(), [&edit] { edit.Undo(); });
    add(PXMsg_Redo, writes && edit.CanRedo(), [&edit] { edit.Redo(); });
    menu.addSeparator();
    add(PXMsg_Cut, writes && selects, [&edit] { edit.CutToClipboard(); });
    add(PXMsg_Copy, selects, [&edit] { edit.CopyToClipboard(); });
    add(PXMsg_Paste, writes && edit.CanPaste(), [&edit] { edit.PasteFromClipboard(); });
    menu.addSeparator();
    add(PXMsg_SelectAll, true, [&edit] { edit.SelectAll(); });
}

}

void SetRichEditCommands(IPXRichEditCommands* commands) {
    // Affects menus and toolbars made from now on; a hover toolbar that already exists stays with
    // its editor.
    gCommands = commands;
}

bool TPXRichEdit::event(QEvent* event) {
    // Events can arrive while there is no text area. They go straight to the base class, as the
    // cases below use fArea.
    switch (fArea ? event->type() : QEvent::None) {
    case QEvent::ShortcutOverride:
        // Accepting tells Qt to deliver the key as an ordinary key press instead of triggering a
        // shortcut of the window. CommandOf is merely asked here; the command runs later, in
        // keyPressEvent.
        if (CommandOf(*static_cast<QKeyEvent*>(event))) {
            event->accept();
            return true;
        }
        // For other keys the text area decides whether it wants them.
        QCoreApplication::sendEvent(fArea, event);
        return true;
    case QEvent::KeyPress:
        // If Tab is typed into the text, it moves on to another control only with Ctrl, or with Shift outside
        // a table.
        if (auto* key = static_cast<QKeyEvent*>(event);
            key->key() == Qt::Key_Tab || key->key() == Qt::Key_Backtab) {
            // Shift+Tab counts as movement between cells inside a table. Outside one, it takes the
            // next branch and goes to the previous control.
            const bool goesBack = key->modifiers() == Qt::ShiftModifier && Selection().currentTable();
            if ((key->modifiers() != Qt::NoModifier && !goesBack) || !fWantTabs || ReadOnly())
                return QWidget::focusNextPrevChild(key->key() == Qt::Key_Tab);
            // Called directly, because the base class would use Tab for moving the focus before
            // keyPressEvent sees it.
            keyPressEvent(key);
            return true;
        }
        break;
    case QEvent::FocusIn:
    case QEvent::FocusOut:
    case QEvent::Show:
    case QEvent::Hide:
    case QEvent::EnabledChange:
    case QEvent::PaletteChange: {
        // The base class comes first, so that UpdateColors sees the new state.
        const bool result = QGraphicsView::event(event);
        UpdateColors();
        // The toolbar is updated later, when the focus has reached its new place.
        QMetaObject::invokeMethod(
            this, [this] { UpdateAutoToolbar(); }, Qt::QueuedConnection);
        return result;
    }
    default:
        break;
    }
    return QGraphicsView::event(event);
}

// Keys

// Returns an empty function for a key that is typed or moves the caret.
std::function<void()> TPXRichEdit::CommandOf(const QKeyEvent& event) {
    // Called for ShortcutOverride as well as for the key press itself, so it has to stay free of
    // side effects: it returns what to do and does nothing yet.
    const TShortCut pressed = ShortCutOf(event);
    const auto formats = [this](std::function<void()> change) {
        // Where formatting isn't possible, the command still exists but does nothing. The key is
        // thus used up and neither typed nor passed to the window.
        return [this, change] { ReadOnly() || fPlainText ? void() : change(); };
    };
    const auto aligns = [&](TPXParaAlignment alignment) {
        return formats([this, alignment] { fParagraph.SetAlignment(alignment); });
    };
    const auto zooms = [this](bool in) {
        return [this, in] { SetZoom(RoundCoordinate(GetNextZoomStep(fZoom, in, 0))); };
    };
    // Refers to a member, so the commands that capture it remain valid after this function has
    // returned.
    TPXTextAttributes& text = fSelAttributes;
    if (!fKeyboardShortcuts) {
        // With the shortcuts switched off, these keys with Ctrl alone get a command that does
        // nothing. It isn't an empty function, so the text area doesn't receive them either.
        // Ctrl+Z isn't in the list and goes on to the last loop.
        if ((pressed & ~0xFF) == scCtrl &&
            std::string_view("125CEJLRVX").find(char(pressed)) != std::string_view::npos)
            return [] {};
    } else if (pressed == (scCtrl | VK_SPACE)) {
        return formats([this] { RemoveCurrentFormatting(); });
    } else if (pressed & (scCtrl | scAlt) || event.text().isEmpty()) {
        // Looked up for keys with Ctrl or Alt and for those without text, such as F3. A plain
        // letter can therefore be typed even if a setting names it.
        const std::pair<TPXKeyboardShortcut, std::function<void()>> commands[] = {
            {pxksLeftAlign, aligns(paLeftJustify)},
            {pxksCenterAlign, aligns(paCenter)},
            {pxksRightAlign, aligns(paRightJustify)},
            {pxksJustified, aligns(paJustify)},
            {pxksFontSelect, formats([this] { PromptForFont(); })},
            {pxksBold, formats([&text] { text.SetBold(!text.Bold()); })},
            {pxksItalic, formats([&text] { text.SetItalic(!text.Italic()); })},
            {pxksUnderline, formats([&text] { text.SetUnderline(!text.Underline()); })},
            {pxksIncreaseFontSize, formats([&text] { text.SetSize(text.Size() + 1); })},
            {pxksDecreaseFontSize, formats([&text] { text.SetSize(text.Size() - 1); })},
            {pxksFind, [this] { FindDialog(); }},
            {pxksFindNext, [this] { FindNext(); }},
            {pxksReplace, [this] { ReadOnly() ? void() : void(ReplaceDialog()); }},
            {pxksUndo, [this] { Undo(); }},
            {pxksRedo, [this] { Redo(); }},
            {pxksZoomIn, zooms(true)},
            {pxksZoomOut, zooms(false)},
            {pxksResetZoom, [this] { SetZoom(100); }}};
        // The low byte is zero for a key without a code; it must not match a setting that has no
        // key. If two commands share a shortcut, the first in the table wins.
        for (const auto& [shortcut, command] : commands)
            if (uint8_t(pressed) != 0 && pressed == PXGlobalSettings().KeyboardShortcuts(shortcut))
                return command;
    }
    // The text field's own commands would ignore the limits of the editor.
    for (const auto& [keys, command] : {std::pair(QKeySequence::Undo, &TPXRichEdit::Undo),
                                        std::pair(QKeySequence::Redo, &TPXRichEdit::Redo),
                                        std::pair(QKeySequence::Cut, &TPXRichEdit::CutToClipboard),
                                        std::pair(QKeySequence::Paste, &TPXRichEdit::PasteFromClipboard)})
        if (event.matches(keys))
            return std::bind(command, this);
    return {};
}

void TPXRichEdit::keyPressEvent(QKeyEvent* event) {
    // Accepted in any case, so a key that is ignored below doesn't reach the parent.
    event->accept();
    if (uint16_t key = VirtualKeyOf(*event)) {
        // The handler may change the key. If it sets it to zero, the key press is used up; any
        // other change has no effect here, as the event itself is evaluated below.
        Fire(OnKeyDown, key, ShiftStateOf(event->modifiers(), Qt::NoButton));
        if (key == 0)
            return;
    }
    // Commands come before typing. Return by itself is dropped if fWantReturns is off, whereas
    // Shift+Return has a different code and still gets through.
    if (const std::function<void()> command = CommandOf(*event))
        command();
    else if (ShortCutOf(*event) != VK_RETURN || fWantReturns)
        Quietly([&] { Type(*event); });
}

void TPXRichEdit::Type(QKeyEvent& event) {
    // Grows below to what the key is about to change, so that permission can be checked before
    // anything happens. The real selection isn't moved by this.
    QTextCursor range = Selection();
    const int key = event.key();
    const bool ends = key == Qt::Key_Return || key == Qt::Key_Enter;
    // Delete is excluded by name, since its text is character 127, which is above the blank. Ctrl
    // alone doesn't type, but Ctrl with Alt may, as AltGr is reported like that on some keyboards.
    const bool types = ends || key == Qt::Key_Tab ||
                       (!event.text().isEmpty() && event.text()[0] >= u' ' && key != Qt::Key_Delete &&
                        event.modifiers() != Qt::ControlModifier);
    // Both variants are checked with the whole line, even if just its end is going to be deleted.
    const bool deletesLine =
        event.matches(QKeySequence::DeleteEndOfLine) || event.matches(QKeySequence::DeleteCompleteLine);
    const bool deletes = key == Qt::Key_Backspace || key == Qt::Key_Delete || deletesLine ||
                         event.matches(QKeySequence::Delete);
    if (deletesLine)
        range.select(QTextCursor::LineUnderCursor);
    else if (const bool words = event.modifiers() & Qt::ControlModifier; deletes && !range.hasSelection())
        range.movePosition(key == Qt::Key_Backspace
                               ? (words ? QTextCursor::PreviousWord : QTextCursor::PreviousCharacter)
                               : (words ? QTextCursor::NextWord : QTextCursor::NextCharacter),
                           QTextCursor::KeepAnchor);
    // Comes before the checks for typing, because Tab in a table moves between cells and inserts
    // no character.
    if ((key == Qt::Key_Tab || key == Qt::Key_Backtab) && range.currentTable())
        return GoToCell(key == Qt::Key_Tab);
    const TTyped typed = Typed(event.text());
    // Both limits are checked here because the text area, which gets most keys below, doesn't know
    // them.
    if (((types || deletes) && !UserMayChange(range)) || (types && !HasRoomFor(typed)))
        return QApplication::beep();
    // With Shift, Enter stays within the paragraph and becomes a line separator further down.
    if (ends && !(event.modifiers() & Qt::ShiftModifier))
        return TypeParagraphEnd();
    const QString text = ends                 ? QString(QChar::LineSeparator)
                         : key == Qt::Key_Tab ? QStringLiteral("\t")
                                              : event.text();
    if (types && typed.IsComposed)
        return Type(typed);
    // Replacing a selection goes through the other overload instead of the text area, with the
    // text already translated: "\t" for Tab, a line separator for Shift+Enter.
    if (types && range.hasSelection())
        return Type({.Text = text});
    if (types)
        PrepareTyping();
    // Names the undo step that the text area creates while it handles the event, and is reset when
    // this function ends.
    const TTemporarily named(fNextUndoName, deletes ? unDelete : unTyping);
    // Number and direction of the paragraphs are noted before the event is sent, as the text area
    // doesn't tell what it has changed.
    const int paragraphs = Document().blockCount();
    const Qt::LayoutDirection direction = Selection().block().textDirection();
    QCoreApplication::sendEvent(fArea, &event);
    if (QTextCursor cursor = Selection();
        Document().blockCount() != paragraphs ||
        (cursor.block().textDirection() != direction && IsListItem(cursor.block()))) {
        // List markers have to be fitted again if paragraphs were joined or split, or if the first
        // letter typed turned a list item around. This joins the step before, so that one undo
        // takes back the key and the markers together.
        const TTemporarily joins(fJoinsUndoStep, true);
        cursor.joinPreviousEditBlock();
        FitListMarkers(Document(), cursor.position(), cursor.position() + cursor.block().length());
        cursor.endEditBlock();
        fArea->viewport()->update();
    }
    // A blank, a tab or a line separator ends a word, so the paragraph is searched for addresses
    // up to the caret. The text may be empty for keys that delete, hence the order of the tests.
    if (types && text[0].isSpace())
        MarkAddresses(Selection().block().position(), SelStart());
}

// Going on from the last cell adds a row.
void TPXRichEdit::GoToCell(bool next) {
    // Expects the caret to be in a table; Type has checked that.
    Edit(unTyping, [&](QTextCursor& cursor) {
        QTextTable& table = *cursor.currentTable();
        // Without this, the selection and not the caret alone would take part in the move.
        cursor.clearSelection();
        // Nothing more to do if there was a cell to go to, or when going back from the first one.
        // With a length limit no row is added, as new cells would lengthen the text.
        if (cursor.movePosition(next ? QTextCursor::NextCell : QTextCursor::PreviousCell) || !next ||
            fMaxLength > 0)
            return;
        table.appendRows(1);
        // Assigning to the cursor that Edit passed in puts the caret into the first cell of the
        // new row.
        cursor = table.cellAt(table.rows() - 1, 0).firstCursorPosition();
    });
}

// In an empty list item, this ends the list.
void TPXRichEdit::TypeParagraphEnd() {
    // A length of 1 is just the paragraph's own end, so the item is empty.
    if (const QTextBlock block = Selection().block();
        SelLength() == 0 && block.length() == 1 && IsListItem(block))
        return fParagraph.SetNumbering(nbNone);
    Replace(unTyping, [&](QTextCursor& cursor) {
        // Noted before the new paragraph is inserted, since the cursor is in that one afterwards
        // and the finished one is to be searched for addresses.
        const int paragraph = cursor.block().position(), end = cursor.position();
        TPXParaStyle style = ParaStyleOf(cursor.block());
        // The new paragraph inherits everything else from the one before.
        style.RowHeight = 0;
        // After Arabic or Hebrew, the caret stays at the right until a letter is typed that is read from the
        // left.
        const QString text = cursor.block().text(), rest = text.mid(cursor.positionInBlock());
        if (style.Direction == Qt::LayoutDirectionAuto && text.isRightToLeft() && !HasLetters(rest))
            style.Direction = Qt::RightToLeft;
        cursor.insertBlock(ToFormat(style), ToFormat(TypingStyle(cursor)));
        MarkAddresses(paragraph, end);
    });
}

// The mouse

void TPXRichEdit::mousePressEvent(QMouseEvent* event) {
    // -1 means that no selection of lines is in progress. It is reset first, so a press inside the
    // text ends an earlier one.
    fGutterAnchor = -1;
    // The place of the text area is unscaled while the mouse position is scaled: with the area at
    // 20 and a scale of 1.5, the strip is everything left of 30.
    if (!fGutterSelection || event->button() != Qt::LeftButton ||
        event->position().x() >= fArea->x() * Scale())
        return QGraphicsView::mousePressEvent(event);
    fGutterAnchor = CharFromPos(0, event->pos().y());
    SelectLinesTo(event->pos().y());
}

void TPXRichEdit::mouseMoveEvent(QMouseEvent* event) {
    // The button is tested too, as the anchor alone may be left over from an earlier press.
    if (fGutterAnchor >= 0 && event->buttons().testFlag(Qt::LeftButton))
        SelectLinesTo(event->pos().y());
    else
        QGraphicsView::mouseMoveEvent(event);
}

void TPXRichEdit::SelectLinesTo(int y) {
    const int position = CharFromPos(0, y);
    // From the start of the upper line to the start of the line after the lower one, so whole
    // lines are selected with their ends. The anchor's line stays selected in both directions.
    const int start = GetLineIndex(LineFromChar(std::min(position, fGutterAnchor)));
    const int next = GetLineIndex(LineFromChar(std::max(position, fGutterAnchor)) + 1);
    // There is no next line after the last one, so the selection extends to the end of the text.
    const int end = next < 0 ? GetTextLengthEx() : next;
    // The end being dragged is passed second. With lines starting at 0, 10 and 20, an anchor at 12
    // and the mouse at 3, this selects from 20 back to 0.
    position < fGutterAnchor ? SetSelection(end, start, true) : SetSelection(start, end, true);
}

void TPXRichEdit::wheelEvent(QWheelEvent* event) {
    // An editor that replaces painted text is as large as that. The wheel zooms the picture below it instead.
    const bool hasOwnZoom = fKeyboardShortcuts && fLineWidth == 0;
    // A wheel turned sideways has a vertical delta of zero and would otherwise count as zooming
    // out.
    if (event->modifiers() == Qt::ControlModifier && hasOwnZoom && event->angleDelta().y() != 0)
        SetZoom(RoundCoordinate(GetNextZoomStep(fZoom, event->angleDelta().y() > 0, 0)));
    else
        QCoreApplication::sendEvent(fArea->viewport(), event);
}

void TPXRichEdit::contextMenuEvent(QContextMenuEvent* event) {
    event->accept();
    // A menu assigned to the editor wins over the automatic one, whatever fPopupMenuAuto says.
    if (PopupMenu)
        return PopupMenu->popup(event->globalPos());
    if (!fPopupMenuAuto)
        return;
    auto* menu = new QMenu(this);
    // popup returns at once, so the menu has to outlive this function and deletes itself when it
    // closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (SpellChecking()) {
        // With the menu key there is no meaningful mouse position, so the word at the caret is
        // taken.
        const QPoint point = mapFromGlobal(event->globalPos());
        AddSpellingSuggestions(*menu, event->reason() == QContextMenuEvent::Mouse
                                          ? CharFromPos(point.x(), point.y())
                                          : SelStart());
    }
    // During spell checking the plain menu follows the suggestions, even if commands are set.
    if (gCommands && !SpellChecking())
        gCommands->FillPopupMenu(*menu, *this, PXGlobalSettings().RichEditorPopupMenu());
    else
        FillPlainMenu(*menu, *this);
    // An empty menu is never shown and so never closes; it has to be deleted here.
    menu->isEmpty() ? menu->deleteLater() : menu->popup(event->globalPos());
}

void TPXRichEdit::AddSpellingSuggestions(QMenu& menu, int position) {
    // The action keeps this cursor, and Qt adjusts it when the text changes, so the suggestion
    // still replaces the right word if something was edited meanwhile.
    QTextCursor word(&Document());
    word.setPosition(position);
    word.select(QTextCursor::WordUnderCursor);
    for (const QString& suggestion : fSpellingMarks->Suggestions(word.selectedText()))
        menu.addAction(suggestion, this,
                       [this, word, suggestion] {
                           SetSelection(word.selectionStart(), word.selectionEnd(), false);
                           SetSelText(suggestion);
                       })
            ->setEnabled(UserMayChange(word));
    menu.addSeparator();
}

// The hover toolbar

void TPXRichEdit::SetAutoToolbar(bool on) {
    fAutoToolbar = on;
    // Takes effect at once, in both directions.
    UpdateAutoToolbar();
}

bool TPXRichEdit::WantsToolbar() const {
    const QWidget* active = QApplication::activeWindow();
    // The focus also counts if it is in the toolbar, or if this editor is the focus widget of the
    // active window. Otherwise a click on the toolbar would hide it. The test of gCommands lets
    // UpdateAutoToolbar use it without another check.
    return gCommands && fAutoToolbar && isVisible() && isEnabled() && !ReadOnly() &&
           !window()->isMinimized() &&
           (hasFocus() || (active && (active == fToolbar || active->focusWidget() == this)));
}

void TPXRichEdit::UpdateAutoToolbar() {
    // Handlers and focus changes may lead back here, for example through SetAutoToolbar; such a
    // nested call does nothing.
    if (std::exchange(fUpdatingToolbar, true))
        return;
    // A handler may delete the toolbar or the editor.
    const QPointer<QObject> alive(this);
    // Resets the flag on the early returns, too; if it stayed set, the toolbar would not be
    // updated any more.
    const TControlScope updating(*this, [this] { fUpdatingToolbar = false; });
    if (WantsToolbar()) {
        // Created when first needed and kept in fToolbar. The next test allows for none having
        // been created.
        if (!fToolbar)
            fToolbar = gCommands->CreateHoverToolbar(*this);
        if (fToolbar && !fToolbar->isVisible()) {
            fToolbar->show();
            if (!alive || !fToolbar)
                return;
            // Showing the toolbar may have taken the focus away from the text.
            setFocus();
            Fire(OnHoverToolbar, fToolbar.data(), pxhtShow);
        }
    } else if (fToolbar && !fToolbar->isHidden()) {
        // Fired before hiding, so the handler still finds the toolbar on the screen.
        Fire(OnHoverToolbar, fToolbar.data(), pxhtHide);
        if (!alive || !fToolbar)
            return;
        fToolbar->hide();
        // The toolbar isn't deleted while a dialog or a menu is open, as one of its own commands may be
        // waiting for that.
        const QWidget* modal = QApplication::activeModalWidget();
        // In a main window the hidden toolbar is kept for the next time. The editor's own modal
        // dialog doesn't count as an open one. Clearing fToolbar first makes the next call create
        // a new toolbar instead of using the one about to be deleted.
        if (!IsMainWindow(*window()) && (!modal || modal == window()) && !QApplication::activePopupWidget())
            std::exchange(fToolbar, nullptr)->deleteLater();
    }
    PXGlobalSettings().UpdateToolbars(false);
}

}
