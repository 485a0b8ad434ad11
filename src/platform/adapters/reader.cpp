// The program pixolan-reader, in which an adapter reads apart from the program that uses it. Its arguments
// are the adapter's shared object, and for how many milliseconds that may wait for the first request.
#include <cstdlib>

#include <dlfcn.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

int main(int count, char** arguments) {
    if (count != 3)
        return 1;
    const rlimit noCore{0, 0};
    setrlimit(RLIMIT_CORE, &noCore);
    pollfd request{STDIN_FILENO, POLLIN, 0};
    if (poll(&request, 1, std::atoi(arguments[2])) > 0 && !(request.revents & POLLIN))
        return 0; // the program is gone
    void* adapter = dlopen(arguments[1], RTLD_LAZY | RTLD_LOCAL);
    if (void* entry = adapter ? dlsym(adapter, "PixolanReader") : nullptr)
        reinterpret_cast<void (*)()>(entry)();
    return 1;
}
