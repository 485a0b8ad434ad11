// Waits for timers and workers.
#pragma once

#include <functional>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>

namespace pixolan {

// Handles events until the condition holds. Returns False if it doesn't within a minute, which is long even
// on a busy machine.
inline bool WaitUntil(const std::function<bool()>& condition) {
    QElapsedTimer time;
    time.start();
    while (!condition()) { // isn't asked again once it holds, as it may hold for a moment only
        if (time.elapsed() >= 60'000)
            return false;
        QCoreApplication::processEvents();
        QThread::msleep(1);
    }
    return true;
}

}
