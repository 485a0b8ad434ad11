#include "platform/memory.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

#include <QByteArray>
#include <QFile>
#include <QList>
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>

namespace pixolan {

static constexpr int64_t Unlimited = std::numeric_limits<int64_t>::max();

static QByteArray ReadSystemFile(const QString& name) {
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// The number behind `key`, which stands at the beginning of a line; -1 when there is none.
static int64_t NumberBehind(const QByteArray& text, const QByteArray& key) {
    for (const QByteArray& line : text.split('\n'))
        if (line.startsWith(key))
            return line.mid(key.size()).simplified().split(' ').first().toLongLong();
    return -1;
}

struct TGroupMemory {
    int64_t Limit = Unlimited;
    int64_t Free = Unlimited;
};

static void ApplyGroup(TGroupMemory& memory, const QString& folder, const char* limitName,
                       const char* usedName) {
    bool isNumber = false;
    int64_t limit = ReadSystemFile(folder + limitName).trimmed().toLongLong(&isNumber);
    if (!isNumber)
        return;
    int64_t used = ReadSystemFile(folder + usedName).trimmed().toLongLong();
    // Cached files count as used, yet they give way.
    int64_t cached =
        std::max<int64_t>(NumberBehind(ReadSystemFile(folder + "memory.stat"), "inactive_file "), 0);
    memory.Limit = std::min(memory.Limit, limit);
    memory.Free = std::min(memory.Free, std::max<int64_t>(limit - used + cached, 0));
}

// The narrowest limit on the way from the program's own group to the root.
static TGroupMemory GroupMemory() {
    TGroupMemory memory;
    for (const QByteArray& line : ReadSystemFile("/proc/self/cgroup").split('\n')) {
        QList<QByteArray> fields = line.split(':');
        if (fields.size() < 3)
            continue;
        bool isUnified = fields[1].isEmpty();
        if (!isUnified && !fields[1].split(',').contains("memory"))
            continue;
        QString root = isUnified ? "/sys/fs/cgroup" : "/sys/fs/cgroup/memory";
        for (QString group = QFile::decodeName(fields[2]);; group.truncate(group.lastIndexOf('/'))) {
            QString folder = root + (group.endsWith('/') ? group : group + '/');
            if (isUnified)
                ApplyGroup(memory, folder, "memory.max", "memory.current");
            else
                ApplyGroup(memory, folder, "memory.limit_in_bytes", "memory.usage_in_bytes");
            if (group.lastIndexOf('/') < 0)
                break;
        }
    }
    return memory;
}

// A service may be forbidden to read it.
static int64_t MachineMemory(const char* key) {
    const int64_t kilobytes = NumberBehind(ReadSystemFile("/proc/meminfo"), key);
    return kilobytes < 0 ? Unlimited : kilobytes * 1024;
}

int64_t TotalMemory() {
    return std::min(MachineMemory("MemTotal:"), GroupMemory().Limit);
}

int64_t AvailableMemory() {
    return std::min(MachineMemory("MemAvailable:"), GroupMemory().Free);
}

bool IsMemoryAvailable(int64_t bytes) {
    constexpr int64_t Small = 64 << 20;
    return bytes <= Small || bytes <= AvailableMemory();
}

// ---- Blocks ----

static constexpr uintptr_t LargePage = 2 << 20;

void PreferLargePages(void* block, int64_t bytes) {
    uintptr_t begin = (uintptr_t(block) + LargePage - 1) / LargePage * LargePage;
    uintptr_t end = (uintptr_t(block) + uintptr_t(bytes)) / LargePage * LargePage;
    if (begin < end)
        madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

namespace {

constexpr int64_t MegaByte = 1 << 20;
constexpr int64_t MostOnHeap = 64 * MegaByte; // of what is free
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t SmallestKept = Unlimited; // it watches the heap alone
#else
constexpr int64_t SmallestKept = 4 * MegaByte;
#endif

// Stands before each block.
struct alignas(64) TBlockHead {
    void* Start;  // what the heap gave; null for a block of the system's own
    int64_t Size; // of that, with the head
};

// The large blocks that nobody uses at the moment.
class TSpareBlocks {
public:
    // Lives as long as the program: the thread may be the last to use it.
    static TSpareBlocks& Instance() {
        static auto* const blocks = new TSpareBlocks;
        return *blocks;
    }

    // Null when none fits. Half as much again may lie idle.
    TBlockHead* Take(int64_t size) {
        const std::lock_guard lock(fLock);
        const auto fits = [&](const TSpare& spare) {
            return spare.Block->Size >= size && spare.Block->Size <= size / 2 * 3;
        };
        const auto found = std::ranges::find_if(fSpares.rbegin(), fSpares.rend(), fits);
        if (found == fSpares.rend())
            return nullptr;
        TBlockHead* const block = found->Block;
        fBytes -= block->Size;
        fSpares.erase(std::next(found).base());
        return block;
    }

    void Keep(TBlockHead* block) {
        const std::lock_guard lock(fLock);
        fSpares.push_back({block, TClock::now()});
        fBytes += block->Size;
        // Those of one picture, or the few that each figure in a window needs for a moment: whoever goes
        // through small ones isn't to hold hundreds of megabytes.
        constexpr int64_t few = 48 * MegaByte;
        const TSpare& largest =
            *std::ranges::max_element(fSpares, {}, [](const TSpare& spare) { return spare.Block->Size; });
        DropAbove(std::min(std::max(largest.Block->Size / 2 * 3, few), fMostBytes));
        StartTidying();
    }

    void TidySoon() {
        const std::lock_guard lock(fLock);
        StartTidying();
    }

    void DropAll() {
        const std::lock_guard lock(fLock);
        DropAbove(0);
    }

private:
    using TClock = std::chrono::steady_clock;
    struct TSpare {
        TBlockHead* Block;
        TClock::time_point Since;
    };

    // Nothing that is given back may fail for want of memory.
    TSpareBlocks() {
        fSpares.reserve(size_t(fMostBytes / SmallestKept) + 1);
        // The heap learns from the largest block that came back how much to keep, and sees none of ours: it
        // would give each layer's pages back at once.
        mallopt(M_MMAP_THRESHOLD, 4 * MegaByte);
        mallopt(M_TRIM_THRESHOLD, MostOnHeap);
        // A forked process has a lock that is free, and none of the other threads.
        pthread_atfork([] { Instance().fLock.lock(); }, [] { Instance().fLock.unlock(); },
                       [] {
                           Instance().DropAbove(0);
                           Instance().fIsTidying = false;
                           Instance().fLock.unlock();
                       });
    }

    void DropOldest() {
        TBlockHead* const block = fSpares.front().Block;
        fSpares.erase(fSpares.begin());
        fBytes -= block->Size;
        munmap(block, size_t(block->Size));
    }
    void DropAbove(int64_t bytes) {
        while (fBytes > bytes)
            DropOldest();
    }

    void StartTidying() {
        if (fIsTidying)
            return;
        try {
            std::thread([this] { Tidy(); }).detach();
            fIsTidying = true;
        } catch (const std::exception&) {
            DropAbove(0);
        }
    }

    // Until the last one is gone. What is free on the heap goes, too, where it is worth the time.
    void Tidy() {
        using namespace std::chrono_literals;
        for (bool isDone = false; !isDone;) {
            std::this_thread::sleep_for(5s);
            if (int64_t(mallinfo2().fordblks) > MostOnHeap)
                malloc_trim(0);
            const std::lock_guard lock(fLock);
            while (!fSpares.empty() && TClock::now() - fSpares.front().Since > 30s)
                DropOldest();
            isDone = fSpares.empty();
            fIsTidying = !isDone;
        }
    }

    const int64_t fMostBytes = std::min(TotalMemory() / 32, 512 * MegaByte);
    std::mutex fLock;
    std::vector<TSpare> fSpares; // the last that was given back stands at the end
    int64_t fBytes = 0;
    bool fIsTidying = false;
};

TBlockHead* TakeFromHeap(int64_t size, bool zeroed) {
    const auto total = size_t(size) + alignof(TBlockHead);
    void* const start = zeroed ? calloc(total, 1) : malloc(total);
    if (!start)
        return nullptr;
    const uintptr_t head = (uintptr_t(start) + alignof(TBlockHead) - 1) / alignof(TBlockHead);
    return new (reinterpret_cast<void*>(head * alignof(TBlockHead))) TBlockHead{start, size};
}

TBlockHead* TakeFromSystem(int64_t size) {
    void* const start =
        mmap(nullptr, size_t(size), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED)
        return nullptr;
    PreferLargePages(start, size);
    return new (start) TBlockHead{nullptr, size};
}

}

uint8_t* TakeMemory(int64_t bytes, bool zeroed) {
    constexpr int64_t Page = 4096;
    if (bytes < 0 || bytes > Unlimited / 2)
        return nullptr;
    int64_t size = bytes + int64_t(sizeof(TBlockHead));
    TBlockHead* block = nullptr;
    TSpareBlocks& spares = TSpareBlocks::Instance(); // also for a small one: the heap is to learn its limits
    if (size >= SmallestKept) {
        size = (size + Page - 1) / Page * Page;
        block = spares.Take(size);
        if (block && zeroed)
            memset(block + 1, 0, size_t(bytes));
    }
    const auto takeFresh = [&]() -> TBlockHead* {
        if (!IsMemoryAvailable(size))
            return nullptr;
        return size >= SmallestKept ? TakeFromSystem(size) : TakeFromHeap(size, zeroed);
    };
    if (!block)
        block = takeFresh();
    if (!block) {
        spares.DropAll();
        block = takeFresh();
    }
    return block ? reinterpret_cast<uint8_t*>(block + 1) : nullptr;
}

void GiveMemoryBack(void* block) {
    if (!block)
        return;
    TBlockHead* const head = static_cast<TBlockHead*>(block) - 1;
    if (head->Start)
        free(head->Start);
    else
        TSpareBlocks::Instance().Keep(head);
}

void GiveFreeMemoryBackSoon() {
    TSpareBlocks::Instance().TidySoon();
}

void ShareOneHeap() {
    mallopt(M_ARENA_MAX, 1);
}

}
