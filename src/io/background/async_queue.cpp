#include "io/background/async_queue.h"

namespace pixolan {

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
    fChanged.notify_all();
    fChanged.wait(lock, [this] { return !fRunning && fLine.empty(); });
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

}
