// Questions to the user from threads other than that of the windows.
#pragma once

#include <functional>
#include <optional>

#include <QString>

#include "foundation/definitions/temporarily.h"
#include "platform/events.h"

namespace pixolan {

// Shows a dialog. Nothing: the user has given no answer.
using TPXQuestion = std::function<std::optional<QString>()>;

// How this thread has the GUI thread put a question. Unset, nobody can be asked from here.
inline std::function<std::optional<QString>(const TPXQuestion&)>& QuestionsOfThisThread() {
    static thread_local std::function<std::optional<QString>(const TPXQuestion&)> ask;
    return ask;
}

// Around the work of an object, which ends when a handler of a question ends the object.
class TQuestionsFor {
public:
    explicit TQuestionsFor(const TEventSource& object)
        : fAsk(QuestionsOfThisThread(),
               [&object, life = object.Life(), ask = QuestionsOfThisThread()](const TPXQuestion& put) {
                   if (life.expired())
                       return std::optional<QString>();
                   return ask ? object.Fire(ask, put) : object.Fire(put);
               }) {}

private:
    const TTemporarily<std::function<std::optional<QString>(const TPXQuestion&)>> fAsk;
};

}
