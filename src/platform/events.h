// How every class calls the handlers of its owner. A handler runs at once. It may end the work that calls it,
// by an exception, and may even destroy the object that does this work.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include <QPointer>

namespace pixolan {

// Unwinds the methods of an object that a handler has destroyed. This is not an error: where it leaves an
// event handler, only `Raised` is shown, an exception of the handler that destroyed the object.
struct EControlDestroyed {
    std::exception_ptr Raised = nullptr;
};

// Returns how many nested handlers and event loops the calling thread is in. The number is higher in a
// handler of an operation, or while the operation asks the user something, than in the operation itself.
int HandlerDepth();

// Must exist during each call of a handler.
class THandlerScope {
public:
    THandlerScope();
    ~THandlerScope();
    THandlerScope(const THandlerScope&) = delete;
    THandlerScope& operator=(const THandlerScope&) = delete;
};

// Calls a handler that belongs to a value, such as a bitmap, if there is one. The handler may destroy the
// value, so the caller must not need it afterwards, or must keep it alive.
template <typename Handler, typename... Arguments>
void CallHandler(const Handler& handler, Arguments&&... arguments) {
    if (!handler)
        return;
    const THandlerScope inside;
    const Handler copy = handler;
    copy(std::forward<Arguments>(arguments)...);
}

// Runs an action at the end of a scope, however the scope is left, unless the object is gone by then.
class TControlScope {
public:
    TControlScope(QObject& control, std::function<void()> action)
        : fControl(&control), fAction(std::move(action)) {}
    TControlScope(std::weak_ptr<const void> life, std::function<void()> action)
        : fLife(std::move(life)), fAction(std::move(action)) {}
    TControlScope(const TControlScope&) = delete;
    TControlScope& operator=(const TControlScope&) = delete;

    // The action may raise. Its exception is dropped when another one is already unwinding the scope.
    ~TControlScope() noexcept(false) {
        const bool unwinding = std::uncaught_exceptions() > fExceptions;
        try {
            if (fControl || !fLife.expired())
                fAction();
        } catch (...) {
            if (!unwinding)
                throw;
        }
    }

private:
    QPointer<QObject> fControl;
    std::weak_ptr<const void> fLife;
    std::function<void()> fAction;
    int fExceptions = std::uncaught_exceptions();
};

// The base of every class that has events.
class TEventSource {
public:
    TEventSource() = default;
    // A copy has its own lifetime.
    TEventSource(const TEventSource&) {}
    TEventSource& operator=(const TEventSource&) { return *this; }

    // Calls a handler, if there is one, and returns its result. Raises EControlDestroyed when the handler has
    // destroyed the object, so that no method goes on working with it.
    template <typename Handler, typename... Arguments>
    auto Fire(const Handler& handler, Arguments&&... arguments) const {
        using TResult = std::invoke_result_t<const Handler&, Arguments...>;
        if (!handler)
            return TResult();
        const THandlerScope inside;
        const std::weak_ptr<const void> life = fLife;
        const Handler copy = handler;
        const auto run = [&]() -> TResult {
            try {
                return copy(std::forward<Arguments>(arguments)...);
            } catch (...) {
                if (life.expired())
                    throw EControlDestroyed{std::current_exception()};
                throw;
            }
        };
        const auto check = [&] {
            if (life.expired())
                throw EControlDestroyed();
        };
        if constexpr (std::is_void_v<TResult>) {
            run();
            check();
        } else {
            TResult result = run();
            check();
            return result;
        }
    }

    // Returns a function with which other objects fire the event. It does nothing once this object is gone.
    // Empty when the event has no handler.
    template <typename Result, typename... Arguments>
    std::function<Result(Arguments...)> Firing(const std::function<Result(Arguments...)>& event) const {
        if (!event)
            return {};
        return [this, life = Life(), &event](Arguments... arguments) -> Result {
            return life.expired() ? Result() : Fire(event, std::forward<Arguments>(arguments)...);
        };
    }

    // Expires with the object.
    std::weak_ptr<const void> Life() const { return fLife; }
    [[nodiscard]] TControlScope AtEnd(std::function<void()> action) { return {Life(), std::move(action)}; }
    // Gives a member of the object a value until the end of the scope.
    template <typename T>
    [[nodiscard]] TControlScope Temporarily(T& member, std::type_identity_t<T> value) {
        return AtEnd([&member, old = std::exchange(member, value)] { member = old; });
    }

protected:
    ~TEventSource() = default;

private:
    std::shared_ptr<const void> fLife = std::make_shared<char>();
};

}
