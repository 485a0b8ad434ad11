/*
 * Gives each sender a number and maps it back to the object while that lives, so that messages can
 * carry a number instead of a pointer; one mutex guards map and counter.
 */
#include "io/video/video_notices.h"

#include <map>
#include <mutex>

namespace pixolan {

namespace {

struct TSenders {
    std::mutex Lock;
    std::map<intptr_t, TPXVideoSender*> Living;
    intptr_t LastNumber = 0;
};

TSenders& Senders() {
    static TSenders senders;
    return senders;
}

}

TPXVideoSender::TPXVideoSender() {
    const std::lock_guard lock(Senders().Lock);
    // Numbers start at 1, so 0 never finds a sender.
    fNumber = ++Senders().LastNumber;
    Senders().Living[fNumber] = this;
}

TPXVideoSender::~TPXVideoSender() {
    const std::lock_guard lock(Senders().Lock);
    Senders().Living.erase(fNumber);
}

TPXVideoSender* TPXVideoSender::Find(intptr_t number) {
    const std::lock_guard lock(Senders().Lock);
    const auto found = Senders().Living.find(number);
    return found != Senders().Living.end() ? found->second : nullptr;
}

}
