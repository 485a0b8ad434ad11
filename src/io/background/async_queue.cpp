#include "io/background/async_queue.h"

#include <utility>

#include <QCoreApplication>
#include <QScopeGuard>

namespace pixolan {

// The first one holds.
class TPXIOQueue::TAnswer {
public:
    void Give(const std::optional<QString>& text) {
        std::lock_guard lock(fMutex);
        if (!std::exchange(fGiven, true))
            fText = text;
        fChanged.notify_all();
    }
    std::optional<QString> Wait() {
        std::unique_lock lock(fMutex);
        fChanged.wait(lock, [this] { return fGiven; });
        return fText;
    }

private:
    std::mutex fMutex;
    std::condition_variable fChanged;
    bool fGiven = false;
    std::optional<QString> fText;
};

TPXIOQueue::~TPXIOQueue() {
    Wait(false);
    {
        std::lock_guard lock(fMutex);
        fEnding = true;
    }
    fChanged.notify_all();
    if (fThread.joinable())
        fThread.join();
}

void TPXIOQueue::Add(std::function<void()> work) {
    {
        std::lock_guard lock(fMutex);
        fLine.push_back(std::move(work));
        if (!fThread.joinable())
            fThread = std::thread([this] { Execute(); });
    }
    fChanged.notify_all();
}

void TPXIOQueue::Execute() {
    fWorker = std::this_thread::get_id();
    QuestionsOfThisThread() = [this](const TPXQuestion& question) { return AskUser(question); };
    std::unique_lock lock(fMutex);
    for (;;) {
        fChanged.wait(lock, [this] { return fEnding || (!fLine.empty() && !fSuspended); });
        if (fLine.empty())
            return;
        std::function<void()> work = std::move(fLine.front());
        fLine.pop_front();
        fRunning = true;
        lock.unlock();
        work();
        // What the work holds goes before it counts as done: the waiting thread may destroy what it refers
        // to.
        work = {};
        lock.lock();
        fRunning = false;
        if (fLine.empty())
            fDropAll = false;
        fChanged.notify_all();
    }
}

void TPXIOQueue::Wait(bool abortAll) {
    std::unique_lock lock(fMutex);
    if (!fRunning && fLine.empty())
        return;
    // A line that stands still would be waited for without end.
    fSuspended = false;
    if (abortAll) {
        fDropAll = true;
        fStop();
    }
    if (fAnswer)
        fAnswer->Give({});
    fChanged.notify_all();
    ++fWaiting;
    fChanged.wait(lock, [this] { return !fRunning && fLine.empty(); });
    --fWaiting;
}

int TPXIOQueue::Count() const {
    std::lock_guard lock(fMutex);
    return int(fLine.size()) + (fRunning ? 1 : 0);
}

void TPXIOQueue::Begin(const std::function<void(bool stopped)>& begin) {
    std::lock_guard lock(fMutex);
    begin(fDropAll && IsWorker());
}

void TPXIOQueue::Suspend() {
    std::unique_lock lock(fMutex);
    fSuspended = true;
    fChanged.wait(lock, [this] { return !fRunning || fPaused || !fSuspended; });
}

void TPXIOQueue::Resume() {
    {
        std::lock_guard lock(fMutex);
        fSuspended = false;
    }
    fChanged.notify_all();
}

void TPXIOQueue::Pause() {
    std::unique_lock lock(fMutex);
    if (!fSuspended || !IsWorker())
        return;
    fPaused = true;
    fChanged.notify_all();
    fChanged.wait(lock, [this] { return !fSuspended; });
    fPaused = false;
}

std::optional<QString> TPXIOQueue::AskUser(const TPXQuestion& question) {
    const auto answer = std::make_shared<TAnswer>();
    {
        std::lock_guard lock(fMutex);
        if (fWaiting > 0)
            return {};
        fAnswer = answer;
        fPaused = true;
        fChanged.notify_all();
    }
    QMetaObject::invokeMethod(
        qApp,
        [question, asker = std::weak_ptr(answer)] {
            if (asker.expired())
                return;
            std::optional<QString> given;
            const QScopeGuard pass([&] {
                if (const auto waiting = asker.lock())
                    waiting->Give(given);
            });
            given = question();
        },
        Qt::QueuedConnection);
    const std::optional<QString> given = answer->Wait();
    std::unique_lock lock(fMutex);
    fAnswer.reset();
    fChanged.wait(lock, [this] { return !fSuspended; });
    fPaused = false;
    return given;
}

}
