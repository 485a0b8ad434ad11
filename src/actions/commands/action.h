// The base of all commands: finds the control to work on, and keeps state and texts up to date.
#pragma once

#include <functional>
#include <type_traits>

#include <QAction>
#include <QPointer>
#include <QWidget>

#include "foundation/definitions/records.h"
#include "platform/events.h"

namespace pixolan {

enum TPXActionType : uint8_t { pxaButton, pxaCheckbox, pxaRadioButton };

// A command for a menu, a toolbar or a key. Whenever the program becomes idle, the command is enabled and
// checked according to its target. If several commands have the same key, the one for the focused control
// runs, or none if that is disabled.
//
// These classes have no Q_OBJECT: use dynamic_cast to tell them apart, not qobject_cast or findChild.
class TPXAction : public QAction, public TEventSource, public IPXLanguageUpdatable {
public:
    ~TPXAction() override;

    TPXActionType ActionType() const { return fActionType; }
    QString Caption() const { return text(); }
    // Keeps the underlined letter and the key that a menu may have added.
    void SetCaption(const QString& caption);
    const QString& Hint() const { return fHint; }
    void SetHint(const QString& hint);
    bool Enabled() const { return isEnabled(); }
    bool Checked() const { return isChecked(); }
    int ImageIndex = -1; // reported by the view's OnActionExecute
    int Tag = 0;
    bool RequiresFocus = false;

    // Makes this control the only target; null allows any. Returns false for a control of the wrong kind.
    bool BindTo(QWidget* control);
    // Returns the bound control; else the focused one or one of its parents; else the first visible and
    // enabled one in the active window or in the window of the command's owner.
    QWidget* FindTarget() const;
    virtual bool HandlesTarget(QObject* target) const;
    // These two raise EPXException for an object of the wrong kind.
    virtual void UpdateTarget(QObject* target) = 0;
    virtual void ExecuteTarget(QObject* target) = 0;

    // Sets enabled, checked and visible. Without a target a command is disabled.
    void Update();
    // Runs the command as a click does; `component` is the button. Returns false if the command is disabled.
    bool Execute(QWidget* component = nullptr);
    // If a handler sets `handled`, the command itself does nothing.
    using THandler = std::function<void(TPXAction&, bool& handled)>;
    THandler OnExecute;
    THandler OnUpdate;

    // The button that has started the running command; null for a key or a menu. A tool button under the
    // mouse is detected automatically.
    QWidget* ActionComponent() const { return fComponent; }
    void SetActionComponent(QWidget* component) { fComponent = component; }

    // A command keeps running while its dialog is open.
    bool IsRunning() const { return fRunning > 0; }
    // Updates all commands, as also happens whenever the program becomes idle.
    static void UpdateAll();

    // Runs work that may destroy the command or its target, such as a dialog or a handler. Raises
    // EControlDestroyed if it does.
    template <typename Work>
    auto Guarded(QObject& target, Work&& work) {
        const QPointer<QObject> self(this), other(&target);
        const auto check = [&] {
            if (!self || !other)
                throw EControlDestroyed{};
        };
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
            check();
        } else {
            auto result = work();
            check();
            return result;
        }
    }

protected:
    TPXAction(QObject* owner, TPXActionType type);

    virtual bool IsTargetKind(const QObject& object) const = 0;
    virtual bool CanBindTo(const QWidget& control) const { return IsTargetKind(control); }
    QWidget* Bound() const { return fBound; }
    virtual QWidget* BoundTarget() const { return fBound; }
    bool event(QEvent* event) override;

private:
    bool IsHandledBy(const THandler& shared, const THandler& own);
    void Triggered();

    TPXActionType fActionType;
    QString fHint;
    QPointer<QWidget> fBound;
    QPointer<QWidget> fComponent;
    int fRunning = 0;
    bool fByKey = false;
};

// For buttons that step a size: returns 1 if the mouse is on the upper half, -1 if it is on the lower.
// Returns 0 if Shift is pressed or there is no control, so that the user must be asked.
int ActionStepFromCursor(const QObject* control);

}
