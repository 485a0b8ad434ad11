// Outside libraries that can't be interrupted, or trust their input, read in separate processes. The program
// pixolan-reader lies beside the engines. It loads the adapter's reading part and answers the requests of the
// part in this program. It gets no open files, and of the environment only what names libraries, fonts and
// languages. All else comes through a socket.
//
// Starting such a process takes longer than reading most documents. So after the first document, one process
// always waits for the next one, and processes that end their work in good order wait too.
//
// An adapter that reads apart has two pieces more than others (engine.h):
//   a class derived from IReader, named by PIXOLAN_READER: the reading
//   a TReaderProcess for each document, where the engine is used
// The reading may lie in a shared object of its own. The program then never loads the library.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QByteArray>

#include "platform/engines/engine.h"

namespace pixolan {

// Runs in the other process.
class IReader {
public:
    // An EPlatformError that this method raises is also raised in the program.
    virtual QByteArray Answer(const QByteArray& request) = 0;
    // Returns the finished part of the answer when the time is up. It is called from a signal in the middle
    // of `Answer`, so it must not change anything.
    virtual QByteArrayView Unfinished() const { return {}; }
    // Called while the process waits for its first request. Does work that this request would otherwise have
    // to wait for.
    virtual void WarmUp() {}
    // Closes the document. Returns false when the process must not read another one.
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

    // These methods raise when there is not enough memory.
    void Write(const QByteArray& bytes, const QByteArray& more = {});
    // Returns the shared bytes themselves, which are valid until something else is written.
    QByteArray Read(int64_t size);
    QByteArray Copy(int64_t size) const;
    // Gives most of the memory back.
    void Shrink();

private:
    void Map(int64_t size);

    const int fFile;
    char* fBytes = nullptr;
    int64_t fSize = 0;
};

struct TReaderLimits {
    double Seconds = 0; // for one request: of processor time or on the clock, whichever is less
    int64_t Memory = 0; // that the process may write to, in bytes
};

// Reads one document in another process. Only one thread may use it at a time. `reader` names the shared
// object with the reading, and is the same for all processes of one adapter.
class TReaderProcess {
public:
    // Makes up to `count` processes wait for the next documents, within reason.
    static void Prepare(TEngineName reader, size_t count = 1);

    // Takes a process that is already waiting, or starts one. Raises when that fails. `isBrief` means that
    // there is only one request about the document, which mostly takes less time than to start a process.
    // Such documents take turns.
    explicit TReaderProcess(TEngineName reader, bool isBrief = false);
    // Never waits for the process, even if it is still at work.
    ~TReaderProcess();
    TReaderProcess(const TReaderProcess&) = delete;
    TReaderProcess& operator=(const TReaderProcess&) = delete;

    // Sends a request, which ends with the document. The process can only work on one request at a time, and
    // is ended when that exceeds the limits.
    void Begin(const QByteArray& request, const TReaderLimits& limits, const QByteArray& document = {});
    // Returns nothing while the process is at work. When the process has ended, EReaderEnded says why.
    std::optional<QByteArray> Wait(int milliseconds);
    // Sends a request and waits for its answer. When `goesOn` returns false, EReaderEnded is raised, and the
    // process must not be used again.
    QByteArray Ask(const QByteArray& request, const TReaderLimits& limits,
                   const std::function<bool()>& goesOn = {}, const QByteArray& document = {});
    // Returns the processor time that the process has used since it was taken, in seconds.
    double ProcessorTime() const;
    // Returns the memory that the process has written to and still holds, in bytes.
    int64_t UsedMemory() const;

private:
    class TPool;
    struct TProcess;

    const bool fIsBrief;
    std::unique_ptr<TProcess> fProcess;
    const double fTimeBefore;
};

// The process can't be used any more.
class EReaderEnded : public EPlatformError {
public:
    using EPlatformError::EPlatformError;

    QByteArray Unfinished; // see IReader
    bool IsLate = false;   // it has used up its time
};

// The process has ended because a library isn't installed.
class EReaderMissing : public EReaderEnded {
public:
    using EReaderEnded::EReaderEnded;
};

// The main loop of the other process. It answers the requests from standard input until the program ends.
[[noreturn]] void ServeRequests(IReader& reader);

}

// Names the class that reads in the other process. Must stand outside all namespaces.
#define PIXOLAN_READER(TReader)                                                                              \
    extern "C" [[gnu::visibility("default")]] void PixolanReader() {                                         \
        static auto* const reader = new TReader;                                                             \
        pixolan::ServeRequests(*reader);                                                                     \
    }
