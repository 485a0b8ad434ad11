#include "platform/engines/reader_process.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <mutex>
#include <new>
#include <thread>

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDeadlineTimer>
#include <QFile>

#include "platform/memory.h"

namespace pixolan {

namespace {

// Tells that a request or an answer lies in the shared memory.
struct TNotice {
    int64_t Size = 0;
    TReaderLimits Limits = {}; // of a request
    bool IsError = false;      // an answer
};

bool Send(int socket, const TNotice& notice) {
    return send(socket, &notice, sizeof notice, MSG_NOSIGNAL) == sizeof notice;
}

// The shared object that this is a part of: the adapter.
QByteArray OwnFile() {
    Dl_info own;
    return dladdr(reinterpret_cast<void*>(&OwnFile), &own) ? QByteArray(own.dli_fname) : QByteArray();
}

// Standard input is the socket, standard output the shared memory. The rest of what the program has open, and
// its environment, stay behind.
pid_t Start(const QByteArray& adapter, int socket, int memory) {
    const QByteArray program = adapter.left(adapter.lastIndexOf('/') + 1) + "pixolan-reader";
    QByteArray adapterText = adapter, programText = program;
    char* arguments[] = {programText.data(), adapterText.data(), nullptr};
    // Pages of 2 MiB, or most of the time goes into touching fresh memory.
    QByteArray largePages = "GLIBC_TUNABLES=glibc.malloc.hugetlb=1";
    QByteArray libraries = "LD_LIBRARY_PATH=" + qgetenv("LD_LIBRARY_PATH");
    char* environment[] = {largePages.data(),
                           qEnvironmentVariableIsSet("LD_LIBRARY_PATH") ? libraries.data() : nullptr,
                           nullptr};

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, socket, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, memory, STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    posix_spawnattr_t usual;
    posix_spawnattr_init(&usual);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&usual, &none);
    posix_spawnattr_setsigdefault(&usual, &all);
    posix_spawnattr_setflags(&usual, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    pid_t process = 0;
    const int result = posix_spawn(&process, program.constData(), &files, &usual, arguments, environment);
    posix_spawnattr_destroy(&usual);
    posix_spawn_file_actions_destroy(&files);
    if (result != 0)
        throw EReaderEnded(QStringLiteral("The program %1, in which documents are read, can't be started: %2")
                               .arg(QFile::decodeName(program), QString::fromLocal8Bit(strerror(result))));
    return process;
}

QString ReasonOfEnd(int status) {
    if (!WIFSIGNALED(status))
        return QStringLiteral("the process that reads it has ended");
    const int signal = WTERMSIG(status);
    return signal == SIGPROF || signal == SIGALRM ? QStringLiteral("reading it takes too long")
                                                  : QStringLiteral("it is damaged, or takes too much memory");
}

}

// ---- Shared memory ----

TSharedArea::~TSharedArea() {
    if (fBytes)
        munmap(fBytes, size_t(fSize));
}

// Mapping it anew costs more than copying a page, so it grows in large steps.
void TSharedArea::Map(int64_t size) {
    if (size <= fSize)
        return;
    const auto wanted = int64_t(std::bit_ceil(uint64_t(std::max<int64_t>(size, 1 << 20))));
    struct stat file;
    if (fstat(fFile, &file) != 0 || (file.st_size < wanted && ftruncate(fFile, off_t(wanted)) != 0))
        throw std::bad_alloc();
    if (fBytes)
        munmap(fBytes, size_t(fSize));
    fSize = 0;
    void* bytes = mmap(nullptr, size_t(wanted), PROT_READ | PROT_WRITE, MAP_SHARED, fFile, 0);
    fBytes = bytes == MAP_FAILED ? nullptr : static_cast<char*>(bytes);
    if (!fBytes)
        throw std::bad_alloc();
    fSize = wanted;
}

void TSharedArea::Write(const QByteArray& bytes) {
    Map(bytes.size());
    if (!bytes.isEmpty())
        std::memcpy(fBytes, bytes.constData(), size_t(bytes.size()));
}

QByteArray TSharedArea::Read(int64_t size) {
    constexpr int64_t Most = int64_t(1) << 36;
    if (size < 0 || size > Most)
        throw std::bad_alloc();
    Map(size);
    return QByteArray::fromRawData(fBytes, size);
}

// ---- In the program ----

std::unique_ptr<TReaderProcess> TReaderProcess::Take() {
    static std::mutex lock;
    static std::unique_ptr<TReaderProcess> next;
    const std::lock_guard locked(lock);
    if (next && next->HasEnded())
        next.reset();
    std::unique_ptr<TReaderProcess> taken =
        next ? std::move(next) : std::unique_ptr<TReaderProcess>(new TReaderProcess);
    next.reset(new TReaderProcess);
    return taken;
}

TReaderProcess::TReaderProcess() {
    int sockets[2] = {-1, -1};
    fMemory = memfd_create("pixolan-reader", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    try {
        // Nobody can take away what the other one looks at.
        if (fMemory < 0 || fcntl(fMemory, F_ADD_SEALS, F_SEAL_SHRINK) != 0 ||
            socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) != 0)
            throw EReaderEnded(QString::fromLocal8Bit(strerror(errno)));
        fProcess = Start(OwnFile(), sockets[1], fMemory);
    } catch (...) {
        for (const int file : {fMemory, sockets[0], sockets[1]})
            close(file);
        throw;
    }
    close(sockets[1]);
    fSocket = sockets[0];
    fArea.emplace(fMemory);
}

TReaderProcess::~TReaderProcess() {
    if (fProcess > 0) {
        kill(fProcess, SIGKILL);
        while (waitpid(fProcess, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
    close(fSocket);
    close(fMemory);
}

bool TReaderProcess::HasEnded() {
    if (fProcess > 0 && waitpid(fProcess, nullptr, WNOHANG) != 0)
        fProcess = 0;
    return fProcess == 0;
}

// It has closed its end of the socket, or talks nonsense.
void TReaderProcess::RaiseEnd() {
    int status = 0;
    // One that has come to its own end is left to say how.
    const QDeadlineTimer patience(1000);
    pid_t ended = 0;
    while (fProcess > 0 && (ended = waitpid(fProcess, &status, WNOHANG)) == 0 && !patience.hasExpired())
        usleep(1000);
    if (ended != 0)
        fProcess = 0;
    throw EReaderEnded(ReasonOfEnd(status));
}

void TReaderProcess::Begin(const QByteArray& request, const TReaderLimits& limits) {
    fArea->Write(request);
    if (!Send(fSocket, {request.size(), limits}))
        RaiseEnd();
}

std::optional<QByteArray> TReaderProcess::Wait(int milliseconds) {
    pollfd socket{fSocket, POLLIN, 0};
    if (poll(&socket, 1, milliseconds) <= 0)
        return std::nullopt;
    TNotice notice;
    if (recv(fSocket, &notice, sizeof notice, 0) != sizeof notice)
        RaiseEnd();
    const QByteArray shared = fArea->Read(notice.Size);
    if (notice.IsError)
        throw EPlatformError(QString::fromUtf8(shared));
    QByteArray answer(shared.size(), Qt::Uninitialized);
    PreferLargePages(answer.data(), answer.size());
    std::memcpy(answer.data(), shared.constData(), size_t(shared.size()));
    return answer;
}

QByteArray TReaderProcess::Ask(const QByteArray& request, const TReaderLimits& limits,
                               const std::function<bool()>& goesOn) {
    constexpr int Pause = 20; // milliseconds
    Begin(request, limits);
    for (;;) {
        if (auto answer = Wait(Pause))
            return *std::move(answer);
        if (goesOn && !goesOn())
            throw EReaderEnded(QStringLiteral("reading it was called off"));
    }
}

// ---- In the other process ----

static void SetLimits(const TReaderLimits& limits) {
#ifndef __SANITIZE_ADDRESS__ // it reserves addresses by the terabyte
    const rlimit memory{rlim_t(limits.Memory), RLIM_INFINITY};
    setrlimit(RLIMIT_AS, &memory);
#endif
    // Both end the process. The second is for one that waits for something for ever. Without seconds there is
    // no end.
    const itimerval processorTime{{},
                                  {time_t(limits.Seconds), suseconds_t(std::fmod(limits.Seconds, 1) * 1e6)}};
    setitimer(ITIMER_PROF, &processorTime, nullptr);
    alarm(limits.Seconds > 0 ? unsigned(30 + 10 * limits.Seconds) : 0);
}

void ServeRequests(IReader& reader) {
    // Also in the middle of a request.
    std::thread([] {
        pollfd program{STDIN_FILENO, POLLRDHUP, 0};
        while (poll(&program, 1, -1) < 0) {
        }
        _exit(0);
    }).detach();

    TSharedArea area(STDOUT_FILENO);
    TNotice notice;
    while (recv(STDIN_FILENO, &notice, sizeof notice, 0) == sizeof notice) {
        SetLimits(notice.Limits);
        QByteArray answer;
        bool isError = false;
        try {
            answer = reader.Answer(area.Read(notice.Size));
        } catch (const EPlatformError& error) {
            answer = error.Text().toUtf8();
            isError = true;
        }
        area.Write(answer);
        SetLimits({0, notice.Limits.Memory});
        if (!Send(STDIN_FILENO, {answer.size(), {}, isError}))
            break;
    }
    _exit(0);
}

}
