// A timer whose handler runs on the GUI thread.
#pragma once

#include <functional>

#include <QTimer>

#include "platform/events.h"

namespace pixolan {

class TTimer : public TEventSource {
public:
    // A new timer is off and has an interval of 1000 ms.
    TTimer();

    // Milliseconds between two ticks; 0 stops the ticks until another value is set. A change restarts the
    // wait.
    int Interval() const { return fInterval; }
    void SetInterval(int milliseconds);
    bool Enabled() const { return fEnabled; }
    void SetEnabled(bool enabled);

    // The handler may destroy the timer.
    std::function<void()> OnTimer;

private:
    void Restart();

    QTimer fTimer;
    int fInterval = 1000;
    bool fEnabled = false;
};

}
