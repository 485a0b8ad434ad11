// Waiting for timers and workers.
#pragma once

#include <functional>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>

namespace pixolan {

// Handles events until the condition holds. False when it doesn't after a minute, which is long on a busy
// machine too.
inline bool WaitUntil(const std::function<bool()>& condition) {
    QElapsedTimer time;
    for (time.start(); time.elapsed() < 60'000 && !condition(); QThread::msleep(1))
        QCoreApplication::processEvents();
    return condition();
}

}
