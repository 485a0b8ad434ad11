// Streams that compress what is written to them, or expand what is read from them, in zlib's format.
// They only go forward: setting their position raises EStreamError.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// One of the pieces of raw Deflate data that several threads make at once; joined, they are as good as one.
// It ends at a whole byte and may repeat what stands in the 32 KB before `data`, of which `known` bytes can
// be read.
QByteArray DeflatePiece(std::span<const uint8_t> data, int64_t known, int level, int strategy, bool isLast);

class TZlibStream : public TStream {
public:
    int64_t Read(void*, int64_t) override { return 0; }
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; } // in plain bytes
    void SetPosition(int64_t position) override;

protected:
    explicit TZlibStream(TStream& compressed) : fCompressed(compressed) {}

    TStream& fCompressed; // borrowed
    int64_t fPosition = 0;
};

// Writes when it has a piece for every core, and at its end.
class TDeflatingStream : public TZlibStream {
public:
    // Without compression it is as fast as a copy, and as large.
    explicit TDeflatingStream(TStream& target, bool compresses = true);

    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Size() const override { return fPosition; }
    // Without it the target doesn't get the end.
    void Finish();

private:
    void Deflate(bool isLast);

    int fLevel;
    std::vector<uint8_t> fData; // the end of what was written, then what waits
    size_t fKnown = 0;          // bytes that were written
    size_t fMostWaiting;
    uint32_t fChecksum = 1;
};

// Reads gzip's format, too. Damaged data end the stream early.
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
    struct TState;

    std::unique_ptr<TState> fState;
    int64_t fLeft;
    int64_t fLargestSize;
    bool fHasEnded = false;
};

}
