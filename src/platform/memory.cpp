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

// Returns the number after `key` in the line that begins with it; -1 when there is none.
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
    // Cached files count as used memory, but the system drops them when it needs the space.
    int64_t cached =
        std::max<int64_t>(NumberBehind(ReadSystemFile(folder + "memory.stat"), "inactive_file "), 0);
    memory.Limit = std::min(memory.Limit, limit);
    memory.Free = std::min(memory.Free, std::max<int64_t>(limit - used + cached, 0));
}

// Returns the narrowest limits between the program's own group and the root.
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

// Returns `Unlimited` for a service that may not read the file.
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
constexpr int64_t MostOnHeap = 64 * MegaByte; // free bytes that the heap may keep
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t SmallestKept = Unlimited; // the sanitizer only watches the heap
#else
constexpr int64_t SmallestKept = 4 * MegaByte;
#endif

// The header in front of each block
struct alignas(64) TBlockHead {
    void* Start;  // the allocation on the heap; null for a block from the system
    int64_t Size; // of the block with this header
};

// Large blocks that are not in use at the moment.
class TSpareBlocks {
public:
    // The instance is never destroyed, as its thread may be the last to use it.
    static TSpareBlocks& Instance() {
        static auto* const blocks = new TSpareBlocks;
        return *blocks;
    }

    // Returns null when no block fits. A block may be up to half as large again as needed.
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
        // Enough for the blocks of one picture, or for the few that each figure in a window needs for a
        // moment. A user who goes through small pictures must not make the program hold hundreds of
        // megabytes.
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

    // Reserves room for all spare blocks, as giving memory back must not fail for lack of memory.
    TSpareBlocks() {
        fSpares.reserve(size_t(fMostBytes / SmallestKept) + 1);
        // By default the heap derives these limits from the largest block that was freed. As it never sees
        // the blocks of this class, it would return each layer's pages to the system at once.
        mallopt(M_MMAP_THRESHOLD, 4 * MegaByte);
        mallopt(M_TRIM_THRESHOLD, MostOnHeap);
        // A forked process needs a lock that is free, and doesn't have the thread that tidies.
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

    // Runs until the last spare block is gone. Also returns free memory of the heap to the system when there
    // is much of it.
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
    std::vector<TSpare> fSpares; // in the order in which they were given back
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
    TSpareBlocks& spares = TSpareBlocks::Instance(); // also for small blocks, as it sets the heap's limits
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

void RequireMemory(int64_t bytes) {
    const auto isFree = [&] {
        void* const block =
            mmap(nullptr, size_t(bytes), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        return block != MAP_FAILED && munmap(block, size_t(bytes)) == 0;
    };
    if (isFree())
        return;
    TSpareBlocks::Instance().DropAll();
    if (!isFree())
        throw std::bad_alloc();
}

void GiveFreeMemoryBackSoon() {
    TSpareBlocks::Instance().TidySoon();
}

void ShareOneHeap() {
    mallopt(M_ARENA_MAX, 1);
}

}
