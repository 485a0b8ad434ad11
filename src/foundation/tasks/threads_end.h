// Ends the threads that still work when the library stops.
#pragma once

#include <functional>

namespace pixolan {

// A member of every object whose threads use the library. The object may belong to a window that is never
// deleted.
class TPXThreadsEnd {
public:
    // `end` must not return before the threads have stopped working. It is called once, on the thread that
    // stops the library.
    explicit TPXThreadsEnd(std::function<void()> end);
    // Waits while another thread runs `end`.
    ~TPXThreadsEnd();
    TPXThreadsEnd(const TPXThreadsEnd&) = delete;
    TPXThreadsEnd& operator=(const TPXThreadsEnd&) = delete;

    // Called before any part of the library stops, and by `std::exit`.
    static void EndAll();

private:
    const std::function<void()> fEnd;
};

}
