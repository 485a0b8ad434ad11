// Work of a control that a handler of its owner may end at any time, by an exception or by destroying it.
#pragma once

#include <exception>
#include <functional>

#include <QPointer>

namespace pixolan {

// Unwinds the methods of a control that is gone. No error: where it leaves an event handler, nothing is
// shown.
struct EControlDestroyed {};

// Does something at the end of a scope, however that is left, unless the control is gone by then.
class TControlScope {
public:
    TControlScope(QObject& control, std::function<void()> action)
        : fControl(&control), fAction(std::move(action)) {}
    TControlScope(const TControlScope&) = delete;
    TControlScope& operator=(const TControlScope&) = delete;

    // The action may raise. Beside an exception that is on its way already, its own is dropped.
    ~TControlScope() noexcept(false) {
        const bool unwinding = std::uncaught_exceptions() > fExceptions;
        try {
            if (fControl)
                fAction();
        } catch (...) {
            if (!unwinding)
                throw;
        }
    }

private:
    QPointer<QObject> fControl;
    std::function<void()> fAction;
    int fExceptions = std::uncaught_exceptions();
};

}
