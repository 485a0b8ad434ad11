#include "platform/desktop/message_box.h"

#include <QAbstractButton>
#include <QKeyEvent>
#include <QPointer>

#include "platform/desktop/windows.h"

namespace pixolan {

void TMessageBox::keyPressEvent(QKeyEvent* event) {
    const bool isTyped = !(event->modifiers() & (Qt::AltModifier | Qt::ControlModifier | Qt::MetaModifier));
    if (isTyped && !event->text().isEmpty() && event->text().front().isLetterOrNumber())
        return event->ignore();
    QMessageBox::keyPressEvent(event);
}

QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                           const QString& text, QMessageBox::StandardButtons buttons,
                                           QMessageBox::StandardButton preset,
                                           const std::map<QMessageBox::StandardButton, QString>& texts) {
    const QPointer<TMessageBox> box = new TMessageBox(icon, title, text, buttons, parent);
    box->setTextFormat(Qt::PlainText); // the text may contain names of files
    box->setDefaultButton(preset);
    for (const auto& [button, words] : texts)
        box->button(button)->setText(words);
    if (QAbstractButton* discard = box->button(QMessageBox::Discard)) {
        // Adds a key for this button, as Enter saves and Escape cancels.
        if (discard->shortcut().isEmpty())
            discard->setText(u'&' + discard->text());
        // Takes the focus from the buttons: a user who presses Space twice to skip a picture doesn't mean to
        // save.
        box->setFocusPolicy(Qt::StrongFocus);
        box->setFocus();
    }
    const TOwnCursors cursors;
    const int answer = box->exec();
    if (!box)
        return QMessageBox::Cancel;
    delete box;
    return QMessageBox::StandardButton(answer);
}
}
