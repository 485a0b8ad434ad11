/*
 * Hands out job numbers from one shared counter, and brings results that were finished out of
 * order back into sequence. Worker threads leave their results in a map under a lock; the calling
 * thread empties it after each of its own jobs, so the consumer runs on that thread alone.
 */
#include "codecs/jobs.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>

#include "foundation/tasks/thread_pool.h"

namespace pixolan {

void RunJobs(int threads, int64_t count, const std::function<bool(int, int64_t)>& work) {
    threads = int(std::clamp<int64_t>(count, 1, threads));
    std::atomic<int64_t> next = 0;
    RunInBandCount(threads, threads, [&](int thread, int, int) {
        try {
            for (int64_t job = next++; job < count; job = next++)
                if (!work(thread, job))
                    next = count;
        } catch (...) {
            // With the counter at the end, the other threads stop after the job they are in.
            next = count;
            throw;
        }
    });
}

void RunJobsInOrder(int threads, int64_t count, const std::function<QByteArray(int, int64_t)>& make,
                    const std::function<bool(int64_t, const QByteArray&)>& take) {
    std::mutex lock;
    std::map<int64_t, QByteArray> waiting;
    int64_t taken = 0;
    bool goesOn = true, isTaking = false;
    std::condition_variable hasTaken;
    auto takeWhatIsReady = [&] {
        while (goesOn) {
            std::unique_lock guard(lock);
            const auto ready = waiting.extract(taken);
            isTaking = bool(ready);
            // Unlocked before take runs, so that other threads can store results meanwhile.
            guard.unlock();
            hasTaken.notify_all();
            if (!ready)
                break;
            goesOn = take(taken++, ready.mapped());
        }
        return goesOn;
    };
    RunJobs(threads, count, [&](int thread, int64_t job) {
        QByteArray result = make(thread, job);
        {
            std::unique_lock guard(lock);
            waiting[job] = std::move(result);
            // Without this, results would pile up in memory when the disk is slow. The wait is short, since
            // `take` may itself be waiting for a thread of the pool.
            if (thread != 0)
                hasTaken.wait_for(guard, std::chrono::milliseconds(250),
                                  [&] { return !isTaking || std::ssize(waiting) <= 4 * threads; });
        }
        return thread != 0 || takeWhatIsReady();
    });
    // Other threads may have stored results after thread 0 looked for the last time. After a stop,
    // this takes nothing.
    takeWhatIsReady();
}

}
