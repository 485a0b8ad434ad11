// The work that an IO component does on a thread of its own.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace pixolan {

// One line for each component: what was put in first is done first, and never two works at a time, since they
// share a bitmap and its parameters.
class TPXIOQueue {
public:
    // `aborting` is the flag that stops the work that is running.
    explicit TPXIOQueue(std::atomic<bool>& aborting) : fAborting(aborting) {}
    // Finishes everything in line.
    ~TPXIOQueue();

    // `work` must not throw. `drop` is called in its place when everything is aborted before its turn.
    void Add(std::function<void()> work, std::function<void()> drop);
    // Returns when the line is empty. Must not be called by a work.
    void Wait(bool abortAll);
    // Works that run or wait.
    int Count() const;
    bool IsWorker() const { return std::this_thread::get_id() == fWorker.load(); }

    // Lowers the abort flag, except for a work that is meant by a `Wait` with abortAll.
    void ClearAborting();

    // Returns when nothing moves any more.
    void Suspend();
    void Resume();
    // Called by the running work now and then: holds it while the line is suspended.
    void Pause();

private:
    struct TWork {
        std::function<void()> Run;
        std::function<void()> Drop;
    };

    void Execute();

    std::atomic<bool>& fAborting;
    mutable std::mutex fMutex;
    std::condition_variable fChanged;
    std::deque<TWork> fLine;
    bool fRunning = false;
    bool fPaused = false;
    bool fSuspended = false;
    bool fDropAll = false;
    bool fEnding = false;
    std::thread fThread;
    std::atomic<std::thread::id> fWorker;
};

}
