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
    for (time.start(); time.elapsed() < 60'000 && !condition(); QThread::msleep(1))
        QCoreApplication::processEvents();
    return condition();
}

}
