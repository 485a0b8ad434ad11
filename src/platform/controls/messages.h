// Messages that reach a receiver later, on the GUI thread, from any thread.
#pragma once

#include <cstdint>
#include <functional>

namespace pixolan {

struct TMessage {
    uint32_t Msg = 0;
    intptr_t WParam = 0;
    intptr_t LParam = 0;
};

// Names a receiver without keeping it alive. Numbers are never used twice; 0 names nobody.
using TControlNumber = uint64_t;

// Delivers the message after the handler that is running now, in the order of posting. A message to a
// receiver that is gone by then is dropped. Never waits, so that a worker can call it at any time.
void PostControlMessage(TControlNumber receiver, TMessage message);

// Whether the caller runs in the thread on which messages arrive and widgets live.
bool IsGuiThread();

// Receives the messages that are posted to its number. Must be created and destroyed on the GUI thread.
class TMessageReceiver {
public:
    explicit TMessageReceiver(std::function<void(const TMessage&)> handler);
    ~TMessageReceiver();
    TMessageReceiver(const TMessageReceiver&) = delete;
    TMessageReceiver& operator=(const TMessageReceiver&) = delete;

    TControlNumber Number() const { return fNumber; }

private:
    TControlNumber fNumber;
};

}
