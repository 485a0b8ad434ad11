/*
 * Adds the handler scopes open in this thread to its running event loops.
 */
#include "platform/events.h"

#include <QThread>

namespace pixolan {

static thread_local int gDepth = 0;

int HandlerDepth() {
    return gDepth + QThread::currentThread()->loopLevel();
}

THandlerScope::THandlerScope() {
    ++gDepth;
}

THandlerScope::~THandlerScope() {
    --gDepth;
}

}
