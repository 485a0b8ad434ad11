/*
 * Checks the buffering stream wrappers against in-memory streams that hold known bytes. Reads go
 * through a wrapper and are compared with a plain stream or with fixed positions and sizes. Writes
 * go through a wrapper into a size-limited memory stream that logs the calls reaching it, which
 * shows both the batching and the handling of a full target. A last test covers padding to even
 * positions.
 */
#include "params/buffered_streams.h"

#include <numeric>

#include <gtest/gtest.h>

#include "foundation/definitions/errors.h"

using namespace pixolan;

namespace {

QByteArray CountingBytes(int count) {
    QByteArray bytes(count, 0);
    // The char wraps, so byte i holds i modulo 256: index 100 holds 100 and index 300 holds 44.
    std::iota(bytes.begin(), bytes.end(), char(0));
    return bytes;
}

// A disk that accepts only `room` bytes
class TSmallDisk : public TMemoryStream {
public:
    explicit TSmallDisk(int64_t room) : fRoom(room) {}
    int64_t Write(const void* buffer, int64_t count) override {
        // Logs the requested count before the limit cuts it, so refused writes show up too.
        Writes.push_back(count);
        // The max with 0 keeps the count from going negative once the position is past the limit.
        return TMemoryStream::Write(buffer, std::min(count, std::max<int64_t>(fRoom - Position(), 0)));
    }
    std::vector<int64_t> Writes;

private:
    int64_t fRoom;
};

}

TEST(BufferedReadStream, ReadsWhatThePlainStreamReads) {
    const QByteArray bytes = CountingBytes(1000);
    for (int bufferSize : {0, 1, 7, 64, 5000}) {
        TMemoryStream plain(bytes), wrapped(bytes);
        TPXBufferedReadStream buffered(wrapped, bufferSize, false);
        unsigned random = 1;
        for (int step = 0; step < 2000; ++step) {
            // Fixed seed and unsigned wraparound repeat the same sequence on each run, so a
            // reported step can be reproduced.
            random = random * 1103515245 + 12345;
            const int64_t position = (random >> 8) % 1000, count = (random >> 20) % 90;
            // The two steps after each seek read on sequentially; positions near 1000 also give
            // short reads.
            if (step % 3 == 0) {
                plain.SetPosition(position);
                buffered.SetPosition(position);
            }
            ASSERT_EQ(buffered.ReadBytes(count), plain.ReadBytes(count)) << bufferSize << " step " << step;
            ASSERT_EQ(buffered.Position(), plain.Position());
        }
    }
}

TEST(BufferedReadStream, PositionsCountFromWhereItBegan) {
    TMemoryStream wrapped(CountingBytes(200));
    wrapped.SetPosition(100);
    {
        TPXBufferedReadStream buffered(wrapped, 16, true);
        EXPECT_EQ(buffered.Position(), 0);
        EXPECT_EQ(buffered.Size(), 100);
        EXPECT_EQ(buffered.Seek(-10, soEnd), 90);
        // Either sign of an offset from the end means the same distance back: 100 - 10 = 90.
        EXPECT_EQ(buffered.Seek(10, soEnd), 90);
        EXPECT_EQ(buffered.Seek(0, soBeginning), 0);
        EXPECT_EQ(buffered.ReadValue<uint8_t>(), 100);
    }
    // Checked after the inner scope, because the wrapper's destruction must leave the position at
    // 100 + 1, whatever was buffered ahead.
    EXPECT_EQ(wrapped.Position(), 101) << "the wrapped stream goes on where the reading stopped";
}

TEST(BufferedReadStream, TellsWhenTheEndWasReached) {
    TMemoryStream wrapped(CountingBytes(20));
    TPXBufferedReadStream buffered(wrapped, 8, false);
    buffered.SetPosition(16);
    EXPECT_FALSE(buffered.OverPosition());
    // Only bytes 16 to 19 remain, so ten requested give four.
    EXPECT_EQ(buffered.ReadBytes(10).size(), 4);
    buffered.Seek(0, soEnd);
    EXPECT_TRUE(buffered.OverPosition());
    char byte;
    EXPECT_EQ(buffered.Read(&byte, 1), 0);
    // Offsets from a damaged file do no harm.
    EXPECT_EQ(buffered.Seek(INT64_MIN, soCurrent), 0);
    // Seeks are clamped to the range 0 to 20.
    EXPECT_EQ(buffered.Seek(INT64_MAX, soCurrent), 20);
    EXPECT_THROW(buffered.Write(&byte, 1), EPXException);
}

TEST(BufferedWriteStream, CollectsSmallWrites) {
    TSmallDisk disk(1 << 20);
    {
        TPXBufferedWriteStream buffered(disk, 8192);
        for (int i = 0; i < 100; ++i)
            buffered.WriteBytes(CountingBytes(100));
        EXPECT_EQ(disk.Writes, std::vector<int64_t>{8192});
    }
    // Of 10000 bytes, the 1808 left over are written when the wrapper is destroyed.
    EXPECT_EQ(disk.Writes, (std::vector<int64_t>{8192, 1808}));
    EXPECT_EQ(disk.Bytes(), CountingBytes(100).repeated(100));
}

TEST(BufferedWriteStream, AFullDiskIsNoSuccess) {
    TSmallDisk disk(100);
    TPXBufferedWriteStream buffered(disk, 64);
    const QByteArray bytes = CountingBytes(64);
    EXPECT_EQ(buffered.Write(bytes.constData(), 64), 64);
    // 128 bytes exceed the room of 100; after this failure even a single byte is refused.
    EXPECT_EQ(buffered.Write(bytes.constData(), 64), 0);
    EXPECT_EQ(buffered.Write(bytes.constData(), 1), 0);
    EXPECT_FALSE(buffered.Flush());
}

TEST(StreamHelpers, PadBytesKeepPositionsEven) {
    TMemoryStream stream;
    std::atomic<bool> aborting = false;
    stream.WriteBytes("1234567");
    EXPECT_EQ(StreamWritePadByte(stream, aborting), 8);
    EXPECT_EQ(StreamWritePadByte(stream, aborting), 8);
    // The explicit length keeps the trailing zero, which a plain C string would drop.
    EXPECT_EQ(stream.Bytes(), QByteArray("1234567\0", 8));
    EXPECT_FALSE(aborting);
}
