// Engines are outside libraries that are loaded when they are first needed. So the program starts as fast
// with thirty of them as with none, and also starts when one is not installed.
//
// An engine has three pieces:
//   its interface, in platform/engines/, derived from IEngine, with a constant `EngineName`
//   its adapter, platform/adapters/<name>.cpp, the only file that sees the library; it ends in PIXOLAN_ENGINE
//   a line in cmake/engines.cmake, which makes a shared object of the adapter and its library
//
// An adapter may use Qt, and those parts of platform/ that keep no state, as it gets its own copy of them.
#pragma once

#include <atomic>
#include <mutex>

#include <QString>

#include "platform/errors.h"

namespace pixolan {

struct TEngineName {
    const char* File;    // the adapter's stem
    const char* Package; // what a user must install; its name is the same in all releases of Debian
};

// One object serves all threads and lives until the program ends. It must not be deleted.
class IEngine {
public:
    // Returns the version of the outside library.
    virtual QString Version() const = 0;

protected:
    ~IEngine() = default;
};

// The text names the shared object, the package and the system's reason.
class EEngineMissing : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

// Finds and loads one engine. Callable from any thread.
class TEngineLoader {
public:
    explicit TEngineLoader(TEngineName name) : fName(name) {}

    // Looks in `folder` if that is an absolute path, then in pixolan-engines/ beside the program and beside
    // the library; never in the current folder. Raises EEngineMissing when it finds nothing, and searches
    // again at the next call.
    IEngine& Load(const QString& folder = {});
    // Returns null where `Load` raises.
    IEngine* TryLoad(const QString& folder = {});

private:
    TEngineName fName;
    std::mutex fLock;
    std::atomic<IEngine*> fEngine = nullptr;
};

template <typename TInterface>
TEngineLoader& EngineLoader() {
    static TEngineLoader loader(TInterface::EngineName);
    return loader;
}

// Raises EEngineMissing.
template <typename TInterface>
TInterface& Engine() {
    return static_cast<TInterface&>(EngineLoader<TInterface>().Load());
}

template <typename TInterface>
bool IsEngineAvailable() {
    return EngineLoader<TInterface>().TryLoad() != nullptr;
}

// Returns LD_LIBRARY_PATH with absolute names, for a program that runs in another folder.
QByteArray LibrarySearchPath();

// Makes the user's home the current folder. Some file managers start a program in the picture's folder, whose
// disk couldn't be unmounted then. Does nothing if LD_LIBRARY_PATH has relative names: the dynamic loader
// still needs them for the libraries of engines.
void LeaveStartFolder();

}

// Names the engine class of an adapter. Must stand outside all namespaces.
#define PIXOLAN_ENGINE(TAdapter)                                                                             \
    extern "C" [[gnu::visibility("default")]] pixolan::IEngine* PixolanEngine() {                            \
        static auto* const engine = new TAdapter;                                                            \
        return engine;                                                                                       \
    }
