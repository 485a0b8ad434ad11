#include "actions/commands/action.h"

#include <tuple>

#include <QApplication>
#include <QCursor>
#include <QDockWidget>
#include <QShortcutEvent>
#include <QToolButton>

#include "actions/commands/action_list.h"
#include "platform/controls/application.h"
#include "platform/controls/input.h"

namespace pixolan {

namespace {

bool HoldsFocus(const QWidget& control) {
    const QWidget* focused = TActionList::Instance().FocusedControl();
    return focused && (focused == &control || control.isAncestorOf(focused));
}

bool IsInPanel(const QWidget* control) {
    while (control && !qobject_cast<const QDockWidget*>(control))
        control = control->parentWidget();
    return control;
}

// Returns the window that a command belongs to, even if it is in a menu or a hover toolbar.
QWidget* OwnersWindow(const QObject& action) {
    for (QObject* owner = action.parent(); owner; owner = owner->parent()) {
        auto* widget = qobject_cast<QWidget*>(owner);
        if (widget && widget->isWindow() && !widget->windowFlags().testFlag(Qt::Popup))
            return widget;
    }
    return nullptr;
}

// Returns the command with this key that works on the focused control. If there is none, for example because
// a list of files has the focus, returns the one for the main control of the window: the largest one that
// isn't in a panel. A disabled command keeps the key from other controls: the key for saving a picture must
// not save the text beside it.
TPXAction* ActionForKey(const QKeySequence& key) {
    TPXAction* chosen = nullptr;
    std::tuple<bool, bool, int64_t, bool> best{false, false, -1, false};
    for (const QPointer<TPXAction>& action : TActionList::Instance().Actions()) {
        // Keys work only for commands that are attached to a widget.
        if (!action || !action->shortcuts().contains(key) || action->associatedObjects().isEmpty())
            continue;
        const QWidget* target = action->FindTarget();
        if (!target || !target->isVisible() || !target->isActiveWindow())
            continue;
        const bool isFocused = HoldsFocus(*target);
        const std::tuple rank(isFocused, isFocused || !IsInPanel(target),
                              isFocused ? 0 : int64_t(target->width()) * target->height(),
                              action->isEnabled());
        if (rank > best) {
            best = rank;
            chosen = action;
        }
    }
    return chosen;
}

}

TPXAction::TPXAction(QObject* owner, TPXActionType type)
    : QAction(QStringLiteral("Pixolan Action"), owner), fActionType(type) {
    setCheckable(type != pxaButton);
    connect(this, &QAction::triggered, this, &TPXAction::Triggered);
    TActionList::Instance().Add(*this);
}

TPXAction::~TPXAction() {
    TActionList::Forget(*this);
}

void TPXAction::SetCaption(const QString& caption) {
    if (text().section('\t', 0, 0).remove('&') != caption)
        setText(caption);
}

void TPXAction::SetHint(const QString& hint) {
    fHint = hint;
    setToolTip(hint);
}

bool TPXAction::BindTo(QWidget* control) {
    if (control && !CanBindTo(*control))
        return false;
    fBound = control;
    return true;
}

bool TPXAction::HandlesTarget(QObject* target) const {
    auto* control = qobject_cast<QWidget*>(target);
    return control && (fBound ? control == BoundTarget() : IsTargetKind(*control)) &&
           (!RequiresFocus || control->hasFocus());
}

QWidget* TPXAction::FindTarget() const {
    if (fBound)
        return HandlesTarget(BoundTarget()) ? BoundTarget() : nullptr;
    for (QWidget* control = TActionList::Instance().FocusedControl(); control;
         control = control->parentWidget())
        if (HandlesTarget(control))
            return control;
    for (QWidget* window : {QApplication::activeWindow(), OwnersWindow(*this)}) {
        if (!window)
            continue;
        const QList<QPointer<QWidget>> controls = TActionList::Instance().WidgetsOf(*window);
        for (QWidget* control : controls)
            if (control && control->isVisible() && control->isEnabled() && HandlesTarget(control))
                return control;
    }
    return nullptr;
}

// A handler that destroys the command also counts as having handled it.
bool TPXAction::IsHandledBy(const THandler& shared, const THandler& own) {
    const QPointer<TPXAction> self(this);
    bool handled = false;
    CallHandler(shared, *this, handled);
    if (self && !handled)
        CallHandler(own, *this, handled);
    return !self || handled;
}

void TPXAction::Update() {
    if (!IsHandledBy(TActionList::Instance().OnUpdate, OnUpdate))
        UpdateTarget(FindTarget());
}

bool TPXAction::Execute(QWidget* component) {
    const QPointer<TPXAction> self(this);
    Update();
    if (!self || !isEnabled())
        return false;
    {
        fComponent = component;
        ++fRunning;
        const TControlScope running = AtEnd([this] {
            --fRunning;
            fComponent = nullptr;
        });
        try {
            if (!IsHandledBy(TActionList::Instance().OnExecute, OnExecute))
                ExecuteTarget(FindTarget());
        } catch (const EControlDestroyed&) {
            // The window was closed while a dialog of the command was open.
        }
    }
    if (self)
        Update();
    return true;
}

void TPXAction::UpdateAll() {
    TActionList::Instance().UpdateAll();
}

void TPXAction::Triggered() {
    // Qt has already toggled the check mark, but only the target determines it.
    if (isCheckable())
        setChecked(!isChecked());
    QWidget* component = fComponent;
    for (QObject* object : associatedObjects())
        if (auto* button = qobject_cast<QToolButton*>(object); !component && button && button->underMouse())
            component = button;
    try {
        Execute(std::exchange(fByKey, false) ? nullptr : component);
    } catch (...) {
        ReportCaughtException();
    }
}

bool TPXAction::event(QEvent* event) {
    if (event->type() != QEvent::Shortcut)
        return QAction::event(event);
    const auto& shortcut = static_cast<QShortcutEvent&>(*event);
    TPXAction* chosen = ActionForKey(shortcut.key());
    if (!chosen)
        chosen = this;
    if (chosen->isEnabled()) {
        chosen->fByKey = true;
        chosen->trigger();
    }
    return true;
}

int ActionStepFromCursor(const QObject* control) {
    const auto* widget = qobject_cast<const QWidget*>(control);
    if (!widget || IsKeyDown(VK_SHIFT))
        return 0;
    return widget->mapFromGlobal(QCursor::pos()).y() < widget->height() / 2 ? 1 : -1;
}

}
