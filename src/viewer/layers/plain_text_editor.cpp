#include "viewer/layers/plain_text_editor.h"

#include <memory>

#include <QContextMenuEvent>
#include <QFontMetrics>
#include <QKeyEvent>
#include <QMenu>
#include <QTextBlock>

#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

TPXEdit::TPopupBuilder gPopupBuilder = nullptr;

// True when the handler took the key.
bool Notify(const std::function<void(uint16_t&, TShiftState)>& handler, const QKeyEvent& event) {
    uint16_t key = VirtualKeyOf(event);
    if (!handler || key == 0)
        return false;
    handler(key, ShiftStateOf(event.modifiers(), Qt::NoButton));
    return key == 0;
}

}

TPXEdit::TPXEdit(QWidget* parent) : QPlainTextEdit(parent) {}

void TPXEdit::SetPopupBuilder(TPopupBuilder builder) {
    gPopupBuilder = builder;
}

void TPXEdit::EnlargeToFitText() {
    int lines = 0;
    for (QTextBlock block = document()->begin(); block.isValid(); block = block.next())
        lines += qMax(1, block.lineCount());
    const int needed = QFontMetrics(font()).height() * lines + 8;
    if (needed > height())
        resize(width(), needed);
}

void TPXEdit::keyPressEvent(QKeyEvent* event) {
    const bool isTab = event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab;
    if (!Notify(OnKeyDown, *event) && !isTab)
        QPlainTextEdit::keyPressEvent(event);
    event->accept();
}

void TPXEdit::keyReleaseEvent(QKeyEvent* event) {
    if (!event->isAutoRepeat() && !Notify(OnKeyUp, *event))
        QPlainTextEdit::keyReleaseEvent(event);
}

void TPXEdit::contextMenuEvent(QContextMenuEvent* event) {
    event->accept();
    if (PopupMenu) {
        PopupMenu->exec(event->globalPos());
        return;
    }
    if (!PopupMenuAuto)
        return;
    std::unique_ptr<QMenu> menu(gPopupBuilder ? new QMenu(this) : createStandardContextMenu());
    if (gPopupBuilder)
        gPopupBuilder(*menu, *this, PXGlobalSettings().TextEditorPopupMenu());
    if (!menu->isEmpty())
        menu->exec(event->globalPos());
}

}
