// Streams that compress what is written to them, or expand what is read from them, in zlib's format.
// They only go forward: setting their position raises EStreamError.
#pragma once

#include <memory>

#include "platform/files/streams.h"

namespace pixolan {

class TZlibStream : public TStream {
public:
    ~TZlibStream() override;

    int64_t Read(void*, int64_t) override { return 0; }
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; } // in plain bytes
    void SetPosition(int64_t position) override;

protected:
    struct TState;
    explicit TZlibStream(TStream& compressed);

    TStream& fCompressed; // borrowed
    std::unique_ptr<TState> fState;
    int64_t fPosition = 0;
};

class TDeflatingStream : public TZlibStream {
public:
    // Without compression it is as fast as a copy, and as large.
    explicit TDeflatingStream(TStream& target, bool compresses = true);
    ~TDeflatingStream() override;

    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Size() const override { return fPosition; }
    // Without it the target doesn't get the end.
    void Finish();

private:
    void Deflate(int flush);
};

// Damaged data end the stream early.
class TInflatingStream : public TZlibStream {
public:
    // Takes at most `count` bytes of `source`.
    TInflatingStream(TStream& source, int64_t count);
    ~TInflatingStream() override;

    int64_t Read(void* buffer, int64_t count) override;
    // The most that so many bytes can stand for: the true size isn't stored.
    int64_t Size() const override { return fLargestSize; }
    // Whether the data end here, and with the checksum of what was read. The source then stands behind them.
    bool Finish();

private:
    int64_t fLeft;
    int64_t fLargestSize;
    bool fHasEnded = false;
};

}
