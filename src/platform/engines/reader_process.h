// Outside libraries that can't be stopped, or trust their input, read in a process of their own. The program
// pixolan-reader stands beside the engines, loads the adapter there, and answers what the adapter asks it
// from here. It gets no open files, no environment, and what it must know through a socket.
//
// An adapter that reads apart has two pieces more than others (engine.h):
//   a class derived from IReader, named by PIXOLAN_READER: the reading
//   a TReaderProcess for each document, where the engine is used
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <sys/types.h>

#include <QByteArray>

#include "platform/errors.h"

namespace pixolan {

// Lives in the other process.
class IReader {
public:
    // What it raises as an EPlatformError is raised on the other side too.
    virtual QByteArray Answer(const QByteArray& request) = 0;

protected:
    ~IReader() = default;
};

// Memory that both processes see. Requests and answers take turns in it.
class TSharedArea {
public:
    explicit TSharedArea(int file) : fFile(file) {}
    ~TSharedArea();
    TSharedArea(const TSharedArea&) = delete;
    TSharedArea& operator=(const TSharedArea&) = delete;

    // Both raise when there is no such memory.
    void Write(const QByteArray& bytes);
    // The bytes themselves, until something else is written.
    QByteArray Read(int64_t size);

private:
    void Map(int64_t size);

    const int fFile;
    char* fBytes = nullptr;
    int64_t fSize = 0;
};

struct TReaderLimits {
    double Seconds = 0; // of processor time, for one request
    int64_t Memory = 0; // for all that the process holds
};

// For one thread at a time.
class TReaderProcess {
public:
    // One that waits already, or a new one; and the next one is started, so that nobody waits for that.
    // Raises when none can be started.
    static std::unique_ptr<TReaderProcess> Take();
    // Ends it, whatever it does.
    ~TReaderProcess();
    TReaderProcess(const TReaderProcess&) = delete;
    TReaderProcess& operator=(const TReaderProcess&) = delete;

    // One request at a time. Where it takes more than the limits, the process is gone.
    void Begin(const QByteArray& request, const TReaderLimits& limits);
    // Nothing while it still works. When the process has come to an end, EReaderEnded says why.
    std::optional<QByteArray> Wait(int milliseconds);
    // Both. Where `goesOn` answers false, EReaderEnded is raised, and the process must not be asked again.
    QByteArray Ask(const QByteArray& request, const TReaderLimits& limits,
                   const std::function<bool()>& goesOn = {});

private:
    TReaderProcess();
    bool HasEnded();
    [[noreturn]] void RaiseEnd();

    pid_t fProcess = 0;
    int fSocket = -1;
    int fMemory = -1;
    std::optional<TSharedArea> fArea;
};

// The process is of no more use.
class EReaderEnded : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

// The life of the other process: answers what comes through standard input until the program is gone.
[[noreturn]] void ServeRequests(IReader& reader);

}

// Names the class that reads in the other process. Outside all namespaces.
#define PIXOLAN_READER(TReader)                                                                              \
    extern "C" [[gnu::visibility("default")]] pixolan::IReader* PixolanReader() {                            \
        static auto* const reader = new TReader;                                                             \
        return reader;                                                                                       \
    }
