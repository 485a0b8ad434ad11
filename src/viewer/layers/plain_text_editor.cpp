/*
 * Adapts Qt's text control to plain text and to handlers that may throw or destroy the editor.
 * Events pass through Handle, which counts how deeply they are nested. A change of text just sets
 * a flag, and TellChange calls OnChange when the outermost event is done, or from the event queue
 * if the change came from outside an event. Keys go to the handlers first and reach Qt's control
 * if they weren't taken.
 */
#include "viewer/layers/plain_text_editor.h"

#include <memory>

#include <QContextMenuEvent>
#include <QFontMetrics>
#include <QKeyEvent>
#include <QMenu>
#include <QTextBlock>
#include <QTextLayout>
#include <QtMath>

#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "platform/controls/application.h"
#include "platform/graphics/graphics.h"
#include "platform/graphics/joined_words.h"

namespace pixolan {

namespace {

// One builder serves all editors.
TPXEdit::TPopupBuilder gPopupBuilder = nullptr;

// No exception may pass through Qt's text control. Handlers are copied, as one may destroy the editor.
void Tell(const std::function<void()> handler) {
    try {
        if (handler)
            handler();
    } catch (...) {
        ReportCaughtException();
    }
}

// Returns true when the handler has taken the key.
bool Notify(const std::function<void(uint16_t&, TShiftState)> handler, const QKeyEvent& event) {
    // The handler gets a copy of the key code and sets it to 0 to take the key. Keys without a
    // code are not reported.
    uint16_t key = VirtualKeyOf(event);
    if (!handler || key == 0)
        return false;
    try {
        handler(key, ShiftStateOf(event.modifiers(), Qt::NoButton));
    } catch (...) {
        ReportCaughtException();
        // A key whose handler failed counts as taken, so it isn't typed as well.
        return true;
    }
    return key == 0;
}

}

TPXEdit::TPXEdit(QWidget* parent) : QTextEdit(parent) {
    setAccessibleName(LookupMsgWord(PXMsg_Text));
    setAcceptRichText(false);
    document()->setDocumentMargin(0); // so that a text that fits the layer also fits the editor
    connect(document(), &QTextDocument::contentsChange, this,
            [this](int position, int, int added) { JoinWords(*document(), position, added); });
    // Qt's text control goes on working after it has reported a change, so the handler has to wait until it
    // is done.
    connect(this, &QTextEdit::textChanged, this, [this] {
        // Several changes within one event set the flag once and so lead to one call of OnChange.
        // If an event reports the change before the queued call arrives, that call finds the flag
        // cleared and does nothing.
        fIsChanged = true;
        if (fEventDepth == 0)
            QMetaObject::invokeMethod(this, &TPXEdit::TellChange, Qt::QueuedConnection);
    });
}

void TPXEdit::TellChange() {
    // The flag is cleared before the call, so a change that the handler makes is reported anew.
    // Nothing may follow Tell here, as the editor may be gone.
    if (std::exchange(fIsChanged, false))
        Tell(OnChange);
}

// A handler of the event may have destroyed the editor.
bool TPXEdit::Handle(const std::function<bool()>& handle) {
    // Taken before the event runs, because members may not be touched afterwards unless the editor
    // still lives. An inner event brings the depth from 2 to 1 and leaves the report to the outer
    // one.
    const std::weak_ptr<const void> life = Life();
    ++fEventDepth;
    const bool result = handle();
    if (!life.expired() && --fEventDepth == 0)
        TellChange();
    return result;
}

bool TPXEdit::event(QEvent* event) {
    return Handle([=, this] { return QTextEdit::event(event); });
}

bool TPXEdit::viewportEvent(QEvent* event) {
    return Handle([=, this] { return QTextEdit::viewportEvent(event); });
}

QString TPXEdit::Text() const {
    return toPlainText().replace('\n', QLatin1String("\r\n"));
}

void TPXEdit::SetText(const QString& text) {
    // Blocks the signals of the editor but not those of its document, so JoinWords still sees the
    // new text.
    const QSignalBlocker quiet(this);
    setPlainText(text);
}

void TPXEdit::SetAlignment(TPXAlignment alignment) {
    const QSignalBlocker quiet(this);
    QTextOption option = document()->defaultTextOption();
    // Qt would otherwise exchange left and right for Arabic and Hebrew words.
    option.setAlignment((alignment == pxjRight    ? Qt::AlignRight
                         : alignment == pxjCenter ? Qt::AlignHCenter
                                                  : Qt::AlignLeft) |
                        Qt::AlignAbsolute);
    document()->setDefaultTextOption(option);
}

void TPXEdit::SetColors(TColor text, TColor background) {
    QPalette colors = palette();
    colors.setColor(QPalette::Text, ToQColor(text));
    colors.setColor(QPalette::Base, ToQColor(background));
    setPalette(colors);
}

void TPXEdit::SetWrapWidth(int pixels) {
    setLineWrapMode(FixedPixelWidth);
    setLineWrapColumnOrWidth(std::max(pixels, 1));
}

// Measures lines as typed, before any wrapping. "ab" is measured as "abM", and an empty text is as
// wide as "M".
int TPXEdit::WidestLine() const {
    int widest = 0;
    for (QTextBlock block = document()->begin(); block.isValid(); block = block.next())
        for (const QString& line : block.text().split(QChar::LineSeparator))
            widest = std::max(widest, fontMetrics().horizontalAdvance(line + 'M'));
    return widest + int(2 * document()->documentMargin());
}

void TPXEdit::SetPopupBuilder(TPopupBuilder builder) {
    gPopupBuilder = builder;
}

void TPXEdit::EnlargeToFitText() {
    // A copy, because the control lays its own text out only while it is shown.
    const std::unique_ptr<QTextDocument> text(document()->clone());
    text->setDocumentMargin(document()->documentMargin());
    JoinWords(*text, 0, text->characterCount());
    text->setTextWidth(lineWrapMode() == NoWrap            ? -1
                       : lineWrapMode() == FixedPixelWidth ? lineWrapColumnOrWidth()
                                                           : width() - 2 * frameWidth());
    // Called for its effect: it makes the document lay itself out, without which the blocks have
    // no lines to count.
    text->size();
    int lines = 0;
    for (QTextBlock block = text->begin(); block.isValid(); block = block.next())
        lines += std::max(block.layout()->lineCount(), 1);
    // Three lines in a font 16 pixels high need 56 pixels. Wrapped lines count separately, and an
    // empty block counts as one.
    const int needed = QFontMetrics(font()).height() * lines + 8;
    if (needed > height())
        resize(width(), needed);
}

void TPXEdit::changeEvent(QEvent* event) {
    // Qt's control has to pass the new font to the document before the words are joined again.
    QTextEdit::changeEvent(event);
    if (event->type() == QEvent::FontChange)
        JoinWords(*document(), 0, document()->characterCount());
}

void TPXEdit::keyPressEvent(QKeyEvent* event) {
    const bool isTab = event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab;
    if (!Notify(OnKeyDown, *event) && !isTab)
        QTextEdit::keyPressEvent(event);
    // Accepted in every case, so that keys which the control has no use for don't go on to the
    // parent widget.
    event->accept();
}

void TPXEdit::keyReleaseEvent(QKeyEvent* event) {
    // A key held down sends repeated releases; OnKeyUp hears of the last one, when the key really
    // comes up.
    if (!event->isAutoRepeat() && !Notify(OnKeyUp, *event))
        QTextEdit::keyReleaseEvent(event);
}

void TPXEdit::mouseReleaseEvent(QMouseEvent* event) {
    QTextEdit::mouseReleaseEvent(event);
    // Comes last, as the handler may destroy the editor.
    if (event->button() == Qt::LeftButton)
        Tell(OnClick);
}

void TPXEdit::contextMenuEvent(QContextMenuEvent* event) {
    // Accepted even if no menu appears, so that the parent doesn't show its own instead.
    event->accept();
    if (PopupMenu)
        return PopupMenu->popup(event->globalPos());
    if (!PopupMenuAuto)
        return;
    QMenu* menu = gPopupBuilder ? new QMenu(this) : createStandardContextMenu();
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (gPopupBuilder)
        gPopupBuilder(*menu, *this, PXGlobalSettings().TextEditorPopupMenu());
    // An empty menu is never shown and so never closes, which means that WA_DeleteOnClose wouldn't
    // delete it.
    menu->isEmpty() ? menu->deleteLater() : menu->popup(event->globalPos());
}

}
