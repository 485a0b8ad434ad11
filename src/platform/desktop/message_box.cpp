#include "platform/desktop/message_box.h"

#include <QPointer>

namespace pixolan {

QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                           const QString& text, QMessageBox::StandardButtons buttons,
                                           QMessageBox::StandardButton preset) {
    const QPointer<TMessageBox> box = new TMessageBox(icon, title, text, buttons, parent);
    box->setDefaultButton(preset);
    const int answer = box->exec();
    if (!box)
        return QMessageBox::Cancel;
    delete box;
    return QMessageBox::StandardButton(answer);
}

}
