// Message boxes. Their texts hold foreign words: names of files, what a device or a document says. One that
// looks like HTML would be taken for it, and the box would open whatever it names; so all texts are shown as
// they are.
#pragma once

#include <map>

#include <QMessageBox>

namespace pixolan {

class TMessageBox : public QMessageBox {
public:
    TMessageBox(Icon icon, const QString& title, const QString& text, StandardButtons buttons = Ok,
                QWidget* parent = nullptr)
        : QMessageBox(icon, title, text, buttons, parent) {
        setTextFormat(Qt::PlainText);
    }

private:
    // Has no format of its own to set: put it behind the text.
    using QMessageBox::setInformativeText;
};

// Returns with the button that the user has pressed. `texts` takes the place of what buttons say usually.
// Cancel when the parent goes meanwhile, and takes the box with it.
QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                           const QString& text,
                                           QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                           QMessageBox::StandardButton preset = QMessageBox::NoButton,
                                           const std::map<QMessageBox::StandardButton, QString>& texts = {});
}
