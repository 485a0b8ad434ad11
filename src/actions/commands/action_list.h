// All commands of the program, and the passes that bring them up to date.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include <QObject>
#include <QPointer>
#include <QTimer>

#include "actions/commands/action.h"

namespace pixolan {

// A child of the application object, which is how a change of the language reaches it.
class TActionList : public QObject, public IPXLanguageUpdatable {
public:
    static TActionList& Instance();
    static void Forget(TPXAction& action);
    void Add(TPXAction& action) { fActions.push_back(&action); }
    // In the order of their making. Each may go while another one runs.
    std::vector<QPointer<TPXAction>> Actions() const { return {fActions.begin(), fActions.end()}; }

    // Before a command's own handlers, for a program that steers commands wherever they stand.
    TPXAction::THandler OnExecute;
    TPXAction::THandler OnUpdate;

    void UpdateAll();
    void UpdateLanguage() override;
    bool IsInPass() const { return fInPass; }

    // Asking the clipboard takes a round trip to its owner, so an answer is kept until that changes, or
    // `state`, which is all else that it depends on. `question` is any address that stands for it.
    bool OncePerClipboard(const void* question, uint64_t state, const std::function<bool()>& ask);
    // All widgets of a window, parents first.
    QList<QPointer<QWidget>> WidgetsOf(QWidget& window);

    // Keeps the focus while a menu bar has it, as after Escape in one of its menus.
    QWidget* FocusedControl() const { return fFocused; }

private:
    TActionList();
    bool eventFilter(QObject* watched, QEvent* event) override;
    void Idle();

    std::vector<TPXAction*> fActions;
    QPointer<QWidget> fFocused;
    bool fInPass = false;
    bool fMouseMovedLast = false; // no button, key or pass since
    QTimer fPause;                // runs after a pass that followed a move
    std::map<const QWidget*, QList<QPointer<QWidget>>> fPassWidgets;
    std::map<std::pair<const void*, uint64_t>, bool> fClipboardAnswers;
};

}
