/*
 * Shows the text of an editor and turns keys, input methods, the mouse and drops into changes of
 * it. The field works out positions and gestures itself, but asks its owner whether the user may
 * change something, how data is inserted and which events are fired. A mouse press stores the
 * link, the caret or the start of a drag, and later moves and the release read what it stored.
 * During a drag, two flags tell the source and a drop in the same field who removes the text.
 */
#include "layers/rich_edit/text_area.h"

#include <algorithm>

#include <QAbstractTextDocumentLayout>
#include <QDrag>
#include <QMimeData>
#include <QMouseEvent>
#include <QScrollBar>
#include <QTextBlock>
#include <QWindow>

#include "foundation/definitions/temporarily.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/decorations.h"
#include "layers/rich_text/text_content.h"
#include "layers/rich_text/text_objects.h"

namespace pixolan {

namespace {

// The mask drops deScroll, for which there is no action here: deCopy and deMove give 1 + 2 = 3,
// while deScroll alone gives 0.
Qt::DropActions ActionsOf(TPXDropEffects effects) {
    return Qt::DropActions(effects.ToBits() & 7); // copy, move and link have the same bits
}

QTextCursor WordAt(QTextDocument& document, int position) {
    QTextCursor word(&document);
    word.setPosition(position);
    word.select(QTextCursor::WordUnderCursor);
    return word;
}

}

TPXTextArea::TPXTextArea(TPXRichEdit& owner, QTextDocument& document) : fOwner(owner) {
    setFrameShape(QFrame::NoFrame);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setMinimumSize(1, 1);
    setDocument(&document);
    SetLineWidth(document, document.textWidth());
    viewport()->setMouseTracking(true);
}

QPoint TPXTextArea::ScrollOffset() const {
    return {horizontalScrollBar()->value(), verticalScrollBar()->value()};
}

void TPXTextArea::paintEvent(QPaintEvent* event) {
    QTextEdit::paintEvent(event);
    QPainter painter(viewport());
    painter.translate(-ScrollOffset());
    DrawDecorations(painter, *document(), event->rect().translated(ScrollOffset()),
                    palette().color(QPalette::Text));
}

// When the width changes, Qt gives the document pages and lays it out up to the visible part. For a very high
// document this might never end, so it is scrolled to the top meanwhile.
void TPXTextArea::LayOutAnew(const std::function<void()>& change) {
    QScrollBar& bar = *verticalScrollBar();
    const int place = MayBeHigherThanPages(*document()) ? bar.value() : 0;
    if (place > 0)
        bar.setValue(0);
    change();
    SetLineWidth(*document(), document()->textWidth());
    if (place > 0) {
        document()->size(); // updates the range of the bar
        bar.setValue(place);
    }
}

// Qt creates a window for the field, but never shows it. As a popup, it isn't reported to screen readers.
void TPXTextArea::showEvent(QShowEvent* event) {
    QTextEdit::showEvent(event);
    if (QWindow* window = windowHandle())
        window->setFlags(Qt::Popup);
}

void TPXTextArea::resizeEvent(QResizeEvent* event) {
    LayOutAnew([&] { QTextEdit::resizeEvent(event); });
}

// The document keeps its own font, whatever the desktop's is.
void TPXTextArea::changeEvent(QEvent* event) {
    if (event->type() != QEvent::FontChange && event->type() != QEvent::ApplicationFontChange)
        QTextEdit::changeEvent(event);
}

// A paragraph that gets its first letter is read in the direction of its own words.
void TPXTextArea::Type(const std::function<void()>& type) {
    const QTextBlock block = textCursor().block();
    // This has to be asked before the letter arrives. Nothing more is done if the caret has gone
    // to another paragraph, as with Enter, or if the paragraph still awaits a letter.
    const bool awaitsLetter = fOwner.BiDiMode() == bdLeftToRight && AwaitsLetter(block);
    type();
    if (!awaitsLetter || textCursor().block() != block || AwaitsLetter(block))
        return;
    const TTemporarily joins(fOwner.fJoinsUndoStep, true);
    QTextCursor cursor = textCursor();
    // The change of direction joins the edit block of the letter, so that one undo takes back
    // both.
    cursor.joinPreviousEditBlock();
    FollowFirstLetter(*document(), cursor.position());
    cursor.endEditBlock();
}

void TPXTextArea::keyPressEvent(QKeyEvent* event) {
    Type([&] { QTextEdit::keyPressEvent(event); });
}

void TPXTextArea::inputMethodEvent(QInputMethodEvent* event) {
    const TPXRichEdit::TTyped typed = fOwner.Typed(event->commitString());
    if (!fOwner.UserMayChange(textCursor()) || !fOwner.HasRoomFor(typed))
        return;
    fOwner.PrepareTyping();
    // The owner inserts composed text itself. The commit string is emptied so that Qt doesn't
    // insert it a second time, but Qt still gets the event for the text that is being composed.
    if (typed.IsComposed && event->replacementLength() == 0) {
        fOwner.Type(typed);
        event->setCommitString({});
    }
    Type([&] { QTextEdit::inputMethodEvent(event); });
}

// The mouse

int TPXTextArea::CharacterAt(QPoint point) const {
    // hitTest expects a place in the document, hence the offset. With ExactHit, a point beside the
    // text gives -1 instead of the nearest letter.
    return document()->documentLayout()->hitTest(point + ScrollOffset(), Qt::ExactHit);
}

std::optional<TPXTextArea::TLink> TPXTextArea::LinkAt(QPoint point) const {
    const int position = CharacterAt(point);
    if (position < 0)
        return std::nullopt;
    std::optional<TLink> link;
    const QTextBlock block = document()->findBlock(position);
    for (auto part = block.begin(); !part.atEnd(); ++part) {
        const QTextFragment fragment = part.fragment();
        const QTextCharFormat format = fragment.charFormat();
        // A link with mixed formats has several fragments, which are joined if the address is the
        // same. This comes before the check of the position, so that pieces behind it count too.
        // For position 7 and link fragments from 5 to 10 and 10 to 13, the first sets the range,
        // the second extends it to 13, and a different fragment at 13 ends the loop.
        if (link && format.isAnchor() && format.anchorHref() == link->Address) {
            link->Range.cpMax += fragment.length();
            continue;
        }
        if (fragment.position() > position)
            break;
        link.reset();
        if (format.isAnchor())
            link = TLink{{fragment.position(), fragment.position() + fragment.length()}, format.anchorHref()};
    }
    if (link && link->Address.isEmpty())
        link->Address = fOwner.GetTextRange(link->Range.cpMin, link->Range.cpMax);
    return link;
}

void TPXTextArea::mousePressEvent(QMouseEvent* event) {
    const std::optional<TLink> link = LinkAt(event->pos());
    fURLClickRange = link ? link->Range : TCharRange{};
    fURLClickBtn = event->button();
    fPressPosition = -1;
    fDragStart.reset();
    if (event->button() != Qt::LeftButton || event->modifiers().testFlag(Qt::ShiftModifier))
        return QTextEdit::mousePressEvent(event);
    const int position = CharacterAt(event->pos());
    // An object is selected as soon as it is pressed. The selection is read again below, so the
    // same press can begin to drag it.
    if (position >= 0 && document()->characterAt(position) == QChar::ObjectReplacementCharacter &&
        !(position >= textCursor().selectionStart() && position < textCursor().selectionEnd()))
        fOwner.SetSelection(position, position + 1, false);
    // A third click in a row selects the paragraph; any other within the selection may begin a drag.
    const bool isThirdClick = !fDoubleClickOver.hasExpired();
    if (!isThirdClick && position >= textCursor().selectionStart() &&
        position < textCursor().selectionEnd()) {
        // Qt doesn't get this press, or it would begin a drag of its own.
        fDragStart = event->pos();
        return;
    }
    QTextEdit::mousePressEvent(event);
    if (!isThirdClick)
        fPressPosition = textCursor().position();
}

void TPXTextArea::mouseMoveEvent(QMouseEvent* event) {
    if (fDragStart) {
        // The field measures without the scale: at a scale of 2, 5 pixels here are 10 on the
        // screen.
        const int distance = (event->pos() - *fDragStart).manhattanLength();
        if (fOwner.OLEDragDrop() && distance * fOwner.Scale() >= QApplication::startDragDistance()) {
            fDragStart.reset();
            // The drag runs its own event loop, in which the field may be destroyed, so nothing of
            // the field is used after this call.
            DragSelection(event->modifiers());
        }
        return;
    }
    QTextEdit::mouseMoveEvent(event);
    if (event->buttons().testFlag(Qt::LeftButton) && fPressPosition >= 0 && fOwner.WordSelection())
        SelectWholeWords(event->pos());
    const std::optional<TLink> link = LinkAt(event->pos());
    viewport()->setCursor(link ? Qt::PointingHandCursor : Qt::IBeamCursor);
    if (link)
        fOwner.DoURLHover(link->Address);
}

// Extends both ends to whole words once the pointer has left the first word. In "one two three", a
// press at 5 is in "two", from 4 to 7. With the pointer at 10, the selection goes from 4 to 13; at
// 1, from 7 back to 0; at 6, just from 5 to 6. The anchor changes sides so that the first word
// stays selected.
void TPXTextArea::SelectWholeWords(QPoint point) {
    const int position = cursorForPosition(point).position();
    const QTextCursor first = WordAt(*document(), fPressPosition), last = WordAt(*document(), position);
    QTextCursor selection = textCursor();
    if (selection.hasComplexSelection())
        return;
    const bool before = position<first.selectionStart(), behind = position> first.selectionEnd();
    selection.setPosition(before ? first.selectionEnd() : behind ? first.selectionStart() : fPressPosition);
    selection.setPosition(before   ? last.selectionStart()
                          : behind ? last.selectionEnd()
                                   : position,
                          QTextCursor::KeepAnchor);
    setTextCursor(selection);
}

void TPXTextArea::mouseReleaseEvent(QMouseEvent* event) {
    // If the start of a drag is still stored, no drag began and Qt knows nothing of the press, so
    // the caret is set here. A selected object stays selected.
    if (!std::exchange(fDragStart, std::nullopt))
        QTextEdit::mouseReleaseEvent(event);
    else if (!fOwner.SelectedObject())
        setTextCursor(cursorForPosition(event->pos()));
    const std::optional<TLink> link = LinkAt(event->pos());
    const TCharRange pressed = std::exchange(fURLClickRange, {});
    const Qt::MouseButton button = event->button();
    // If there was no link at the press, the stored range is -1 to -1, which no link has.
    if (link && link->Range == pressed && button == fURLClickBtn &&
        (button == Qt::LeftButton || button == Qt::RightButton))
        fOwner.DoURLClick(link->Address, button == Qt::LeftButton ? mbLeft : mbRight);
    if (button == Qt::LeftButton)
        fOwner.Fire(fOwner.OnClick);
}

void TPXTextArea::mouseDoubleClickEvent(QMouseEvent* event) {
    fPressPosition = -1;
    if (fOwner.SelectedObject() && CharacterAt(event->pos()) == fOwner.SelStart()) {
        // The call is queued, so the object is activated after this event, and not at all if the
        // editor is gone by then.
        QMetaObject::invokeMethod(
            &fOwner, [this] { fOwner.ActivateSelectedObject(); }, Qt::QueuedConnection);
        return;
    }
    fDoubleClickOver.setRemainingTime(QApplication::doubleClickInterval());
    QTextEdit::mouseDoubleClickEvent(event);
}

// Drag and drop

void TPXTextArea::DragSelection(Qt::KeyboardModifiers modifiers) {
    const bool movable = fOwner.UserMayChange(textCursor());
    const TPXDropEffects usual = movable ? TPXDropEffects{deCopy, deMove} : TPXDropEffects{deCopy};
    TPXDropEffects effects = usual;
    if (!fOwner.DoDragAllowed(ShiftStateOf(modifiers, Qt::LeftButton), effects))
        effects = usual;
    if (!ActionsOf(effects))
        return;
    auto* drag = new QDrag(&fOwner);
    drag->setMimeData(fOwner.SelectionAsData());
    const QPointer<QObject> alive(this);
    fDragging = true;
    fDroppedHere = false;
    const Qt::DropAction action = drag->exec(ActionsOf(effects), Qt::MoveAction);
    if (!alive)
        return;
    fDragging = false;
    // A move to another place leaves the removal to the source. After a drop in this field, the
    // selection is the text that was just inserted, so removing it would lose the text.
    if (action == Qt::MoveAction && movable && !fDroppedHere)
        fOwner.Edit(unDragDrop, [](QTextCursor& cursor) { cursor.removeSelectedText(); });
}

Qt::DropAction TPXTextArea::DropActionOf(const QDropEvent& event) {
    if (!fOwner.OLEDragDrop() || !fOwner.UserMayChange(cursorForPosition(event.position().toPoint())) ||
        !fOwner.AcceptsData(event.mimeData()) || fOwner.DoQueryAcceptData(*event.mimeData(), false))
        return Qt::IgnoreAction;
    Qt::DropActions allowed = event.possibleActions();
    auto effects = TPXDropEffects::FromBits(allowed.toInt() & 7);
    // A handler can only narrow what the source offers. If copy and move are offered, move is
    // proposed and the handler leaves copy, the result is copy. If just link is left and wasn't
    // proposed, the drop is ignored.
    if (fOwner.DoGetDragDropEffect(ShiftStateOf(event.modifiers(), event.buttons()), effects))
        allowed &= ActionsOf(effects);
    return allowed.testFlag(event.proposedAction()) ? event.proposedAction()
           : allowed.testFlag(Qt::CopyAction)       ? Qt::CopyAction
                                                    : Qt::IgnoreAction;
}

void TPXTextArea::dragEnterEvent(QDragEnterEvent* event) {
    QTextEdit::dragEnterEvent(event);
    event->setAccepted(fOwner.OLEDragDrop() && !isReadOnly() && fOwner.AcceptsData(event->mimeData()));
}

void TPXTextArea::dragMoveEvent(QDragMoveEvent* event) {
    QTextEdit::dragMoveEvent(event);
    event->setDropAction(DropActionOf(*event));
    event->setAccepted(event->dropAction() != Qt::IgnoreAction);
}

void TPXTextArea::dropEvent(QDropEvent* event) {
    QDragLeaveEvent leave; // removes the drop caret
    QTextEdit::dragLeaveEvent(&leave);
    const Qt::DropAction action = DropActionOf(*event);
    QTextCursor target = cursorForPosition(event->position().toPoint());
    const QTextCursor source = textCursor();
    const bool moves = fDragging && action == Qt::MoveAction;
    fDroppedHere = true;
    // Moving a selection onto itself would change nothing, and its ends count too: for a selection
    // from 4 to 9, both 4 and 9 are ignored.
    if (action == Qt::IgnoreAction ||
        (moves && target.position() >= source.selectionStart() &&
         target.position() <= source.selectionEnd()) ||
        fOwner.DoQueryAcceptData(*event->mimeData(), true))
        return event->ignore();
    // Setting the caret drops the selection, so that a copy doesn't replace the text that was
    // selected. A move keeps the selection, since that text has to go.
    if (!moves)
        setTextCursor(target);
    int start = 0;
    fOwner.Replace(unDragDrop, [&](QTextCursor& cursor) {
        // The target is a cursor and follows edits: if 4 to 8 is removed, a target at 12 stands at
        // 8. So its position is read here and not earlier.
        cursor.setPosition(start = target.position());
        fOwner.InsertData(cursor, *event->mimeData(), {});
    });
    fOwner.SetSelection(start, textCursor().position(), true);
    event->setDropAction(action);
    event->accept();
}

// Copying and pasting with the middle mouse button

QMimeData* TPXTextArea::createMimeDataFromSelection() const {
    return fOwner.SelectionAsData();
}

bool TPXTextArea::canInsertFromMimeData(const QMimeData* source) const {
    return fOwner.AcceptsData(source);
}

// Qt calls this for its own ways of pasting, so they take the same path as the owner's.
void TPXTextArea::insertFromMimeData(const QMimeData* source) {
    fOwner.Paste(source);
}

}
