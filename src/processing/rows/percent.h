// How the workers of this folder tell how far they are.
#pragma once

#include <functional>

namespace pixolan {

// Called with a percentage on the thread that called the worker, and only when the number has changed.
// Empty when nobody listens.
using TPercentEvent = std::function<void(int percent)>;

}
