// What all commands share: finding the control to work on, keeping their state and their words up to date.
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

// A command for a menu, a toolbar or a key. Enabled and checked follow the target whenever the program has
// worked off its events. Of several commands with one key, that of the focused control runs, or none when
// that is disabled.
//
// These classes have no Q_OBJECT: tell them apart by dynamic_cast, not by qobject_cast or findChild.
class TPXAction : public QAction, public TEventSource, public IPXLanguageUpdatable {
public:
    ~TPXAction() override;

    TPXActionType ActionType() const { return fActionType; }
    QString Caption() const { return text(); }
    void SetCaption(const QString& caption) { setText(caption); }
    const QString& Hint() const { return fHint; }
    void SetHint(const QString& hint);
    bool Enabled() const { return isEnabled(); }
    bool Checked() const { return isChecked(); }
    int ImageIndex = -1; // what the view's OnActionExecute reports
    int Tag = 0;
    bool RequiresFocus = false;

    // From now on only this control is a target; null: any. A control of another kind is refused.
    bool BindTo(QWidget* control);
    // The bound control; else the focused one or one of its parents; else the first that is shown and enabled
    // in the active window, or in that of the command's owner.
    QWidget* FindTarget() const;
    virtual bool HandlesTarget(QObject* target) const;
    // These two raise EPXException for an object of the wrong kind.
    virtual void UpdateTarget(QObject* target) = 0;
    virtual void ExecuteTarget(QObject* target) = 0;

    // Sets enabled, checked and visible. Without a target a command is disabled.
    void Update();
    // As a click does; `component` is the button. False when the command is disabled.
    bool Execute(QWidget* component = nullptr);
    // Handled: the command does nothing itself.
    using THandler = std::function<void(TPXAction&, bool& handled)>;
    THandler OnExecute;
    THandler OnUpdate;

    // The button through which the running command was given; null for a key or a menu. A tool button under
    // the mouse is found without being set.
    QWidget* ActionComponent() const { return fComponent; }
    void SetActionComponent(QWidget* component) { fComponent = component; }

    // A command may run for as long as its dialog is open.
    bool IsRunning() const { return fRunning > 0; }
    // What happens by itself when the program is at rest.
    static void UpdateAll();

    // Runs something that may end the command or its target: a dialog, a handler. Then it raises
    // EControlDestroyed.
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

// For the buttons that step a size: 1 with the mouse on the upper half, -1 on the lower. 0 with Shift or
// without a control, when the user is to be asked.
int ActionStepFromCursor(const QObject* control);

}
