// How every class calls the handlers of its owner. A handler runs at once, and may end anything: the work
// that calls it, by an exception, and the object that does this work, by destroying it.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include <QPointer>

namespace pixolan {

// Unwinds the methods of an object that is gone. No error: where it leaves an event handler, nothing is shown
// but what the handler that has destroyed the object raised besides.
struct EControlDestroyed {
    std::exception_ptr Raised = nullptr;
};

// How many handlers and event loops the calling thread is in, one inside the other: more in a handler of an
// operation, or while that asks the user something, than in the operation itself.
int HandlerDepth();

// Stands around each call of a handler.
class THandlerScope {
public:
    THandlerScope();
    ~THandlerScope();
    THandlerScope(const THandlerScope&) = delete;
    THandlerScope& operator=(const THandlerScope&) = delete;
};

// Calls a handler of a value, such as a bitmap, if there is one. Who calls must not need the value
// afterwards, or keep it: the handler may destroy it.
template <typename Handler, typename... Arguments>
void CallHandler(const Handler& handler, Arguments&&... arguments) {
    if (!handler)
        return;
    const THandlerScope inside;
    const Handler copy = handler;
    copy(std::forward<Arguments>(arguments)...);
}

// Does something at the end of a scope, however that is left, unless the object is gone by then.
class TControlScope {
public:
    TControlScope(QObject& control, std::function<void()> action)
        : fControl(&control), fAction(std::move(action)) {}
    TControlScope(std::weak_ptr<const void> life, std::function<void()> action)
        : fLife(std::move(life)), fAction(std::move(action)) {}
    TControlScope(const TControlScope&) = delete;
    TControlScope& operator=(const TControlScope&) = delete;

    // The action may raise. Beside an exception that is on its way already, its own is dropped.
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
    // A copy lives a life of its own.
    TEventSource(const TEventSource&) {}
    TEventSource& operator=(const TEventSource&) { return *this; }

    // Calls a handler, if there is one, and answers what it does. Raises EControlDestroyed when that has
    // destroyed the object, so that nobody goes on working with it.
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

    // For others who call the event: they do it in the same way, and in vain when the object is gone. Empty
    // when nobody listens.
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
