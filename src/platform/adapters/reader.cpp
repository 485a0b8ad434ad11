// The program pixolan-reader, in which an adapter reads outside of the program that uses it. The arguments
// are the adapter's shared object, and how many milliseconds to wait for the first request before the adapter
// is loaded.
#include <cerrno>
#include <cstdlib>

#include <dlfcn.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which have their own allocation
// A library that gets no memory for a picture leaves it out, and the page seems to be complete. So the
// process ends instead. Absurd sizes, which damaged files ask for, may fail.
static void* Obtained(void* block, size_t size) {
    constexpr size_t MostSensible = size_t(8) << 30;
    if (!block && size > 0 && size < MostSensible)
        std::abort();
    return block;
}

extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) {
    return Obtained(__libc_malloc(size), size);
}
void* calloc(size_t count, size_t size) {
    return Obtained(__libc_calloc(count, size), count * size);
}
void* realloc(void* block, size_t size) {
    return Obtained(__libc_realloc(block, size), size);
}
void* aligned_alloc(size_t alignment, size_t size) {
    return Obtained(__libc_memalign(alignment, size), size);
}
int posix_memalign(void** block, size_t alignment, size_t size) {
    *block = aligned_alloc(alignment, size);
    return *block ? 0 : ENOMEM;
}
}
#endif

int main(int count, char** arguments) {
    if (count != 3)
        return 1;
    const rlimit noCore{0, 0};
    setrlimit(RLIMIT_CORE, &noCore);
    // A limit on the size of files also applies to the shared memory that holds the answers.
    rlimit files{};
    getrlimit(RLIMIT_FSIZE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_FSIZE, &files);
    pollfd request{STDIN_FILENO, POLLIN, 0};
    if (poll(&request, 1, std::atoi(arguments[2])) > 0 && !(request.revents & POLLIN))
        return 0; // the program is gone
    void* adapter = dlopen(arguments[1], RTLD_LAZY | RTLD_LOCAL);
    if (void* entry = adapter ? dlsym(adapter, "PixolanReader") : nullptr)
        reinterpret_cast<void (*)()>(entry)();
    return 1;
}
