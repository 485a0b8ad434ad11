// Gives the processes that Qt starts a copy of the memory. By default they share it until they run another
// program, and the thread sanitizer then misses the locks of the thread that has started them.
#include <cstdarg>

#include <dlfcn.h>
#include <sched.h>

extern "C" [[gnu::visibility("default")]] int clone(int (*run)(void*), void* stack, int flags, void* argument,
                                                    ...) noexcept {
    va_list more;
    va_start(more, argument);
    void* const parent = va_arg(more, void*);
    void* const area = va_arg(more, void*);
    void* const child = va_arg(more, void*);
    va_end(more);
    static const auto original = reinterpret_cast<decltype(&clone)>(dlsym(RTLD_NEXT, "clone"));
    const int own = flags & CLONE_THREAD ? flags : flags & ~(CLONE_VM | CLONE_VFORK);
    return original(run, stack, own, argument, parent, area, child);
}
