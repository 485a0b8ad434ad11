// Outside libraries that can't be stopped, or trust their input, read in processes of their own. The program
// pixolan-reader stands beside the engines, loads the adapter there, and answers what the adapter asks it
// from here. It gets no open files, of the environment only where libraries and fonts are, and what it must
// know through a socket.
//
// Starting such a process takes longer than reading most documents. So one always waits for the next document
// once there has been a first, and those that are left in good order wait too.
//
// An adapter that reads apart has two pieces more than others (engine.h):
//   a class derived from IReader, named by PIXOLAN_READER: the reading
//   a TReaderProcess for each document, where the engine is used
// The reading may stand in a shared object of its own. The program then never loads the library.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

// Lives in the other process.
class IReader {
public:
    // What it raises as an EPlatformError is raised on the other side too.
    virtual QByteArray Answer(const QByteArray& request) = 0;
    // What there is of the answer when its time is up. Called in the middle of `Answer`, wherever that is: so
    // it may only look.
    virtual QByteArrayView Unfinished() const { return {}; }
    // While the process waits for its first request: what that would else have to wait for.
    virtual void WarmUp() {}
    // The document is closed. False when the process is not to read another one.
    virtual bool Forget() { return false; }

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
    void Write(const QByteArray& bytes, const QByteArray& more = {});
    // The bytes themselves, until something else is written.
    QByteArray Read(int64_t size);
    // Gives most of the memory back.
    void Shrink();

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

// For one thread at a time. `reader` is the shared object with the reading: the same for all processes of one
// adapter.
class TReaderProcess {
public:
    // So many will wait for the next documents, within reason.
    static void Prepare(TEngineName reader, size_t count = 1);

    // One that waits already, or a new one. Raises when none can be started. `isBrief`: there is one request
    // about the document, and most take less time than to start a process. Such documents take turns.
    explicit TReaderProcess(TEngineName reader, bool isBrief = false);
    // Whatever it does, nobody waits for it.
    ~TReaderProcess();
    TReaderProcess(const TReaderProcess&) = delete;
    TReaderProcess& operator=(const TReaderProcess&) = delete;

    // One request at a time, which ends with the document. Where it takes more than the limits, the process
    // is gone.
    void Begin(const QByteArray& request, const TReaderLimits& limits, const QByteArray& document = {});
    // Nothing while it still works. When the process has come to an end, EReaderEnded says why.
    std::optional<QByteArray> Wait(int milliseconds);
    // Both. Where `goesOn` answers false, EReaderEnded is raised, and the process must not be asked again.
    QByteArray Ask(const QByteArray& request, const TReaderLimits& limits,
                   const std::function<bool()>& goesOn = {}, const QByteArray& document = {});

private:
    class TPool;
    struct TProcess;

    const bool fIsBrief;
    std::unique_ptr<TProcess> fProcess;
};

// The process is of no more use.
class EReaderEnded : public EPlatformError {
public:
    using EPlatformError::EPlatformError;

    QByteArray Unfinished; // see IReader
    bool IsLate = false;   // it has had all its time
};

// It has not found what it was to load: a library isn't installed.
class EReaderMissing : public EReaderEnded {
public:
    using EReaderEnded::EReaderEnded;
};

// The life of the other process: answers what comes through standard input until the program is gone.
[[noreturn]] void ServeRequests(IReader& reader);

}

// Names the class that reads in the other process. Outside all namespaces.
#define PIXOLAN_READER(TReader)                                                                              \
    extern "C" [[gnu::visibility("default")]] void PixolanReader() {                                         \
        static auto* const reader = new TReader;                                                             \
        pixolan::ServeRequests(*reader);                                                                     \
    }
