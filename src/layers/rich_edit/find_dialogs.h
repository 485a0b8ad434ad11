// The dialogs for Find and Replace. They stay open while the text is edited.
#pragma once

#include <functional>

#include <QDialog>

#include "platform/events.h"

class QCheckBox;
class QFormLayout;
class QLineEdit;
class QPushButton;
class QRadioButton;
class QVBoxLayout;

namespace pixolan {

class TFindDialog : public QDialog, public TEventSource {
public:
    explicit TFindDialog(QWidget* parent);

    QString FindText() const;
    void SetFindText(const QString& text);
    bool MatchCase() const;
    void SetMatchCase(bool on);
    bool WholeWord() const;
    void SetWholeWord(bool on);
    bool Down() const;
    void SetDown(bool down);
    void Execute();

    std::function<void()> OnFind;

protected:
    // The button is enabled while there is a text to search for.
    QPushButton* AddButton(const QString& caption, const std::function<void()>& handler);

    QFormLayout* fFields;

private:
    QVBoxLayout* fButtons;
    QLineEdit* fFindText;
    QCheckBox* fWholeWord;
    QCheckBox* fMatchCase;
    QRadioButton* fUp;
    QRadioButton* fDown;
};

class TReplaceDialog : public TFindDialog {
public:
    explicit TReplaceDialog(QWidget* parent);

    QString ReplaceText() const;
    void SetReplaceText(const QString& text);

    std::function<void(bool all)> OnReplace;

private:
    QLineEdit* fReplaceText;
};

}
