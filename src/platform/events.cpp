#include "platform/events.h"

namespace pixolan {

static thread_local int gDepth = 0;

int HandlerDepth() {
    return gDepth;
}

THandlerScope::THandlerScope() {
    ++gDepth;
}

THandlerScope::~THandlerScope() {
    --gDepth;
}

}
