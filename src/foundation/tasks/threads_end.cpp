/*
 * Keeps a register of callbacks that end threads, and runs them one at a time, the newest first.
 * Callbacks run without the lock, so they can register or destroy entries themselves.
 */
#include "foundation/tasks/threads_end.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace pixolan {

namespace {

struct TRegister {
    std::mutex Mutex;
    std::condition_variable Changed;
    std::vector<TPXThreadsEnd*> Entries;
    const TPXThreadsEnd* Ending = nullptr;
    std::thread::id EndingThread;
};

TRegister& Register() {
    static TRegister entries;
    return entries;
}

}

TPXThreadsEnd::TPXThreadsEnd(std::function<void()> end) : fEnd(std::move(end)) {
    TRegister& all = Register();
    const std::lock_guard lock(all.Mutex);
    all.Entries.push_back(this);
}

TPXThreadsEnd::~TPXThreadsEnd() {
    TRegister& all = Register();
    std::unique_lock lock(all.Mutex);
    std::erase(all.Entries, this);
    // Keeps the object alive while another thread runs its callback. The thread that runs it must
    // not wait here, or a callback that destroys its own object would never return.
    all.Changed.wait(lock,
                     [&] { return all.Ending != this || all.EndingThread == std::this_thread::get_id(); });
}

void TPXThreadsEnd::EndAll() {
    TRegister& all = Register();
    std::unique_lock lock(all.Mutex);
    all.EndingThread = std::this_thread::get_id();
    // Checked anew after each callback, which may have changed the entries.
    while (!all.Entries.empty()) {
        all.Ending = all.Entries.back();
        all.Entries.pop_back();
        const std::function<void()> end = all.Ending->fEnd; // may destroy its owner
        lock.unlock();
        end();
        lock.lock();
        all.Ending = nullptr;
        all.Changed.notify_all();
    }
}

}
