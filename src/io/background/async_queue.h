// The work that an IO component does on a thread of its own.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "foundation/tasks/questions.h"

namespace pixolan {

// One line for each component: what was put in first is done first, and never two works at a time, since they
// share a bitmap and its parameters.
class TPXIOQueue {
public:
    // `stop` asks the work that is running to stop.
    explicit TPXIOQueue(std::function<void()> stop) : fStop(std::move(stop)) {}
    // Finishes everything in line.
    ~TPXIOQueue();

    // `work` must not throw.
    void Add(std::function<void()> work);
    // Returns when the line is empty. Must not be called by a work.
    void Wait(bool abortAll);
    // Works that run or wait.
    int Count() const;
    bool IsWorker() const { return std::this_thread::get_id() == fWorker.load(); }

    // Tells a work that begins whether a `Wait` with abortAll means it. None can come in between.
    void Begin(const std::function<void(bool stopped)>& begin);

    // Returns when nothing moves any more.
    void Suspend();
    void Resume();
    // Called by the running work now and then: holds it while the line is suspended.
    void Pause();

private:
    class TAnswer;

    void Execute();
    // Holds the running work until the user has answered. Who waits for the line, or destroys it, doesn't
    // wait for him: the work then goes on without an answer.
    std::optional<QString> AskUser(const TPXQuestion& question);

    std::function<void()> fStop;
    mutable std::mutex fMutex;
    std::condition_variable fChanged;
    std::deque<std::function<void()>> fLine;
    std::shared_ptr<TAnswer> fAnswer; // that the running work needs
    int fWaiting = 0;                 // threads in `Wait`
    bool fRunning = false;
    bool fPaused = false;
    bool fSuspended = false;
    bool fDropAll = false;
    bool fEnding = false;
    std::thread fThread;
    std::atomic<std::thread::id> fWorker;
};

}
