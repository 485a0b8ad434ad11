#include "platform/files/file_copy.h"

#include <algorithm>
#include <mutex>

#include <fcntl.h>

#include "platform/files/files.h"

namespace pixolan {

struct TFileCopy::TStore {
    TStore() { File.Unlink(); }

    // Returns the store that is in use, or a new one.
    static std::shared_ptr<TStore> Current() {
        static std::mutex lock;
        static std::weak_ptr<TStore> current;
        const std::lock_guard locked(lock);
        std::shared_ptr<TStore> store = current.lock();
        if (!store)
            current = store = std::make_shared<TStore>();
        return store;
    }

    std::mutex Lock;
    TTemporaryFile File;
    int64_t End = 0; // of the last copy
};

TFileCopy::TFileCopy(TStream& source) : fStore(TStore::Current()), fSize(source.Size() - source.Position()) {
    constexpr int64_t AtOnce = 1 << 20;
    {
        const std::lock_guard locked(fStore->Lock);
        fStart = fStore->End;
        fStore->End += fSize;
    }
    try {
        QByteArray bytes(std::min(fSize, AtOnce), Qt::Uninitialized);
        for (int64_t done = 0; done < fSize; done += bytes.size()) {
            bytes.resize(std::min(fSize - done, AtOnce));
            source.ReadBuffer(bytes.data(), bytes.size());
            const std::lock_guard locked(fStore->Lock);
            fStore->File.SetPosition(fStart + done);
            fStore->File.WriteBytes(bytes);
        }
    } catch (...) {
        Free();
        throw;
    }
}

TFileCopy::~TFileCopy() {
    Free();
}

// Gives the space on the disk back. The copies behind this one stay where they are.
void TFileCopy::Free() {
    const std::lock_guard locked(fStore->Lock);
    fallocate(fStore->File.Handle(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, fStart, fSize);
    if (fStore->End == fStart + fSize)
        fStore->End = fStart;
}

void TFileCopy::SetPosition(int64_t position) {
    if (position < 0)
        throw EStreamError("Stream position out of range");
    fPosition = position;
}

int64_t TFileCopy::Read(void* buffer, int64_t count) {
    const std::lock_guard locked(fStore->Lock);
    fStore->File.SetPosition(fStart + fPosition);
    const int64_t done = fStore->File.Read(buffer, std::min(count, std::max<int64_t>(fSize - fPosition, 0)));
    fPosition += done;
    return done;
}

}
