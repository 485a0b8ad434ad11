// Copies of files, which nobody else can change. Thousands of them take one open file together, as a program
// may have only 1,024 files open.
#pragma once

#include <memory>

#include "platform/files/streams.h"

namespace pixolan {

// Different threads may read different copies. Nothing can be written.
class TFileCopy : public TStream {
public:
    // Copies the rest of the stream. Raises EStreamError when there is no space for it.
    explicit TFileCopy(TStream& source);
    ~TFileCopy() override;

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override { return fSize; }

private:
    struct TStore;
    void Free();

    const std::shared_ptr<TStore> fStore; // shared by all copies
    const int64_t fSize;
    int64_t fStart = 0; // in the store
    int64_t fPosition = 0;
};

}
