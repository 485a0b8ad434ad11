/*
 * Builds the controls of a form and keeps, for each text, a function that fetches and shows it.
 * Add runs such a function at once and stores it; Update runs them all again in the same order, so
 * a new language reaches the existing controls.
 */
#include "dialogs/forms/captions.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QTabWidget>

#include "foundation/pxsettings.h"

namespace pixolan {

// The word is looked up at each call of Text, not here. The suffix is copied, so the caller's
// string needn't outlive the constructor.
TPXWording::TPXWording(TMsgLanguageWords word, const char* suffix)
    : fText(
          [word, suffix = QString::fromUtf8(suffix)]() -> QString { return LookupMsgWord(word) + suffix; }) {}

TPXWording TPXWording::InEnglish(const char* english, const TPXWording& otherwise) {
    return TPXWording([english = QString::fromUtf8(english), otherwise] {
        return PXGlobalSettings().MsgLanguage_IfEnglish(english, otherwise.Text());
    });
}

void TPXCaptions::Update() {
    for (const auto& show : fShow)
        show();
}

void TPXCaptions::Add(std::function<void()> show) {
    // Has to run before the function is moved into the list.
    show();
    fShow.push_back(std::move(show));
}

void TPXCaptions::SetCaption(QWidget& widget, const QString& text) {
    if (auto* label = qobject_cast<QLabel*>(&widget))
        label->setText(text);
    else if (auto* button = qobject_cast<QAbstractButton*>(&widget))
        button->setText(text);
    else if (auto* group = qobject_cast<QGroupBox*>(&widget))
        group->setTitle(text);
    else
        widget.setWindowTitle(text);
}

QComboBox* TPXCaptions::Items(QComboBox* list, const std::vector<TPXWording>& items) {
    // Filling the list would otherwise report changes of the current entry to slots that are
    // already connected.
    const QSignalBlocker quiet(list);
    list->clear();
    // Adds empty items first and lets the function below only set their texts. An update therefore
    // removes no item, and a selected third entry stays at index 2.
    list->addItems(QStringList(qsizetype(items.size()), QString()));
    Add([=] {
        for (size_t i = 0; i < items.size(); ++i)
            list->setItemText(int(i), items[i].Text());
    });
    return list;
}

void TPXCaptions::AddTab(QTabWidget* tabs, QWidget* page, const TPXWording& text) {
    tabs->addTab(page, {});
    // Looks up the page each time, as its index may change when tabs are added or moved. For a
    // page that was removed the index is -1, which Qt ignores.
    Add([=] { tabs->setTabText(tabs->indexOf(page), text.Text()); });
}

QLabel* TPXCaptions::NewLabel(const TPXWording& text) {
    auto* label = new QLabel;
    label->setTextFormat(Qt::PlainText);
    return Caption(label, text);
}

QLabel* TPXCaptions::NewHeading(const TPXWording& text) {
    QLabel* label = NewLabel(text);
    // Only the weight is set, so family and size still come from the form's font.
    QFont bold;
    bold.setBold(true);
    label->setFont(bold);
    return label;
}

QCheckBox* TPXCaptions::NewCheckBox(const TPXWording& text, const TPXWording& hint) {
    return Hint(Caption(new QCheckBox, text), hint);
}

QPushButton* TPXCaptions::NewButton(const TPXWording& text, const TPXWording& hint) {
    auto* button = new QPushButton;
    // The Return key is for OK, whichever button was clicked last.
    button->setAutoDefault(false);
    return Hint(Caption(button, text), hint);
}

QGroupBox* TPXCaptions::NewGroup(const TPXWording& text) {
    return Caption(new QGroupBox, text);
}

QComboBox* TPXCaptions::NewList(const std::vector<TPXWording>& items, const TPXWording& hint) {
    return Hint(Items(new QComboBox, items), hint);
}

}
