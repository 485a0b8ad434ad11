// The work that an IO component does on a thread of its own.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "foundation/tasks/questions.h"
#include "foundation/tasks/threads_end.h"

namespace pixolan {

// One line for each component: what was put in first is done first, and never two works at a time, since they
// share a bitmap and its parameters.
//
// What a work has to ask the user is asked on the GUI thread: by `Wait`, when that thread waits there, else
// as soon as it comes to it. Meanwhile the work waits for the handler, so that none there waits for the work.
class TPXIOQueue : public std::enable_shared_from_this<TPXIOQueue> {
public:
    // `stop` asks the work that is running to stop. `put` puts a question of it. `refuseLoads` is called when
    // the library stops before the line is empty: what is loaded then has nowhere to go.
    TPXIOQueue(std::function<void()> stop, std::function<std::optional<QString>(const TPXQuestion&)> put,
               std::function<void()> refuseLoads)
        : fStop(std::move(stop)), fPut(std::move(put)), fRefuseLoads(std::move(refuseLoads)) {}
    // The line must be empty.
    ~TPXIOQueue();

    // Starts the thread on first use. False when the system grants no more of them.
    bool HasThread();
    // Needs the thread. `work` must not throw.
    void Add(std::function<void()> work);
    // Returns when the line is empty; at once, with False, in the handler of a question of the running work.
    // With `abortAll` that work is asked to stop, and those behind it never begin. Must not be called by a
    // work. A handler may end the component meanwhile.
    bool Wait(bool abortAll);
    // Before the component or its view goes. The question in whose handler that happens, if any, stays
    // without an answer, so that `Wait` can wait for the works.
    void LeaveQuestion();
    // Works that run or wait.
    int Count() const;
    bool IsWorker() const { return std::this_thread::get_id() == fWorker.load(); }

    // Whoever calls off a work that has just been put in line doesn't know whether it has begun. If not, it
    // will be over before its first step. `stop` stops the one that runs, and answers whether the first one
    // is meant at all; none begins or ends meanwhile.
    void StopFirst(const std::function<bool()>& stop);
    // Tells a work that begins whether one of these, or a `Wait` with `abortAll`, means it. None can come in
    // between.
    void Begin(const std::function<void(bool stopped)>& begin);

    // Returns when nothing moves any more.
    void Suspend();
    void Resume();
    // Called by the running work now and then: holds it while the line is suspended.
    void Pause();

private:
    struct TQuestion;

    void Execute();
    void Finish();
    bool IsEmpty() const { return !fRunning && fLine.empty(); }
    // Holds the running work until there is an answer.
    std::optional<QString> Ask(const TPXQuestion& put);
    // On the GUI thread.
    void AnswerQuestion();

    const std::function<void()> fStop;
    const std::function<std::optional<QString>(const TPXQuestion&)> fPut;
    const std::function<void()> fRefuseLoads;
    mutable std::mutex fMutex;
    std::condition_variable fChanged;
    std::deque<std::function<void()>> fLine;
    std::shared_ptr<TQuestion> fQuestion; // that the running work waits with
    bool fIsAsking = false;               // the GUI thread is in the handler of a question
    int fOthersWaiting = 0;               // threads in `Wait` that can't ask
    uint64_t fBegun = 0;                  // works that have left the line
    uint64_t fDropped = 0;                // up to which of them none may begin
    bool fRunning = false;
    bool fPaused = false;
    bool fSuspended = false;
    bool fEnding = false;
    std::thread fThread;
    std::optional<TPXThreadsEnd> fEnd;
    std::atomic<std::thread::id> fWorker;
};

}
