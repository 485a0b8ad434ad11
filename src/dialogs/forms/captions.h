// The texts of a form's controls, kept by their words so that they can follow a change of the language.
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

// What a text is made of: `PXMsg_Width`, `{PXMsg_Width, ":"}`, or "LZW" for one that is never translated.
class TPXWording {
public:
    TPXWording() = default;
    TPXWording(TMsgLanguageWords word, const char* suffix = "");
    TPXWording(const char* fixed) : TPXWording(QString::fromUtf8(fixed)) {}
    TPXWording(const QString& fixed) : fText([fixed] { return fixed; }) {}
    explicit TPXWording(std::function<QString()> make) : fText(std::move(make)) {}
    // For what only English has a phrase for.
    static TPXWording InEnglish(const char* english, const TPXWording& otherwise);

    // In the current language.
    QString Text() const { return fText ? fText() : QString(); }

private:
    std::function<QString()> fText;
};

// Each method sets its text at once and again at every `Update`. The widgets must live as long as that is
// called.
class TPXCaptions {
public:
    void Update();

    // Of a label, a button or a group; the title of any other widget.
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
    // Replaces the items. The selection outlasts an update.
    QComboBox* Items(QComboBox* list, const std::vector<TPXWording>& items);
    void AddTab(QTabWidget* tabs, QWidget* page, const TPXWording& text);
    // Any other way to show words.
    void Add(std::function<void()> show);

    // New controls, for a layout to take over.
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
