/*
 * Appends fixed text to the routine's name, which must not be null.
 */
#include "platform/not_built.h"

#include <stdexcept>
#include <string>

namespace pixolan {

void NotBuilt(const char* routine) {
    throw std::logic_error(std::string(routine) + " is not built yet");
}

}
