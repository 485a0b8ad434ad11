// How the operations on pixels report their progress.
#pragma once

#include <functional>

namespace pixolan {

// Called with a percentage on the thread that started the operation, and only when the number has changed.
// Empty if nobody listens.
using TPercentEvent = std::function<void(int percent)>;

}
