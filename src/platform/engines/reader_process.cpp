#include "platform/engines/reader_process.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <mutex>
#include <new>
#include <thread>
#include <utility>
#include <vector>

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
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
#include <QScopeGuard>

#include "platform/budget.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

enum class TContent : int64_t { Request, Answer, Error, TimeIsUp, Close, Closed };

// Describes what lies in the shared memory. The record has no padding, which would send stray bytes along.
struct TNotice {
    TContent Content = TContent::Request;
    int64_t Size = 0;
    TReaderLimits Limits = {}; // of a request
    // In a request: it is the only one about its document. In an answer: the document is closed.
    int64_t IsLast = false;
};

bool Send(int socket, const TNotice& notice) {
    return send(socket, &notice, sizeof notice, MSG_NOSIGNAL) == sizeof notice;
}

bool Receive(int socket, TNotice& notice) {
    return recv(socket, &notice, sizeof notice, 0) == sizeof notice;
}

// Limits a request that waits for something for ever. Returns 0, which means no limit, when processor time is
// not limited.
int MostSecondsInAll(const TReaderLimits& limits) {
    return limits.Seconds > 0 ? int(30 + 10 * limits.Seconds) : 0;
}

// Returns the folder of all adapters, to one of which this code belongs. It ends in a slash.
QByteArray EngineFolder() {
    Dl_info own;
    const QByteArray file = dladdr(reinterpret_cast<void*>(&EngineFolder), &own) ? own.dli_fname : "";
    return file.left(file.lastIndexOf('/') + 1);
}

// Returns the variables that name libraries, fonts and the language of documents.
std::vector<QByteArray> ReaderEnvironment() {
    // Pages of 2 MiB save most of the time that goes into touching fresh memory. All threads share one heap,
    // as each further one takes addresses that count towards the limits.
    std::vector<QByteArray> variables{"GLIBC_TUNABLES=glibc.malloc.hugetlb=1:glibc.malloc.arena_max=1"};
    if (qEnvironmentVariableIsSet("LD_LIBRARY_PATH"))
        variables.push_back("LD_LIBRARY_PATH=" + LibrarySearchPath());
    for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "FONTCONFIG_FILE",
                             "FONTCONFIG_PATH", "LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
        if (qEnvironmentVariableIsSet(name))
            variables.push_back(name + ('=' + qgetenv(name)));
    return variables;
}

// Standard input is the socket, standard output the shared memory. The process gets no other open files, and
// no other part of the program's environment.
pid_t Start(TEngineName reader, int patience, int socket, int memory) {
    QByteArray program = EngineFolder() + "pixolan-reader", patienceText = QByteArray::number(patience);
    QByteArray adapter = EngineFolder() + "pixolan-" + reader.File + ".so";
    char* arguments[] = {program.data(), adapter.data(), patienceText.data(), nullptr};
    std::vector<QByteArray> variables = ReaderEnvironment();
    std::vector<char*> environment;
    for (QByteArray& variable : variables)
        environment.push_back(variable.data());
    environment.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, socket, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, memory, STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    // A disk can't be unmounted while a process has its current folder there.
    posix_spawn_file_actions_addchdir_np(&files, "/");
    posix_spawnattr_t usual;
    posix_spawnattr_init(&usual);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&usual, &none);
    posix_spawnattr_setsigdefault(&usual, &all);
    posix_spawnattr_setflags(&usual, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    pid_t process = 0;
    const int result =
        posix_spawn(&process, program.constData(), &files, &usual, arguments, environment.data());
    posix_spawnattr_destroy(&usual);
    posix_spawn_file_actions_destroy(&files);
    if (result != 0)
        throw EReaderEnded(QStringLiteral("The program %1, in which documents are read, can't be started: %2")
                               .arg(QFile::decodeName(program), QString::fromLocal8Bit(strerror(result))));
    return process;
}

}

// ---- Shared memory ----

TSharedArea::~TSharedArea() {
    if (fBytes)
        munmap(fBytes, size_t(fSize));
}

// The mapping grows in large steps, as a new one costs more than copying a page.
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

// Writes to the file and not to the mapping, where touching a fresh page costs more than filling it.
void TSharedArea::Write(const QByteArray& bytes, const QByteArray& more) {
    int64_t position = 0;
    for (QByteArrayView left : {QByteArrayView(bytes), QByteArrayView(more)})
        while (!left.isEmpty()) {
            const ssize_t written = pwrite(fFile, left.data(), size_t(left.size()), off_t(position));
            if (written < 0 && errno == EINTR)
                continue;
            if (written <= 0)
                throw std::bad_alloc();
            left = left.sliced(written);
            position += written;
        }
}

QByteArray TSharedArea::Read(int64_t size) {
    constexpr int64_t Most = int64_t(1) << 36;
    if (size < 0 || size > Most)
        throw std::bad_alloc();
    Map(size);
    return QByteArray::fromRawData(fBytes, size);
}

// Reads the file and not the mapping, where touching a fresh page costs more than copying it.
QByteArray TSharedArea::Copy(int64_t size) const {
    struct stat file;
    if (size < 0 || fstat(fFile, &file) != 0 || size > file.st_size)
        throw std::bad_alloc();
    QByteArray copy(size, Qt::Uninitialized);
    PreferLargePages(copy.data(), size);
    for (int64_t position = 0; position < size;) {
        const ssize_t bytes = pread(fFile, copy.data() + position, size_t(size - position), off_t(position));
        if (bytes < 0 && errno == EINTR)
            continue;
        if (bytes <= 0)
            throw std::bad_alloc();
        position += bytes;
    }
    return copy;
}

void TSharedArea::Shrink() {
    constexpr int64_t Kept = 32 << 20; // enough for a page in a large window
    struct stat file;
    if (fstat(fFile, &file) == 0 && file.st_size > Kept)
        fallocate(fFile, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, Kept, file.st_size - Kept);
}

// ---- In the program ----

struct TReaderProcess::TProcess {
    // The process loads its adapter after `patience` milliseconds, or when the first request arrives.
    explicit TProcess(TEngineName reader, int patience = 0);
    ~TProcess();

    bool Waits(int milliseconds) const {
        pollfd socket{Socket, POLLIN, 0};
        return poll(&socket, 1, milliseconds) <= 0;
    }
    // Raises the reason why the process has ended.
    [[noreturn]] void RaiseEnded() const;

    const TEngineName Reader;
    pid_t Id = 0;
    int Socket = -1;
    int Memory = -1;
    std::optional<TSharedArea> Area;
    bool IsAtWork = false;
    bool HasDocument = false;
    QDeadlineTimer Patience; // how long to wait for its answer
    bool IsClosing = false;  // it is closing its last document
    bool IsNew = true;
};

// The processes that are not in use.
class TReaderProcess::TPool {
public:
    // The pool is never destroyed, as other threads may read until the program ends. The processes end with
    // it.
    static TPool& Instance() {
        static auto* const instance = new TPool;
        return *instance;
    }

    std::unique_ptr<TProcess> Take(TEngineName reader, bool isBrief) {
        std::unique_lock locked(fLock);
        if (isBrief)
            WaitForTurn(locked);
        KeepReadyOnes();
        if (!fWaiting.empty()) {
            std::unique_ptr<TProcess> process = std::move(fWaiting.back());
            fWaiting.pop_back();
            return process;
        }
        locked.unlock(); // other threads can start theirs meanwhile
        try {
            return std::make_unique<TProcess>(reader);
        } catch (...) {
            locked.lock();
            EndTurn(isBrief);
            throw;
        }
    }

    void Prepare(TEngineName reader, size_t count, int patience) try {
        const std::lock_guard locked(fLock);
        KeepReadyOnes();
        while (fWaiting.size() < std::min(count, fMostBriefOnes))
            fWaiting.push_back(std::make_unique<TProcess>(reader, patience));
    } catch (const EReaderEnded&) {
        // The next thread that needs a process gets the error.
    }

    void Return(std::unique_ptr<TProcess> process, bool isBrief) {
        constexpr size_t MostOthers = 2;
        constexpr TReaderLimits ForClosing{1, int64_t(1) << 32};
        const std::lock_guard locked(fLock);
        EndTurn(isBrief);
        if (process->IsAtWork || fWaiting.size() >= (isBrief ? fMostBriefOnes : MostOthers) ||
            (process->HasDocument && !Send(process->Socket, {TContent::Close, 0, ForClosing})))
            return;
        process->IsClosing = process->HasDocument;
        fWaiting.push_back(std::move(process));
    }

private:
    // Most icons are drawn in less time than a process needs to start. So the threads that draw a folder of
    // icons share a few processes. A thread that waits for long waits for drawings that aren't icons, and
    // gets one more process.
    void WaitForTurn(std::unique_lock<std::mutex>& locked) {
        constexpr std::chrono::milliseconds Patience{200};
        fTurnEnds.wait_for(locked, Patience, [&] { return fBriefOnes < fMostBriefOnes; });
        ++fBriefOnes;
    }

    void EndTurn(bool isBrief) {
        if (!isBrief)
            return;
        --fBriefOnes;
        fTurnEnds.notify_one();
    }

    // Keeps the new processes, which may still be starting, and those that have closed their document.
    void KeepReadyOnes() {
        constexpr int Patience = 20; // milliseconds
        std::erase_if(fWaiting, [](const std::unique_ptr<TProcess>& process) {
            TNotice notice;
            if (process->IsClosing && (process->Waits(Patience) || !Receive(process->Socket, notice) ||
                                       notice.Content != TContent::Closed))
                return true;
            process->IsClosing = false;
            return !process->Waits(0); // it was ended from outside
        });
    }

    std::mutex fLock;
    std::vector<std::unique_ptr<TProcess>> fWaiting; // the last one is taken first
    std::condition_variable fTurnEnds;
    size_t fBriefOnes = 0; // at work
    const size_t fMostBriefOnes = std::clamp(std::thread::hardware_concurrency() * 3 / 4, 2U, 6U);
};

TReaderProcess::TProcess::TProcess(TEngineName reader, int patience) : Reader(reader) {
    int sockets[2] = {-1, -1};
    Memory = memfd_create("pixolan-reader", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    try {
        // The seal keeps either process from shrinking memory that the other one reads.
        if (Memory < 0 || fcntl(Memory, F_ADD_SEALS, F_SEAL_SHRINK) != 0 ||
            socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) != 0)
            throw EReaderEnded(QString::fromLocal8Bit(strerror(errno)));
        Id = Start(reader, patience, sockets[1], Memory);
    } catch (...) {
        for (const int file : {Memory, sockets[0], sockets[1]})
            close(file);
        throw;
    }
    close(sockets[1]);
    Socket = sockets[0];
    Area.emplace(Memory);
}

// A killed process takes a while to give its memory back, so its end is collected when later ones are
// destroyed.
TReaderProcess::TProcess::~TProcess() {
    static std::mutex lock;
    static auto* const ending = new std::vector<pid_t>;
    close(Socket);
    close(Memory);
    kill(Id, SIGKILL);
    const std::lock_guard locked(lock);
    ending->push_back(Id);
    std::erase_if(*ending, [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
}

void TReaderProcess::TProcess::RaiseEnded() const {
    kill(Id, SIGKILL); // it may have closed its socket and live on
    siginfo_t end{};
    waitid(P_PID, id_t(Id), &end, WEXITED | WNOWAIT);
    if (end.si_code == CLD_EXITED && end.si_status == 1)
        throw EReaderMissing(QStringLiteral("the package %1 is missing").arg(QLatin1String(Reader.Package)));
    throw EReaderEnded(QStringLiteral("it is damaged, or takes too much memory"));
}

void TReaderProcess::Prepare(TEngineName reader, size_t count) {
    TPool::Instance().Prepare(reader, count, 0);
}

static double ProcessorTimeOf(pid_t process) {
    clockid_t clock = 0;
    return clock_getcpuclockid(process, &clock) == 0 ? ProcessorSeconds(clock) : 0;
}

TReaderProcess::TReaderProcess(TEngineName reader, bool isBrief)
    : fIsBrief(isBrief), fProcess(TPool::Instance().Take(reader, isBrief)),
      fTimeBefore(ProcessorTimeOf(fProcess->Id)) {}

TReaderProcess::~TReaderProcess() {
    TPool::Instance().Return(std::move(fProcess), fIsBrief);
}

void TReaderProcess::Begin(const QByteArray& request, const TReaderLimits& limits,
                           const QByteArray& document) {
    fProcess->Area->Write(request, document);
    fProcess->IsAtWork = fProcess->HasDocument = true;
    // Normally the process ends itself in time. These seconds are added in case somebody has stopped it.
    constexpr int Grace = 10;
    const int seconds = MostSecondsInAll(limits);
    fProcess->Patience =
        seconds > 0 ? QDeadlineTimer((seconds + Grace) * qint64(1000)) : QDeadlineTimer::Forever;
    if (!Send(fProcess->Socket, {TContent::Request, request.size() + document.size(), limits, fIsBrief}))
        fProcess->RaiseEnded();
}

std::optional<QByteArray> TReaderProcess::Wait(int milliseconds) {
    TNotice notice;
    if (!fProcess->Waits(milliseconds)) {
        if (!Receive(fProcess->Socket, notice))
            fProcess->RaiseEnded();
    } else if (fProcess->Patience.hasExpired()) {
        notice.Content = TContent::TimeIsUp;
    } else {
        return std::nullopt;
    }
    if (notice.Content == TContent::TimeIsUp) {
        EReaderEnded error(QStringLiteral("reading it takes too long"));
        error.IsLate = true;
        error.Unfinished = fProcess->Area->Copy(notice.Size);
        throw error;
    }
    fProcess->IsAtWork = false;
    fProcess->HasDocument = !notice.IsLast;
    // Prepares a process for the next document, but not before the user had time to see this one. After a
    // brief document, this process is free again.
    constexpr int TimeToSeeIt = 1000; // milliseconds
    if (std::exchange(fProcess->IsNew, false) && !fIsBrief)
        std::thread([reader = fProcess->Reader] {
            TPool::Instance().Prepare(reader, 1, TimeToSeeIt);
        }).detach();
    QByteArray answer = fProcess->Area->Copy(notice.Size);
    fProcess->Area->Shrink();
    if (notice.Content == TContent::Error)
        throw EPlatformError(QString::fromUtf8(answer));
    return answer;
}

double TReaderProcess::ProcessorTime() const {
    return ProcessorTimeOf(fProcess->Id) - fTimeBefore;
}

// Returns one of the sizes that the system gives for each process, in bytes.
static int64_t MemorySize(const QByteArray& process, int field) {
    QFile sizes("/proc/" + process + "/statm");
    return sizes.open(QIODevice::ReadOnly)
               ? sizes.readLine().split(' ').value(field).toLongLong() * getpagesize()
               : 0;
}

int64_t TReaderProcess::UsedMemory() const {
    constexpr int Resident = 1, OfFiles = 2;
    const QByteArray process = QByteArray::number(fProcess->Id);
    return MemorySize(process, Resident) - MemorySize(process, OfFiles);
}

QByteArray TReaderProcess::Ask(const QByteArray& request, const TReaderLimits& limits,
                               const std::function<bool()>& goesOn, const QByteArray& document) {
    constexpr int Pause = 5; // milliseconds: the memory of a process can grow by 50 MB meanwhile
    Begin(request, limits, document);
    for (;;) {
        if (auto answer = Wait(Pause))
            return *std::move(answer);
        if (goesOn && !goesOn())
            throw EReaderEnded(QStringLiteral("reading was cancelled"));
    }
}

// ---- In the other process ----

static double earliestEnd = 0; // of the request, in seconds of CLOCK_MONOTONIC

static void LimitProcessorTime(double seconds) {
    const itimerval timer{{}, {time_t(seconds), suseconds_t(std::fmod(seconds, 1) * 1e6)}};
    setitimer(ITIMER_PROF, &timer, nullptr);
}

static void SetLimits(const TReaderLimits& limits) {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which reserve terabytes of addresses
    // Newer PDF libraries reserve addresses for many gigabytes that they never use. These don't count here.
    rlimit memory{};
    getrlimit(RLIMIT_DATA, &memory);
    memory.rlim_cur = std::min(rlim_t(limits.Memory), memory.rlim_max);
    setrlimit(RLIMIT_DATA, &memory);
#endif
    earliestEnd = ProcessorSeconds(CLOCK_MONOTONIC) + limits.Seconds;
    LimitProcessorTime(limits.Seconds);
    alarm(unsigned(MostSecondsInAll(limits)));
}

// Returns the bytes that count towards the limit.
static int64_t DataSize() {
    constexpr int Data = 5;
    return MemorySize("self", Data);
}

void ServeRequests(IReader& reader) {
    static const IReader* const atWork = &reader;
    for (const int signal : {SIGPROF, SIGALRM})
        std::signal(signal, [](int reason) {
            // A library that works on several cores uses more processor time than passes on the clock.
            constexpr double soon = 0.01;
            const double left = earliestEnd - ProcessorSeconds(CLOCK_MONOTONIC);
            if (reason == SIGPROF && left > soon)
                return LimitProcessorTime(left);
            const QByteArrayView part = atWork->Unfinished();
            int64_t written = 0;
            for (ssize_t now = 1; written < part.size() && now > 0; written += std::max<ssize_t>(now, 0))
                now = pwrite(STDOUT_FILENO, part.data() + written, size_t(part.size() - written),
                             off_t(written));
            Send(STDIN_FILENO, {TContent::TimeIsUp, written == part.size() ? written : 0});
            _exit(0);
        });
    // Ends this process with the program, even in the middle of a request.
    std::thread([] {
        pollfd program{STDIN_FILENO, POLLRDHUP, 0};
        while (poll(&program, 1, -1) < 0) {
        }
        _exit(0);
    }).detach();

    // The first request often comes at once, and must not wait for the preparations.
    constexpr int TimeToAsk = 100; // milliseconds
    pollfd first{STDIN_FILENO, POLLIN, 0};
    if (poll(&first, 1, TimeToAsk) == 0)
        reader.WarmUp();
    // Memory that a document leaves behind counts towards the limits of the next one.
    constexpr int64_t MostLeft = 256 << 20;
    const int64_t mostData = DataSize() + MostLeft;
    const auto close = [&] { return reader.Forget() && DataSize() <= mostData; };
    TSharedArea area(STDOUT_FILENO);
    TNotice notice;
    while (Receive(STDIN_FILENO, notice)) {
        SetLimits(notice.Limits);
        QByteArray answer;
        TContent content = TContent::Answer;
        try {
            if (notice.Content == TContent::Close) {
                content = TContent::Closed;
                if (!close())
                    break;
            } else {
                answer = reader.Answer(area.Read(notice.Size));
            }
        } catch (const EPlatformError& error) {
            answer = error.Text().toUtf8();
            content = TContent::Error;
        }
        area.Write(answer);
        const bool isClosed = notice.IsLast && close();
        SetLimits({0, notice.Limits.Memory});
        if (!Send(STDIN_FILENO, {content, answer.size(), {}, isClosed}))
            break;
    }
    _exit(0);
}

}
