/*
 * Keeps copies as ranges of one temporary file. TBytes reserves a range at the end, the public
 * constructor of TFileCopy fills it, and readers from OpenAgain share it until the last one is
 * gone. All of them use one file handle with a single position, so the store's lock must be held
 * from SetPosition to the end of the read or write.
 */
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
        // Doesn't own the store, so it goes with the last copy, and the next copy starts a new
        // one.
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

// The place of a copy in the store
struct TFileCopy::TBytes {
    explicit TBytes(int64_t size) : Store(TStore::Current()), Size(size) {
        const std::lock_guard locked(Store->Lock);
        Start = Store->End;
        Store->End += Size;
    }
    TBytes(const TBytes&) = delete;
    // Gives the space on the disk back. The copies behind this one stay where they are.
    ~TBytes() {
        const std::lock_guard locked(Store->Lock);
        fallocate(Store->File.Handle(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, Start, Size);
        // With copies at 0 to 99 and 100 to 149, removing the second sets End back to 100;
        // removing the first leaves it at 150.
        if (Store->End == Start + Size)
            Store->End = Start;
    }

    const std::shared_ptr<TStore> Store; // shared by all copies
    const int64_t Size;
    int64_t Start = 0;
};

TFileCopy::TFileCopy(TStream& source) : fBytes(std::make_shared<TBytes>(source.Size() - source.Position())) {
    constexpr int64_t AtOnce = 1 << 20;
    TStore& store = *fBytes->Store;
    QByteArray bytes(std::min(Size(), AtOnce), Qt::Uninitialized);
    for (int64_t done = 0; done < Size(); done += bytes.size()) {
        bytes.resize(std::min(Size() - done, AtOnce));
        source.ReadBuffer(bytes.data(), bytes.size());
        // Locked for each piece, so that other copies can be read while a long one is written.
        const std::lock_guard locked(store.Lock);
        store.File.SetPosition(fBytes->Start + done);
        store.File.WriteBytes(bytes);
    }
}

std::unique_ptr<TFileCopy> TFileCopy::OpenAgain() const {
    return std::unique_ptr<TFileCopy>(new TFileCopy(fBytes));
}

int64_t TFileCopy::Size() const {
    return fBytes->Size;
}

void TFileCopy::SetPosition(int64_t position) {
    if (position < 0)
        throw EStreamError("Stream position out of range");
    fPosition = position;
}

int64_t TFileCopy::Read(void* buffer, int64_t count) {
    TStore& store = *fBytes->Store;
    const std::lock_guard locked(store.Lock);
    store.File.SetPosition(fBytes->Start + fPosition);
    // Must not reach into the next copy: with Size 100 and position 90, a request for 30 bytes is
    // cut to 10; behind the end it is cut to 0.
    const int64_t done = store.File.Read(buffer, std::min(count, std::max<int64_t>(Size() - fPosition, 0)));
    fPosition += done;
    return done;
}

}
