#include "platform/desktop/message_box.h"

#include <QAbstractButton>
#include <QPointer>

#include "platform/desktop/windows.h"

namespace pixolan {

QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                           const QString& text, QMessageBox::StandardButtons buttons,
                                           QMessageBox::StandardButton preset,
                                           const std::map<QMessageBox::StandardButton, QString>& texts) {
    const QPointer<TMessageBox> box = new TMessageBox(icon, title, text, buttons, parent);
    box->setTextFormat(Qt::PlainText); // there are names of files in it
    box->setDefaultButton(preset);
    for (const auto& [button, words] : texts)
        box->button(button)->setText(words);
    if (QAbstractButton* discard = box->button(QMessageBox::Discard)) {
        // To save and to cancel there are Enter and Escape.
        if (discard->shortcut().isEmpty())
            discard->setText(u'&' + discard->text());
        // Whoever presses Space twice for the picture after the next doesn't mean to save.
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
