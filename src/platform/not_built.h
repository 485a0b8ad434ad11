// What a declared routine without a body yet does when it is called.
#pragma once

namespace pixolan {

// Throws std::logic_error naming the routine. The function goes when its last call is gone.
[[noreturn]] void NotBuilt(const char* routine);

}
