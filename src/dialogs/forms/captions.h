// The texts of a form's controls, which can be updated when the language changes.
#pragma once

#include <functional>
#include <vector>

#include <QWidget>

#include "foundation/pxwords.h"

class QCheckBox;
class QComboBox;
class QGroupBox;
class QLabel;
class QPushButton;
class QTabWidget;

namespace pixolan {

// A text made of words, such as `PXMsg_Width` or `{PXMsg_Width, ":"}`, or one that is never translated, such
// as "LZW".
class TPXWording {
public:
    TPXWording() = default;
    TPXWording(TMsgLanguageWords word, const char* suffix = "");
    TPXWording(const char* fixed) : TPXWording(QString::fromUtf8(fixed)) {}
    TPXWording(const QString& fixed) : fText([fixed] { return fixed; }) {}
    explicit TPXWording(std::function<QString()> make) : fText(std::move(make)) {}
    // For phrases that exist only in English.
    static TPXWording InEnglish(const char* english, const TPXWording& otherwise);

    // Returns the text in the current language.
    QString Text() const { return fText ? fText() : QString(); }

private:
    std::function<QString()> fText;
};

// Each method sets its text at once and again at every `Update`. The widgets must exist for as long as that
// is called.
class TPXCaptions {
public:
    void Update();

    // Sets the text of a label, a button or a group, or the title of any other widget.
    template <typename Widget>
    Widget* Caption(Widget* widget, const TPXWording& text) {
        Add([=] { SetCaption(*widget, text.Text()); });
        return widget;
    }
    template <typename Widget>
    Widget* Hint(Widget* widget, const TPXWording& text) {
        Add([=] { widget->setToolTip(text.Text()); });
        return widget;
    }
    // Replaces the items. An update keeps the selection.
    QComboBox* Items(QComboBox* list, const std::vector<TPXWording>& items);
    void AddTab(QTabWidget* tabs, QWidget* page, const TPXWording& text);
    // Adds a function that shows a text in any other way.
    void Add(std::function<void()> show);

    // New controls. The caller's layout takes ownership of them.
    QLabel* NewLabel(const TPXWording& text);
    QLabel* NewHeading(const TPXWording& text);
    QCheckBox* NewCheckBox(const TPXWording& text, const TPXWording& hint = {});
    QPushButton* NewButton(const TPXWording& text, const TPXWording& hint = {});
    QGroupBox* NewGroup(const TPXWording& text);
    QComboBox* NewList(const std::vector<TPXWording>& items, const TPXWording& hint = {});

private:
    static void SetCaption(QWidget& widget, const QString& text);

    std::vector<std::function<void()>> fShow;
};

}
