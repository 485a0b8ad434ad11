// The queue of the work that an IO component does on a thread of its own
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

// Each component has one queue. Jobs are done in order, and never two at a time, since they share a bitmap
// and its parameters.
//
// When a job asks the user a question, this happens on the GUI thread: in `Wait` if that thread is waiting
// there, otherwise from its event loop. The job waits until the handler has returned, so `Wait` doesn't wait
// for the job when such a handler calls it.
class TPXIOQueue : public std::enable_shared_from_this<TPXIOQueue> {
public:
    // `stop` asks the running job to stop. `put` asks the user a question of that job. `refuseLoads` is
    // called when the library stops before the queue is empty, as loaded pictures have nowhere to go then.
    TPXIOQueue(std::function<void()> stop, std::function<std::optional<QString>(const TPXQuestion&)> put,
               std::function<void()> refuseLoads)
        : fStop(std::move(stop)), fPut(std::move(put)), fRefuseLoads(std::move(refuseLoads)) {}
    // The queue must be empty.
    ~TPXIOQueue();

    // Starts the thread on first use. Returns False when the system can't provide another thread.
    bool HasThread();
    // Adds a job. `HasThread` must have returned True. `work` must not throw.
    void Add(std::function<void()> work);
    // Waits until the queue is empty. Returns False at once in the handler of a question of the running job.
    // With `abortAll`, the running job is asked to stop and the jobs after it never begin. Must not be called
    // by a job. A handler may destroy the component meanwhile.
    bool Wait(bool abortAll);
    // Called before the component or its view is destroyed. If a handler of a question does that, the
    // question gets no answer, so that `Wait` can wait for the jobs.
    void LeaveQuestion();
    // Returns the number of jobs that are running or waiting.
    int Count() const;
    bool IsWorker() const { return std::this_thread::get_id() == fWorker.load(); }

    // Cancels the first job. A caller can't know whether a job that was just queued has begun; if it hasn't,
    // it will end before its first step. `stop` stops the running job, and returns whether the caller means
    // the first job at all. No job begins or ends during the call.
    void StopFirst(const std::function<bool()>& stop);
    // Called when a job begins. `begin` is told whether the job was cancelled by `StopFirst`, or by `Wait`
    // with `abortAll`. Neither can intervene during the call.
    void Begin(const std::function<void(bool stopped)>& begin);

    // Suspends the queue. Returns once the running job has paused or ended.
    void Suspend();
    void Resume();
    // Called regularly by the running job. Holds it while the queue is suspended.
    void Pause();

private:
    struct TQuestion;

    void Execute();
    void Finish();
    bool IsEmpty() const { return !fRunning && fLine.empty(); }
    // Holds the running job until there is an answer.
    std::optional<QString> Ask(const TPXQuestion& put);
    // Called on the GUI thread.
    void AnswerQuestion();

    const std::function<void()> fStop;
    const std::function<std::optional<QString>(const TPXQuestion&)> fPut;
    const std::function<void()> fRefuseLoads;
    mutable std::mutex fMutex;
    std::condition_variable fChanged;
    std::deque<std::function<void()>> fLine;
    std::shared_ptr<TQuestion> fQuestion; // the running job is waiting for its answer
    bool fIsAsking = false;               // the GUI thread is in the handler of a question
    int fOthersWaiting = 0;               // threads in `Wait` that can't ask the user
    uint64_t fBegun = 0;                  // number of jobs that have left the queue
    uint64_t fDropped = 0;                // jobs up to this number are cancelled
    bool fRunning = false;
    bool fPaused = false;
    bool fSuspended = false;
    bool fEnding = false;
    std::thread fThread;
    std::optional<TPXThreadsEnd> fEnd;
    std::atomic<std::thread::id> fWorker;
};

}
