/*
 * Wraps a QTimer that runs only while the timer is enabled and its interval is above 0. Both
 * setters go through Restart, which keeps this rule.
 */
#include "platform/controls/timer.h"

#include "platform/controls/application.h"

namespace pixolan {

TTimer::TTimer() {
    QObject::connect(&fTimer, &QTimer::timeout, [this] { Guarded([this] { Fire(OnTimer); }); });
}

void TTimer::SetInterval(int milliseconds) {
    // The same value again must not restart the wait.
    if (fInterval == milliseconds)
        return;
    fInterval = milliseconds;
    Restart();
}

void TTimer::SetEnabled(bool enabled) {
    if (fEnabled == enabled)
        return;
    fEnabled = enabled;
    Restart();
}

void TTimer::Restart() {
    if (fEnabled && fInterval > 0)
        fTimer.start(fInterval);
    else
        fTimer.stop();
}

}
