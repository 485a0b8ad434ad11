/*
 * Runs jobs one after another in a single worker thread and lets a job put questions to the GUI
 * thread. Add appends to the line that Execute empties from the front, but nothing runs until
 * HasThread has started the thread. Ask posts its question to the event loop and sleeps; a GUI
 * thread that is blocked in Wait answers it there instead. Jobs are counted as they begin, and
 * Begin tells those up to `fDropped` that they are stopped. `fMutex` guards this shared state, and
 * `fChanged` wakes the sleeping threads to look at it again.
 */
#include "io/background/async_queue.h"

#include <algorithm>
#include <system_error>
#include <utility>

#include <QCoreApplication>

#include "platform/controls/messages.h"

namespace pixolan {

// Shared by the asking job and the answering thread, since after LeaveQuestion the job goes on
// while the handler may still run.
struct TPXIOQueue::TQuestion {
    TPXQuestion Put;
    std::optional<QString> Answer = {};
    std::exception_ptr Raised = {}; // by a handler
};

TPXIOQueue::~TPXIOQueue() {
    fEnd.reset();
    {
        std::lock_guard lock(fMutex);
        fEnding = true;
    }
    fChanged.notify_all();
    // Execute returns only when the line is empty, so the jobs still waiting are run first, even
    // in a suspended queue.
    if (fThread.joinable())
        fThread.join();
}

bool TPXIOQueue::HasThread() {
    std::lock_guard lock(fMutex);
    try {
        if (!fThread.joinable()) {
            fThread = std::thread([this] { Execute(); });
            fEnd.emplace([this] { Finish(); });
        }
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

void TPXIOQueue::Add(std::function<void()> work) {
    {
        std::lock_guard lock(fMutex);
        fLine.push_back(std::move(work));
    }
    fChanged.notify_all();
}

void TPXIOQueue::Execute() {
    fWorker = std::this_thread::get_id();
    QuestionsOfThisThread() = [this](const TPXQuestion& put) { return Ask(put); };
    std::unique_lock lock(fMutex);
    for (;;) {
        fChanged.wait(lock, [this] { return fEnding || (!fLine.empty() && !fSuspended); });
        if (fLine.empty())
            return;
        std::function<void()> work = std::move(fLine.front());
        fLine.pop_front();
        ++fBegun;
        fRunning = true;
        lock.unlock();
        work();
        // Destroys what the job holds before it counts as done: a thread that waits for the job may then
        // destroy the objects that it refers to.
        work = {};
        lock.lock();
        fRunning = false;
        fChanged.notify_all();
    }
}

bool TPXIOQueue::Wait(bool abortAll) {
    const std::shared_ptr<TPXIOQueue> kept = shared_from_this();
    const bool canAsk = IsGuiThread();
    std::unique_lock lock(fMutex);
    if (abortAll && !IsEmpty()) {
        // With job 4 running and two waiting, this becomes 6: from now on, Begin tells jobs 4 to 6
        // that they are stopped. They aren't removed from the line.
        fDropped = fBegun + fLine.size();
        fStop();
    }
    // Here the handler of a question has called Wait. The job needs the answer, and the handler
    // would wait for the job, so neither would ever end.
    if (canAsk && fIsAsking && fQuestion)
        return false;
    // Questions get no answer now, as the GUI thread may be waiting for this thread.
    if (!canAsk) {
        ++fOthersWaiting;
        if (!fIsAsking)
            fQuestion.reset();
    }
    while (!IsEmpty()) {
        // Waiting for a suspended queue would never end.
        fSuspended = false;
        fChanged.notify_all();
        fChanged.wait(lock, [&] { return IsEmpty() || (canAsk && fQuestion); });
        if (canAsk && fQuestion) {
            lock.unlock();
            AnswerQuestion();
            lock.lock();
        }
    }
    if (!canAsk)
        --fOthersWaiting;
    return true;
}

void TPXIOQueue::Finish() {
    {
        const std::lock_guard lock(fMutex);
        if (!IsEmpty())
            fRefuseLoads();
    }
    // Must come first, as Wait returns at once in the GUI thread while a question is being
    // answered.
    LeaveQuestion();
    Wait(false);
}

int TPXIOQueue::Count() const {
    std::lock_guard lock(fMutex);
    return int(fLine.size()) + (fRunning ? 1 : 0);
}

void TPXIOQueue::StopFirst(const std::function<bool()>& stop) {
    std::lock_guard lock(fMutex);
    // If job 4 is running, the mark becomes 4, otherwise 5 for the next one. The maximum keeps a
    // higher mark set by Wait.
    if (stop() && !IsEmpty())
        fDropped = std::max(fDropped, fBegun + (fRunning ? 0 : 1));
}

void TPXIOQueue::Begin(const std::function<void(bool stopped)>& begin) {
    std::lock_guard lock(fMutex);
    begin(IsWorker() && fBegun <= fDropped);
}

void TPXIOQueue::Suspend() {
    std::unique_lock lock(fMutex);
    fSuspended = true;
    // A job that sleeps in Pause or Ask is as good as a finished one here.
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

std::optional<QString> TPXIOQueue::Ask(const TPXQuestion& put) {
    const auto question = std::make_shared<TQuestion>(TQuestion{put});
    std::unique_lock lock(fMutex);
    if (fIsAsking || fOthersWaiting > 0)
        return {};
    fQuestion = question;
    fPaused = true;
    fChanged.notify_all();
    QMetaObject::invokeMethod(
        qApp,
        [queue = weak_from_this()] {
            if (const std::shared_ptr<TPXIOQueue> asker = queue.lock())
                asker->AnswerQuestion();
        },
        Qt::QueuedConnection);
    // Wakes for an answer, but also when the question is withdrawn; then `Answer` is still empty.
    fChanged.wait(lock, [&] { return fQuestion != question && !fSuspended; });
    fPaused = false;
    if (question->Raised)
        std::rethrow_exception(question->Raised);
    return question->Answer;
}

void TPXIOQueue::AnswerQuestion() {
    std::unique_lock lock(fMutex);
    const std::shared_ptr<TQuestion> question = fQuestion;
    // Wait may have answered the question before the posted call arrives.
    if (!question || fIsAsking)
        return;
    fIsAsking = true;
    lock.unlock();
    std::optional<QString> answer;
    std::exception_ptr raised;
    try {
        answer = fPut(question->Put);
    } catch (...) {
        raised = std::current_exception();
    }
    lock.lock();
    fIsAsking = false;
    question->Answer = answer;
    question->Raised = raised;
    if (fQuestion == question)
        fQuestion.reset();
    fChanged.notify_all();
}

void TPXIOQueue::LeaveQuestion() {
    std::lock_guard lock(fMutex);
    if (fIsAsking)
        fQuestion.reset();
    fChanged.notify_all();
}

}
