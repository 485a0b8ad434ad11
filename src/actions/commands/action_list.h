// All commands of the program, and the passes that update them.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include <QObject>
#include <QPointer>
#include <QTimer>

#include "actions/commands/action.h"

namespace pixolan {

// This is a child of the application object, so that changes of the language reach it.
class TActionList : public QObject, public IPXLanguageUpdatable {
public:
    static TActionList& Instance();
    static void Forget(TPXAction& action);
    void Add(TPXAction& action) { fActions.push_back(&action); }
    // Returns the commands in the order of their creation. Any of them may be destroyed while another one
    // runs.
    std::vector<QPointer<TPXAction>> Actions() const { return {fActions.begin(), fActions.end()}; }

    // Called before a command's own handlers, for programs that control all commands in one place.
    TPXAction::THandler OnExecute;
    TPXAction::THandler OnUpdate;

    void UpdateAll();
    void UpdateLanguage() override;
    bool IsInPass() const { return fInPass; }

    // Asking the clipboard takes a round trip to its owner, so the answer is kept until the clipboard
    // changes. `question` is any unique address, and `state` holds everything else that the answer depends
    // on.
    bool OncePerClipboard(const void* question, uint64_t state, const std::function<bool()>& ask);
    // All widgets of a window, parents first.
    QList<QPointer<QWidget>> WidgetsOf(QWidget& window);

    // While a menu bar has the focus, for example after Escape in one of its menus, returns the previous
    // control.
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
