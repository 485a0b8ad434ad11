// Copies of files, which no other program can change. Thousands of copies share one open file, as a program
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
    // Returns another reader of the same bytes, with a position of its own.
    std::unique_ptr<TFileCopy> OpenAgain() const;

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override;

private:
    struct TStore;
    struct TBytes;
    explicit TFileCopy(std::shared_ptr<const TBytes> bytes) : fBytes(std::move(bytes)) {}

    const std::shared_ptr<const TBytes> fBytes;
    int64_t fPosition = 0;
};

}
