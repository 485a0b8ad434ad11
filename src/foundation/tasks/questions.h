// Questions to the user from threads other than the GUI thread.
#pragma once

#include <functional>
#include <optional>

#include <QString>

#include "foundation/definitions/temporarily.h"
#include "platform/events.h"

namespace pixolan {

// Shows a dialog. Returns nothing when the user has given no answer.
using TPXQuestion = std::function<std::optional<QString>()>;

// How this thread puts a question to the user, usually on the GUI thread. When it is unset, the question is
// put on this thread itself, but only the GUI thread can show dialogs.
inline std::function<std::optional<QString>(const TPXQuestion&)>& QuestionsOfThisThread() {
    static thread_local std::function<std::optional<QString>(const TPXQuestion&)> ask;
    return ask;
}

// While it lives, this thread asks nothing more after the user has cancelled a question. Without `mayAsk`, it
// asks nothing at all.
class TQuestionsUntilCancelled {
public:
    explicit TQuestionsUntilCancelled(bool mayAsk = true)
        : fMayAsk(mayAsk),
          fAsk(QuestionsOfThisThread(), [this, ask = QuestionsOfThisThread()](const TPXQuestion& put) {
              const std::optional<QString> answer = !fMayAsk ? std::nullopt : ask ? ask(put) : put();
              fMayAsk = answer.has_value();
              return answer;
          }) {}
    bool WereCancelled() const { return !fMayAsk; }

private:
    bool fMayAsk;
    const TTemporarily<std::function<std::optional<QString>(const TPXQuestion&)>> fAsk;
};

// Lives as long as an object works. The work ends when the handler of a question destroys the object.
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
