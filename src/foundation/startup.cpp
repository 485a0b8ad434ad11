#include "foundation/startup.h"

#include <algorithm>
#include <exception>
#include <mutex>
#include <vector>

#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/threads_end.h"
#include "platform/controls/guarded_events.h"
#include "platform/controls/last_window.h"
#include "platform/graphics/emoji_fonts.h"
#include "platform/text/questions.h"

namespace pixolan {

namespace {

struct TStartStep {
    TPXStartPlace Place;
    void (*Start)();
    void (*Stop)();

    friend bool operator==(const TStartStep&, const TStartStep&) = default;
};

// `std::exit`, which a handler may call, skips the end of `main`, where the library is stopped. It destroys
// the thread's own objects before all static ones, so queued saves can still use those.
struct TExit {
    ~TExit() { TPXThreadsEnd::EndAll(); }
};

std::mutex gLock;
int gStartCount = 0;

std::vector<TStartStep>& Steps() {
    static std::vector<TStartStep> steps;
    return steps;
}

// Stops the first `count` steps, the last one first. An exception doesn't keep the others from being stopped;
// the first one is returned.
std::exception_ptr StopSteps(size_t count) {
    std::exception_ptr first;
    auto guarded = [&first](void (*stop)()) {
        try {
            if (stop)
                stop();
        } catch (...) {
            if (!first)
                first = std::current_exception();
        }
    };
    guarded(TPXThreadsEnd::EndAll);
    while (count > 0)
        guarded(Steps()[--count].Stop);
    StopWatchingLastWindow();
    StopGuardingEvents();
    SetQuestionTexts(nullptr);
    guarded(UnloadPlugIns);
    guarded(ClearCustomizedWords);
    guarded(FreeGlobalSettings);
    return first;
}

}

void AddStartStep(TPXStartPlace place, void (*start)(), void (*stop)()) {
    std::lock_guard lock(gLock);
    const TStartStep step{place, start, stop};
    auto& steps = Steps();
    if (std::find(steps.begin(), steps.end(), step) != steps.end())
        return;
    const auto behind =
        std::find_if(steps.begin(), steps.end(), [place](const TStartStep& s) { return s.Place > place; });
    steps.insert(behind, step);
}

void LibraryStaticInitialize() {
    std::lock_guard lock(gLock);
    if (gStartCount == 0) {
        thread_local TExit atExit;
        size_t started = 0;
        try {
            CreateGlobalSettings();
            RegisterBuiltinPlugIns();
            SetQuestionTexts(TranslatedQuestion, TranslateText);
            StartGuardingEvents();
            StartWatchingLastWindow();
            KeepEmojiInReach();
            for (const TStartStep& step : Steps()) {
                if (step.Start)
                    step.Start();
                ++started;
            }
        } catch (...) {
            StopSteps(started);
            throw;
        }
    }
    ++gStartCount;
}

void LibraryStaticFinalize() {
    std::lock_guard lock(gLock);
    if (gStartCount == 0 || --gStartCount > 0)
        return;
    if (const std::exception_ptr error = StopSteps(Steps().size()))
        std::rethrow_exception(error);
}

}
