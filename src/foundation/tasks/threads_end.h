// The end of threads that still work when the library stops.
#pragma once

#include <functional>

namespace pixolan {

// A member of each object that has threads which use the library. The object may belong to a window that is
// never deleted.
class TPXThreadsEnd {
public:
    // `end` returns when the threads do nothing any more. The thread that stops the library calls it, once.
    explicit TPXThreadsEnd(std::function<void()> end);
    // Waits while another thread is in `end`.
    ~TPXThreadsEnd();
    TPXThreadsEnd(const TPXThreadsEnd&) = delete;
    TPXThreadsEnd& operator=(const TPXThreadsEnd&) = delete;

    // Before any part of the library stops.
    static void EndAll();

private:
    const std::function<void()> fEnd;
};

}
