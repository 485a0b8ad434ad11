#include "actions/commands/action_list.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QClipboard>
#include <QMenuBar>
#include <QWindow>

#include "actions/commands/action.h"
#include "platform/controls/application.h"

namespace pixolan {

namespace {

constexpr int PauseWhileMoving = 100; // ms

TActionList* theList = nullptr;

}

TActionList::TActionList() : QObject(qApp), fFocused(QApplication::focusWidget()) {
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        if (!qobject_cast<QMenuBar*>(now))
            fFocused = now;
    });
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, this,
            &TActionList::Idle);
    fPause.setSingleShot(true);
    fPause.setInterval(PauseWhileMoving);
    qApp->installEventFilter(this);
    connect(QApplication::clipboard(), &QClipboard::dataChanged, this, [this] { fClipboardAnswers.clear(); });
    // Some desktops don't tell programs in the background about changes of the clipboard.
    connect(qApp, &QApplication::applicationStateChanged, this, [this] { fClipboardAnswers.clear(); });
    connect(this, &QObject::destroyed, [] { theList = nullptr; });
}

TActionList& TActionList::Instance() {
    if (!theList)
        theList = new TActionList;
    return *theList;
}

void TActionList::Forget(TPXAction& action) {
    if (theList)
        std::erase(theList->fActions, &action);
}

// A window below a dialog still gets keys until the dialog has the focus, and Qt finds the commands of any
// window.
static bool IsBelowDialog(const QObject* window) {
    const QWindow* const dialog = QGuiApplication::modalWindow();
    const QWindow* below = dialog;
    while (below && below != window)
        below = below->transientParent();
    return below && below != dialog;
}

bool TActionList::eventFilter(QObject* watched, QEvent* event) {
    if (event->isInputEvent() && event->spontaneous())
        fMouseMovedLast = event->type() == QEvent::MouseMove || event->type() == QEvent::HoverMove;
    // The program isn't idle between keys that were typed while it was busy, and Qt ignores the key of a
    // command that is still disabled.
    const QPointer<QObject> window(watched);
    if (event->type() == QEvent::ShortcutOverride && watched->isWindowType()) {
        if (IsBelowDialog(watched)) {
            event->accept(); // so that no command gets the key
            return true;
        }
        UpdateAll();
    }
    return !window;
}

// A mouse sends hundreds of moves per second, and a pass costs as much as the view's reaction to one. Passes
// therefore pause while the mouse moves, and the end of the pause wakes the program for the one that was
// skipped.
void TActionList::Idle() {
    if (fMouseMovedLast && fPause.isActive())
        return;
    if (std::exchange(fMouseMovedLast, false))
        fPause.start();
    UpdateAll();
}

void TActionList::UpdateAll() {
    if (std::exchange(fInPass, true))
        return;
    for (const QPointer<TPXAction>& action : Actions()) {
        try {
            if (action)
                action->Update();
        } catch (...) {
            ReportCaughtException();
        }
    }
    fPassWidgets.clear();
    fInPass = false;
}

void TActionList::UpdateLanguage() {
    for (const QPointer<TPXAction>& action : Actions())
        if (action)
            action->UpdateLanguage();
}

bool TActionList::OncePerClipboard(const void* question, uint64_t state, const std::function<bool()>& ask) {
    // The kept answer is used only within a pass. A command that is about to run gets a fresh one.
    if (const auto known = fClipboardAnswers.find({question, state});
        fInPass && known != fClipboardAnswers.end())
        return known->second;
    return fClipboardAnswers[{question, state}] = ask();
}

QList<QPointer<QWidget>> TActionList::WidgetsOf(QWidget& window) {
    if (const auto known = fPassWidgets.find(&window); known != fPassWidgets.end())
        return known->second;
    QList<QPointer<QWidget>> widgets{&window};
    for (QWidget* child : window.findChildren<QWidget*>())
        if (child->window() == &window)
            widgets.append(child);
    if (fInPass)
        fPassWidgets[&window] = widgets;
    return widgets;
}

}
