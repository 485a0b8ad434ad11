// The program pixolan-reader, in which an adapter reads apart from the program that uses it. Its argument is
// the adapter's shared object.
#include <dlfcn.h>
#include <sys/resource.h>

#include "platform/engines/reader_process.h"

int main(int count, char** arguments) {
    const rlimit noCore{0, 0};
    setrlimit(RLIMIT_CORE, &noCore);
    void* adapter = count == 2 ? dlopen(arguments[1], RTLD_LAZY | RTLD_LOCAL) : nullptr;
    void* entry = adapter ? dlsym(adapter, "PixolanReader") : nullptr;
    if (!entry)
        return 1;
    pixolan::ServeRequests(*reinterpret_cast<pixolan::IReader* (*)()>(entry)());
}
