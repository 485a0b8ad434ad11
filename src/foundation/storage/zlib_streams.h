// Streams that compress what is written to them, or expand what is read from them, in zlib's format.
// They only go forward: setting their position raises EStreamError.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// Compresses a piece of raw Deflate data. Several threads can make pieces at once; joined, the pieces are as
// good as a single one. A piece ends at a whole byte and may refer to the 32 KB before `data`, of which
// `known` bytes can be read.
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

// Writes to the target when there is a piece for every core, and at the end.
class TDeflatingStream : public TZlibStream {
public:
    // Without compression the stream is as fast as a copy, and its output as large.
    explicit TDeflatingStream(TStream& target, bool compresses = true);

    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Size() const override { return fPosition; }
    // Writes the end of the data. Without this call the target is incomplete.
    void Finish();

private:
    void Deflate(bool isLast);

    int fLevel;
    std::vector<uint8_t> fData; // the last bytes that were written to the target, then those that wait
    size_t fKnown = 0;          // the number of written bytes in fData
    size_t fMostWaiting;
    uint32_t fChecksum = 1;
};

// Also reads gzip's format. Damaged data end the stream early.
class TInflatingStream : public TZlibStream {
public:
    // Takes at most `count` bytes of `source`.
    TInflatingStream(TStream& source, int64_t count);
    ~TInflatingStream() override;

    int64_t Read(void* buffer, int64_t count) override;
    // Returns the largest size that the compressed bytes can expand to, as the true size isn't known.
    int64_t Size() const override { return fLargestSize; }
    // Returns whether the data end here and match their checksum. The source then stands behind them.
    bool Finish();

private:
    struct TState;

    std::unique_ptr<TState> fState;
    int64_t fLeft;
    int64_t fLargestSize;
    bool fHasEnded = false;
};

}
