/*
 * Builds the windows for searching and replacing and reports button clicks through OnFind and
 * OnReplace. The widgets themselves hold the search settings, so a handler reads them back through
 * the getters. TReplaceDialog extends the finished layout of its base with a row and two buttons.
 */
#include "layers/rich_edit/find_dialogs.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "foundation/pxwords.h"
#include "platform/controls/application.h"

namespace pixolan {

TFindDialog::TFindDialog(QWidget* parent)
    : QDialog(parent), fFields(new QFormLayout), fButtons(new QVBoxLayout), fFindText(new QLineEdit),
      fWholeWord(new QCheckBox(LookupMsgWord(PXMsg_WholeWordsOnly))),
      fMatchCase(new QCheckBox(LookupMsgWord(PXMsg_MatchCase))),
      fUp(new QRadioButton(LookupMsgWord(PXMsg_Up))), fDown(new QRadioButton(LookupMsgWord(PXMsg_Down))) {
    setWindowTitle(LookupMsgWord(PXMsg_Find));
    auto* columns = new QHBoxLayout(this);
    // Keeps the window at the size its content needs, also after TReplaceDialog has added to it.
    columns->setSizeConstraint(QLayout::SetFixedSize);
    columns->addLayout(fFields);
    columns->addLayout(fButtons);
    fFindText->setMinimumWidth(220);
    fFields->addRow(LookupMsgWord(PXMsg_Find) + u':', fFindText);
    fFields->addRow(fWholeWord);
    fFields->addRow(fMatchCase);
    fFields->addRow(fUp, fDown);
    // Radio buttons with the same parent exclude each other, so checking one is enough here and in
    // SetDown.
    fDown->setChecked(true);

    auto* close = new QPushButton(LookupMsgWord(PXMsg_Close));
    connect(close, &QPushButton::clicked, this, &QDialog::reject);
    // Close and the stretch must be there before the first AddButton, which inserts in front of
    // these two. With 2 items the index is 0, with 3 it is 1, so Find Next, Replace, Replace All
    // and Close end up in this order.
    fButtons->addWidget(close);
    fButtons->addStretch();
    AddButton(LookupMsgWord(PXMsg_FindNext), [this] { Guarded([this] { Fire(OnFind); }); })->setDefault(true);
}

QPushButton* TFindDialog::AddButton(const QString& caption, const std::function<void()>& handler) {
    auto* button = new QPushButton(caption);
    // The field is empty at first. textChanged is also sent for SetFindText, so the button follows
    // text set by the program.
    button->setEnabled(false);
    connect(fFindText, &QLineEdit::textChanged, button,
            [button](const QString& text) { button->setEnabled(!text.isEmpty()); });
    connect(button, &QPushButton::clicked, this, handler);
    fButtons->insertWidget(fButtons->count() - 2, button);
    return button;
}

QString TFindDialog::FindText() const {
    return fFindText->text();
}

void TFindDialog::SetFindText(const QString& text) {
    fFindText->setText(text);
}

bool TFindDialog::MatchCase() const {
    return fMatchCase->isChecked();
}

void TFindDialog::SetMatchCase(bool on) {
    fMatchCase->setChecked(on);
}

bool TFindDialog::WholeWord() const {
    return fWholeWord->isChecked();
}

void TFindDialog::SetWholeWord(bool on) {
    fWholeWord->setChecked(on);
}

bool TFindDialog::Down() const {
    return fDown->isChecked();
}

void TFindDialog::SetDown(bool down) {
    (down ? fDown : fUp)->setChecked(true);
}

// Returns at once, as show() doesn't wait for the user. An open dialog comes to the front, with
// its old text selected so that typing replaces it.
void TFindDialog::Execute() {
    show();
    activateWindow();
    fFindText->selectAll();
    fFindText->setFocus();
}

TReplaceDialog::TReplaceDialog(QWidget* parent) : TFindDialog(parent), fReplaceText(new QLineEdit) {
    setWindowTitle(LookupMsgWord(PXMsg_Replace));
    fFields->insertRow(1, LookupMsgWord(PXMsg_Replace) + u':', fReplaceText);
    // Qt's tab order follows the creation of widgets, which would put this field after those of
    // the base class.
    setTabOrder(fFields->itemAt(0, QFormLayout::FieldRole)->widget(), fReplaceText);
    AddButton(LookupMsgWord(PXMsg_Replace), [this] { Guarded([this] { Fire(OnReplace, false); }); });
    AddButton(LookupMsgWord(PXMsg_ReplaceAll), [this] { Guarded([this] { Fire(OnReplace, true); }); });
}

QString TReplaceDialog::ReplaceText() const {
    return fReplaceText->text();
}

void TReplaceDialog::SetReplaceText(const QString& text) {
    fReplaceText->setText(text);
}

}
