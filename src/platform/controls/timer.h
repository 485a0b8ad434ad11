// A timer whose handler runs on the GUI thread.
#pragma once

#include <functional>

#include <QTimer>

#include "platform/events.h"

namespace pixolan {

class TTimer : public TEventSource {
public:
    // Off, 1000 ms.
    TTimer();

    // Milliseconds between two ticks; 0 stops the ticks until another value comes. A change starts the wait
    // anew.
    int Interval() const { return fInterval; }
    void SetInterval(int milliseconds);
    bool Enabled() const { return fEnabled; }
    void SetEnabled(bool enabled);

    // May destroy the timer.
    std::function<void()> OnTimer;

private:
    void Restart();

    QTimer fTimer;
    int fInterval = 1000;
    bool fEnabled = false;
};

}
