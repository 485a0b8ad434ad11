// Questions to the user from threads other than that of the windows.
#pragma once

#include <functional>
#include <optional>

#include <QString>

namespace pixolan {

// Shows a dialog. Nothing: the user has given no answer.
using TPXQuestion = std::function<std::optional<QString>()>;

// How this thread has the GUI thread put a question. Unset, nobody can be asked from here.
inline std::function<std::optional<QString>(const TPXQuestion&)>& QuestionsOfThisThread() {
    static thread_local std::function<std::optional<QString>(const TPXQuestion&)> ask;
    return ask;
}

}
