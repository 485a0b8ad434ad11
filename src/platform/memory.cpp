#include "platform/memory.h"

#include <algorithm>
#include <limits>

#include <QByteArray>
#include <QFile>
#include <QList>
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

int64_t TotalMemory() {
    return std::min(NumberBehind(ReadSystemFile("/proc/meminfo"), "MemTotal:") * 1024, GroupMemory().Limit);
}

int64_t AvailableMemory() {
    return std::min(NumberBehind(ReadSystemFile("/proc/meminfo"), "MemAvailable:") * 1024,
                    GroupMemory().Free);
}

bool IsMemoryAvailable(int64_t bytes) {
    constexpr int64_t Small = 64 << 20;
    return bytes <= Small || bytes <= AvailableMemory();
}

void PreferLargePages(void* block, int64_t bytes) {
    constexpr uintptr_t largePage = 2 << 20;
    uintptr_t begin = (uintptr_t(block) + largePage - 1) / largePage * largePage;
    uintptr_t end = (uintptr_t(block) + uintptr_t(bytes)) / largePage * largePage;
    if (begin < end)
        madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}
