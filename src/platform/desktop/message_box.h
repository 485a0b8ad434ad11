// Message boxes. Their texts contain foreign words, such as names of files and messages of devices. Qt would
// render a text that looks like HTML, and open whatever it refers to; so all texts are shown as plain text.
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

protected:
    // Letters choose a button only together with Alt. The user may still be typing, for example the name of
    // the next file, when a question about unsaved changes appears.
    void keyPressEvent(QKeyEvent* event) override;

private:
    // Hidden, as its format can't be set to plain text. Append the information to the text instead.
    using QMessageBox::setInformativeText;
};

// Returns the button that the user has pressed, or Cancel when the parent is destroyed meanwhile, and the box
// with it. `texts` replaces the usual texts of the buttons.
QMessageBox::StandardButton ShowMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& title,
                                           const QString& text,
                                           QMessageBox::StandardButtons buttons = QMessageBox::Ok,
                                           QMessageBox::StandardButton preset = QMessageBox::NoButton,
                                           const std::map<QMessageBox::StandardButton, QString>& texts = {});
}
